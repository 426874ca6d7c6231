// Columns and number of rows of a table. Errors are thrown as by Connection.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "actions/stats/column_wire.h"
#include "client/selection.h"

namespace zolt {

// A column of a table.
struct ColumnInfo {
  QJPLIM_COLINFO record;
  Text label;
};

std::vector<ColumnInfo> AskColumnInfo(const ServerAddress& server, const std::string& table);
const ColumnInfo* FindColumn(const std::vector<ColumnInfo>& columns, TextView name);  // null if not found
std::int64_t AskNumRows(const ServerAddress& server, const Selection& rows);
// Number of these rows that have no value in one of the columns.
std::int64_t AskNumMissing(const ServerAddress& server, Selection rows, const std::vector<Text>& columns);

// The largest value without its sign, or 0 if there is none.
double AskLargest(const ServerAddress& server, const std::string& table, const Text& column);

// The largest number that may be a share beside percentages up to this one. 1.2 is 120% beside 45%, but
// rather 1.2% beside 0.5%.
double LargestShare(double percentage);
// Whether the values may be shares beside percentages up to this one: at least half lie between -1 and 1, and
// few are too large.
bool AreMostlyShares(const ServerAddress& server, const std::string& table, const Text& column,
                     double percentage);

}  // namespace zolt
