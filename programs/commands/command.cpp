#include "programs/commands/command.h"

namespace zolt {

Selection TableRows::Selected(const std::vector<std::string>& by) const {
  return {.table = table, .where = Decode(where), .by = {.columns = Decode(by)}};
}

void AddRows(CLI::App& command, TableRows& rows) {
  command.add_option("table", rows.table)->required();
  AddWhere(command, rows.where);
}

void AddWhere(CLI::App& command, std::string& where) {
  command.add_option("--where", where, "Which rows: price > 100 and kind = 'new'");
}

}  // namespace zolt
