// Programs as the processes of a grid on this machine.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace zolt {

// The words that start a program of this build, alone or as many processes that find each other.
inline std::vector<std::string> CommandLine(int processes, const std::string& program) {
  const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
  if (processes == 1) return {folder / program};
  return {"env",
          "OMPI_ALLOW_RUN_AS_ROOT=1",
          "OMPI_ALLOW_RUN_AS_ROOT_CONFIRM=1",
          "ASAN_OPTIONS=detect_leaks=0",  // MPI doesn't free all that it has
          "TSAN_OPTIONS=report_bugs=0",   // and how it keeps its threads apart can't be seen
          "mpiexec",
          "--oversubscribe",
          "--bind-to",
          "none",
          "-n",
          std::to_string(processes),
          folder / program};
}

}  // namespace zolt
