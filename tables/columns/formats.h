// In which display format a request sees a column.
#pragma once

#include <span>
#include <vector>

#include "host/api/formats.h"
#include "host/api/kernel.h"

namespace zolt {

// What a column says about itself.
struct ColumnFormat {
  bool numeric = true;
  Text name;               // without width: BEST, $, DATE
  std::int32_t width = 0;  // of a formatted value
  std::int32_t w = 0;      // as the format was written, 0 when it had none
  std::int32_t d = 0;
  bool formatted = false;  // values are grouped by their text, not as they are
  bool isClass = false;
};

struct FormatRecord {
  Text name;  // empty: the request asks for no format
  std::int32_t width = 0;
  std::int32_t w = 0;
  std::int32_t d = 0;
  bool raw = false;  // the text tells no more than the value, which needs no formatting
  bool isClass = false;
  bool isOwn = false;  // that of the column, for which the request hasn't asked
};

FormatRecord OwnFormat(const ColumnFormat& column);

// The format that a request gives as text, such as COMMA10.2; the column's own one where the text is
// malformed.
FormatRecord RequestedFormat(TextView text, const ColumnFormat& column);

// From a list of format texts, each ended by a NUL, in the order of the columns. A column with an empty entry
// or none gets no format, or its own one when `force` is set.
std::vector<FormatRecord> BuildFormatList(TextView texts, std::span<const ColumnFormat> columns, bool force);

// Whether a format was found and suits its column. Failures are journaled, or without a journal have codes of
// their own.
Status CheckFormatCompat(QJJournal* journal, const Format* format, TextView formatName, bool numericColumn,
                         TextView columnName);

}  // namespace zolt
