// Options and messages of commands that load files.
#pragma once

#include <string>
#include <vector>

#include "client/load.h"
#include "programs/commands/command.h"

namespace zolt {

// Options of a command that loads a file.
struct LoadArguments : TableRows {
  std::string label;
  std::vector<std::string> texts, dates;
  bool compress = false, withLevels = false;

  LoadOptions Options() const;
  std::string TableName(const std::string& file) const;  // by default the name of the file
};
void AddLoadArguments(CLI::App& command, LoadArguments& table);
// Reports missing values and fields.
void PrintGaps(const LoadedFile& loaded);
void PrintLoaded(const std::string& table, const LoadedFile& loaded, bool isCompressed);

// Says so if this user can't change a new table because its access keys couldn't be stored.
void PrintMissingKeys(const ServerAddress& server, const std::string& table);

}  // namespace zolt
