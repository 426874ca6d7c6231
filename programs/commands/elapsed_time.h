#pragma once

#include <stdio_ext.h>
#include <unistd.h>

#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <mutex>
#include <thread>

#include "programs/commands/progress.h"

namespace zolt {

// Prints the elapsed seconds on a terminal until the command prints its result or its own progress.
class ElapsedTime {
 public:
  ElapsedTime() {
    if (!isatty(fileno(stderr))) return;
    clock = std::jthread([](const std::stop_token& stop) { Tick(stop); });
  }
  ElapsedTime(const ElapsedTime&) = delete;
  ElapsedTime& operator=(const ElapsedTime&) = delete;
  ~ElapsedTime() { End(); }

  // Call before writing to stderr.
  static void End() { clock = {}; }

 private:
  static void Tick(const std::stop_token& stop) {
    constexpr std::chrono::seconds kStep{1};
    std::mutex lock;
    std::unique_lock guard(lock);
    std::condition_variable_any never;
    int seconds = 0;
    const auto isOver = [&] { return stop.stop_requested(); };
    while (!never.wait_for(guard, stop, kStep, isOver) && __fpending(stdout) == 0) {
      ++seconds;
      if (!Progress::IsShown()) std::fprintf(stderr, "\r%d s", seconds);
    }
    if (seconds > 0) std::fputs("\r        \r", stderr);
  }

  static inline std::jthread clock;
};

}  // namespace zolt
