// Tables that commands leave behind.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "client/statistics.h"

namespace zolt {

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

// Gives temporary tables their names, and tells which columns couldn't have theirs.
void KeepMade(const ServerAddress& server, const std::vector<std::pair<std::string, std::string>>& names);
inline void KeepMade(const ServerAddress& server, const std::string& made, const std::string& name) {
  KeepMade(server, {{made, name}});
}

// The same for the columns of any new table.
void TellNames(const ServerAddress& server, const std::string& table);
void TellName(TextView wanted, TextView name, const std::string& table = {});

}  // namespace zolt
