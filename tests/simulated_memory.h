// Simulates a machine with a given amount of memory.
#pragma once

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <string>

namespace zolt {

// Replaces /proc/meminfo for some processes, by a mount namespace, which only root may create.
class SimulatedMemory {
 public:
  explicit SimulatedMemory(std::int64_t total, std::int64_t available) { Report(total, available); }
  ~SimulatedMemory() { std::filesystem::remove(report); }
  SimulatedMemory(const SimulatedMemory&) = delete;
  SimulatedMemory& operator=(const SimulatedMemory&) = delete;

  // Applies to the calling thread and the processes that it starts. Returns false if the user lacks the
  // permission.
  bool Enter() const {
    return unshare(CLONE_NEWNS) == 0 && mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
           mount("none", "/dev/shm", "tmpfs", 0, nullptr) == 0 &&
           mount(report.c_str(), "/proc/meminfo", nullptr, MS_BIND, nullptr) == 0;
  }
  // Sets the memory of the machine, in mebibytes.
  void Report(std::int64_t total, std::int64_t available) const {
    constexpr std::int64_t kKibibytes = 1024;
    std::ofstream(report) << "MemTotal: " << total * kKibibytes << " kB\nMemFree: " << available * kKibibytes
                          << " kB\nMemAvailable: " << available * kKibibytes << " kB\n";
  }

 private:
  const std::string report = testing::TempDir() + "meminfo_" + std::to_string(getpid());
};

}  // namespace zolt
