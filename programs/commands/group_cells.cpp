#include "programs/commands/group_cells.h"

#include <algorithm>

#include "client/columns.h"
#include "programs/commands/words.h"
#include "runtime/text/strings.h"

namespace zolt {

std::vector<Heading> GroupingHeadings(const std::vector<std::string>& by) {
  std::vector<Heading> headings;
  for (const std::string& column : by) headings.push_back({GroupColumn(column).name});
  return headings;
}

std::string ShownValue(std::string_view value, bool isNumber) {
  return isNumber ? Trimmed(value) : std::string(TrimRight(value));
}

GroupCells::GroupCells(const ServerAddress& server, const std::string& table,
                       const std::vector<std::string>& by) {
  if (by.empty()) return;
  const std::vector<ColumnInfo> columns = AskColumnInfo(server, table);
  for (const std::string& word : by) {
    const Text name = Decode(GroupColumn(word).name);
    areTexts.push_back(std::ranges::any_of(columns, [&](const ColumnInfo& column) {
      return column.record.type != QJPLIM_COLINFO::kNumeric &&
             IsSameName(FieldText(column.record.name), name);
    }));
  }
}

std::vector<std::string> GroupCells::Show(const std::vector<std::string>& keys) const {
  std::vector<std::string> cells;
  for (std::size_t i = 0; i < keys.size(); ++i) cells.push_back(Show(i, keys[i]));
  return cells;
}

}  // namespace zolt
