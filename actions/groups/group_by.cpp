// Lists the groups of a table: all of them as a table from which other requests can select groups, or the
// best ones.
#include <algorithm>
#include <tuple>

#include "actions/groups/score_columns.h"
#include "actions/groups/wire.h"
#include "engines/aggregates/aggregators.h"
#include "groups/group_selection.h"
#include "request/body.h"
#include "request/parameters.h"
#include "results/groups/result_table.h"
#include "results/layout.h"
#include "results/send.h"
#include "runtime/text/format.h"
#include "tables/partitions.h"

namespace zolt {
namespace {

struct GroupByQuery : QJPLIM_GROUPBY_PARMS {
  std::vector<const qjVar*> columns;
  Text weightName, scoreName;
  std::string lowerTexts, upperTexts;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_GROUPBY_PARMS>(*this);
    if (varNameChars != 0) list.Columns(columns, varNameChars);
    list.Elements("freqvarname=", weightName, weightVarChars);
    list.Elements("weightvarname=", scoreName, scoreVarChars);
    list.Item("aggregator=", aggregator);
    list.Item("order=", order);
    list.Item("scorelowerboundary=", lowerScore);
    list.Item("scoreupperboundary=", upperScore);
    list.Elements("valuelowerboundaries=", lowerTexts, lowerKeyLength);
    list.Elements("valueupperboundaries=", upperTexts, upperKeyLength);
    list.Item("descending=", flags & GroupBySpec::kLargestScores);
    list.Item("limit=", limit);
  }
};

struct GroupByResult {
  Text names;  // of the keys, as listed by the client
  GroupBy groupBy;
  ScoreRule rule;
  const qjVar* scored = nullptr;  // column whose statistic is the score
  Groups<ScorePerGroup> groups;
  QJPLIM_GROUPBY record{};
  std::vector<QJTable> best;  // at most one
  TemporaryTable table;       // alternatively
};

// If the request is by partition, the partition columns come first. Repeated columns are ignored, but for our
// own client only if they also have the same format.
Status ReadKeys(RequestContext& ccx, const GroupByQuery& query, GroupByResult& result) {
  std::vector<const qjVar*> columns;
  if (IsByPartition(ccx)) {
    RETURN_IF_FAILED(CheckPartitionColumns(ccx));
    columns = PartitionColumns(*ccx.visible.table);
    result.names = ccx.visible.table->partitionBy;
  }
  result.names += ccx.logRecord.varNames;
  columns.insert(columns.end(), query.columns.begin(), query.columns.end());
  if (columns.empty()) return ccx.journal->Report(ZOLT_E_FORMAT_INVALID);
  const TextView formats = ccx.body.tables ? TextView(ccx.body.tables->formatNames) : TextView();
  result.groupBy.collator = TextOrder(ccx);
  result.groupBy.options = ReadLevelOptions(ccx.header);
  for (const FormattedColumn& column : FormatColumns(columns, formats, true)) {
    const auto isSame = [&](const FormattedColumn& other) {
      const FormatRecord &one = column.format, &its = other.format;
      return other.column == column.column &&
             (!IsOurClient(ccx) || std::tie(one.name, one.w, one.d) == std::tie(its.name, its.w, its.d));
    };
    if (std::ranges::any_of(result.groupBy.columns, isSame)) continue;
    RETURN_IF_FAILED(result.groupBy.AddTexts(ccx, ccx.visible, column));
  }
  return {};
}

Status ReadRule(RequestContext& ccx, GroupByQuery& query, GroupByResult& result) {
  constexpr std::size_t kLongestName = 35;
  ScoreRule& rule = result.rule;
  RETURN_IF_FAILED(FindScoreColumn(ccx, query.weightName, ZOLT_E_SCORE_VAR_NOT_NUMERIC, rule.weight));
  RETURN_IF_FAILED(FindScoreColumn(ccx, query.scoreName, ZOLT_E_ANALYSIS_VAR_NOT_NUMERIC, rule.value));
  if (rule.value) {
    RETURN_IF_FAILED(FindColumn(ccx, query.scoreName, result.scored));
    query.order = ScoreRule::ByStatistic;
    RETURN_IF_FAILED(ChooseStatistic({rule.Rows, rule.Sum, rule.Mean, rule.Minimum, rule.Maximum},
                                     query.aggregator, rule.statistic));
  } else if (query.order == ScoreRule::ByStatistic) {
    return ccx.journal->Report(ZOLT_E_SCORE_VAR_MISSING);
  }
  query.aggregator = rule.statistic;
  if (query.order < ScoreRule::None || query.order > ScoreRule::ByStatistic) return ZOLT_E_INVALID_OPTION;
  rule.kind = query.order;
  const bool isTooLong = std::max(query.weightName.size(), query.scoreName.size()) > kLongestName;
  return isTooLong && !WantsTable(ccx) ? ZOLT_E_INVALID_ARGUMENT : Status();
}

Status Tabulate(RequestContext& ccx, GroupByResult& result) {
  const bool hasScores = result.rule.kind != ScoreRule::None;
  RowLayout layout;
  AddKeyColumns(result.groupBy, layout);
  if (hasScores)
    layout.AddVar(DerivedNumberColumn(result.scored, ValueRelationOf(result.rule.statistic)), kScoreColumn);
  const auto write = [&](GroupPlace group, GroupRows& rows) {
    RowWriter& row = rows.Add();
    if (hasScores) row.Add(result.rule.Of(result.groups[group]));
  };
  RETURN_IF_FAILED(MakeGroupTable(ccx, result.groupBy, result.groups.KeysForTable(), layout, write,
                                  result.table, KeyValues::OfGroup));
  result.table.table->isOfGroups = true;
  return {};
}

// Ordered from the best score on, or from the smallest score on. The highest score has rank 1.
QJTable ListBest(const RequestContext& ccx, const GroupByResult& result, const TopGroups& best,
                 bool isLargest) {
  std::vector<std::uint32_t> groups = isLargest ? best.top : best.bottom;
  const auto count = static_cast<std::int64_t>(groups.size());
  QJTable table = MakeQJTab(ccx, qjzFormat("Top %d GroupBy's", {count}));
  std::vector<cDesc> columns{{U"Rank"}};
  for (std::size_t i = 0; i < result.groupBy.keys.size(); ++i) {
    columns.push_back(
        {result.groupBy.columns[i].column->name, CellType::Character, {}, result.groupBy.keys[i].width});
  }
  if (result.rule.kind != ScoreRule::None) columns.push_back({U"Score"});
  table.AddColumns(columns);
  if (isLargest) std::ranges::reverse(groups);
  for (std::int64_t i = 0; i < count; ++i) {
    const std::uint32_t group = groups[static_cast<std::size_t>(i)];
    table.Add(isLargest ? i + 1 : count - i);
    for (std::size_t key = 0; key < result.groupBy.keys.size(); ++key)
      table.Add(best.found.keys.Text(group, key));
    if (result.rule.kind != ScoreRule::None) table.Add(result.rule.Of(best.found.states[group]));
    table.EndRow();
  }
  return table;
}

void FillRecord(const GroupByQuery& query, const TopGroups& best, GroupByResult& result) {
  QJPLIM_GROUPBY& record = result.record;
  record.varNameCount = static_cast<std::int32_t>(result.groupBy.keys.size());
  record.varNameChars = static_cast<std::int32_t>(result.names.size());
  record.hasScores = result.rule.kind != ScoreRule::None;
  record.groups = static_cast<std::int64_t>(best.count);
  record.listed = static_cast<std::int32_t>(best.top.size() + best.bottom.size());
  record.hasLargest = (query.flags & GroupBySpec::kLargestScores) != 0;
  for (const KeyColumn& key : result.groupBy.keys) record.keyLength += static_cast<std::int32_t>(key.width);
}

Status Compute(RequestContext& ccx, Parameters<GroupByQuery>& query, GroupByResult& result) {
  RETURN_IF_FAILED(query.Read());
  TopGroupsQuery wanted;
  const auto read = [&]() -> Status {
    RETURN_IF_FAILED(ReadRule(ccx, query, result));
    RETURN_IF_FAILED(ReadKeys(ccx, query, result));
    // Unformatted texts needn't be padded to the width of their column. Tables pad them, which takes longer
    // than copying short ones.
    for (KeyColumn& key : result.groupBy.keys) {
      if (!WantsTable(ccx) && key.place.isText) key.byValue = key.ShowsRaw();
    }
    result.groupBy.DropTrailingBlanks();
    if (query.limit < 0) {
      return ccx.journal->Report(ZOLT_E_BAD_PARM_VALUE, {std::int64_t{query.limit}, "Limit"});
    }
    wanted.areMissingLast = IsOurClient(ccx) && !(query.flags & GroupBySpec::kLargestScores);
    const auto& q = query;
    return ReadGroupCriteria({q.lowerScore, q.upperScore, q.lowerTexts, q.upperTexts, q.flags, q.limit},
                             result.groupBy, wanted);
  };
  RETURN_IF_FAILED(Agreed(ccx, read));
  // Tables contain the smallest value of each group. Sorted groups only know that of each text.
  const std::vector<KeyColumn>& keys = result.groupBy.keys;
  result.groupBy.maySort =
      !WantsTable(ccx) || keys.size() == 1 || std::ranges::none_of(keys, &KeyColumn::HidesValue);
  RETURN_IF_FAILED(
      ScanGroups(ccx, result.groupBy, ScorePerGroup(result.rule), result.groups, GroupsAt::Owners));
  if (WantsTable(ccx)) return Tabulate(ccx, result);
  TopGroups best(result.groupBy, result.rule);
  RETURN_IF_FAILED(SelectTopGroups(ccx, result.groupBy, result.rule, wanted, result.groups, best));
  return Agreed(ccx, [&] {
    FillRecord(query, best, result);
    result.best.push_back(ListBest(ccx, result, best, result.record.hasLargest));
    return Status();
  });
}

}  // namespace

Status GroupByScores(RequestContext& ccx) {
  Parameters<GroupByQuery> query(ccx);
  GroupByResult result;
  Status status = Compute(ccx, query, result);
  if (ReplyWithTable(ccx, status, result.table)) return status;
  ccx.client.Write(std::int32_t{status.Ok()});
  if (status.Failed()) return status;
  ccx.client.Write(result.record);
  ccx.client.WriteText(result.names);
  SendQJTabs(ccx, result.best);
  return status;
}

}  // namespace zolt
