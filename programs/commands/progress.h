#pragma once

#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdio>

namespace zolt {

// Prints the progress of a long operation in percent, on terminals only.
class Progress {
 public:
  explicit Progress(std::FILE* target = stderr)
      : terminal(target && isatty(fileno(target)) ? target : nullptr) {}

  static bool IsShown() { return isAnyShown; }
  void Show(double part) {
    constexpr std::chrono::seconds kShort{1};
    const auto percent = static_cast<int>(part * 100);
    if (!terminal || std::chrono::steady_clock::now() - start < kShort) return;
    // Threads may report out of order.
    for (int before = shown; percent > before;) {
      if (shown.compare_exchange_weak(before, percent)) return isAnyShown = true, Write("\r%3d %%", percent);
    }
  }
  ~Progress() {
    if (shown >= 0) Write("\r%6s\r", "");
  }

 private:
  template <typename... Values>
  void Write(const char* format, Values... values) {
    std::fprintf(terminal, format, values...);
    std::fflush(terminal);
  }

  static inline std::atomic<bool> isAnyShown = false;

  std::FILE* const terminal;
  const std::chrono::steady_clock::time_point start = std::chrono::steady_clock::now();
  std::atomic<int> shown = -1;
};

}  // namespace zolt
