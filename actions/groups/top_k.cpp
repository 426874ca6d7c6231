// Lists the largest and smallest values of columns, or those with the highest scores.
#include <algorithm>

#include "actions/groups/score_columns.h"
#include "actions/groups/wire.h"
#include "groups/extreme_values.h"
#include "host/api/messages.h"
#include "numeric/precision.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "results/layout.h"
#include "results/send.h"
#include "tables/table.h"

namespace zolt {
namespace {

struct TopValuesQuery : QJPLIM_TOPK_PARMS {
  std::vector<FormattedColumn> columns;

  void Describe(ParameterList& list) {
    constexpr std::int32_t kMostBlocks = 100'000;
    list.Record<QJPLIM_TOPK_PARMS>(*this);
    if (varNameChars != 0) list.FormattedColumns(columns, varNameChars, varNameCount, formatNameChars);
    if (!list.Check(blockCount >= 0 && blockCount <= kMostBlocks)) return;
    for (std::int32_t i = 0; i < blockCount; ++i) {
      TopKColumnBlock block{};
      std::string ignored;
      list.Record(block);
      list.Elements(ignored, block.firstLength);
      list.Elements(ignored, block.secondLength);
    }
    list.Item("freqVar=", freqVar);
    list.Item("weightVar=", weightVar);
    list.ItemOrZero("k1=", k1);
    list.ItemOrZero("k2=", k2);
    list.ItemOrZero("aggregatorFlags=", aggregatorFlags);
    list.ItemOrZero("order=", order);
  }
};

// The list for one column, or for several together.
struct TopList {
  Text name;
  std::vector<QJTable> tables;
};

Status ReadRule(RequestContext& ccx, TopValuesQuery& query, ScoreRule& rule) {
  const Status found =
      FindScoreColumn(ccx, FieldText(query.freqVar), ZOLT_E_ANALYSIS_VAR_NOT_NUMERIC, rule.weight);
  if (found.Failed()) return found == ZOLT_E_ANALYSIS_VAR_NOT_NUMERIC ? ZOLT_E_SCORE_VAR_NOT_NUMERIC : found;
  RETURN_IF_FAILED(
      FindScoreColumn(ccx, FieldText(query.weightVar), ZOLT_E_ANALYSIS_VAR_NOT_NUMERIC, rule.value));
  if (rule.value) {
    RETURN_IF_FAILED(ChooseStatistic({rule.Minimum, rule.Maximum, rule.Rows, rule.Mean, rule.Sum},
                                     query.aggregatorFlags, rule.statistic));
  }
  query.aggregatorFlags = rule.statistic;
  if (query.order == query.kAutomatic) {
    query.order = rule.value ? ScoreRule::ByStatistic : rule.weight ? ScoreRule::ByRows : ScoreRule::None;
  }
  if (query.order < ScoreRule::None || query.order > ScoreRule::ByStatistic) return ZOLT_E_INVALID_OPTION;
  rule.kind = query.order;
  if (rule.kind == ScoreRule::ByStatistic) {
    return rule.value ? Status() : ccx.journal->Report(ZOLT_E_SCORE_VAR_MISSING);
  }
  if (rule.value) (void)ccx.journal->Report(ZOLT_E_WEIGHT_IGNORED);
  rule.value.reset();
  return {};
}

// The score of all values in neither list.
double ScoreOfOthers(const ScoreRule& rule, const Score& others) {
  if (rule.kind == ScoreRule::None) return kMissing;
  return rule.Of({IsMissing(others.rows) ? 0 : std::trunc(others.rows), others.statistic});
}

void AddKey(const GroupBy& groupBy, const GroupKeys& keys, std::uint32_t group, QJTable& table) {
  for (std::size_t i = 0; i < groupBy.keys.size(); ++i) {
    const Levels& levels = keys.Column(i);
    const std::uint32_t level = keys.Level(group, i);
    const KeyColumn& column = groupBy.keys[i];
    column.byValue && !column.place.isText ? table.Add(levels.Number(level)) : table.Add(levels.Text(level));
  }
}

// Begins with the largest value; `firstRank` is its rank among all values.
QJTable MakeList(const RequestContext& ccx, const TopList& list, const char* which, const GroupBy& groupBy,
                 const ScoreRule& rule, const TopGroups& best, const std::vector<std::uint32_t>& groups,
                 double firstRank) {
  const bool isTop = &groups == &best.top;
  QJTable table = MakeQJTab(ccx, isTop ? U"TOPK" : U"BTMK");
  table.label =
      RenderMessage(ZOLT_T_TOPK_931, {std::string_view(which), static_cast<std::int64_t>(groups.size()),
                                      TextView(list.name), TextView(ccx.visible.table->wideName)});
  std::vector<cDesc> columns{{U"Table", CellType::Character, {}, 5}, {U"Rank"}};
  for (std::size_t i = 0; i < groupBy.keys.size(); ++i) {
    const KeyColumn& key = groupBy.keys[i];
    const bool isNumber = key.byValue && !key.place.isText;
    columns.push_back({groupBy.columns[i].column->name,
                       isNumber ? CellType::Numeric : CellType::Character,
                       {},
                       isNumber ? 0 : std::max(key.width, key.byValue ? key.RawLength() : 0)});
  }
  if (rule.kind != ScoreRule::None) columns.push_back({U"Score"});
  table.AddColumns(columns);
  table.BeginRowsWith({U"Topk"});
  for (std::size_t i = groups.size(); i-- > 0;) {
    table.Add(firstRank++);
    AddKey(groupBy, best.found.keys, groups[i], table);
    if (rule.kind != ScoreRule::None) table.Add(rule.Of(best.found.states[groups[i]]));
    table.EndRow();
  }
  return table;
}

QJTable MakeSummary(const RequestContext& ccx, const TopList& list, const ScoreRule& rule,
                    const TopGroups& best) {
  QJTable table = MakeQJTab(ccx, U"MISC");
  table.label = RenderMessage(ZOLT_T_TOPK_932, {TextView(list.name), TextView(ccx.visible.table->wideName)});
  table.AddColumns({{U"Table", CellType::Character, {}, 8},
                    {U"N"},
                    {U"TruncatedTopK"},
                    {U"TruncatedBtmK"},
                    {U"ScoreOther"}});
  table.AddRow(std::string_view("Topkmisc"), best.count, int{best.isTopCut}, int{best.isBottomCut},
               ScoreOfOthers(rule, best.others));
  return table;
}

Status FindList(RequestContext& ccx, std::span<const FormattedColumn> columns, const ScoreRule& rule,
                const TopGroupsQuery& wanted, TopList& list) {
  GroupBy groupBy;
  const auto group = [&] {
    groupBy.collator = TextOrder(ccx);
    groupBy.options = ReadLevelOptions(ccx.header);
    for (const FormattedColumn& column : columns) {
      RETURN_IF_FAILED(groupBy.AddValues(ccx, ccx.visible, column));
      list.name += (list.name.empty() ? U"" : U"*") + column.column->name;
    }
    return Status();
  };
  RETURN_IF_FAILED(Agreed(ccx, group));
  TopGroups best(groupBy, rule);
  const auto scan = IsExtremeValueQuery(groupBy, rule) ? ScanExtremeValues : ScanTopGroups;
  RETURN_IF_FAILED(scan(ccx, ccx.visible, groupBy, rule, wanted, best));
  return Agreed(ccx, [&] {
    const auto inBottom = static_cast<double>(best.bottom.size());
    if (!best.top.empty())
      list.tables.push_back(MakeList(ccx, list, "Top", groupBy, rule, best, best.top, 1));
    if (!best.bottom.empty()) {
      list.tables.push_back(
          MakeList(ccx, list, "Bottom", groupBy, rule, best, best.bottom, best.count + 1 - inBottom));
    }
    list.tables.push_back(MakeSummary(ccx, list, rule, best));
    return Status();
  });
}

Status FindLists(RequestContext& ccx, Parameters<TopValuesQuery>& query, std::vector<TopList>& lists) {
  RETURN_IF_FAILED(query.Read());
  if (query.varNameChars == 0) query.columns = FormatColumns(UseAllColumns(ccx), {}, false);
  ScoreRule rule;
  RETURN_IF_FAILED(ReadRule(ccx, query, rule));
  if (query.k1 < 0) query.k1 = 1;
  if (query.k2 < 0) query.k2 = 1;
  const TopGroupsQuery wanted{.top = static_cast<std::size_t>(query.k1),
                              .bottom = static_cast<std::size_t>(query.k2),
                              .ties = static_cast<std::size_t>(std::max(query.tieSlots, 0)),
                              .tolerance = query.tieTolerance >= kRounding ? query.tieTolerance : 0};
  if (query.combined) return FindList(ccx, query.columns, rule, wanted, lists.emplace_back());
  for (const FormattedColumn& column : query.columns) {
    RETURN_IF_FAILED(FindList(ccx, {&column, 1}, rule, wanted, lists.emplace_back()));
  }
  return {};
}

}  // namespace

Status TopK(RequestContext& ccx) {
  Parameters<TopValuesQuery> query(ccx);
  std::vector<TopList> lists;
  const Status status = SendStatus(ccx, FindLists(ccx, query, lists), lists);
  for (const auto& [name, tables] : lists) {
    ccx.client.Write(static_cast<std::int32_t>(name.size()));
    ccx.client.WriteText(name);
    ccx.client.Write(static_cast<std::int32_t>(tables.size()));
    for (const QJTable& table : tables) SendQJTabTable(ccx, &table);
  }
  return status;
}

}  // namespace zolt
