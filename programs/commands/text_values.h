// Describes the values of columns, for checks of conditions and programs (SourceText::describe and hasRows).
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "client/connection.h"
#include "row_language/mistakes.h"

namespace zolt {

using HasRows = std::function<bool(const Text& clause)>;
using TextsOfColumn = std::function<TextValues(const KnownColumn&)>;

// Tells whether one of these tables has rows that a clause selects. Some may lack columns of the clause.
HasRows HasRowsIn(const ServerAddress& server, const std::vector<std::string>& tables);
TextValues DescribeTexts(const KnownColumn& column, const HasRows& hasRows);
TextsOfColumn TextsInTables(const ServerAddress& server, std::vector<std::string> tables);

}  // namespace zolt
