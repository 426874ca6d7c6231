// Lists the groups of a table: all of them as a table from which other requests can select groups, or the
// best ones.
#include <algorithm>
#include <tuple>

#include "actions/groups/score_columns.h"
#include "actions/groups/wire.h"
#include "engines/aggregates/aggregators.h"
#include "groups/result_table.h"
#include "groups/wanted_groups.h"
#include "request/body.h"
#include "request/parameters.h"
#include "results/layout.h"
#include "results/send.h"
#include "runtime/text/format.h"
#include "tables/partitions.h"

namespace zolt {
namespace {

struct GroupByQuestion : QJPLIM_GROUPBY_PARMS {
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

struct GroupByAnswer {
  Text names;  // of the keys, as listed by the client
  GroupBy groupBy;
  ScoreRule rule;
  const qjVar* scored = nullptr;  // column whose statistic is the score
  Groups<ScorePerGroup> groups;
  QJPLIM_GROUPBY record{};
  std::vector<QJTable> best;  // at most one
  TemporaryTable table;       // alternatively
};

// If the request is by partition, the partition columns come first. Repeated columns with the same format are
// ignored.
Status ReadKeys(RequestContext& ccx, const GroupByQuestion& question, GroupByAnswer& answer) {
  std::vector<const qjVar*> columns;
  if (IsByPartition(ccx)) {
    RETURN_IF_FAILED(CheckPartitionColumns(ccx));
    columns = PartitionColumns(*ccx.work.table);
    answer.names = ccx.work.table->partitionBy;
  }
  answer.names += ccx.logRecord.varNames;
  columns.insert(columns.end(), question.columns.begin(), question.columns.end());
  if (columns.empty()) return ccx.journal->Report(ZOLT_E_FORMAT_INVALID);
  const TextView formats = ccx.body.tables ? TextView(ccx.body.tables->formatNames) : TextView();
  answer.groupBy.collator = TextOrder(ccx);
  answer.groupBy.options = ReadLevelOptions(ccx.header);
  for (const FormattedColumn& column : FormatColumns(columns, formats, true)) {
    const auto isSame = [&](const FormattedColumn& other) {
      const FormatRecord &one = column.format, &its = other.format;
      return other.column == column.column &&
             std::tie(one.name, one.w, one.d) == std::tie(its.name, its.w, its.d);
    };
    if (std::ranges::any_of(answer.groupBy.columns, isSame)) continue;
    RETURN_IF_FAILED(answer.groupBy.AddTexts(ccx, ccx.work, column));
  }
  return {};
}

Status ReadRule(RequestContext& ccx, GroupByQuestion& question, GroupByAnswer& answer) {
  constexpr std::size_t kLongestName = 35;
  ScoreRule& rule = answer.rule;
  RETURN_IF_FAILED(FindScoreColumn(ccx, question.weightName, ZOLT_E_SCORE_VAR_NOT_NUMERIC, rule.weight));
  RETURN_IF_FAILED(FindScoreColumn(ccx, question.scoreName, ZOLT_E_ANALYSIS_VAR_NOT_NUMERIC, rule.value));
  if (rule.value) {
    RETURN_IF_FAILED(FindColumn(ccx, question.scoreName, answer.scored));
    question.order = ScoreRule::ByStatistic;
    RETURN_IF_FAILED(ChooseStatistic({rule.Rows, rule.Sum, rule.Mean, rule.Minimum, rule.Maximum},
                                     question.aggregator, rule.statistic));
  } else if (question.order == ScoreRule::ByStatistic) {
    return ccx.journal->Report(ZOLT_E_SCORE_VAR_MISSING);
  }
  question.aggregator = rule.statistic;
  if (question.order < ScoreRule::None || question.order > ScoreRule::ByStatistic)
    return ZOLT_E_INVALID_OPTION;
  rule.kind = question.order;
  const bool isTooLong = std::max(question.weightName.size(), question.scoreName.size()) > kLongestName;
  return isTooLong && !WantsTable(ccx) ? ZOLT_E_INVALID_ARGUMENT : Status();
}

Status Tabulate(RequestContext& ccx, GroupByAnswer& answer) {
  const bool hasScores = answer.rule.kind != ScoreRule::None;
  RowLayout layout;
  AddKeyColumns(answer.groupBy, layout);
  if (hasScores) layout.AddVar(NumberFrom(answer.scored, KinshipOf(answer.rule.statistic)), kScoreColumn);
  const auto write = [&](GroupPlace group, GroupRows& rows) {
    RowWriter& row = rows.Add();
    if (hasScores) row.Add(answer.rule.Of(answer.groups[group]));
  };
  RETURN_IF_FAILED(MakeGroupTable(ccx, answer.groupBy, answer.groups.KeysForTable(), layout, write,
                                  answer.table, KeyValues::OfGroup));
  answer.table.table->isOfGroups = true;
  return {};
}

// Ordered from the best score on, or from the smallest score on. The highest score has rank 1.
QJTable ListBest(const RequestContext& ccx, const GroupByAnswer& answer, const BestGroups& best,
                 bool isLargest) {
  std::vector<std::uint32_t> groups = isLargest ? best.top : best.bottom;
  const auto count = static_cast<std::int64_t>(groups.size());
  QJTable table = MakeQJTab(ccx, qjzFormat("Top %d GroupBy's", {count}));
  std::vector<cDesc> columns{{U"Rank"}};
  for (std::size_t i = 0; i < answer.groupBy.keys.size(); ++i) {
    columns.push_back(
        {answer.groupBy.columns[i].column->name, CellType::Character, {}, answer.groupBy.keys[i].width});
  }
  if (answer.rule.kind != ScoreRule::None) columns.push_back({U"Score"});
  table.AddColumns(columns);
  if (isLargest) std::ranges::reverse(groups);
  for (std::int64_t i = 0; i < count; ++i) {
    const std::uint32_t group = groups[static_cast<std::size_t>(i)];
    table.Add(isLargest ? i + 1 : count - i);
    for (std::size_t key = 0; key < answer.groupBy.keys.size(); ++key)
      table.Add(best.found.keys.Text(group, key));
    if (answer.rule.kind != ScoreRule::None) table.Add(answer.rule.Of(best.found.parts[group]));
    table.EndRow();
  }
  return table;
}

void FillRecord(const GroupByQuestion& question, const BestGroups& best, GroupByAnswer& answer) {
  QJPLIM_GROUPBY& record = answer.record;
  record.varNameCount = static_cast<std::int32_t>(answer.groupBy.keys.size());
  record.varNameChars = static_cast<std::int32_t>(answer.names.size());
  record.hasScores = answer.rule.kind != ScoreRule::None;
  record.groups = static_cast<std::int64_t>(best.count);
  record.listed = static_cast<std::int32_t>(best.top.size() + best.bottom.size());
  record.hasLargest = (question.flags & GroupBySpec::kLargestScores) != 0;
  for (const KeyColumn& key : answer.groupBy.keys) record.keyLength += static_cast<std::int32_t>(key.width);
}

Status Compute(RequestContext& ccx, Parameters<GroupByQuestion>& question, GroupByAnswer& answer) {
  RETURN_IF_FAILED(question.Read());
  BestWanted wanted;
  const auto read = [&]() -> Status {
    RETURN_IF_FAILED(ReadRule(ccx, question, answer));
    RETURN_IF_FAILED(ReadKeys(ccx, question, answer));
    // Unformatted texts needn't be padded to the width of their column, unless they are stored in a table.
    for (KeyColumn& key : answer.groupBy.keys) {
      if (!WantsTable(ccx) && key.place.isText) key.byValue = key.ShowsRaw();
    }
    if (question.limit < 0) {
      return ccx.journal->Report(ZOLT_E_BAD_PARM_VALUE, {std::int64_t{question.limit}, "Limit"});
    }
    const auto& q = question;
    return ReadWishes({q.lowerScore, q.upperScore, q.lowerTexts, q.upperTexts, q.flags, q.limit},
                      answer.groupBy, wanted);
  };
  RETURN_IF_FAILED(Agreed(ccx, read));
  // Tables contain the smallest value of each group. Sorted groups only know that of each text.
  const std::vector<KeyColumn>& keys = answer.groupBy.keys;
  answer.groupBy.maySort =
      !WantsTable(ccx) || keys.size() == 1 || std::ranges::none_of(keys, &KeyColumn::HidesValue);
  RETURN_IF_FAILED(
      ScanGroups(ccx, answer.groupBy, ScorePerGroup(answer.rule), answer.groups, GroupsAt::TheirOwner));
  if (WantsTable(ccx)) return Tabulate(ccx, answer);
  BestGroups best(answer.groupBy, answer.rule);
  RETURN_IF_FAILED(FindBest(ccx, answer.groupBy, answer.rule, wanted, answer.groups, best));
  return Agreed(ccx, [&] {
    FillRecord(question, best, answer);
    answer.best.push_back(ListBest(ccx, answer, best, answer.record.hasLargest));
    return Status();
  });
}

}  // namespace

Status GroupByScores(RequestContext& ccx) {
  Parameters<GroupByQuestion> question(ccx);
  GroupByAnswer answer;
  Status status = Compute(ccx, question, answer);
  if (AnswerWithTable(ccx, status, answer.table)) return status;
  ccx.client.Write(std::int32_t{status.Ok()});
  if (status.Failed()) return status;
  ccx.client.Write(answer.record);
  ccx.client.WriteText(answer.names);
  SendQJTabs(ccx, answer.best);
  return status;
}

}  // namespace zolt
