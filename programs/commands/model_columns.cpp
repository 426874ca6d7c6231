#include "programs/commands/model_columns.h"

#include <stdexcept>

#include "client/columns.h"
#include "client/groups.h"
#include "programs/commands/text_table.h"
#include "runtime/text/strings.h"

namespace zolt {

std::vector<Text> ChooseInputs(const ServerAddress& server, const TableRows& rows, const Text& target) {
  constexpr std::int64_t kFewTexts = 20;
  // The name of a first column that has none in its file: R writes row numbers there.
  constexpr TextView kRowNumbers = U"column1";
  std::vector<Text> checked, inputs;
  for (const ColumnInfo& column : AskColumnInfo(server, rows.table)) {
    const Text name(FieldText(column.record.name));
    if (IsSameName(name, target)) continue;
    inputs.push_back(name);
    if (column.record.type != QJPLIM_COLINFO::kNumeric || IsSameName(name, kRowNumbers))
      checked.push_back(name);
  }
  if (checked.empty()) return {};
  const std::int64_t count = AskNumRows(server, rows.Selected());
  std::string texts;
  bool hasRowNumbers = false;
  for (const DistinctInGroup& all : AskDistinct(server, rows.Selected(), checked)) {
    for (const DistinctValues& found : all.columns) {
      const bool mayCount = IsSameName(found.column, kRowNumbers);
      const bool isOften = 2 * found.distinct <= count - found.missing || found.distinct <= kFewTexts;
      if (mayCount ? found.distinct < count : isOften) continue;
      if (mayCount) {
        hasRowNumbers = true;
      } else {
        texts += (texts.empty() ? "" : ", ") + Encode(found.column);
      }
      std::erase_if(inputs, [&](const Text& name) { return IsSameName(name, found.column); });
    }
  }
  if (texts.empty() && !hasRowNumbers) return {};
  if (inputs.empty()) {
    throw std::runtime_error(
        "There are no usable inputs: all other columns contain texts that differ in most rows.");
  }
  if (!texts.empty()) {
    PrintInfo("Not used as inputs, because their texts differ in most rows: " + WithoutControls(texts) +
              ". To use them, name all inputs explicitly.");
  }
  if (hasRowNumbers) {
    PrintInfo("Not used as an input, because it numbers the rows: " + Encode(kRowNumbers) +
              ". To use it, name all inputs explicitly.");
  }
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
