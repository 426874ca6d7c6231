// Tables that commands make of files.
#pragma once

#include <string>
#include <vector>

#include "client/load.h"
#include "programs/commands/command.h"

namespace zolt {

// What people may want of a table that is made of a file.
struct TableOfFile : TableRows {
  std::string label;
  std::vector<std::string> texts, dates;
  bool compress = false, withLevels = false;

  LoadOptions Options() const;
  std::string TableName(const std::string& file) const;  // that of the file where people name none
};
void AddTableOfFile(CLI::App& command, TableOfFile& table);
// What may be missing in the rows of a file.
void PrintGaps(const LoadedFile& loaded);
void PrintLoaded(const std::string& table, const LoadedFile& loaded, bool isCompressed);

}  // namespace zolt
