/*
 * Turns the format texts of a request into one record per column. BuildFormatList takes one text
 * for each column and lets RequestedFormat parse it, which falls back on OwnFormat.
 * CheckFormatCompat is a separate step for a format that has been looked up.
 */
#include "tables/columns/formats.h"

#include "runtime/text/strings.h"

namespace zolt {
namespace {

constexpr std::int32_t kBestWidth = 12;

// BEST12. is the default for numbers.
bool IsRaw(const FormatText& format, bool numeric) {
  return numeric && format.name == U"BEST" && (format.width == 0 || format.width == kBestWidth);
}

}  // namespace

FormatRecord OwnFormat(const ColumnFormat& column) {
  return {column.name, column.width, column.w, column.d, !column.formatted, column.isClass, true};
}

FormatRecord RequestedFormat(TextView text, const ColumnFormat& column) {
  const auto format = StripFormat(text, column.numeric);
  if (!format) return OwnFormat(column);
  // COMMA10.2 gives width 10, w 10 and d 2. A text without a width takes the column's width but
  // leaves w at 0.
  return {format->name,
          format->width > 0 ? format->width : column.width,
          format->width,
          format->decimals,
          IsRaw(*format, column.numeric),
          column.isClass};
}

std::vector<FormatRecord> BuildFormatList(TextView texts, std::span<const ColumnFormat> columns, bool force) {
  std::vector<FormatRecord> records;
  for (const ColumnFormat& column : columns) {
    // Taken even if it's empty, so that texts and columns stay in step.
    const TextView text = TakeName(texts);
    if (text.empty()) {
      records.push_back(force ? OwnFormat(column) : FormatRecord{});
    } else {
      records.push_back(RequestedFormat(text, column));
    }
  }
  return records;
}

Status CheckFormatCompat(QJJournal* journal, const Format* format, TextView formatName, bool numericColumn,
                         TextView columnName) {
  // This test must come first, because a column without a format has no `format` either.
  if (formatName.empty()) return {};
  if (!format)
    return journal ? journal->Report(ZOLT_E_FORMAT_NOT_FOUND, {formatName}) : ZOLT_E_UNKNOWN_FORMAT;
  if (format->IsNumeric() == numericColumn) return {};
  if (!journal) return numericColumn ? ZOLT_E_TEXT_FORMAT : ZOLT_E_NUMERIC_FORMAT;
  return journal->Report(numericColumn ? ZOLT_E_TEXT_FORMAT_OF_NUMBER : ZOLT_E_NUMERIC_FORMAT_OF_TEXT,
                         {formatName, columnName});
}

}  // namespace zolt
