// Percentiles of numeric columns, by group.
#include <algorithm>
#include <limits>

#include "actions/distributions/wire.h"
#include "engines/values/percentiles.h"
#include "groups/group_selection.h"
#include "request/flags_of.h"
#include "request/parameters.h"
#include "results/groups/group_replies.h"
#include "results/groups/result_table.h"
#include "tables/columns/derived_format.h"

namespace zolt {
namespace {

struct PercentilesQuery : QJPLIM_PERCENTILE_PARMS {
  std::vector<const qjVar*> columns;
  std::vector<double> percentages;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_PERCENTILE_PARMS>(*this);
    list.NumericColumns(columns, varNameChars, varNameCount);
    list.Item("MaxIter=", maxIterations);
    list.Item("Tolerance=", tolerance);
    list.Elements("Percentiles=", percentages, percentileCount);
  }
};

struct PercentilesResult {
  GroupBy groupBy;
  Percentiles found;
  TemporaryTable table;
};

Status Tabulate(RequestContext& ccx, const PercentilesQuery& query, PercentilesResult& result) {
  RowLayout layout;
  AddKeyColumns(result.groupBy, layout);
  const std::vector<std::string> names = AddNameColumn(ccx, query.columns, layout);
  layout.AddNumVar(U"_Pctl_");
  layout.AddVar(DerivedNumberColumn(query.columns, ValueRelation::Between), U"_Value_");
  layout.AddNumVar(U"_Converged_");
  const auto write = [&](GroupPlace group, GroupRows& rows) {
    const std::size_t count = query.percentages.size();
    const double* value = &result.found.values[group.number * names.size() * count];
    for (const std::string& name : names) {
      for (const double percentage : query.percentages) {
        rows.Add().Add(name).Add(percentage).Add(*value++).Add(1);
      }
    }
  };
  return MakeGroupTable(ccx, result.groupBy, {&result.found.groups}, layout, write, result.table);
}

Status Compute(RequestContext& ccx, Parameters<PercentilesQuery>& query, PercentilesResult& result) {
  RETURN_IF_FAILED(query.Read());
  if (query.percentages.empty()) query.percentages = {25, 50, 75};
  const auto isPercentage = [](double percentage) { return percentage >= 0 && percentage <= 100; };
  if (!std::ranges::all_of(query.percentages, isPercentage))
    return ccx.journal->Report(ZOLT_E_PERCENTILE_RANGE);
  RETURN_IF_FAILED(SetupGroupBy(ccx, result.groupBy));
  result.groupBy.DropTrailingBlanks();
  result.groupBy.maySort = true;
  const bool isTable = WantsTable(ccx);
  const RequestedQuantiles quantiles{.percentages = query.percentages, .withStats = false};
  RETURN_IF_FAILED(FindPercentiles(ccx, ccx.visible, result.groupBy, query.columns, quantiles, result.found,
                                   isTable ? ResultPlace::Owners : ResultPlace::General));
  if (isTable) return Tabulate(ccx, query, result);
  constexpr std::size_t kMostRecords = std::numeric_limits<std::int32_t>::max();
  return AtGeneral(ccx,
                   [&] { return result.found.values.size() > kMostRecords ? ZOLT_E_NO_MEMORY : Status(); });
}

// Creates a record for each column and percentage, each followed by the key.
std::vector<std::byte> RecordsOf(const PercentilesQuery& query, const Percentiles& found, std::size_t begin,
                                 std::size_t end) {
  std::vector<std::byte> bytes;
  const std::size_t recordsOfGroup = query.columns.size() * query.percentages.size();
  bytes.reserve((end - begin) * recordsOfGroup * (sizeof(QJPLIM_PERCENTILE) + 32));
  const double* value = found.values.data() + begin * recordsOfGroup;
  for (auto group = static_cast<std::uint32_t>(begin); group < end; ++group) {
    const std::string key = KeyForClient(found.groups, group);
    for (const qjVar* const column : query.columns) {
      QJPLIM_PERCENTILE record{};
      record.nameLength = FillField(record.name, column->name);
      record.isSettled = 1;
      record.keyLength = static_cast<std::int32_t>(key.size());
      for (const double percentage : query.percentages) {
        record.percentage = percentage;
        record.value = *value++;
        Append(bytes, record);
        Append(bytes, std::string_view(key));
      }
    }
  }
  return bytes;
}

void Send(RequestContext& ccx, const PercentilesQuery& query, const PercentilesResult& result) {
  AnnounceKeys(ccx, result.groupBy);
  const auto recordsOf = [&](std::size_t begin, std::size_t end) {
    return RecordsOf(query, result.found, begin, end);
  };
  const std::size_t recordsOfGroup = query.columns.size() * query.percentages.size();
  ccx.client.Write(static_cast<std::int32_t>(result.found.values.size()));
  if (result.found.values.empty()) return;
  if (Flags2(ccx) & flag2::firstRecordOnly) {
    const std::vector<std::byte> records = recordsOf(0, 1);
    return ccx.client.Write(std::span(records).first(records.size() / recordsOfGroup));
  }
  SendRecords(ccx, result.groupBy, result.found.groups.Size(), recordsOfGroup, recordsOf);
}

}  // namespace

Status GetPercentiles(RequestContext& ccx) {
  Parameters<PercentilesQuery> query(ccx);
  PercentilesResult result;
  Status status = Compute(ccx, query, result);
  if (ReplyWithTable(ccx, status, result.table)) return status;
  status.Failed() ? ccx.client.Write(std::int32_t{0}) : Send(ccx, query, result);
  return status;
}

}  // namespace zolt
