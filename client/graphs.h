// Rows as a graph. Failures are thrown, as by a connection.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "actions/graphs/wire.h"
#include "client/selection.h"

namespace zolt {

struct GraphReply {
  // Names of temporary tables; empty for those that weren't made.
  std::array<std::string, static_cast<std::size_t>(GraphTable::Count)> tables;
  std::int64_t hypergroups;  // of the last group when rows are grouped

  const std::string& operator[](GraphTable table) const { return tables[static_cast<std::size_t>(table)]; }
};
GraphReply ReadGraph(Connection& connection, bool countsTables);

// Each row links the values that it has in some columns.
struct LinkQuestion {
  std::vector<Text> columns{};  // all texts when none is named
  std::vector<std::int32_t>
      spaces{};                 // where columns begin whose values are others than the same ones before
  std::vector<Text> carried{};  // all others when none is named
  GraphFlags options{};
  GraphNumbers numbers{};
  GraphSizes sizes{};
};
GraphReply AskLinks(const ServerAddress& server, const Selection& rows, LinkQuestion question);

// Each row is an edge.
struct EdgeQuestion {
  // The ends, three attributes, what the source supplies and what the target demands; empty for none.
  std::array<Text, QJPLIM_GRAPH_PARMS::kColumns> columns{};
  QJPLIM_GRAPH_PARMS parameters{};
};
GraphReply AskEdges(const ServerAddress& server, const Selection& rows, EdgeQuestion question);

// The numbers that selected rows have in a column.
std::vector<double> AskValues(const ServerAddress& server, const Selection& rows, const Text& column);

}  // namespace zolt
