#include "server/leftovers.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <charconv>
#include <csignal>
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

// Whether no process, not even one of another container, has it open for writing or in its memory: only then
// does the system let others rely on what a file holds.
bool IsUnused(const std::filesystem::path& path) {
  const Descriptor file(open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
  return file && file.HoldBackWriters();
}

// Calls use(path, process) for the files of this user with such names, of which a group may be the process.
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

// Without a process in their names files tell by themselves whether they are used. Those of `served` are left
// alone.
void Clear(const std::filesystem::path& folder, const char* names, const std::set<pid_t>& served = {}) {
  ForEach(folder, names, [&](const std::filesystem::path& path, pid_t process) {
    if (!(process > 0 ? HasEnded(process) && !served.contains(process) : IsUnused(path))) return;
    std::error_code ignored;  // others may clear it at the same time
    std::filesystem::remove_all(path, ignored);
  });
}

// Other machines and containers may share the folder. Their processes aren't known here, but hold a key.
void ClearKeys(const std::filesystem::path& folder) {
  std::set<pid_t> served;
  ForEach(folder, R"(ZOLT\.\d+\.(\d+)\.ulbzolt)", [&](const std::filesystem::path& path, pid_t process) {
    if (!IsUnused(path)) served.insert(process);
  });
  Clear(folder, R"(\w+\.\d+\.(\d+)\.ulbzolt(?:\.new)?)", served);
}

// Where each mpiexec of this user has a folder.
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

void ClearLeftovers(TextView directory) {
  ClearKeys(ToSystemPath(directory));
  Clear("/dev/shm", R"(runtime_.*_(\d+))");
  // Of the processes of a grid and of who has started them, by the names that versions of MPI give.
  Clear("/dev/shm", R"((?:vader|sm)_segment\..+\.\d+\.[0-9a-f]+\.\d+)");
  Clear(SessionsOfGrids(), R"(pid\.(\d+))");
  Clear(std::filesystem::temp_directory_path(), R"(prterun\..+\.(\d+)\.\d+)");
  Clear(std::filesystem::temp_directory_path(), R"(zolt_module_(\d+)_.+)");
  Clear("/tmp", R"(sock_(\d+)_\d+_\d+)");  // of Hadoop's helpers
}

}  // namespace zolt
