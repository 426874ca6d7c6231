#include "request/key_folder.h"

#include <sys/stat.h>

#include <filesystem>

#include "host/api/files.h"
#include "runtime/process/keys.h"

namespace zolt {

Text KeyFolder::Path() {
  const std::lock_guard guard(lock);
  const bool isThere = !path.empty() && CheckPath(path).Ok();  // or /tmp was cleaned
  if (!isThere && !isOver) Create();
  return isOver || path.empty() ? server.options.directory : path;
}

void KeyFolder::Create() {
  constexpr mode_t kOwner = 0700, kForAll = 01777;  // like /tmp
  const bool isNamed = MakeFileName(server.options.directory, "TABLES", path).Ok() && RemovePath(path).Ok();
  const std::string name = ToSystemPath(path);
  const bool isMade = isNamed && mkdir(name.c_str(), kOwner) == 0 && chmod(name.c_str(), kForAll) == 0;
  if (!isMade) path.clear();
}

void KeyFolder::Remove() {
  const std::lock_guard guard(lock);
  isOver = true;
  std::error_code ignored;  // a client may write a key at the same time
  if (!path.empty()) std::filesystem::remove_all(ToSystemPath(path), ignored);
}

}  // namespace zolt
