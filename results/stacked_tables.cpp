/*
 * Builds one row layout that can hold result tables with different columns, then fills rows with
 * them. Measure collects columns and widths, Save and Merge bring together what several processes
 * have found, AddColumns turns the result into places in a row, and Write uses these places. All
 * of them share `columns`, so new columns mustn't turn up once AddColumns has run.
 */
#include "results/stacked_tables.h"

#include <algorithm>

#include "groups/serialization.h"
#include "results/table_records.h"
#include "runtime/text/strings.h"

namespace zolt {

// An addition may move the elements of `columns`, so a returned reference is valid only until the
// next call.
StackedTables::Column& StackedTables::Find(TextView name, bool isNumeric) {
  const auto found = std::ranges::find_if(columns, [&](const Column& column) {
    return column.isNumeric == isNumeric && IsSameName(column.name, name);
  });
  return found != columns.end() ? *found : columns.emplace_back(Column{Text(name), isNumeric});
}

void StackedTables::Measure(const QJTable& table) {
  if (table.Rows() == 0) return;
  for (const QJTabColumn& column : table.Columns()) {
    Column& place = Find(column.Name(), column.IsNumeric());
    // At least 1, even for numbers and for texts that are all empty, because AddColumns drops
    // columns of width 0.
    place.width = std::max({place.width, column.Width(), std::size_t{1}});
  }
  Column& name = Find(U"_TableName_", false);
  name.width = std::max(name.width, encoding.Encode(table.Name()).size());
}

void StackedTables::Save(std::vector<std::byte>& bytes) const {
  for (const Column& column : columns) {
    Append(bytes, std::vector(column.name.begin(), column.name.end()));
    Append(bytes, column.isNumeric);
    Append(bytes, column.width);
  }
}

Status StackedTables::Merge(std::span<const std::byte> bytes) {
  while (!bytes.empty()) {
    std::vector<QJChar> name;
    bool isNumeric;
    std::size_t width;
    if (!TakeValue(bytes, name) || !TakeValue(bytes, isNumeric) || !TakeValue(bytes, width)) {
      return ZOLT_E_INVALID_OPTION;
    }
    Column& mine = Find({name.data(), name.size()}, isNumeric);
    mine.width = std::max(mine.width, width);
  }
  return {};
}

void StackedTables::AddColumns(RowLayout& layout) {
  std::erase_if(columns, [](const Column& column) { return column.width == 0; });
  for (Column& column : columns) {
    column.place = column.isNumeric ? layout.AddNumVar(column.name)
                                    : layout.AddChrVar(column.name, static_cast<std::int64_t>(column.width));
  }
}

void StackedTables::Write(const QJTable& table, std::byte* rows, std::size_t rowLength) {
  // Places are looked up once per table name, so tables of the same name must have the same
  // columns in the same order.
  const auto [places, isNew] = placesOf.try_emplace(table.Name(), qjVarList::Namesakes::Keep);
  if (isNew) {
    for (const QJTabColumn& column : table.Columns()) {
      places->second.AddVar(Find(column.Name(), column.IsNumeric()).place);
    }
  }
  WriteRecords(table, 0, table.Rows(), {places->second, rowLength, encoding}, rows);
  const qjVar& name = Find(U"_TableName_", false).place;
  const std::string text = encoding.Encode(table.Name());
  for (std::size_t row = 0; row < table.Rows(); ++row, rows += rowLength) {
    std::ranges::copy(std::as_bytes(std::span(text)), rows + name.offset);
  }
}

}  // namespace zolt
