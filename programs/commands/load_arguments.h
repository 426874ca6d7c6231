// Options and messages of commands that load files.
#pragma once

#include <string>
#include <vector>

#include "client/load.h"
#include "programs/commands/command.h"

namespace zolt {

// How to read ambiguous values of a file.
struct FileFormat {
  std::vector<std::string> dates, numbers;
  std::string decimalMark;

  LoadOptions Options() const;
};
void AddFileFormat(CLI::App& command, FileFormat& format);

// Options of a command that loads a file.
struct LoadArguments : TableRows, FileFormat {
  std::string label;
  std::vector<std::string> texts;
  bool compress = false, withLevels = false;

  LoadOptions Options() const;
  std::string TableName(const std::string& file) const;  // by default the name of the file
};
void AddLoadArguments(CLI::App& command, LoadArguments& table);
// Reports which lines were skipped, and how ambiguous and missing values were read.
void PrintGaps(const std::string& table, const LoadedFile& loaded);
// Reports a text that makes every row of a table long.
void PrintLongText(const std::string& column, std::int64_t bytes, bool isCompressed);
void PrintLoaded(const std::string& table, const LoadedFile& loaded, bool isCompressed);

// Says so if this user can't change a new table because its access keys couldn't be stored.
void PrintMissingKeys(const ServerAddress& server, const std::string& table);

}  // namespace zolt
