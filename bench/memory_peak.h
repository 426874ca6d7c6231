// Measures the peak memory of a benchmark.
#pragma once

#include <unistd.h>

#include <fstream>
#include <string>
#include <utility>
#include <vector>

#include "runtime/process/memory_cache.h"

namespace zolt {

// Growth of the resident memory of processes from the construction of this object to its peak.
class MemoryPeak {
 public:
  // For several processes, the peaks are added, even if they don't occur at the same time.
  explicit MemoryPeak(std::vector<pid_t> some = {getpid()}) : processes(std::move(some)) {
    ReleaseCachedMemory();
    // Resets the peak.
    for (const pid_t process : processes) std::ofstream(Report(process, "clear_refs")) << 5;
    before = Read("VmRSS:");
  }
  double Growth() const { return Read("VmHWM:") - before; }  // in bytes

 private:
  static std::string Report(pid_t process, const char* name) {
    return "/proc/" + std::to_string(process) + "/" + name;
  }

  double Read(const std::string& label) const {
    double sum = 0;
    for (const pid_t process : processes) {
      std::ifstream status(Report(process, "status"));
      double kibibytes;
      for (std::string word; status >> word;) {
        if (word == label && status >> kibibytes) sum += kibibytes * 1024;
      }
    }
    return sum;
  }

  const std::vector<pid_t> processes;
  double before;
};

}  // namespace zolt
