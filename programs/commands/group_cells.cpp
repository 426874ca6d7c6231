#include "programs/commands/group_cells.h"

#include "client/columns.h"
#include "host/api/formats.h"
#include "programs/commands/shown_numbers.h"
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
    const GroupColumn column(word);
    const ColumnInfo* const its = FindColumn(columns, Decode(column.name));
    areTexts.push_back(its && its->record.type != QJPLIM_COLINFO::kNumeric);
    arePercentages.push_back(TextTable::IsForPeople() && its && column.format.empty() &&
                             IsPercentage(FieldText(its->record.formatName), its->record.formatDecimals));
  }
}

std::string GroupCells::Show(std::size_t column, std::string_view value) const {
  if (column < areTexts.size() && areTexts[column]) return ShownValue(value, false);
  const auto number =
      column < arePercentages.size() && arePercentages[column] ? TextToNumber(value) : std::nullopt;
  return number ? PercentageText(*number) : ShownValue(value, true);
}

std::vector<std::string> GroupCells::Show(const std::vector<std::string>& keys) const {
  std::vector<std::string> cells;
  for (std::size_t i = 0; i < keys.size(); ++i) cells.push_back(Show(i, keys[i]));
  return cells;
}

}  // namespace zolt
