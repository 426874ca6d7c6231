// Describes the texts of columns, for checks of conditions and programs (SourceText::describe).
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "client/connection.h"
#include "row_language/mistakes.h"

namespace zolt {

using TextsOfColumn = std::function<TextValues(const KnownColumn&)>;

TextsOfColumn TextsInTables(const ServerAddress& server, std::vector<std::string> tables);
// Whether a table has rows that a clause selects (SourceText::hasRows).
std::function<bool(const Text& clause)> HasRowsIn(const ServerAddress& server, const std::string& table);
TextsOfColumn TextsInFile(const std::string& path);  // a CSV file
// Whether a column of a CSV file has no other values than 0 and 1.
bool AreTruthsInFile(const std::string& path, TextView column);

}  // namespace zolt
