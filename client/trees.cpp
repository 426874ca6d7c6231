#include "client/trees.h"

#include <array>

#include "client/column_field.h"
#include "client/results.h"
#include "request/action_codes.h"
#include "request/flags.h"

namespace zolt {
namespace {

void WriteNode(Connection& connection, const ReceivedNode& node) {
  const QJPLIM_DTREE_SUMMARY& record = node.record;
  const auto width = static_cast<std::size_t>(record.textWidth);
  std::vector<std::int32_t> lengths;
  std::string texts, targets;
  for (const std::string& text : node.texts) {
    const std::string encoded = connection.FromUtf8(text);
    lengths.push_back(static_cast<std::int32_t>(encoded.size()));
    (texts += encoded).resize(lengths.size() * width);
  }
  for (const std::string& text : node.targets) targets += connection.FromUtf8(text);
  const std::string predicted = connection.FromUtf8(node.predicted);
  connection.Write(record);
  const auto write = [&](const auto& list) { connection.Write(std::as_bytes(std::span(list))); };
  write(node.children), write(node.levels), write(lengths), write(node.shares), write(node.lower);
  write(node.upper), write(texts), write(predicted), write(targets);
  write(node.targetLower), write(node.targetUpper);
}

Connection Send(const ServerAddress& server, std::int32_t action, Selection rows,
                const TreeRequest& request) {
  const bool isForest = action == action::randomForest;
  const Text names = JoinNames(request.inputs), nominal = JoinNames(request.nominal),
             carried = JoinNames(request.carried);
  QJPLIM_DTREE_PARMS parameters = request.parameters;
  FillColumn(parameters.targetVarName, request.target);
  parameters.nVarNames = static_cast<std::int32_t>(request.inputs.size());
  parameters.varNamesLength = static_cast<std::int32_t>(names.size());
  parameters.nominalVarNamesLength = static_cast<std::int32_t>(nominal.size());
  parameters.nTempTableVarNames = static_cast<std::int32_t>(request.carried.size());
  parameters.tempTableVarNamesLength = static_cast<std::int32_t>(carried.size());
  if (!request.model.empty())
    parameters.treeTableNameLength = FillField(parameters.treeTableName, request.model);
  parameters.nNodes = static_cast<std::int32_t>(request.nodes.size());
  if (request.scoreCode && !isForest) parameters.treeFlag |= parameters.kScoreCode;
  if (!request.model.empty()) rows.furtherTables = {request.model};

  Connection connection(server);
  Ask(connection, action, rows);
  connection.Write(parameters);
  connection.WriteText(names);
  connection.WriteText(nominal);
  connection.WriteText(carried);
  for (const ReceivedNode& node : request.nodes) WriteNode(connection, node);
  if (isForest) {
    RandomForestOptions forest = request.forest;
    std::string events;
    for (const auto& [event, weight] : request.weights) (events += connection.FromUtf8(event)) += '\0';
    forest.nEvents = static_cast<std::int32_t>(request.weights.size());
    forest.eventLength = static_cast<std::int32_t>(events.size());
    if (request.scoreCode) forest.flags |= forest.kScoreCode;
    connection.Write(forest);
    if (request.scoreCode) connection.Write(*request.scoreCode);
    connection.Write(std::as_bytes(std::span(events)));
    for (const auto& [event, weight] : request.weights) connection.Write(weight);
  } else if (request.scoreCode) {
    connection.Write(*request.scoreCode);
  }
  connection.Expect();
  return connection;
}

std::vector<std::string> Cut(const std::string& texts, std::int32_t width) {
  std::vector<std::string> parts;
  const auto size = static_cast<std::size_t>(std::max(width, 1));
  for (std::size_t i = 0; i + size <= texts.size(); i += size) parts.push_back(texts.substr(i, size));
  return parts;
}

// Callers go from nodes to their parents and children, and read the intervals that lead to them.
void CheckNodes(const std::vector<ReceivedNode>& nodes) {
  const auto size = static_cast<std::int32_t>(nodes.size());
  for (std::int32_t i = 0; i < size; ++i) {
    const ReceivedNode& node = nodes[static_cast<std::size_t>(i)];
    CheckReply(i == 0 ? node.record.parentID < 0 : node.record.parentID >= 0 && node.record.parentID < i);
    CheckReply(i == 0 || !node.lower.empty());
    CheckReply(node.targets.empty() || !node.shares.empty());
    for (const std::int32_t child : node.children) {
      CheckReply(child > i && child < size && nodes[static_cast<std::size_t>(child)].record.parentID == i);
    }
  }
}

std::vector<ReceivedNode> ReadNodes(Connection& connection) {
  std::vector<ReceivedNode> nodes;
  for (auto left = connection.Read<std::int32_t>(); left > 0; --left) {
    ReceivedNode node{};
    node.record = connection.Read<QJPLIM_DTREE_SUMMARY>();
    const QJPLIM_DTREE_SUMMARY& record = node.record;
    node.children = connection.Read<std::vector<std::int32_t>>(record.children);
    node.levels = connection.Read<std::vector<std::int32_t>>(record.branchValues);
    const auto lengths = connection.Read<std::vector<std::int32_t>>(record.branchValues);
    node.shares = connection.Read<std::vector<double>>(record.targetLevels);
    node.lower = connection.Read<std::vector<double>>(record.branchValues);
    node.upper = connection.Read<std::vector<double>>(record.branchValues);
    for (const std::int32_t length : lengths) {
      const std::int32_t width = record.textWidth == 0 ? length : record.textWidth;
      std::string text = connection.Read<std::string>(width);
      CheckReply(length >= 0 && length <= width);
      text.resize(static_cast<std::size_t>(length));
      node.texts.push_back(connection.InUtf8(std::move(text)));
    }
    node.predicted = connection.InUtf8(connection.Read<std::string>(record.predictedTextLength));
    node.targets = Cut(connection.Read<std::string>(record.targetTextsLength), record.targetTextWidth);
    for (std::string& text : node.targets) text = connection.InUtf8(std::move(text));
    node.targetLower = connection.Read<std::vector<double>>(record.targetBins);
    node.targetUpper = connection.Read<std::vector<double>>(record.targetBins);
    nodes.push_back(std::move(node));
  }
  CheckNodes(nodes);
  return nodes;
}

template <typename Element>
std::vector<Element> ReadList(Connection& connection, std::int32_t width = 1) {
  return connection.Read<std::vector<Element>>(connection.Read<std::int32_t>() * width);
}

void ReadScore(Connection& connection, TreeReply& reply) {
  (void)connection.Read<std::int32_t>();
  reply.score = connection.Read<QJPLIM_DTREE_SCORESUMMARY>();
  reply.fits = ReadList<std::int32_t>(connection);
  reply.leafLevels = ReadList<std::int32_t>(connection);
  reply.lower = ReadList<double>(connection);
  reply.upper = ReadList<double>(connection);
  (void)ReadList<std::int32_t>(connection);
  (void)ReadList<char>(connection);
  reply.pathLengths = ReadList<std::int32_t>(connection);
  reply.paths = ReadList<std::int32_t>(connection, reply.score->depth);
}

}  // namespace

TreeReply AskTree(const ServerAddress& server, const Selection& rows, const TreeRequest& request) {
  Connection connection = Send(server, action::decisionTree, rows, request);
  const std::uint32_t flags = request.parameters.treeFlag;
  const bool isScoring = !(flags & QJPLIM_DTREE_PARMS::kGrow), asTable = flags & QJPLIM_DTREE_PARMS::kAsTable;
  TreeReply reply;
  if (isScoring) {
    ReadScore(connection, reply);
    if (asTable) reply.scored = ReadIdentity(connection);
    return reply;
  }
  (void)connection.Read<std::int32_t>();
  if (asTable) {
    (void)connection.Read<std::int32_t>();
    ReadScore(connection, reply);
    reply.model = ReadIdentity(connection);
    reply.scored = ReadIdentity(connection);
  } else {
    reply.nodes = ReadNodes(connection);
    (void)connection.Read<std::int32_t>();
  }
  if (flags & QJPLIM_DTREE_PARMS::kTables || request.scoreCode) reply.tables = ReadQJTabs(connection);
  return reply;
}

ForestReply AskForest(const ServerAddress& server, const Selection& rows, const TreeRequest& request,
                      bool asTable) {
  Connection connection = Send(server, action::randomForest, asTable ? AsTable(rows) : rows, request);
  return {ReadTableSet(connection), ReadTableName(connection)};
}

}  // namespace zolt
