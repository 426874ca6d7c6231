// The server program, started by a test: a single process, or a grid of several processes under mpiexec.
#pragma once

#include <gtest/gtest.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "client/administration.h"
#include "tests/await.h"
#include "tests/mpiexec.h"

namespace zolt {

// Runs zoltserver on a free port, and stops it at the end of its lifetime.
class ServerProgram {
 public:
  explicit ServerProgram(int processes = 1, const std::vector<std::string>& options = {}) {
    std::vector<std::string> words = CommandLine(processes, "zoltserver");
    // Independent of other processes on this machine.
    words.insert(words.end(), {"--memory", "100", "--port", "0"});
    // Enough to test how threads interact. More would only take processors from other tests.
    const bool hasThreadCount = std::ranges::find(options, "--threads") != options.end();
    if (!hasThreadCount) words.insert(words.end(), {"--threads", "3"});
    words.insert(words.end(), options.begin(), options.end());
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);

    int output[2];
    EXPECT_EQ(pipe(output), 0);
    process = fork();
    if (process == 0) {
      prctl(PR_SET_PDEATHSIG, SIGTERM);  // ends the server if the test crashes
      dup2(output[1], STDOUT_FILENO);
      execvp(arguments[0], arguments.data());
      _exit(127);
    }
    close(output[1]);
    lines.reset(fdopen(output[0], "r"));
    EXPECT_EQ(std::fscanf(lines.get(), "port %hu", &address.port), 1);
  }
  ~ServerProgram() {
    if (process != 0) Stop();
  }
  ServerProgram(const ServerProgram&) = delete;
  ServerProgram& operator=(const ServerProgram&) = delete;

  pid_t Process() const { return process; }
  // Returns the process ids of the server: its own, or those of the processes that mpiexec has started.
  std::vector<pid_t> ProcessIds() const {
    const std::vector<pid_t> children = ChildrenOf(process);
    return children.empty() ? std::vector{process} : children;
  }
  static std::vector<pid_t> ChildrenOf(pid_t parent) {
    std::vector<pid_t> children;
    for (const auto& thread : std::filesystem::directory_iterator(Folder(parent) + "task")) {
      std::ifstream list(thread.path() / "children");
      for (pid_t child; list >> child;) children.push_back(child);
    }
    return children;
  }
  const ServerAddress& Address() const { return address; }

  // Stops the server like an authorized client.
  void Stop() {
    StopServer(address);
    const int status = Wait();
    EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == 0);
  }
  int Wait() {
    int status = 0;
    EXPECT_EQ(waitpid(std::exchange(process, 0), &status, 0) > 0, true);
    return status;
  }

 private:
  static std::string Folder(pid_t process) { return "/proc/" + std::to_string(process) + "/"; }

  pid_t process = 0;
  std::unique_ptr<FILE, int (*)(FILE*)> lines{nullptr, fclose};
  ServerAddress address;
};

// Disables the fast path of grids that are started during its lifetime: all processes take part in queries
// about small tables, too.
struct FastPathDisabled {
  FastPathDisabled() { setenv("ZOLT_SMALL_TABLE", "0", 1); }
  ~FastPathDisabled() { unsetenv("ZOLT_SMALL_TABLE"); }
};

inline const auto kProgramBegin = std::filesystem::file_time_type::clock::now() - std::chrono::seconds(1);

// Waits until the processes have ended, and returns the files that they have left behind. Files that are
// older than this program belong to killed servers whose process ids were reused.
inline std::vector<std::filesystem::path> FilesOf(const std::vector<pid_t>& members) {
  std::vector<std::filesystem::path> files;
  for (const pid_t member : members) {
    Await([member] { return kill(member, 0) != 0; });
    const std::string mark = std::to_string(member);
    for (const char* directory : {"/tmp", "/dev/shm"}) {
      for (const auto& file : std::filesystem::directory_iterator(directory)) {
        const std::string name = file.path().filename();
        const bool isOfServer =
            name.ends_with("_" + mark) || name.find("." + mark + ".ulbzolt") != std::string::npos;
        std::error_code gone;  // a server that starts removes the files of killed ones
        if (isOfServer && file.last_write_time(gone) >= kProgramBegin && !gone) files.push_back(file.path());
      }
    }
  }
  return files;
}

inline void RemoveFilesOf(const std::vector<pid_t>& members) {
  for (const auto& file : FilesOf(members)) std::filesystem::remove_all(file);
}

}  // namespace zolt
