#include "engines/clusters/find_clusters.h"

#include <cmath>

#include "engines/clusters/task.h"
#include "engines/new_tables/model_rows.h"
#include "host/api/text.h"
#include "request/tables.h"
#include "request/timing.h"

namespace zolt {
namespace {

// Returns the texts in row order: the coordinates of the reported centres refer to it.
Status ReadTexts(RequestContext& ccx, const Work& work, std::vector<std::string>& texts) {
  return LoadModel(ccx, work, [&](ModelRow& row) {
    for (const qjVar& column : *work.table->columns) {
      if (column.type == qjVar::kNumeric) continue;
      std::string& text = texts.emplace_back();
      row.Value(column.name, text);
      row.Recode(text);
      text.resize(TrimRight(std::string_view(text)).size());
    }
  });
}

Status FindTerms(RequestContext& ccx, const ClusterQuestion& question, TermRules& rules) {
  rules = {.terms = question.terms,
           .delimiters = question.delimiters,
           .frequenciesAlone = question.Has(ClusterTerms::kFrequenciesAlone),
           .hasUnitLength = question.Has(ClusterTerms::kUnitLength),
           .ignoresCase = question.Has(ClusterTerms::kIgnoreCase)};
  if (question.termTable) RETURN_IF_FAILED(ReadTexts(ccx, *question.termTable, rules.terms));
  if (question.delimiterTable) RETURN_IF_FAILED(ReadTexts(ccx, *question.delimiterTable, rules.delimiters));
  return {};
}

// Without a seed from the client each request gets a random one, the same in all processes.
std::uint64_t ChooseSeed(RequestContext& ccx, double wanted) {
  std::uint64_t seed = NewKey(ccx.instance.host);
  ccx.Grid().Broadcast(seed, ccx.Grid().Size() - 1);
  const bool isGiven = std::abs(wanted) >= 1 && std::abs(wanted) < 0x1p63;
  return isGiven ? static_cast<std::uint64_t>(static_cast<std::int64_t>(wanted)) : seed;
}

}  // namespace

Status TellMembers(const ClusterTask& task, const Membership& membership, std::size_t clusters) {
  if (task.question.Has(ClusterParms::kMembers)) {
    RETURN_IF_FAILED(MakeMemberTable(task.ccx, task.work, task.question, membership, task.result.members));
  }
  const std::vector<Text>& names = task.question.counted;
  if (names.empty()) return {};
  return CountLevels(task.ccx, task.work, names, membership, clusters, task.result.levels);
}

Status FindClusters(RequestContext& ccx, const Work& work, const ClusterQuestion& question,
                    ClusterResult& result, TimingObject* timing) {
  TermRules rules;
  const bool hasDocuments = question.Has(question.kDocuments);
  if (hasDocuments) RETURN_IF_FAILED(FindTerms(ccx, question, rules));
  {
    const TimedPhase phase(timing, U"DynamLevel");
    RETURN_IF_FAILED(result.columns.Find(ccx, work, question.columns, hasDocuments ? &rules : nullptr));
  }
  if (result.columns.Dimension() == 0) return ZOLT_E_INVALID_OPTION;
  // A row can be among both the nearest and the farthest samples of its cluster.
  const auto rows = static_cast<double>(work.file->LocalLiveRows());
  const double clusters = question.method == question.kMeans ? question.numClusters : rows;
  const double numbers = 2 * std::min(rows, question.numSamples * clusters) *
                         static_cast<double>(result.columns.Dimension() + 8);
  RETURN_IF_FAILED(ReconcileStatus(ccx, TablesOf(ccx).Limit().CheckForWork(numbers * sizeof(double))));
  const ClusterTask task{ccx, work, question, result, ChooseSeed(ccx, question.seed)};
  if (question.method == question.kMeans) return ClusterAroundCentres(task);
  if (question.method == question.kGroups) return ClusterByDistance(task);
  const TimedPhase phase(timing, U"DBScan");
  return ClusterByDensity(task);
}

}  // namespace zolt
