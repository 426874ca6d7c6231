// Names of the tables that commands create, and messages about them.
#pragma once

#include <CLI/CLI.hpp>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "client/columns.h"

namespace zolt {

// Names of new tables. They are checked before the command runs; existing tables are overwritten with
// --replace only.
class NewTableNames {
 public:
  // Registers an option whose value is the name of a new table, or with `endings` of several tables.
  static void Add(CLI::App& command, const CLI::Option* option,
                  const std::vector<std::string>& endings = {""});
  static void AddReplace(CLI::App& command);
  static void Clear() { Known().clear(); }

  static std::vector<std::string> In(const CLI::App& command);
  static void Check(const ServerAddress& server, const std::vector<std::string>& names);

  static inline bool mayReplace = false;

 private:
  static std::multimap<const CLI::App*, std::pair<const CLI::Option*, std::string>>& Known();
};

// Finds the columns that the server added to those of the source table. If a name was taken, the added column
// has another name, and the original one as its label.
class AddedColumns {
 public:
  AddedColumns(const ServerAddress& server, const std::string& table, const std::vector<Text>& carried);

  Text Front() const;
  Text Find(TextView name) const;  // empty if there is none

 private:
  std::vector<ColumnInfo> columns;
};

// A new table, and those of its columns that couldn't keep their names.
struct SavedTable {
  std::string name;
  std::vector<ColumnInfo> renamed;
};
// Renames temporary tables to their final names. Overwrites tables if --replace was given. Call it before the
// command prints its result, whose reader may end the command.
std::vector<SavedTable> SaveTables(const ServerAddress& server,
                                   const std::vector<std::pair<std::string, std::string>>& names);
void PrintSaved(const ServerAddress& server, const std::vector<SavedTable>& tables);
// Both, for commands that print no other result.
inline void SaveResult(const ServerAddress& server,
                       const std::vector<std::pair<std::string, std::string>>& names) {
  PrintSaved(server, SaveTables(server, names));
}
inline void SaveResult(const ServerAddress& server, const std::string& made, const std::string& name) {
  SaveResult(server, {{made, name}});
}

// Describes a table that the command has made or changed. If another client has dropped it since, or moved
// its rows to another table, the command hasn't failed: repeating it could add the rows twice.
template <typename Describe>
void DescribeIfKept(Describe describe) {
  try {
    describe();
  } catch (const RequestFailed&) {
  }
}

// Prints the size of a table, such as "guessed: 600 rows, 9 columns."
void PrintTableSize(const ServerAddress& server, const std::string& table);
// Memory for the rows of a compressed table, and for the same rows uncompressed: 0 if the table isn't
// compressed.
struct CompressedSize {
  double bytes = 0, plainBytes = 0;
};
CompressedSize AskCompressedSize(const ServerAddress& server, const std::string& table);
// Prints the memory that a compressed table uses.
void PrintMemory(const ServerAddress& server, const std::string& table);
// The columns of a table that couldn't keep their names, which they have as labels.
std::vector<ColumnInfo> AskRenamedColumns(const ServerAddress& server, const std::string& table);
void PrintRenamedColumns(const std::string& table, const std::vector<ColumnInfo>& columns);

}  // namespace zolt
