/*
 * Copies cells of a result table into rows of fixed length, one column after the other.
 * LayOutRecords derives a matching layout from the table, while WriteRecords takes a layout with
 * the same order of columns and fills each cell at the offset given there. Texts go through
 * WriteTexts, which converts them if need be, and WriteText, which fits them to the column.
 */
#include "results/table_records.h"

#include <algorithm>
#include <cstring>

namespace zolt {
namespace {

// Fills exactly `width` bytes: "ab" in a column of width 5 becomes two letters and three blanks.
void WriteText(std::string_view text, const Transcoder& encoding, std::byte* target, std::size_t width) {
  const std::string_view whole = encoding.Cut(text, width);
  std::memcpy(target, whole.data(), whole.size());
  std::fill_n(target + whole.size(), width - whole.size(), std::byte{' '});
}

void WriteTexts(const QJTabColumn& column, std::size_t firstRow, std::size_t count,
                const RecordFormat& format, std::byte* target, std::size_t width) {
  for (std::size_t row = firstRow; row < firstRow + count; ++row, target += format.rowLength) {
    const std::string_view text = column.TextAt(row);
    if (format.encoding.Id() == kUtf8) {
      WriteText(text, format.encoding, target, width);
    } else {
      const Text wide = FromUtf8(text);
      WriteText(format.encoding.Encode(wide), format.encoding, target, width);
    }
  }
}

}  // namespace

RowLayout LayOutRecords(const QJTable& table) {
  RowLayout layout;
  for (const QJTabColumn& column : table.Columns()) {
    if (column.IsNumeric()) {
      layout.AddNumVar(column.Name());
    } else {
      // A column in which all texts are empty still gets one byte.
      layout.AddChrVar(column.Name(), static_cast<std::int64_t>(std::max(column.Width(), std::size_t{1})));
    }
  }
  return layout;
}

void WriteRecords(const QJTable& table, std::size_t firstRow, std::size_t count, const RecordFormat& format,
                  std::byte* target) {
  auto place = format.columns.begin();
  for (const QJTabColumn& column : table.Columns()) {
    const qjVar& var = *place;
    ++place;
    std::byte* cell = target + var.offset;
    if (!column.IsNumeric()) {
      WriteTexts(column, firstRow, count, format, cell, static_cast<std::size_t>(var.length));
      continue;
    }
    for (const double number : column.Numbers().subspan(firstRow, count)) {
      // With memcpy, the cell needn't be aligned for a double.
      std::memcpy(cell, &number, sizeof number);
      cell += format.rowLength;
    }
  }
}

}  // namespace zolt
