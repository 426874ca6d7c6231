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

// Whether at least half of the values, if there are any, lie between -1 and 1, as 45% does.
bool AreMostlyShares(const ServerAddress& server, const std::string& table, const Text& column);

}  // namespace zolt
