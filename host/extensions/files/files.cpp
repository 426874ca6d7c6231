/*
 * Wraps system calls on files and turns their errors into Status values. Paths are converted by
 * ToSystemPath first, and failed calls on them go through StatusOf, which tells a missing file
 * from a missing directory. AppendedFile owns its descriptor until it is destroyed and writes only
 * at the end of the file. Both functions that open one set `file` only on success.
 */
#include "host/api/files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "host/api/language.h"

namespace zolt {
namespace {

constexpr mode_t kRights = 0666;  // reduced by the umask

// Status for the error of a failed call on `path`.
Status StatusOf(const std::string& path, int error) {
  if (error != ENOENT && error != ENOTDIR) return QJ_E_SERVICE_MISSING;
  const std::size_t slash = path.find_last_of('/');
  // A path with a slash at its end names a directory. An empty path also ends here, since size() -
  // 1 wraps around to npos, which find_last_of returns.
  if (slash == path.size() - 1) return QJ_E_PATH_NOT_FOUND;
  // The slash is kept, so that "/a" leads to "/" and not to an empty name.
  const std::string directory = slash == std::string::npos ? "." : path.substr(0, slash + 1);
  struct stat found {};
  return stat(directory.c_str(), &found) == 0 ? QJ_E_FILE_NOT_FOUND : QJ_E_PATH_NOT_FOUND;
}

Status CheckedBy(int result, const std::string& path) {
  // Reads errno, so no other call may come between the failed one and this.
  return result == 0 ? Status() : StatusOf(path, errno);
}

}  // namespace

std::string ToSystemPath(TextView path) { return ToUtf8(path); }

Status CheckPath(TextView path) {
  std::int64_t ignored = 0;
  return GetFileSize(path, ignored);
}

Status RemovePath(TextView path) {
  const std::string name = ToSystemPath(path);
  return CheckedBy(std::remove(name.c_str()), name);
}

Status RenamePath(TextView from, TextView to) {
  const std::string name = ToSystemPath(from);
  return CheckedBy(std::rename(name.c_str(), ToSystemPath(to).c_str()), name);
}

Status GetFileSize(TextView path, std::int64_t& bytes) {
  const std::string name = ToSystemPath(path);
  struct stat found {};
  const Status status = CheckedBy(stat(name.c_str(), &found), name);
  // After a failure `bytes` keeps its old value.
  if (status.Ok()) bytes = found.st_size;
  return status;
}

Status AppendedFile::Open(TextView path, std::unique_ptr<AppendedFile>& file) {
  const std::string name = ToSystemPath(path);
  const int opened = open(name.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, kRights);
  if (opened < 0) return StatusOf(name, errno);
  file = std::make_unique<AppendedFile>(opened);
  return {};
}

Status AppendedFile::OpenGuarded(TextView path, mode_t rights, std::unique_ptr<AppendedFile>& file) {
  constexpr int kNoTraps = O_NOFOLLOW | O_NONBLOCK;  // opening a pipe would wait for its reader
  const std::string name = ToSystemPath(path);
  // The umask can reduce the rights given here, so fchmod sets the final ones below.
  const int opened = open(name.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC | kNoTraps, 0600);
  if (opened < 0) return StatusOf(name, errno);
  // Owns the descriptor from here on, so that returning early closes it.
  auto found = std::make_unique<AppendedFile>(opened);
  struct stat its {};
  // Asks the descriptor and not the path, which may name another file by now.
  const bool isOurs = fstat(opened, &its) == 0 && S_ISREG(its.st_mode) && its.st_uid == geteuid();
  const bool isGuarded = isOurs && ((its.st_mode & 0777) == rights || fchmod(opened, rights) == 0);
  if (!isGuarded) return QJ_E_SERVICE_MISSING;
  file = std::move(found);
  return {};
}

AppendedFile::~AppendedFile() { close(descriptor); }

std::int64_t AppendedFile::Size() const {
  struct stat found {};
  // A failed call also counts as size 0.
  return fstat(descriptor, &found) == 0 ? found.st_size : 0;
}

Status AppendedFile::Append(std::string_view data) {
  while (!data.empty()) {
    // A call may write only a part or be interrupted by a signal; the loop then goes on with the
    // remaining data. After an error, a part may already be in the file.
    const ssize_t written = write(descriptor, data.data(), data.size());
    if (written < 0 && errno != EINTR) return QJ_E_SERVICE_MISSING;
    if (written > 0) data.remove_prefix(static_cast<std::size_t>(written));
  }
  return {};
}

}  // namespace zolt
