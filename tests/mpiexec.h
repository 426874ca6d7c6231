// Starts programs as the processes of a grid on this machine.
#pragma once

#include <string>

namespace zolt {

inline std::string MpiExec(int processes) {
  return "OMPI_ALLOW_RUN_AS_ROOT=1 OMPI_ALLOW_RUN_AS_ROOT_CONFIRM=1 mpiexec --oversubscribe --bind-to none "
         "-n " +
         std::to_string(processes) + " ";
}

}  // namespace zolt
