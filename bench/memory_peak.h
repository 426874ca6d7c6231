// How much memory a benchmark takes at its highest.
#pragma once

#include <unistd.h>

#include <fstream>
#include <string>
#include <utility>
#include <vector>

#include "runtime/process/heap.h"

namespace zolt {

class MemoryPeak {
 public:
  // Of several processes it is the sum of their peaks, which needn't come at the same time.
  explicit MemoryPeak(std::vector<pid_t> some = {getpid()}) : processes(std::move(some)) {
    GiveBackMemory();
    for (const pid_t process : processes) std::ofstream(Report(process, "clear_refs")) << 5;  // the peak
    before = Read("VmRSS:");
  }
  double Growth() const { return Read("VmHWM:") - before; }  // bytes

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
