// Peak memory of a process.
#pragma once

#include <sys/types.h>

#include <cstdint>
#include <fstream>
#include <string>
#include <string_view>

namespace zolt {

// Returns a number from /proc/PID/status.
inline std::int64_t ReadProcessStatus(pid_t process, std::string_view label) {
  std::ifstream report("/proc/" + std::to_string(process) + "/status");
  for (std::string line; std::getline(report, line);) {
    if (line.starts_with(label)) return std::stoll(line.substr(label.size()));
  }
  return 0;
}

// Measures the peak memory since this object was created, minus the memory used then.
class MemoryPeak {
 public:
  explicit MemoryPeak(pid_t ofProcess) : process(ofProcess) {
    std::ofstream("/proc/" + std::to_string(process) + "/clear_refs") << 5;
    before = ReadProcessStatus(process, "VmRSS:");
  }
  std::int64_t Growth() const {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    return 0;  // sanitizers use memory themselves and keep freed memory
#else
    return (ReadProcessStatus(process, "VmHWM:") - before) * 1024;
#endif
  }

 private:
  const pid_t process;
  std::int64_t before;
};

}  // namespace zolt
