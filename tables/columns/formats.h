// Display formats of the columns in a request.
#pragma once

#include <span>
#include <vector>

#include "host/api/formats.h"
#include "host/api/kernel.h"

namespace zolt {

// The column's own format.
struct ColumnFormat {
  bool numeric = true;
  Text name;               // without width, such as BEST, $ or DATE
  std::int32_t width = 0;  // of a formatted value
  std::int32_t w = 0;      // width in the format's text; 0 if it had none
  std::int32_t d = 0;
  bool formatted = false;  // values are grouped by their formatted texts
  bool isClass = false;
};

// The format in which a request shows a column.
struct FormatRecord {
  Text name;  // empty: no format was requested
  std::int32_t width = 0;
  std::int32_t w = 0;
  std::int32_t d = 0;
  bool raw = false;  // formatting isn't needed, because different values have different texts
  bool isClass = false;
  bool isOwn = false;  // the column's own format, not one from the request
};

FormatRecord OwnFormat(const ColumnFormat& column);

// Parses the format text of a request, such as COMMA10.2. Returns the column's own format if the text is
// malformed.
FormatRecord RequestedFormat(TextView text, const ColumnFormat& column);

// Parses a list of format texts, each terminated by NUL, in the order of the columns. Columns without an
// entry get no format, or their own if `force` is set.
std::vector<FormatRecord> BuildFormatList(TextView texts, std::span<const ColumnFormat> columns, bool force);

// Checks that a format was found and suits its column. Failures are journaled; without a journal other status
// codes are returned.
Status CheckFormatCompat(QJJournal* journal, const Format* format, TextView formatName, bool numericColumn,
                         TextView columnName);

}  // namespace zolt
