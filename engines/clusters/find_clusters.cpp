/*
 * Prepares a table for clustering and passes it to one of three methods. FindClusters collects the
 * terms for documents, derives the columns, standardizes them if asked, checks the memory and
 * settles the seed; the resulting ClusterTask carries this to clustering by k-means, distance or
 * density. ReportMembers takes such a task with a membership and fills in the member table and the
 * level counts.
 */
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
Status ReadTexts(RequestContext& ccx, const VisibleTable& visible, std::vector<std::string>& texts) {
  return LoadModel(ccx, visible, [&](ModelRow& row) {
    for (const qjVar& column : *visible.table->columns) {
      if (column.type == qjVar::kNumeric) continue;
      std::string& text = texts.emplace_back();
      row.Value(column.name, text);
      row.Recode(text);
      text.resize(TrimRight(std::string_view(text)).size());
    }
  });
}

Status FindTerms(RequestContext& ccx, const ClusterQuery& query, TermRules& rules) {
  rules = {.terms = query.terms,
           .delimiters = query.delimiters,
           .frequenciesAlone = query.Has(ClusterTerms::kFrequenciesAlone),
           .hasUnitLength = query.Has(ClusterTerms::kUnitLength),
           .ignoresCase = query.Has(ClusterTerms::kIgnoreCase)};
  // ReadTexts appends, so terms from a table follow those in the query itself.
  if (query.termTable) RETURN_IF_FAILED(ReadTexts(ccx, *query.termTable, rules.terms));
  if (query.delimiterTable) RETURN_IF_FAILED(ReadTexts(ccx, *query.delimiterTable, rules.delimiters));
  return {};
}

// Without a seed from the client each request gets a random one, the same in all processes.
std::uint64_t ChooseSeed(RequestContext& ccx, double wanted) {
  // Drawn even if the client gave a seed, because all processes must take part in the broadcast.
  // The key of the last one wins.
  std::uint64_t seed = NewKey(ccx.instance.host);
  ccx.Grid().Broadcast(seed, ccx.Grid().Size() - 1);
  // Values between -1 and 1 would be cut to 0 and count as not given, as does NaN. The upper bound
  // keeps the cast to std::int64_t defined. So 42.9 gives 42.
  const bool isGiven = std::abs(wanted) >= 1 && std::abs(wanted) < 0x1p63;
  return isGiven ? static_cast<std::uint64_t>(static_cast<std::int64_t>(wanted)) : seed;
}

}  // namespace

Status ReportMembers(const ClusterTask& task, const Membership& membership, std::size_t clusters) {
  if (task.query.Has(ClusterParms::kMembers)) {
    RETURN_IF_FAILED(MakeMemberTable(task.ccx, task.visible, task.query, membership, task.result.members));
  }
  const std::vector<Text>& names = task.query.counted;
  if (names.empty()) return {};
  return CountLevels(task.ccx, task.visible, names, membership, clusters, task.result.levels);
}

Status FindClusters(RequestContext& ccx, const VisibleTable& visible, const ClusterQuery& query,
                    ClusterResult& result, TimingObject* timing) {
  TermRules rules;
  const bool hasDocuments = query.Has(query.kDocuments);
  if (hasDocuments) RETURN_IF_FAILED(FindTerms(ccx, query, rules));
  {
    const TimedPhase phase(timing, U"DynamLevel");
    RETURN_IF_FAILED(result.columns.Find(ccx, visible, query.columns, hasDocuments ? &rules : nullptr));
  }
  if (result.columns.Dimension() == 0) return ZOLT_E_INVALID_OPTION;
  if (query.standardizesColumns) RETURN_IF_FAILED(result.columns.Standardize(ccx, visible));
  // A row can be among both the nearest and the farthest samples of its cluster.
  const auto rows = static_cast<double>(visible.file->LocalLiveRows());
  // The other methods may leave each row in a cluster of its own, hence `rows`. With 1000 rows, 5
  // clusters, 10 samples and 4 dimensions, k-means is charged 2 * 50 * 12 = 1200 numbers.
  const double clusters = query.method == query.kMeans ? query.numClusters : rows;
  const double numbers =
      2 * std::min(rows, query.numSamples * clusters) * static_cast<double>(result.columns.Dimension() + 8);
  // Local row counts can differ, so one process may exceed its limit while another does not.
  // Reconciling makes them stop together.
  RETURN_IF_FAILED(
      ReconcileStatus(ccx, TablesOf(ccx).Limit().CheckTemporaryMemory(numbers * sizeof(double))));
  const ClusterTask task{ccx, visible, query, result, ChooseSeed(ccx, query.seed)};
  if (query.method == query.kMeans) return ClusterByKMeans(task);
  if (query.method == query.kGroups) return ClusterByDistance(task);
  const TimedPhase phase(timing, U"DBScan");
  return ClusterByDensity(task);
}

}  // namespace zolt
