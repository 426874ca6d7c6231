// Clusters rows and reports statistics of the clusters. Optionally creates a table with the cluster of each
// row.
#include <array>

#include "engines/clusters/find_clusters.h"
#include "request/timing.h"
#include "results/answer.h"
#include "results/cluster_program.h"
#include "results/send.h"
#include "scan/seen_rows.h"

namespace zolt {
namespace {

struct Question : ClusterQuestion {
  bool canHaveProgram;  // older clients don't tell how they want it
  QJPLIM_CODEGEN_PARMS scoreCode{};

  void Describe(ParameterList& list) {
    ClusterQuestion::Describe(list);
    if (!canHaveProgram) clusterFlag &= ~std::uint32_t{kScoreCode};
    if (!Has(kScoreCode)) return;
    list.Record(scoreCode);
    list.Item(LogOptions(scoreCode));
  }
  bool HasProgram() const { return Has(kScoreCode) && !Has(kDocuments); }
};

struct ClusterAnswer : ClusterResult {
  std::int64_t rows = 0;                // of the table
  std::vector<std::int32_t> displayed;  // indices of the columns in the coordinates, or -1
  std::vector<QJTable> tables;
};

// Assigns the further tables of the request.
void ChooseTables(const std::vector<Work>& tables, Question& question) {
  if (tables.size() == 2) {
    question.termTable = &tables[0];
    question.delimiterTable = &tables[1];
  } else if (tables.size() == 1 && question.Has(ClusterTerms::kTermTable)) {
    question.termTable = &tables[0];
  } else if (tables.size() == 1 && question.Has(ClusterTerms::kDelimiterTable)) {
    question.delimiterTable = &tables[0];
  }
}

Status Compute(RequestContext& ccx, Parameters<Question>& question, ClusterAnswer& answer) {
  ActionTiming timing(ccx, U"CLUST");
  RETURN_IF_FAILED(question.Read());
  if (question.varNamesLength == 0) question.columns = FormatColumns(TakeAllColumns(ccx), {}, true);
  RETURN_IF_FAILED(question.Complete());
  ChooseTables(ccx.furtherTables, question);
  answer.rows = ccx.work.file->liveRows;
  RETURN_IF_FAILED(HideRows(ccx, answer.rows));
  RETURN_IF_FAILED(FindClusters(ccx, ccx.work, question, answer, timing.Object()));
  return Agreed(ccx, [&] {
    for (const Text& name : question.displayed) {
      const auto isIt = [&](const FormattedColumn& column) { return IsSameName(column.column->name, name); };
      const auto place = std::ranges::find_if(question.columns, isIt);
      const bool isThere = place != question.columns.end();
      answer.displayed.push_back(isThere ? static_cast<std::int32_t>(place - question.columns.begin()) : -1);
    }
    const bool hasProgram = question.HasProgram() && question.method == question.kMeans &&
                            !answer.clusters.empty() && ccx.instance.TalksToClients();
    if (hasProgram) {
      const ProgramOptions options = ReadProgramOptions(ccx, question.scoreCode);
      answer.tables.push_back(CodeGenForClust(ccx, answer, question.convergence, options));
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
ClusterSummary CommonSummary(const Question& question, const ClusterAnswer& answer) {
  ClusterSummary record{};
  record.clusterCount = static_cast<std::int32_t>(answer.clusters.size());
  record.dimension = static_cast<std::int32_t>(answer.columns.Dimension());
  record.sampleRoom = static_cast<std::int32_t>(std::min<std::int64_t>(question.numSamples, answer.rows));
  record.iterations = answer.iterations;
  record.totalRows = answer.rows;
  record.displayVarCount = static_cast<std::int32_t>(answer.displayed.size());
  record.freqVarCount = static_cast<std::int32_t>(answer.levels.columns.size());
  record.levelCount = static_cast<std::int32_t>(answer.levels.Count());
  record.representativesOfAll = answer.representatives;
  record.groupsOfAll = answer.groups;
  for (const FoundCluster& cluster : answer.clusters) {
    const std::size_t its = cluster.representatives.size() / answer.columns.Dimension();
    record.mostRepresentatives = std::max(record.mostRepresentatives, static_cast<std::int32_t>(its));
  }
  if (answer.members.table) {
    record.memberTableLength = static_cast<std::int32_t>(answer.members.table->name.size());
  }
  return record;
}

void SendClusters(RequestContext& ccx, const Question& question, const ClusterAnswer& answer) {
  ClientLink& client = ccx.client;
  ClusterSummary record = CommonSummary(question, answer);
  client.Write(record.clusterCount);
  for (std::size_t i = 0; i < answer.clusters.size(); ++i) {
    const FoundCluster& cluster = answer.clusters[i];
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
    record.hasMembers = i == 0 && answer.members.table;
    client.Write(record);
    Write(client, cluster.centre);
    SendSamples(client, cluster.near);
    SendSamples(client, cluster.far);
    Write(client, answer.displayed);
    if (record.freqVarCount > 0) SendLevels(client, answer.levels, i);
    Write(client, cluster.representatives);
    if (record.hasMembers) SendOneTempTable(ccx, answer.members);
  }
  if (question.HasProgram()) SendQJTabs(ccx, answer.tables);
}

}  // namespace

Status Cluster(RequestContext& ccx) {
  constexpr int kFirstLevelWithPrograms = 4;
  Parameters<Question> question(ccx, {{}, ClientLevel(ccx) >= kFirstLevelWithPrograms});
  ClusterAnswer answer;
  const Status status = Compute(ccx, question, answer);
  return SendAnswer(ccx, status, {&answer.members, 1}, AfterFailure::Zero,
                    [&] { SendClusters(ccx, question, answer); });
}

}  // namespace zolt
