#include "client/clusters.h"

#include "client/results.h"
#include "request/action_codes.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

Connection Send(const ServerAddress& server, const Selection& rows, const ClusterRequest& request) {
  Connection connection(server);
  Ask(connection, action::cluster, rows);
  WriteClusterRequest(connection, request);
  if (request.scoreCode) connection.Write(*request.scoreCode);
  connection.Expect();
  return connection;
}

ReceivedCluster::Samples ReadSamples(Connection& connection, const ClusterSummary& record) {
  auto distances = connection.Read<std::vector<double>>(record.samples);
  return {std::move(distances),
          connection.Read<std::vector<double>>(std::int64_t{record.samples} * record.dimension)};
}

std::vector<ReceivedCluster::Levels> ReadLevels(Connection& connection, const ClusterSummary& record) {
  constexpr std::int64_t kWidth = 36;
  const std::int32_t columns = record.freqVarCount, all = record.levelCount;
  const auto sizes = connection.Read<std::vector<std::int32_t>>(columns);
  const auto rows = connection.Read<std::vector<double>>(all);
  (void)connection.Read<std::vector<std::int32_t>>(columns);
  const auto lengths = connection.Read<std::vector<std::int32_t>>(all);
  const auto values = connection.Read<std::vector<double>>(all);
  const auto texts = connection.Read<std::string>(all * kWidth);
  const auto nameLengths = connection.Read<std::vector<std::int32_t>>(columns);
  const auto names = connection.Read<Text>(columns * kWidth);
  std::vector<ReceivedCluster::Levels> levels;
  std::size_t next = 0;
  for (std::size_t i = 0; i < sizes.size(); ++i) {
    const auto length = static_cast<std::size_t>(nameLengths[i]);
    ReceivedCluster::Levels& its = levels.emplace_back();
    its.column = names.substr(i * kWidth, length);
    for (std::int32_t level = 0; level < sizes[i]; ++level, ++next) {
      its.rows.push_back(rows.at(next));
      its.values.push_back(values.at(next));
      const auto bytes = static_cast<std::size_t>(lengths.at(next));
      its.texts.push_back(connection.InUtf8(texts.substr(next * kWidth, bytes)));
    }
  }
  return levels;
}

}  // namespace

void WriteClusterRequest(Connection& connection, const ClusterRequest& request) {
  const auto sizeOf = [](const auto& list) { return static_cast<std::int32_t>(list.size()); };
  const Text names = JoinNames(request.columns), displayed = JoinNames(request.displayed),
             counted = JoinNames(request.counted), carried = JoinNames(request.carried);
  ClusterParms parameters = request.parameters;
  parameters.varNamesLength = sizeOf(names);
  parameters.displayVarCount = sizeOf(request.displayed);
  parameters.displayVarNamesLength = sizeOf(displayed);
  parameters.freqVarCount = sizeOf(request.counted);
  parameters.freqVarNamesLength = sizeOf(counted);
  parameters.tempTableVarCount = sizeOf(request.carried);
  parameters.tempTableVarNamesLength = sizeOf(carried);
  if (request.scoreCode) parameters.clusterFlag |= parameters.kScoreCode;
  connection.Write(parameters);
  for (const Text* const list : {&names, &displayed, &counted, &carried}) connection.WriteText(*list);
  if (parameters.clusterFlag & parameters.kDocuments) {
    const std::string terms = connection.FromUtf8(request.terms),
                      delimiters = connection.FromUtf8(request.delimiters);
    ClusterTerms documents = request.documents;
    documents.termCount = sizeOf(request.terms);
    documents.termsLength = sizeOf(terms);
    documents.delimiterCount = sizeOf(request.delimiters);
    documents.delimitersLength = sizeOf(delimiters);
    connection.Write(documents);
    connection.Write(std::as_bytes(std::span(terms)));
    connection.Write(std::as_bytes(std::span(delimiters)));
  }
}

ClusterReply AskClusters(const ServerAddress& server, const Selection& rows, const ClusterRequest& request) {
  Connection connection = Send(server, rows, request);
  ClusterReply reply;
  for (auto left = connection.Read<std::int32_t>(); left > 0; --left) {
    ReceivedCluster& cluster = reply.clusters.emplace_back();
    const ClusterSummary& record = cluster.record = connection.Read<ClusterSummary>();
    cluster.centre = connection.Read<std::vector<double>>(record.dimension);
    cluster.near = ReadSamples(connection, record);
    cluster.far = ReadSamples(connection, record);
    cluster.displayed = connection.Read<std::vector<std::int32_t>>(record.displayVarCount);
    if (record.freqVarCount > 0) cluster.levels = ReadLevels(connection, record);
    cluster.representatives =
        connection.Read<std::vector<double>>(std::int64_t{record.representatives} * record.dimension);
    if (record.hasMembers) reply.members = ReadIdentity(connection);
  }
  const bool hasProgram = request.scoreCode && !(request.parameters.clusterFlag & ClusterParms::kDocuments);
  if (hasProgram) reply.tables = ReadQJTabs(connection);
  return reply;
}

}  // namespace zolt
