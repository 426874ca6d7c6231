// Reads the texts of columns, to explain what they contain.
#pragma once

#include <set>
#include <string>

#include "client/connection.h"
#include "client/csv_column.h"

namespace zolt {

constexpr std::size_t kFirstRows = 1000;

// The different texts in the first rows that have one, and meet a condition. Empty if the column has numbers.
std::set<std::string> ReadFirstTexts(const ServerAddress& server, const std::string& table,
                                     const Text& column, const std::string& where = "");
// What `load` would find in a column with these texts. Each counts once, since markers such as - are
// repeated.
CsvColumnStatistics ReadAsFields(const std::set<std::string>& texts);

}  // namespace zolt
