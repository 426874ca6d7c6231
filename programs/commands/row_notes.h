// Notes about rows in which a condition or program may not do what was intended.
#pragma once

#include <string>

#include "client/selection.h"
#include "row_language/mistakes.h"

namespace zolt {

// Prints what may not be intended in a condition that has selected these rows, such as missing values for
// price < 5, or in a program for them. Refuses an update after which columns would lack values because a
// calculation has no result.
void PrintNotes(const ServerAddress& server, const Selection& rows, const ParsedText& written);
// The same for a condition with which a table was loaded.
void PrintNotes(const ServerAddress& server, const std::string& table, const std::string& where);
// Refuses to purge rows that are only selected because a value is missing, since they can't be restored.
void CheckPurgesNoMissing(const ServerAddress& server, const Selection& rows, const ParsedText& written);

}  // namespace zolt
