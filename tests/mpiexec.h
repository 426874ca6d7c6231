// Runs programs as the processes of a grid on this machine.
#pragma once

#include <cstdio>
#include <filesystem>
#include <string>
#include <vector>

namespace zolt {

// Returns the command that starts a program of this build, as one process or under mpiexec.
inline std::vector<std::string> CommandLine(int processes, const std::string& program) {
  const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
  if (processes == 1) return {folder / program};
  return {"env",
          "OMPI_ALLOW_RUN_AS_ROOT=1",
          "OMPI_ALLOW_RUN_AS_ROOT_CONFIRM=1",
          "ASAN_OPTIONS=detect_leaks=0:handle_sigill=1",  // MPI leaks memory
          "TSAN_OPTIONS=report_bugs=0",  // MPI's synchronization isn't visible to the sanitizer
          "mpiexec",
          "--mca",  // otherwise continuing a suspended test would wake processes that the test has suspended
          "ess_hnp_forward_signals",
          "none",
          "--mca",  // MPI's own choice, without its slow search for other networks
          "pml",
          "ob1",
          "--oversubscribe",
          "--bind-to",
          "none",
          "-n",
          std::to_string(processes),
          folder / program};
}

// Result of a program that has ended.
struct ProgramResult {
  bool hasSucceeded;
  std::string output;  // stdout and stderr, including messages of mpiexec
};

// Runs a command line in a shell until it ends.
inline ProgramResult RunCommand(const std::string& command) {
  FILE* const output = popen((command + " 2>&1").c_str(), "r");
  ProgramResult outcome{};
  for (int character; (character = std::fgetc(output)) != EOF;)
    outcome.output += static_cast<char>(character);
  outcome.hasSucceeded = pclose(output) == 0;
  return outcome;
}

// Runs a program until it ends.
inline ProgramResult RunProgram(int processes, const std::string& program, const std::string& options) {
  std::string line;
  for (const std::string& word : CommandLine(processes, program)) line += "'" + word + "' ";
  return RunCommand(line + options);
}

}  // namespace zolt
