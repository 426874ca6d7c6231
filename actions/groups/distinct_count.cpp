// Counts the distinct values of columns, by group.
#include <algorithm>

#include "actions/groups/wire.h"
#include "engines/values/class_levels.h"
#include "groups/answer.h"
#include "groups/distinct.h"
#include "groups/first_groups.h"
#include "groups/result_table.h"
#include "groups/wanted_groups.h"
#include "request/flags.h"
#include "request/parameters.h"
#include "request/wire.h"

namespace zolt {
namespace {

struct DistinctCountQuestion : QJPLIM_DISTINCT_COUNT_PARMS {
  std::vector<FormattedColumn> columns;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_DISTINCT_COUNT_PARMS>(*this);
    if (varNameChars != 0) list.FormattedColumns(columns, varNameChars, formatNameChars);
  }
};

struct DistinctAnswer {
  std::vector<const qjVar*> columns;
  std::vector<QJPLIM_DISTINCT_COUNT> ofAll;  // totals if there are no groups
  std::vector<ValuePlace> places;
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
    const std::size_t width = texts.values.size() / texts.rows.size();
    const bool isMissing = TrimRight(std::string_view(texts.values).substr(i * width, width)).empty();
    if (isMissing) counts.missing += texts.rows[i];
    if (!isMissing || withMissing) ++counts.distinct;
  }
  return counts;
}

// Counts distinct values in all rows. Counts that the table has cached are exact, regardless of the limit.
Status CountOfAll(RequestContext& ccx, const DistinctQuestion& question, DistinctAnswer& answer) {
  DistinctQuestion others;
  std::vector<QJPLIM_DISTINCT_COUNT*> records;
  answer.ofAll.resize(question.columns.size());
  for (std::size_t i = 0; i < question.columns.size(); ++i) {
    const FormattedColumn& column = question.columns[i];
    const auto known = ccx.header.flags2 & flag2::countAnew ? nullptr : FindKeptValues(ccx, ccx.work, column);
    if (known) {
      const ValueCounts counts = CountTexts(*known, KeepsMissing(ccx));
      answer.ofAll[i] = MakeRecord(*column.column, counts, 0);
    } else {
      others.columns.push_back(column);
      records.push_back(&answer.ofAll[i]);
    }
  }
  if (records.empty()) return {};
  answer.places = others.Places();
  RETURN_IF_FAILED(CountDistinct(ccx, ccx.work, others, answer.places, answer.groupBy, answer.groups));
  for (std::size_t i = 0; i < records.size(); ++i) {
    ValueCounts counts;
    for (const auto& [keys, found] :
         answer.groups.partitions) {  // at most one partition contains the only group
      if (keys.Size() > 0) counts = found[0][i];
    }
    *records[i] = MakeRecord(*others.columns[i].column, counts, LimitOf(ccx));
  }
  return {};
}

Status Tabulate(RequestContext& ccx, DistinctAnswer& answer) {
  RowLayout layout;
  AddKeyColumns(answer.groupBy, layout);
  const std::vector<std::string> names = AddNameColumn(ccx, answer.columns, layout);
  layout.AddNumVar(U"_N_");
  layout.AddNumVar(U"_NMiss_");
  const auto write = [&](GroupPlace group, GroupRows& rows) {
    for (std::size_t i = 0; i < names.size(); ++i) {
      const ValueCounts& counts = answer.groups[group][i];
      rows.Add().Add(names[i]).Add(CountOf(ccx, counts)).Add(counts.missing);
    }
  };
  return MakeGroupTable(ccx, answer.groupBy, answer.groups.KeysForTable(), layout, write, answer.table);
}

Status Compute(RequestContext& ccx, Parameters<DistinctCountQuestion>& question, DistinctAnswer& answer) {
  RETURN_IF_FAILED(question.Read());
  if (question.varNameChars == 0) {
    if (question.formatNameChars != 0) return ZOLT_E_FORMATS_WITHOUT_NAMES;
    question.columns = FormatColumns(TakeAllColumns(ccx), {}, false);
  }
  for (const FormattedColumn& column : question.columns) answer.columns.push_back(column.column);
  const DistinctQuestion counted{question.columns};
  RETURN_IF_FAILED(SetupGroupBy(ccx, answer.groupBy));
  answer.groupBy.KeepLongTextsShort();
  answer.groupBy.mergeLimit = 0;  // groups aren't merged into bins here
  if (answer.groupBy.limit < std::numeric_limits<std::int64_t>::max())
    ++answer.groupBy.limit;  // the limit itself is allowed
  RETURN_IF_FAILED(CheckOrderBySpec(ccx, answer.columns, answer.groupBy.columns));
  const bool isTable = WantsTable(ccx);
  if (answer.groupBy.columns.empty() && !isTable) return CountOfAll(ccx, counted, answer);
  answer.places = counted.Places();
  RETURN_IF_FAILED(CountDistinct(ccx, ccx.work, counted, answer.places, answer.groupBy, answer.groups,
                                 GroupsAt::TheirOwner));
  if (isTable) return Tabulate(ccx, answer);
  constexpr std::int32_t kMissingValues = 2;
  const auto statistic = [&](GroupPlace group, std::size_t column, std::int32_t aggregator) {
    const ValueCounts& counts = answer.groups[group][column];
    return aggregator == kMissingValues ? counts.missing : CountOf(ccx, counts);
  };
  const auto choose = [&] {
    const KeyOrder keyOrder{.byText = true, .isBeforeStatistics = true};
    return ChooseGroups(ccx, answer.groups.AllKeys(), answer.groupBy, answer.columns, keyOrder, statistic);
  };
  return ChooseAtGeneral(ccx, answer.groupBy, answer.groups, choose, answer.order);
}

void SendDistinctToClient(RequestContext& ccx, const DistinctAnswer& answer) {
  const auto columnCount = static_cast<std::int32_t>(answer.columns.size());
  if (ccx.header.flags2 & flag2::groupBySpecification) SendGroupByVarNames(ccx, answer.groupBy);
  if (answer.groupBy.keys.empty()) {
    ccx.client.Write(columnCount);
    return ccx.client.Write(std::as_bytes(std::span(answer.ofAll)));
  }
  ccx.client.Write(static_cast<std::int32_t>(answer.order.size()));
  ccx.client.Write(columnCount);
  const auto recordsOf = [&](std::size_t begin, std::size_t end) {
    std::vector<std::byte> records;
    records.reserve((end - begin) * (answer.columns.size() * sizeof(QJPLIM_DISTINCT_COUNT) + 32));
    for (const GroupPlace group : std::span(answer.order).subspan(begin, end - begin)) {
      const std::string key = KeyForClient(answer.groups.Keys(group), group.number);
      Append(records, static_cast<std::int32_t>(key.size()));
      if (ccx.header.flags2 & flag2::firstRecordOnly) break;
      Append(records, std::string_view(key));
      for (std::size_t i = 0; i < answer.columns.size(); ++i) {
        Append(records, MakeRecord(*answer.columns[i], answer.groups[group][i], LimitOf(ccx)));
      }
    }
    return records;
  };
  if (ccx.header.flags2 & flag2::firstRecordOnly)
    return ccx.client.Write(recordsOf(0, std::min<std::size_t>(answer.order.size(), 1)));
  SendRecords(ccx, answer.groupBy, answer.order.size(), answer.columns.size(), recordsOf);
}

}  // namespace

Status DistinctCount(RequestContext& ccx) {
  Parameters<DistinctCountQuestion> question(ccx);
  DistinctAnswer answer;
  Status status = Compute(ccx, question, answer);
  if (AnswerWithTable(ccx, status, answer.table)) return status;
  status.Failed() ? ccx.client.Write(std::int32_t{0}) : SendDistinctToClient(ccx, answer);
  return status;
}

}  // namespace zolt
