#include "client/graphs.h"

#include "client/results.h"
#include "request/action_codes.h"
#include "request/table_info.h"

namespace zolt {
GraphReply ReadGraph(Connection& connection, bool countsTables) {
  connection.Expect();
  GraphReply reply{};
  if (countsTables) (void)connection.Read<std::int32_t>();
  for (std::string& name : reply.tables) {
    name = ReadIdentity(connection);
    if (name.empty()) continue;
    const auto info = connection.Read<QJPLIM_TABLEINFO>();
    (void)connection.Read<Text>(info.labelLength + info.partitionByLength + info.orderByLength);
  }
  reply.hypergroups = connection.Read<std::int64_t>();
  return reply;
}

GraphReply AskHypergraph(const ServerAddress& server, const Selection& rows, HypergraphRequest query) {
  const Text names = JoinNames(query.columns), carried = JoinNames(query.carried);
  query.numbers.flags |= GraphNumbers::kWide;
  QJPLIM_HYPGRP_PARMS parameters;
  parameters.varNameCount = static_cast<std::int32_t>(query.columns.size());
  parameters.varNamesLength = static_cast<std::int32_t>(names.size());
  parameters.tempTableVarCount = static_cast<std::int32_t>(query.carried.size());
  parameters.tempTableVarNamesLength = static_cast<std::int32_t>(carried.size());
  parameters.namespaceCount = static_cast<std::int32_t>(query.spaces.size());
  parameters.options = query.options;
  parameters.numbers = query.numbers;
  parameters.sizes = query.sizes;

  Connection connection(server);
  Ask(connection, action::hypergroup, rows);
  connection.Write(parameters);
  connection.WriteText(names + carried);
  connection.Write(std::as_bytes(std::span(query.spaces)));
  return ReadGraph(connection, false);
}

GraphReply AskEdgeGraph(const ServerAddress& server, const Selection& rows, GraphRequest query) {
  Text names;
  for (std::size_t i = 0; i < query.columns.size(); ++i) {
    const Text& name = query.columns[i];
    query.parameters.counts[i] = !name.empty();
    query.parameters.nameLengths[i] = name.empty() ? 0 : static_cast<std::int32_t>(name.size() + 1);
    if (!name.empty()) (names += name) += U'\0';
  }
  Selection selection = rows;
  if (selection.by.mergeLimit == 0) selection.by.mergeLimit = 1;  // required for any result
  Connection connection(server);
  Ask(connection, action::graph, selection);
  connection.Write(query.parameters);
  connection.WriteText(names);
  return ReadGraph(connection, !(query.parameters.numbers.flags & GraphNumbers::kWide));
}

std::vector<double> AskValues(const ServerAddress& server, const Selection& rows, const Text& column) {
  QJPLIM_HYPGRPWHERE_PARMS parameters;
  parameters.firstVarNameLength = parameters.secondVarNameLength =
      static_cast<std::int32_t>(column.size() + 1);
  Connection connection(server);
  Ask(connection, action::hypGrpWhere, rows);
  connection.Write(parameters);
  connection.WriteText(column + U'\0' + column + U'\0');
  connection.Expect();
  std::vector<double> values(connection.ReadCount());
  connection.Read(std::as_writable_bytes(std::span(values)));
  return values;
}

}  // namespace zolt
