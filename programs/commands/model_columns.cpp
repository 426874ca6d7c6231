#include "programs/commands/model_columns.h"

#include <stdexcept>

#include "client/columns.h"
#include "client/groups.h"
#include "programs/commands/text_table.h"
#include "runtime/text/strings.h"

namespace zolt {

std::vector<Text> ChooseInputs(const ServerAddress& server, const TableRows& rows, const Text& target) {
  constexpr std::int64_t kFewTexts = 20;
  std::vector<Text> texts, inputs;
  for (const ColumnInfo& column : AskColumnInfo(server, rows.table)) {
    const Text name(FieldText(column.record.name));
    if (IsSameName(name, target)) continue;
    inputs.push_back(name);
    if (column.record.type != QJPLIM_COLINFO::kNumeric) texts.push_back(name);
  }
  if (texts.empty()) return {};
  const std::int64_t count = AskNumRows(server, rows.Selected());
  std::string left;
  for (const DistinctInGroup& all : AskDistinct(server, rows.Selected(), texts)) {
    for (const DistinctValues& found : all.columns) {
      const bool isOften = 2 * found.distinct <= count - found.missing || found.distinct <= kFewTexts;
      if (isOften) continue;
      left += (left.empty() ? "" : ", ") + Encode(found.column);
      std::erase_if(inputs, [&](const Text& name) { return IsSameName(name, found.column); });
    }
  }
  if (left.empty()) return {};
  if (inputs.empty()) {
    throw std::runtime_error(
        "There are no usable inputs: all other columns contain texts that differ in most rows.");
  }
  PrintInfo("Not used as inputs, because their texts differ in most rows: " + WithoutControls(left) +
            ". To use them, name all inputs explicitly.");
  return inputs;
}

TargetValues AskTargetValues(const ServerAddress& server, const TableRows& rows, const Text& target) {
  const std::vector<ColumnInfo> columns = AskColumnInfo(server, rows.table);
  const ColumnInfo* const found = FindColumn(columns, target);
  const std::vector<Text> names{target};  // also reports an unknown column
  const auto groups = AskDistinct(server, rows.Selected(), names, {}, TargetValues::kMost);
  return {.areTexts = found && found->record.type != QJPLIM_COLINFO::kNumeric,
          .distinct = groups.empty() ? 0 : groups[0].columns.at(0).distinct,
          .rows = AskNumRows(server, rows.With({target}))};
}

}  // namespace zolt
