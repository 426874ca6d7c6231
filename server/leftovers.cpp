#include "server/leftovers.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <charconv>
#include <csignal>
#include <filesystem>
#include <regex>
#include <string>

#include "host/api/files.h"

namespace zolt {
namespace {

bool HasEnded(const std::string& process) {
  pid_t number = 0;
  std::from_chars(process.data(), process.data() + process.size(), number);
  return number > 0 && kill(number, 0) != 0 && errno == ESRCH;
}

bool IsOurs(const std::filesystem::path& path) {
  struct stat found {};
  return lstat(path.c_str(), &found) == 0 && found.st_uid == geteuid();
}

// The names have the process as their group.
void Clear(const std::filesystem::path& folder, const char* names) {
  const std::regex ofServers(names);
  std::error_code error;
  std::filesystem::directory_iterator file(folder, error);
  for (; !error && file != std::filesystem::directory_iterator(); file.increment(error)) {
    const std::string name = file->path().filename();
    std::smatch parts;
    if (!std::regex_match(name, parts, ofServers) || !HasEnded(parts[1]) || !IsOurs(file->path())) continue;
    std::error_code ignored;  // others may clear it at the same time
    std::filesystem::remove_all(file->path(), ignored);
  }
}

}  // namespace

void ClearLeftovers(TextView directory) {
  Clear(ToSystemPath(directory), R"(\w+\.\d+\.(\d+)\.ulbzolt(?:\.new)?)");
  Clear("/dev/shm", R"(runtime_.*_(\d+))");
  Clear("/tmp", R"(sock_(\d+)_\d+_\d+)");  // of Hadoop's helpers
}

}  // namespace zolt
