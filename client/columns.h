// What a table has: its columns, and how many rows. Failures are thrown, as by a connection.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "actions/stats/column_wire.h"
#include "client/selection.h"

namespace zolt {

struct ColumnInfo {
  QJPLIM_COLINFO record;
  Text label;
};

std::vector<ColumnInfo> AskColumnInfo(const ServerAddress& server, const std::string& table);
const ColumnInfo* FindColumn(const std::vector<ColumnInfo>& columns, TextView name);  // null without one
std::int64_t AskNumRows(const ServerAddress& server, const Selection& rows);

}  // namespace zolt
