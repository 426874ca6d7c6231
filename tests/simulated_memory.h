// A machine whose memory the test determines: a namespace of this one, which only root may make.
#pragma once

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <string>

namespace zolt {

class SimulatedMemory {
 public:
  explicit SimulatedMemory(std::int64_t total, std::int64_t available) { Report(total, available); }
  ~SimulatedMemory() { std::filesystem::remove(report); }
  SimulatedMemory(const SimulatedMemory&) = delete;
  SimulatedMemory& operator=(const SimulatedMemory&) = delete;

  // For the calling thread and what it starts. False when the user may not do that.
  bool Enter() const {
    return unshare(CLONE_NEWNS) == 0 && mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
           mount("none", "/dev/shm", "tmpfs", 0, nullptr) == 0 &&
           mount(report.c_str(), "/proc/meminfo", nullptr, MS_BIND, nullptr) == 0;
  }
  // Mebibytes.
  void Report(std::int64_t total, std::int64_t available) const {
    constexpr std::int64_t kKibibytes = 1024;
    std::ofstream(report) << "MemTotal: " << total * kKibibytes << " kB\nMemFree: " << available * kKibibytes
                          << " kB\nMemAvailable: " << available * kKibibytes << " kB\n";
  }

 private:
  const std::string report = testing::TempDir() + "meminfo_" + std::to_string(getpid());
};

}  // namespace zolt
