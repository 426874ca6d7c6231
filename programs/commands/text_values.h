// Describes the values of columns, for checks of conditions and programs (SourceText::describe and hasRows).
#pragma once

#include <functional>
#include <set>
#include <string>
#include <vector>

#include "client/connection.h"
#include "client/csv_column.h"
#include "row_language/mistakes.h"

namespace zolt {

using HasRows = std::function<bool(const Text& clause)>;
using TextsOfColumn = std::function<TextValues(const KnownColumn&)>;
using FirstTexts = std::function<std::vector<std::string>(const Text& column, std::size_t count)>;

// Tells whether one of these tables has rows that a clause selects. Some may lack columns of the clause.
HasRows HasRowsIn(const ServerAddress& server, const std::vector<std::string>& tables);
TextValues DescribeTexts(const KnownColumn& column, const HasRows& hasRows, const FirstTexts& firstTexts);
TextsOfColumn TextsInTables(const ServerAddress& server, std::vector<std::string> tables);

// The texts in the first rows of a table.
std::vector<std::string> ReadFirstTexts(const ServerAddress& server, const std::string& table,
                                        const Text& column, std::size_t count = 1000);
// What `load` would find in a column with these texts. Each is there once, since markers such as - are
// repeated.
CsvColumnStatistics ReadAsFields(const std::set<std::string>& texts);
bool AreMostlyNumbers(const CsvColumnStatistics& fields);
// Finds out whether texts are dates, maybe beside others such as k.A. Versions such as 1.9.4 show
// that 1.10.12 isn't one, and 20.04.6 that 22.04.10 isn't.
void FindDates(const std::set<std::string>& texts, const Text& column, TextValues& found);

}  // namespace zolt
