#include "request/key_folder.h"

#include <sys/file.h>
#include <sys/stat.h>

#include <filesystem>

#include "host/api/file_names.h"
#include "host/api/files.h"

namespace zolt {

Text KeyFolder::Path() {
  const std::lock_guard guard(lock);
  if (!IsThere()) Create();
  return path;
}

// If /tmp was cleaned, another user may have created a folder at this path.
bool KeyFolder::IsThere() const {
  struct stat made {};
  struct stat found {};
  return fstat(folder.Number(), &made) == 0 && lstat(ToSystemPath(path).c_str(), &found) == 0 &&
         made.st_dev == found.st_dev && made.st_ino == found.st_ino;
}

void KeyFolder::Create() {
  constexpr mode_t kOwner = 0700;
  // Other users can create files, and read those whose names they know, but can't list the folder.
  constexpr mode_t kForAll = 01733;
  path = server.options.directory + U'/' + FromAscii(NewFileName("TABLES"));
  const std::string name = ToSystemPath(path);
  if (isOver || mkdir(name.c_str(), kOwner) != 0 || chmod(name.c_str(), kForAll) != 0) return;
  folder = OpenFile(name);
  (void)flock(folder.Number(), LOCK_SH);  // systemd removes no old files from locked folders
}

void KeyFolder::Remove() {
  const std::lock_guard guard(lock);
  isOver = true;
  std::error_code ignored;  // a client may write a key at the same time
  if (!path.empty()) std::filesystem::remove_all(ToSystemPath(path), ignored);
}

}  // namespace zolt
