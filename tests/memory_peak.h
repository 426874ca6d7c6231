// How much memory a process takes at its highest.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <fstream>
#include <string>
#include <string_view>

namespace zolt {

// A number in the report of the system about a process.
inline std::int64_t Look(pid_t process, std::string_view label) {
  std::ifstream report("/proc/" + std::to_string(process) + "/status");
  for (std::string line; std::getline(report, line);) {
    if (line.starts_with(label)) return std::stoll(line.substr(label.size()));
  }
  return 0;
}

// The most memory that a process has had since this object was made, beyond what it had then.
class MemoryPeak {
 public:
  explicit MemoryPeak(pid_t member) : process(member) {
    std::ofstream("/proc/" + std::to_string(process) + "/clear_refs") << 5;
    before = Look(process, "VmRSS:");
  }
  std::int64_t Growth() const {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    return 0;  // sanitizers need memory of their own, and keep what has been freed
#else
    return (Look(process, "VmHWM:") - before) * 1024;
#endif
  }

 private:
  const pid_t process;
  std::int64_t before;
};

}  // namespace zolt
