#include <array>
#include <cstdlib>
#include <filesystem>
#include <string>

#include "host/api/grid.h"
#include "host/api/kernel.h"

namespace zolt {
namespace {

// What the starters of the common MPIs tell their processes: how many they are.
bool HasCompany() {
  constexpr std::array kNames = {"OMPI_COMM_WORLD_SIZE", "PMI_SIZE"};
  for (const char* name : kNames) {
    const char* const size = std::getenv(name);
    if (size && std::atoi(size) > 1) return true;
  }
  return false;
}

// Stands beside the folder of the program, like the server's module.
Text ModulePath() {
  const auto program = std::filesystem::read_symlink("/proc/self/exe");
  return (program.parent_path().parent_path() / "lib" / "zolt_mpi.so").u32string();
}

}  // namespace

std::unique_ptr<QJGrid> JoinGrid(QJHandle& host) {
  if (!HasCompany()) return CreateLocalGrid();
  // The module is linked so that closing it leaves its code in the process: the grid outlives this object.
  const auto module = host.LoadLibrary(ModulePath(), &host.Journal());
  if (!module) return nullptr;
  const auto join = reinterpret_cast<QJGrid* (*)()>(module->FindEntry("JoinMpi"));
  return std::unique_ptr<QJGrid>(join());
}

}  // namespace zolt
