// Notes about rows in which a condition or program may not do what was intended.
#pragma once

#include <string>

#include "client/selection.h"
#include "row_language/mistakes.h"

namespace zolt {

// What a command does with the selected rows. `load` has already read them. The last two can't be undone.
enum class UseOfRows { Loaded, Read, Delete, Purge, Update };

// Prints what may not be intended in a condition that selects these rows, or in a program for them, if the
// rows show that it matters. Refuses changes then, unless they are probably meant.
void PrintNotes(const ServerAddress& server, const Selection& rows, const ParsedText& written,
                UseOfRows use = UseOfRows::Read);
// The same for a condition with which a table was loaded.
void PrintNotes(const ServerAddress& server, const std::string& table, const std::string& where);

}  // namespace zolt
