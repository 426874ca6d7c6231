// Notes about rows in which a condition or program may not do what was intended.
#pragma once

#include <string>

#include "client/selection.h"
#include "row_language/mistakes.h"

namespace zolt {

// Prints what may not be intended in a condition that selects these rows, or in a program for them, if the
// rows show that it matters. An update is refused instead if it would change rows that a note is about.
void PrintNotes(const ServerAddress& server, const Selection& rows, const ParsedText& written,
                bool isUpdate = false);
// The same for a condition with which a table was loaded.
void PrintNotes(const ServerAddress& server, const std::string& table, const std::string& where);

}  // namespace zolt
