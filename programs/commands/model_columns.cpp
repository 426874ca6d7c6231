#include "programs/commands/model_columns.h"

#include <stdexcept>

#include "client/columns.h"
#include "client/groups.h"
#include "programs/commands/column_statistic.h"
#include "programs/commands/messages.h"
#include "programs/commands/terminal.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

// Whether a column may number the rows: 'zolt load' gives these names to a first column without a heading,
// which other programs write.
bool MayNumberRows(const Text& name) { return name == U"column1" || name == U"row"; }

}  // namespace

std::vector<Text> ChooseInputs(const ServerAddress& server, const TableRows& rows, const Text& target) {
  constexpr std::int64_t kFewTexts = 20;
  std::vector<Text> names, inputs;  // names: texts and numbers that may only name the rows
  for (const ColumnInfo& column : AskColumnInfo(server, rows.table)) {
    const Text name(FieldText(column.record.name));
    if (IsSameName(name, target)) continue;
    inputs.push_back(name);
    if (column.record.type != QJPLIM_COLINFO::kNumeric || MayNumberRows(name)) names.push_back(name);
  }
  if (names.empty()) return {};
  const std::int64_t count = AskNumRows(server, rows.Selected());
  std::string left;
  for (const DistinctInGroup& all : AskDistinct(server, rows.Selected(), names)) {
    for (const DistinctValues& found : all.columns) {
      const bool isOften = MayNumberRows(found.column)
                               ? found.distinct < count
                               : 2 * found.distinct <= count - found.missing || found.distinct <= kFewTexts;
      if (isOften) continue;
      left += (left.empty() ? "" : ", ") + Encode(found.column);
      std::erase_if(inputs, [&](const Text& name) { return IsSameName(name, found.column); });
    }
  }
  NoteCategories(server, rows.table, inputs);
  if (left.empty()) return {};
  if (inputs.empty()) {
    throw std::runtime_error("There are no usable inputs: all other columns name or number the rows.");
  }
  PrintInfo("Not used as inputs, because they name or number the rows: " + WithoutControls(left) +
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
