// Result tables as a server sends them, and the actions that answer with them. Failures are thrown, as by a
// connection.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "client/connection.h"
#include "host/api/results.h"

namespace zolt {

// Nothing when there is no table.
std::optional<QJTable> ReadQJTab(Connection& connection);
// A set without names, its tables whole.
std::vector<QJTable> ReadQJTabs(Connection& connection);

enum class Packing { Compress = 80, Uncompress = 81 };

struct PackedTable {
  QJTable report;
  std::string copy;  // the name of a temporary table; none when the table was as wanted before
};

PackedTable AskPacking(const ServerAddress& server, std::string_view table, Packing packing);

}  // namespace zolt
