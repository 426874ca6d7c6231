// Parallel loading under mpiexec: each process of the client sends a part of a file to a process of the grid.
#pragma once

#include "programs/commands/load_arguments.h"

namespace zolt {

// A file and the options of the command that loads it.
struct FileToLoad : LoadArguments {
  std::string path, passwordFile;
  std::string folder;  // of saved tables; by default that of the environment
};

bool IsUnderMpi();
void LoadInParallel(const ServerAddress& server, const FileToLoad& arguments);

}  // namespace zolt
