#include "programs/commands/command.h"

namespace zolt {

Selection TableRows::Selected(const std::vector<std::string>& by) const {
  return {.table = table, .where = Decode(where), .by = {.columns = Decode(by)}};
}

void AddRows(CLI::App& command, TableRows& rows) {
  command.add_option("table", rows.table)->required();
  command.add_option("--where", rows.where, "Which rows: price > 100 and kind = 'new'");
}

}  // namespace zolt
