// Tables that commands leave behind.
#pragma once

#include <CLI/CLI.hpp>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "client/columns.h"

namespace zolt {

// The names of new tables. They are looked up before the work, and nothing that has one goes unless people
// say
// --replace.
class NewNames {
 public:
  // An option whose word is such a name. Where a command makes several tables it adds endings.
  static void Add(CLI::App& command, const CLI::Option* option,
                  const std::vector<std::string>& endings = {""});
  static void AddReplace(CLI::App& command);

  static std::vector<std::string> In(const CLI::App& command);
  static void Check(const ServerAddress& server, const std::vector<std::string>& names);

  static inline bool mayReplace = false;

 private:
  static std::multimap<const CLI::App*, std::pair<const CLI::Option*, std::string>>& Known();
};

// What the server has put beside the columns that came along. Where one of these has the name of an answer,
// the answer has another one, and its own as a label.
class AddedColumns {
 public:
  AddedColumns(const ServerAddress& server, const std::string& table, const std::vector<Text>& carried);

  Text Front() const;
  Text Find(TextView name) const;  // empty when there is none

 private:
  std::vector<ColumnInfo> columns;
};

// Gives temporary tables their names, in the place of others if these may go, and tells which columns
// couldn't have theirs.
void KeepMade(const ServerAddress& server, const std::vector<std::pair<std::string, std::string>>& names);
inline void KeepMade(const ServerAddress& server, const std::string& made, const std::string& name) {
  KeepMade(server, {{made, name}});
}

// One line about a table that a command has made or changed: "guessed: 600 rows, 9 columns."
void TellTable(const ServerAddress& server, const std::string& table);
// The memory for the rows of a compressed table, and what they would take otherwise: 0 for other tables.
struct CompressedSize {
  double bytes = 0, plainBytes = 0;
};
CompressedSize AskCompressedSize(const ServerAddress& server, const std::string& table);
void TellSizes(const ServerAddress& server, const std::string& table);
// The same for the columns of any new table.
void TellNames(const ServerAddress& server, const std::string& table);
void TellName(TextView wanted, TextView name, const std::string& table = {});

}  // namespace zolt
