#include "server/leftovers.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <charconv>
#include <csignal>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <regex>
#include <set>
#include <string>
#include <string_view>

#include "host/api/files.h"
#include "host/api/folder.h"

namespace zolt {
namespace {

pid_t ToNumber(const std::string& process) {
  pid_t number = 0;
  std::from_chars(process.data(), process.data() + process.size(), number);
  return number;
}

bool IsOurs(const std::filesystem::path& path) {
  struct stat found {};
  return lstat(path.c_str(), &found) == 0 && found.st_uid == geteuid();
}

// Whether no process, not even in another container, has the file mapped or open for writing. Only then does
// the system grant a lease.
bool IsNotInUse(const std::filesystem::path& path) {
  const Descriptor file(open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  return file && file.AcquireLease();
}

// Calls use(path, process) for all files of this user with matching names. The first group of the pattern, if
// any, is the process id.
template <typename Use>
void ForEach(const std::filesystem::path& folder, const char* names, Use use) {
  const std::regex ofServers(names);
  std::error_code error;
  std::filesystem::directory_iterator file(folder, error);
  for (; !error && file != std::filesystem::directory_iterator(); file.increment(error)) {
    const std::string name = file->path().filename();
    std::smatch parts;
    if (!std::regex_match(name, parts, ofServers) || !IsOurs(file->path())) continue;
    use(file->path(), parts.size() > 1 ? ToNumber(parts[1]) : 0);
  }
}

// Removes files whose process has ended, except for the processes in `served`. If names contain no process
// id, checks whether the file is in use.
void Clear(const std::filesystem::path& folder, const char* names, const std::set<pid_t>& served = {}) {
  ForEach(folder, names, [&](const std::filesystem::path& path, pid_t process) {
    if (!(process > 0 ? HasEnded(process) && !served.contains(process) : IsNotInUse(path))) return;
    std::error_code ignored;  // another process may remove it at the same time
    std::filesystem::remove_all(path, ignored);
  });
}

// Other machines and containers may share the folder. Their process ids mean nothing here, but each server
// holds one of its key files open.
void ClearKeys(const std::filesystem::path& folder) {
  std::set<pid_t> served;
  ForEach(folder, R"(ZOLT\.\d+\.(\d+)\.ulbzolt)", [&](const std::filesystem::path& path, pid_t process) {
    if (!IsNotInUse(path)) served.insert(process);
  });
  Clear(folder, R"(\w+\.\d+\.(\d+)\.ulbzolt(?:\.new)?)", served);
}

// The folder with a subfolder for each mpiexec of this user.
std::filesystem::path SessionsOfGrids() {
  std::array<char, 256> name{};
  (void)gethostname(name.data(), name.size() - 1);
  const std::string_view machine(name.data());
  return std::filesystem::temp_directory_path() /
         ("ompi." + std::string(machine.substr(0, machine.find('.'))) + "." + std::to_string(geteuid()));
}

}  // namespace

bool HasEnded(pid_t process) {
  if (process <= 0) return false;
  if (kill(process, 0) != 0) return errno == ESRCH;
  std::string about;  // number (name) state ...
  std::getline(std::ifstream("/proc/" + std::to_string(process) + "/stat"), about, '\0');
  const std::size_t name = about.rfind(')');
  return name != about.npos && about.substr(name, 3) == ") Z";
}

Descriptor HoldKey(TextView path) {
  return Descriptor(open(ToSystemPath(path).c_str(), O_WRONLY | O_NOFOLLOW | O_CLOEXEC));
}

void KeepYoung(const Descriptor& key) {
  constexpr std::time_t kHour = 3600;
  struct stat found {};
  const bool isOld = fstat(key.Number(), &found) == 0 && std::time(nullptr) - found.st_mtime > kHour;
  if (isOld) (void)futimens(key.Number(), nullptr);
}

void ClearLeftovers(TextView directory) {
  ClearKeys(ToSystemPath(directory));
  Clear("/dev/shm", R"(runtime_.*_(\d+))");
  // Files of MPI for the processes of a grid and for their launcher, as named by different versions.
  Clear("/dev/shm", R"((?:vader|sm)_segment\..+\.\d+\.[0-9a-f]+\.\d+)");
  Clear(SessionsOfGrids(), R"(pid\.(\d+))");
  Clear(std::filesystem::temp_directory_path(), R"(prterun\..+\.(\d+)\.\d+)");
  Clear(std::filesystem::temp_directory_path(), R"(zolt_module_(\d+)_.+)");
  Clear("/tmp", R"(sock_(\d+)_\d+_\d+)");  // of Hadoop's helper programs
}

}  // namespace zolt
