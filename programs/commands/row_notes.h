// Notes about rows in which a condition or program may not do what was intended.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "client/selection.h"
#include "row_language/mistakes.h"

namespace zolt {

// What a command does with the rows that a condition selects. Those of `Load` are in the table already, and
// those of `Delete` can be restored.
enum class UseOfRows { Load, Read, Count, Delete, Change, Purge };

// A sentence about a condition that is true for all rows or for none.
std::string SameForAll(bool truth);
// Prints what may not be intended in a condition that has selected these rows, such as missing values for
// price < 5, or in a program for them. Refuses to change rows that are only selected because a calculation
// has no result, to purge those that lack any value, and updates after which columns would lack values
// because a calculation has no result.
void PrintNotes(const ServerAddress& server, const Selection& rows, const ParsedText& written,
                UseOfRows use = UseOfRows::Read);
// The same for a condition with which a table was loaded.
void PrintNotes(const ServerAddress& server, const std::string& table, const std::string& where);
// Updates rows if there is nothing to print about them. That needs a single request. Returns the number of
// rows, or nothing if none was changed.
std::optional<std::int64_t> UpdateWithoutNotes(const ServerAddress& server, const Selection& rows,
                                               const ParsedText& written);

}  // namespace zolt
