#include <sys/prctl.h>

#include <array>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <string>

#include "host/api/grid.h"
#include "host/api/kernel.h"

namespace zolt {
namespace {

// Number of processes, from the environment variables of common MPI implementations. 0 without mpiexec.
int CountProcesses() {
  constexpr std::array kNames = {"OMPI_COMM_WORLD_SIZE", "PMI_SIZE"};
  for (const char* name : kNames) {
    if (const char* const size = std::getenv(name)) return std::atoi(size);
  }
  return 0;
}

// The module is in a folder beside that of the program, like the server's module.
Text ModulePath() {
  const auto program = std::filesystem::read_symlink("/proc/self/exe");
  return (program.parent_path().parent_path() / "lib" / "zolt" / "zolt_mpi.so").u32string();
}

}  // namespace

std::unique_ptr<QJGrid> JoinGrid(QJHandle& host) {
  const int processes = CountProcesses();
  // Ends this process when mpiexec is killed. MPI takes care of that, but isn't used for a single process.
  if (processes == 1) (void)prctl(PR_SET_PDEATHSIG, SIGTERM);
  if (processes <= 1) return CreateLocalGrid();
  // The module is linked so that its code stays loaded after it is closed, because the grid outlives this
  // object.
  const auto module = host.LoadLibrary(ModulePath(), &host.Journal());
  if (!module) return nullptr;
  const auto join = reinterpret_cast<QJGrid* (*)()>(module->FindEntry("JoinMpi"));
  return std::unique_ptr<QJGrid>(join());
}

}  // namespace zolt
