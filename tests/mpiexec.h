// Programs as the processes of a grid on this machine.
#pragma once

#include <cstdio>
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
          "ASAN_OPTIONS=detect_leaks=0:handle_sigill=1",  // MPI doesn't free all that it has
          "TSAN_OPTIONS=report_bugs=0",                   // and how it keeps its threads apart can't be seen
          "mpiexec",
          "--mca",  // whoever stops a test and lets it go on mustn't wake a process that the test has stopped
          "ess_hnp_forward_signals",
          "none",
          "--mca",  // what MPI would choose, but it takes a while to look for other networks
          "pml",
          "ob1",
          "--oversubscribe",
          "--bind-to",
          "none",
          "-n",
          std::to_string(processes),
          folder / program};
}

struct Outcome {
  bool isDone;
  std::string said;  // on both streams; mpiexec has its own words there
};

inline Outcome RunCommand(const std::string& command) {
  FILE* const output = popen((command + " 2>&1").c_str(), "r");
  Outcome outcome{};
  for (int character; (character = std::fgetc(output)) != EOF;) outcome.said += static_cast<char>(character);
  outcome.isDone = pclose(output) == 0;
  return outcome;
}

// Runs such a program to its end.
inline Outcome RunProgram(int processes, const std::string& program, const std::string& options) {
  std::string line;
  for (const std::string& word : CommandLine(processes, program)) line += "'" + word + "' ";
  return RunCommand(line + options);
}

}  // namespace zolt
