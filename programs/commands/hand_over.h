// Files that several processes of the client read at once, for a grid of as many.
#pragma once

#include "programs/commands/table_of_file.h"

namespace zolt {

struct FileToLoad : TableOfFile {
  std::string path, passwordFile;
  std::string folder;  // of saved tables; none: that of the server
};

bool IsUnderMpi();
void HandOver(const ServerAddress& server, const FileToLoad& wishes);

}  // namespace zolt
