// Notes about rows in which a condition or program may not do what was intended.
#pragma once

#include <string>

#include "client/selection.h"
#include "row_language/mistakes.h"

namespace zolt {

// Prints what may not be intended in a condition that selects these rows, or in a program for them, if the
// rows show that it matters. Fails if `update`, which may be this program, changes rows that a note is about.
void PrintNotes(const ServerAddress& server, const Selection& rows, const ParsedText& written,
                const ParsedText* update = nullptr);
// The same for a condition with which a table was loaded.
void PrintNotes(const ServerAddress& server, const std::string& table, const std::string& where);

}  // namespace zolt
