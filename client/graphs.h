// Graph analysis of tables. Errors are thrown as by Connection.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "actions/graphs/wire.h"
#include "client/selection.h"

namespace zolt {

// The tables that a graph request has created.
struct GraphReply {
  // Names of temporary tables; empty for those that weren't created.
  std::array<std::string, static_cast<std::size_t>(GraphTable::Count)> tables;
  std::int64_t hypergroups;  // number of components; of the last group if rows are grouped

  const std::string& operator[](GraphTable table) const { return tables[static_cast<std::size_t>(table)]; }
};
GraphReply ReadGraph(Connection& connection, bool countsTables);

// A hypergraph: each row connects its values in the given columns.
struct HypergraphRequest {
  std::vector<Text> columns{};         // empty: all text columns
  std::vector<std::int32_t> spaces{};  // first column of each namespace: equal values in different namespaces
                                       // are different vertices
  std::vector<Text> carried{};         // columns to copy; empty: all others
  GraphFlags options{};
  GraphNumbers numbers{};
  GraphSizes sizes{};
};
GraphReply AskHypergraph(const ServerAddress& server, const Selection& rows, HypergraphRequest query);

// A graph with a row for each edge.
struct GraphRequest {
  // Columns of both ends, three attributes, supply and demand; empty for none.
  std::array<Text, QJPLIM_GRAPH_PARMS::kColumns> columns{};
  QJPLIM_GRAPH_PARMS parameters{};
};
GraphReply AskEdgeGraph(const ServerAddress& server, const Selection& rows, GraphRequest query);

// The values of a numeric column in the selected rows.
std::vector<double> AskValues(const ServerAddress& server, const Selection& rows, const Text& column);

}  // namespace zolt
