// How much memory a benchmark takes at its highest.
#pragma once

#include <malloc.h>

#include <fstream>
#include <string>

namespace zolt {

class MemoryPeak {
 public:
  MemoryPeak() {
    malloc_trim(0);
    std::ofstream("/proc/self/clear_refs") << 5;  // forgets the peak
    before = Read("VmRSS:");
  }
  double Growth() const { return Read("VmHWM:") - before; }  // bytes

 private:
  // Of the process, in bytes.
  static double Read(const std::string& label) {
    std::ifstream status("/proc/self/status");
    for (std::string word; status >> word;) {
      double kibibytes;
      if (word == label && status >> kibibytes) return kibibytes * 1024;
    }
    return 0;
  }

  double before;
};

}  // namespace zolt
