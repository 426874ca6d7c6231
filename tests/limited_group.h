// A container with little memory.
#pragma once

#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "runtime/process/machine_memory.h"
#include "tests/await.h"

namespace zolt {

// A control group with limited memory, which only root can create.
class LimitedGroup {
 public:
  explicit LimitedGroup(std::int64_t mebibytes) {
    const std::string groups = ReadReport("/proc/self/cgroup"),
                      name = "/zolt_test_" + std::to_string(getpid());
    const auto create = [&](const std::string& root, const std::string& label, const char* limit) {
      const std::size_t at = groups.find(label);
      if (!folder.empty() || at == groups.npos) return;
      const std::size_t begin = at + label.size();
      folder = root + groups.substr(begin, groups.find('\n', begin) - begin) + name;
      std::error_code failure;
      std::filesystem::create_directory(folder, failure);
      // Without the controller for memory the file doesn't exist.
      std::ofstream file(folder + limit, std::ios::in);
      if (file << (mebibytes << 20) << std::flush) return;
      std::filesystem::remove(folder, failure);
      folder.clear();
    };
    create("/sys/fs/cgroup/memory", ":memory:", "/memory.limit_in_bytes");
    create("/sys/fs/cgroup", "0::", "/memory.max");
  }
  // The system lists a process for a moment after its end.
  ~LimitedGroup() {
    std::error_code failure;
    if (!folder.empty()) Await([&] { return std::filesystem::remove(folder, failure) || !failure; });
  }
  LimitedGroup(const LimitedGroup&) = delete;
  LimitedGroup& operator=(const LimitedGroup&) = delete;

  explicit operator bool() const { return !folder.empty(); }

  // Returns the command that starts a program in this group.
  std::vector<std::string> CommandLine(const std::vector<std::string>& program) const {
    std::vector<std::string> words{"/bin/sh", "-c", "echo $$ > \"$0/cgroup.procs\" && exec \"$@\"", folder};
    words.insert(words.end(), program.begin(), program.end());
    return words;
  }

 private:
  std::string folder;
};

}  // namespace zolt
