// Counts the distinct values of columns, by group.
#include <algorithm>

#include "actions/groups/wire.h"
#include "engines/values/class_levels.h"
#include "groups/distinct_counts.h"
#include "groups/group_selection.h"
#include "request/flags.h"
#include "request/parameters.h"
#include "request/wire.h"
#include "results/groups/collect_groups.h"
#include "results/groups/group_replies.h"
#include "results/groups/result_table.h"

namespace zolt {
namespace {

struct DistinctCountQuery : QJPLIM_DISTINCT_COUNT_PARMS {
  std::vector<FormattedColumn> columns;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_DISTINCT_COUNT_PARMS>(*this);
    if (varNameChars != 0) list.FormattedColumns(columns, varNameChars, varNameCount, formatNameChars);
  }
};

struct DistinctResult {
  std::vector<const qjVar*> columns;
  std::vector<QJPLIM_DISTINCT_COUNT> ofAll;  // totals if there are no groups
  std::vector<ValueLocation> places;
  GroupBy groupBy;
  DistinctGroups groups;
  std::vector<GroupPlace> order;
  TemporaryTable table;
};

// 0: no limit
std::int64_t LimitOf(const RequestContext& ccx) { return std::max(ccx.header.subAction, 0); }

// Limited to the maximum count.
double CountOf(const RequestContext& ccx, const ValueCounts& counts) {
  const auto limit = static_cast<double>(LimitOf(ccx));
  return limit > 0 ? std::min(counts.distinct, limit) : counts.distinct;
}

QJPLIM_DISTINCT_COUNT MakeRecord(const qjVar& column, const ValueCounts& found, std::int64_t limit) {
  QJPLIM_DISTINCT_COUNT record{};
  record.nameLength = FillField(record.name, column.name);
  record.distinct = static_cast<std::int64_t>(found.distinct);
  if (limit > 0 && record.distinct >= limit) record.distinct = -limit;
  record.missing = static_cast<std::int64_t>(found.missing);
  return record;
}

ValueCounts CountTexts(const CountedLevels& texts, bool withMissing) {
  ValueCounts counts;
  for (std::size_t i = 0; i < texts.rows.size(); ++i) {
    const bool isMissing = texts.Trimmed(i).empty();
    if (isMissing) counts.missing += texts.rows[i];
    if (!isMissing || withMissing) ++counts.distinct;
  }
  return counts;
}

// Counts distinct values in all rows. Counts that the table has cached are exact, regardless of the limit.
Status CountOfAll(RequestContext& ccx, const DistinctQuery& query, DistinctResult& result) {
  DistinctQuery uncached;
  std::vector<QJPLIM_DISTINCT_COUNT*> records;
  result.ofAll.resize(query.columns.size());
  for (std::size_t i = 0; i < query.columns.size(); ++i) {
    const FormattedColumn& column = query.columns[i];
    const auto cached =
        ccx.header.flags2 & flag2::countAnew ? nullptr : FindStoredValues(ccx, ccx.visible, column);
    if (cached) {
      const ValueCounts counts = CountTexts(*cached, KeepsMissing(ccx));
      result.ofAll[i] = MakeRecord(*column.column, counts, 0);
    } else {
      uncached.columns.push_back(column);
      records.push_back(&result.ofAll[i]);
    }
  }
  if (records.empty()) return {};
  result.places = uncached.Places();
  RETURN_IF_FAILED(CountDistinct(ccx, ccx.visible, uncached, result.places, result.groupBy, result.groups));
  for (std::size_t i = 0; i < records.size(); ++i) {
    ValueCounts counts;
    for (const auto& [keys, found] :
         result.groups.partitions) {  // at most one partition contains the only group
      if (keys.Size() > 0) counts = found[0][i];
    }
    *records[i] = MakeRecord(*uncached.columns[i].column, counts, LimitOf(ccx));
  }
  return {};
}

Status Tabulate(RequestContext& ccx, DistinctResult& result) {
  RowLayout layout;
  AddKeyColumns(result.groupBy, layout);
  const std::vector<std::string> names = AddNameColumn(ccx, result.columns, layout);
  layout.AddNumVar(U"_N_");
  layout.AddNumVar(U"_NMiss_");
  const auto write = [&](GroupPlace group, GroupRows& rows) {
    for (std::size_t i = 0; i < names.size(); ++i) {
      const ValueCounts& counts = result.groups[group][i];
      rows.Add().Add(names[i]).Add(CountOf(ccx, counts)).Add(counts.missing);
    }
  };
  return MakeGroupTable(ccx, result.groupBy, result.groups.KeysForTable(), layout, write, result.table);
}

Status Compute(RequestContext& ccx, Parameters<DistinctCountQuery>& query, DistinctResult& result) {
  RETURN_IF_FAILED(query.Read());
  if (query.varNameChars == 0) {
    if (query.formatNameChars != 0) return ZOLT_E_FORMATS_WITHOUT_NAMES;
    query.columns = FormatColumns(UseAllColumns(ccx), {}, false);
  }
  for (const FormattedColumn& column : query.columns) result.columns.push_back(column.column);
  const DistinctQuery counted{query.columns};
  RETURN_IF_FAILED(SetupGroupBy(ccx, result.groupBy));
  result.groupBy.DropTrailingBlanks();
  result.groupBy.mergeLimit = 0;  // groups aren't merged into bins here
  // The limit itself is allowed.
  if (result.groupBy.limit < std::numeric_limits<std::int64_t>::max()) ++result.groupBy.limit;
  RETURN_IF_FAILED(CheckOrderBySpec(ccx, result.columns, result.groupBy.columns));
  const bool isTable = WantsTable(ccx);
  if (result.groupBy.columns.empty() && !isTable) return CountOfAll(ccx, counted, result);
  result.places = counted.Places();
  RETURN_IF_FAILED(CountDistinct(ccx, ccx.visible, counted, result.places, result.groupBy, result.groups,
                                 GroupsAt::Owners));
  if (isTable) return Tabulate(ccx, result);
  constexpr std::int32_t kMissingValues = 2;
  const auto statistic = [&](GroupPlace group, std::size_t column, std::int32_t aggregator) {
    const ValueCounts& counts = result.groups[group][column];
    return aggregator == kMissingValues ? counts.missing : CountOf(ccx, counts);
  };
  const auto choose = [&] {
    const KeyOrder keyOrder{.byText = true, .isBeforeStatistics = true};
    return ChooseGroups(ccx, result.groups.AllKeys(), result.groupBy, result.columns, keyOrder, statistic);
  };
  return CollectSelectedGroups(ccx, result.groupBy, result.groups, choose, result.order);
}

void SendDistinctToClient(RequestContext& ccx, const DistinctResult& result) {
  const auto columnCount = static_cast<std::int32_t>(result.columns.size());
  if (ccx.header.flags2 & flag2::groupBySpecification) SendGroupByVarNames(ccx, result.groupBy);
  if (result.groupBy.keys.empty()) {
    ccx.client.Write(columnCount);
    return ccx.client.Write(std::as_bytes(std::span(result.ofAll)));
  }
  ccx.client.Write(static_cast<std::int32_t>(result.order.size()));
  ccx.client.Write(columnCount);
  const auto recordsOf = [&](std::size_t begin, std::size_t end) {
    std::vector<std::byte> records;
    records.reserve((end - begin) * (result.columns.size() * sizeof(QJPLIM_DISTINCT_COUNT) + 32));
    for (const GroupPlace group : std::span(result.order).subspan(begin, end - begin)) {
      const std::string key = KeyForClient(result.groups.Keys(group), group.number);
      Append(records, static_cast<std::int32_t>(key.size()));
      if (ccx.header.flags2 & flag2::firstRecordOnly) break;
      Append(records, std::string_view(key));
      for (std::size_t i = 0; i < result.columns.size(); ++i) {
        Append(records, MakeRecord(*result.columns[i], result.groups[group][i], LimitOf(ccx)));
      }
    }
    return records;
  };
  if (ccx.header.flags2 & flag2::firstRecordOnly)
    return ccx.client.Write(recordsOf(0, std::min<std::size_t>(result.order.size(), 1)));
  SendRecords(ccx, result.groupBy, result.order.size(), result.columns.size(), recordsOf);
}

}  // namespace

Status DistinctCount(RequestContext& ccx) {
  Parameters<DistinctCountQuery> query(ccx);
  DistinctResult result;
  Status status = Compute(ccx, query, result);
  if (ReplyWithTable(ccx, status, result.table)) return status;
  status.Failed() ? ccx.client.Write(std::int32_t{0}) : SendDistinctToClient(ccx, result);
  return status;
}

}  // namespace zolt
