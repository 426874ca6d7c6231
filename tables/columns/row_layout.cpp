/*
 * Describes rows whose columns have fixed offsets, and writes such rows. For columns that a client
 * describes, FitInto checks the bounds and CompleteColumns derives what is missing. For new
 * tables, RowLayout appends one column after another, and RowWriter then fills the rows. The
 * writer copies the offsets when it is constructed, so the layout must be complete by then.
 */
#include "tables/columns/row_layout.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace zolt {
namespace {

std::int64_t UsualWidth(const qjVar& column) {
  constexpr std::int64_t kNumberWidth = 12;
  if (!column.format.empty() && column.formatW > 0) return column.formatW;
  return column.type == qjVar::kNumeric ? kNumberWidth : column.length;
}

// A numeric column has as many values as fit before the next column, if that is also the next one in the
// list. The last column needs space for more than two values, since rows may end with padding.
std::int32_t CountValues(const std::vector<std::int64_t>& offsets, std::int64_t from, std::int64_t to,
                         bool isLast) {
  // `offsets` must be sorted. With offsets 0 and 24 the first column has 24 / 8 = 3 values. If the
  // last column starts at 24, a row of 40 bytes leaves 16 and counts as one value, while 48 bytes
  // leave 24 and give 3.
  const auto next = std::ranges::upper_bound(offsets, from);
  if (isLast ? next != offsets.end() || to - from <= 16 : next == offsets.end() || *next != to) return 1;
  return static_cast<std::int32_t>((to - from) / 8);
}

}  // namespace

qjVar NumericColumn(TextView name) {
  qjVar var;
  var.name = name;
  var.format = U"BEST";
  return var;
}

qjVar CharacterColumn(TextView name, std::int64_t width) {
  qjVar var;
  var.type = qjVar::kCharacter;
  var.name = name;
  var.length = width;
  var.format = U"$";
  var.formatWidth = width;
  var.formatW = static_cast<std::int32_t>(width);
  return var;
}

bool FitInto(const qjVarList& columns, std::int64_t rowLength) {
  const auto fits = [rowLength](const qjVar& column) {
    const bool hasLength =
        column.type == qjVar::kNumeric ? column.length == sizeof(double) : column.length > 0;
    const std::int64_t widest = std::max<std::int64_t>(column.length, FormatText::kLargestWidth);
    // Comparing with the difference avoids the sum of offset and length, which could overflow for
    // a huge length.
    return hasLength && column.offset >= 0 && column.length <= rowLength - column.offset &&
           column.formatWidth <= widest && column.formatW <= widest;
  };
  return !columns.empty() && std::cmp_less_equal(rowLength, RowLayout::kLongestRow) &&
         std::all_of(columns.begin(), columns.end(), fits);
}

qjVarList CompleteColumns(const qjVarList& received, std::int32_t recordLength, bool plainTexts) {
  std::vector<std::int64_t> offsets;
  for (const qjVar& column : received) offsets.push_back(column.offset);
  std::ranges::sort(offsets);

  qjVarList columns(qjVarList::Namesakes::Keep);
  for (std::size_t i = 0; i < received.size(); ++i) {
    const bool isLast = i + 1 == received.size();
    qjVar column = received[i];
    column.tag = static_cast<std::int32_t>(i) + 1;
    if (columns.FindName(column.name)) {  // otherwise only the first one could be found by its name
      // The label preserves the received name, unless the column came with a label of its own.
      if (column.label.empty()) column.label = column.name;
      column.name = UniqueName(column.name, [&](TextView name) { return columns.FindName(name) != nullptr; });
    }
    if (column.formatWidth < 1) column.formatWidth = UsualWidth(column);
    if (column.type != qjVar::kNumeric) {
      if (!plainTexts) column.measure = 1;
    } else {
      // The neighbour in the list, which needn't be the neighbour in the row. CountValues compares
      // both.
      const std::int64_t next = isLast ? recordLength : received[i + 1].offset;
      const std::int32_t values = CountValues(offsets, column.offset, next, isLast);
      if (values > 1) column.attrA = values;
    }
    columns.AddVar(std::move(column));
  }
  return columns;
}

std::int64_t CountValues(const qjVarList& columns, const qjVar& column, std::size_t rowLength) {
  if (column.type != qjVar::kNumeric || column.offset < 0 || column.attrA <= 1) return 1;
  auto end = static_cast<std::int64_t>(rowLength);
  for (const qjVar& other : columns) {
    if (other.offset > column.offset) end = std::min<std::int64_t>(end, other.offset);
  }
  // Limits attrA to the space before the next higher offset. With attrA 5 at offset 8 and another
  // column at 32, (32 - 8) / 8 = 3 values remain.
  return std::clamp<std::int64_t>(column.attrA, 1, std::max<std::int64_t>((end - column.offset) / 8, 1));
}

const qjVar& RowLayout::AddVar(qjVar var, const ColumnName& name, std::int64_t values) {
  constexpr std::size_t kAlignment = 8;
  // The name is compared with the columns added so far, so this must precede the call that adds
  // the column.
  SetUniqueName(name, *columns, var);
  var.offset = static_cast<std::int32_t>(length);
  var.tag = static_cast<std::int32_t>(columns->size()) + 1;
  if (values > 1) var.attrA = static_cast<std::int32_t>(values);
  const auto bytes = static_cast<std::size_t>(var.length * values);
  // A text of 10 bytes occupies 16, but its length remains 10. The next column starts after the
  // padding.
  length += (bytes + kAlignment - 1) / kAlignment * kAlignment;
  return columns->AddVar(std::move(var));
}

const qjVar& RowLayout::AddRawVar(const qjVar& source, const FormatRecord& format, std::int64_t values) {
  qjVar var = source;
  var.measure = var.role = 0;  // class levels belong to the source table, roles to a model
  // Without a requested format the column keeps that of its source.
  if (!format.name.empty()) {
    var.format = format.name;
    var.formatWidth = format.width;
    var.formatW = format.w;
    var.formatD = format.d;
  }
  return AddVar(var, var.name, values);
}

const qjVar& RowLayout::AddFormattedVar(const qjVar& source, const FormatRecord& format) {
  return AddChrVar(WithSuffix(source.name, U"_f"), format.name.empty() ? source.formatWidth : format.width);
}

RowWriter::RowWriter(const RowLayout& layout) : rowLength(layout.RowLength()) {
  for (const qjVar& column : *layout.Columns()) {
    fields.push_back({static_cast<std::size_t>(column.offset), static_cast<std::size_t>(column.length)});
  }
  // As if a row had just been finished: the first NextField then starts a new one.
  next = fields.size();
}

std::vector<std::byte> RowWriter::Take() {
  // After View the memory may be longer than the rows added since, so it is cut to their size.
  // Call this between complete rows, because a started row can't be continued in the new memory.
  rows.resize(std::exchange(size, 0));
  return std::exchange(rows, {});
}

RowWriter& RowWriter::Add(std::string_view text) {
  const std::span<std::byte> field = NextField();
  const auto bytes = std::as_bytes(std::span(text)).first(std::min(text.size(), field.size()));
  // The rest must be overwritten even in old memory, since after View it still contains earlier
  // rows.
  std::ranges::fill(std::ranges::copy(bytes, field.begin()).out, field.end(), std::byte{' '});
  return *this;
}

}  // namespace zolt
