// Programs as the processes of a grid on this machine.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

namespace zolt {

// The words that start a program of this build, alone or as many processes that find each other.
inline std::vector<std::string> CommandLine(int processes, const std::string& program) {
  const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
  if (processes == 1) return {folder / program};
  setenv("OMPI_ALLOW_RUN_AS_ROOT", "1", true);
  setenv("OMPI_ALLOW_RUN_AS_ROOT_CONFIRM", "1", true);
  setenv("ASAN_OPTIONS", "detect_leaks=0", true);  // the library leaves memory behind
  const std::string count = std::to_string(processes);
  return {"mpiexec", "--oversubscribe", "--bind-to", "none", "-n", count, folder / program};
}

}  // namespace zolt
