// Clusters rows and reports statistics of the clusters. Optionally creates a table with the cluster of each
// row.
#include <array>

#include "engines/clusters/find_clusters.h"
#include "request/timing.h"
#include "results/send.h"
#include "results/table_reply.h"
#include "scan/row_counts.h"
#include "score_code/cluster_program.h"

namespace zolt {
namespace {

struct Query : ClusterQuery {
  bool canHaveProgram;  // false for older clients, which don't send the options for score code
  QJPLIM_CODEGEN_PARMS scoreCode{};

  void Describe(ParameterList& list) {
    ClusterQuery::Describe(list);
    if (!canHaveProgram) clusterFlag &= ~std::uint32_t{kScoreCode};
    if (!Has(kScoreCode)) return;
    list.Record(scoreCode);
    list.Item(LogOptions(scoreCode));
  }
  bool HasProgram() const { return Has(kScoreCode) && !Has(kDocuments); }
};

// Clusters, and what the reply contains apart from them.
struct ClusteringResult : ClusterResult {
  std::int64_t rows = 0;                // of the table
  std::vector<std::int32_t> displayed;  // indices of the columns in the coordinates, or -1
  std::vector<QJTable> tables;
};

// Assigns the further tables of the request.
void ChooseTables(const std::vector<VisibleTable>& tables, Query& query) {
  if (tables.size() == 2) {
    query.termTable = &tables[0];
    query.delimiterTable = &tables[1];
  } else if (tables.size() == 1 && query.Has(ClusterTerms::kTermTable)) {
    query.termTable = &tables[0];
  } else if (tables.size() == 1 && query.Has(ClusterTerms::kDelimiterTable)) {
    query.delimiterTable = &tables[0];
  }
}

Status Compute(RequestContext& ccx, Parameters<Query>& query, ClusteringResult& result) {
  ActionTiming timing(ccx, U"CLUST");
  RETURN_IF_FAILED(query.Read());
  if (query.varNamesLength == 0) query.columns = FormatColumns(UseAllColumns(ccx), {}, true);
  RETURN_IF_FAILED(query.Complete());
  ChooseTables(ccx.furtherTables, query);
  result.rows = ccx.visible.file->liveRows;
  RETURN_IF_FAILED(MaskRowCount(ccx, result.rows));
  RETURN_IF_FAILED(FindClusters(ccx, ccx.visible, query, result, timing.Object()));
  return Agreed(ccx, [&] {
    for (const Text& name : query.displayed) {
      const auto isIt = [&](const FormattedColumn& column) { return IsSameName(column.column->name, name); };
      const auto place = std::ranges::find_if(query.columns, isIt);
      const bool isThere = place != query.columns.end();
      result.displayed.push_back(isThere ? static_cast<std::int32_t>(place - query.columns.begin()) : -1);
    }
    const bool hasProgram = query.HasProgram() && query.method == query.kMeans && !result.clusters.empty() &&
                            ccx.instance.TalksToClients();
    if (hasProgram) {
      const ProgramOptions options = ReadProgramOptions(ccx, query.scoreCode);
      result.tables.push_back(CodeGenForClust(ccx, result, query.convergence, options));
    }
    return Status();
  });
}

template <typename Element>
void Write(ClientLink& client, const std::vector<Element>& list) {
  client.Write(std::as_bytes(std::span(list)));
}

void SendSamples(ClientLink& client, const std::vector<Sample>& samples) {
  for (const Sample& sample : samples) client.Write(sample.distance);
  for (const Sample& sample : samples) Write(client, sample.point);
}

// Sends the frequencies of levels in a cluster. Texts and names have fields of a fixed size.
void SendLevels(ClientLink& client, const ClusterLevels& counted, std::size_t cluster) {
  constexpr std::size_t kWidth = 36;
  std::vector<std::int32_t> sizes, areNumeric, textLengths, nameLengths;
  std::vector<double> values;
  std::string texts;
  Text names;
  for (std::size_t i = 0; i < counted.levels.size(); ++i) {
    const Levels& levels = counted.levels[i]->Column(0);
    const qjVar& column = *counted.columns[i].column;
    const bool isNumeric = column.type == qjVar::kNumeric;
    sizes.push_back(static_cast<std::int32_t>(levels.Size()));
    areNumeric.push_back(isNumeric);
    for (std::uint32_t level = 0; level < levels.Size(); ++level) {
      const std::string_view text = isNumeric ? "" : levels.Text(level).substr(0, kWidth);
      textLengths.push_back(static_cast<std::int32_t>(text.size()));
      values.push_back(isNumeric ? levels.Number(level) : kMissing);
      (texts += text).resize(values.size() * kWidth);
    }
    const TextView name = TextView(column.name).substr(0, kWidth);
    nameLengths.push_back(static_cast<std::int32_t>(name.size()));
    (names += name).resize(nameLengths.size() * kWidth);
  }
  Write(client, sizes);
  client.Write(std::as_bytes(std::span(counted.rows).subspan(cluster * values.size(), values.size())));
  Write(client, areNumeric), Write(client, textLengths), Write(client, values);
  client.Write(std::as_bytes(std::span(texts)));
  Write(client, nameLengths);
  client.Write(std::as_bytes(std::span(names)));
}

// Fills in the fields that are the same for all clusters.
ClusterSummary CommonSummary(const Query& query, const ClusteringResult& result) {
  ClusterSummary record{};
  record.clusterCount = static_cast<std::int32_t>(result.clusters.size());
  record.dimension = static_cast<std::int32_t>(result.columns.Dimension());
  record.sampleRoom = static_cast<std::int32_t>(std::min<std::int64_t>(query.numSamples, result.rows));
  record.iterations = result.iterations;
  record.totalRows = result.rows;
  record.displayVarCount = static_cast<std::int32_t>(result.displayed.size());
  record.freqVarCount = static_cast<std::int32_t>(result.levels.columns.size());
  record.levelCount = static_cast<std::int32_t>(result.levels.Count());
  record.representativesOfAll = result.representatives;
  record.groupsOfAll = result.groups;
  for (const ClusterDescription& cluster : result.clusters) {
    const std::size_t its = cluster.representatives.size() / result.columns.Dimension();
    record.mostRepresentatives = std::max(record.mostRepresentatives, static_cast<std::int32_t>(its));
  }
  if (result.members.table) {
    record.memberTableLength = static_cast<std::int32_t>(result.members.table->name.size());
  }
  return record;
}

void SendClusters(RequestContext& ccx, const Query& query, const ClusteringResult& result) {
  ClientLink& client = ccx.client;
  ClusterSummary record = CommonSummary(query, result);
  client.Write(record.clusterCount);
  for (std::size_t i = 0; i < result.clusters.size(); ++i) {
    const ClusterDescription& cluster = result.clusters[i];
    record.samples = static_cast<std::int32_t>(cluster.near.size());
    record.index = static_cast<std::int32_t>(i);
    record.nearestCluster = cluster.nearest;
    record.frequency = cluster.rows;
    record.deviation = cluster.deviation;
    record.sumOfSquares = cluster.sumOfSquares;
    record.nearestDistance = cluster.nearestDistance;
    record.largestDistance = cluster.largest;
    record.smallestDistance = cluster.smallest;
    record.representatives =
        static_cast<std::int32_t>(cluster.representatives.size() / cluster.centre.size());
    record.hasMembers = i == 0 && result.members.table;
    client.Write(record);
    Write(client, cluster.centre);
    SendSamples(client, cluster.near);
    SendSamples(client, cluster.far);
    Write(client, result.displayed);
    if (record.freqVarCount > 0) SendLevels(client, result.levels, i);
    Write(client, cluster.representatives);
    if (record.hasMembers) SendOneTempTable(ccx, result.members);
  }
  if (query.HasProgram()) SendQJTabs(ccx, result.tables);
}

}  // namespace

Status Cluster(RequestContext& ccx) {
  constexpr int kFirstLevelWithPrograms = 4;
  Parameters<Query> query(ccx, {{}, ClientLevel(ccx) >= kFirstLevelWithPrograms});
  ClusteringResult result;
  const Status status = Compute(ccx, query, result);
  return SendTableReply(ccx, status, {&result.members, 1}, AfterFailure::Zero,
                        [&] { SendClusters(ccx, query, result); });
}

}  // namespace zolt
