// Statistics of columns for groups of rows, for steps of time and for windows of these.
#include <algorithm>

#include "actions/groups/actions.h"
#include "actions/groups/aggregate_question.h"
#include "engines/aggregates/cells.h"
#include "groups/result_table.h"
#include "results/answer.h"
#include "results/layout.h"
#include "results/send.h"

namespace zolt {
namespace {

struct AggregateAnswer {
  GroupBy groupBy;
  AggregatePlan plan;
  Groups<Cells> groups;
  TableAnswer results;
};

// Bytes of the texts that a column of the result may have.
std::size_t WidthOf(const AggregatePlan& plan, const AggregateColumn& result) {
  return plan.wanted[result.place].column->column.width;
}

void FillCells(const AggregatePlan& plan, Aggregates& parts, std::uint32_t number, Cells& cells,
               std::uint32_t group) {
  double* nextNumber = cells.Numbers(group).data();
  std::string* nextText = cells.Texts(group).data();
  for (const AggregateColumn& result : plan.results) {
    result.isText ? void(*nextText++ = parts.Text(number, result.place))
                  : void(*nextNumber++ = parts.Number(number, result.place, result.percentage));
  }
}

// Works out what the client wants of each group, in the process that has it.
Status Finish(RequestContext& ccx, AggregateAnswer& answer, Groups<Aggregates>& found) {
  const auto& [groupBy, plan, groups, results] = answer;
  const auto texts =
      static_cast<std::size_t>(std::ranges::count(plan.results, true, &AggregateColumn::isText));
  const Cells fresh(plan.results.size() - texts, texts);
  for (auto& partition : found.partitions) {
    answer.groups.partitions.push_back({partition.keys.Fresh(), fresh});
  }
  const auto finish = [&](std::size_t i) {
    ByGroup<Aggregates>& mine = found.partitions[i];
    Cells& cells = answer.groups.partitions[i].parts;
    cells.Grow(mine.keys.Size());
    const auto use = [&](std::uint32_t group, Aggregates& parts, std::uint32_t number) {
      FillCells(plan, parts, number, cells, group);
    };
    if (plan.time) {
      ForWindows(mine, *groupBy.keys.back().axis, plan.window, use);
    } else {
      for (std::uint32_t group = 0; group < mine.keys.Size(); ++group) use(group, mine.parts, group);
    }
    answer.groups.partitions[i].keys = std::move(mine.keys);
    return Status();
  };
  return Agreed(
      ccx, [&] { return RunJobs(ccx.Workers(), found.partitions.size(), found.partitions.size(), finish); });
}

Text NumberOfUse(const char* before, int use, const char* behind = "") {
  return use == 0 ? Text() : FromAscii(before + std::to_string(use) + behind);
}

// `_sales_Mean_`, which has room for 32 characters.
Text NameInTable(const AggregatePlan& plan, const AggregateColumn& result) {
  constexpr std::size_t kRoom = RowLayout::kLongestName - 1;
  if (!result.aggregator) return plan.smallest[result.item]->name;
  Text ending(result.aggregator->ending);
  if (result.inList >= 0) {
    ending = FromAscii("_P_" + std::to_string(result.use) + "_" + std::to_string(result.inList) + "_");
  } else {
    ending += NumberOfUse("", result.use, "_");
  }
  const TextView name = plan.columns[result.item].column->name;
  return U"_" + Text(name.substr(0, kRoom - std::min(ending.size(), kRoom))) + ending;
}

Status Tabulate(RequestContext& ccx, AggregateAnswer& answer) {
  const AggregatePlan& plan = answer.plan;
  RowLayout layout;
  AddKeyColumns(answer.groupBy, layout);
  for (const AggregateColumn& result : plan.results) {
    const Text name = NameInTable(plan, result);
    if (!result.aggregator) {
      layout.AddRawVar(*plan.smallest[result.item]);
    } else if (result.isText) {
      layout.AddChrVar(name, static_cast<std::int64_t>(WidthOf(plan, result)));
    } else {
      layout.AddNumVar(name);
    }
  }
  const auto write = [&](GroupPlace group, GroupRows& rows) {
    Cells& cells = answer.groups[group];
    const double* number = cells.Numbers(group.number).data();
    const std::string* text = cells.Texts(group.number).data();
    RowWriter& row = rows.Add();
    for (const AggregateColumn& result : plan.results) {
      result.isText ? row.Add(std::string_view(*text++)) : row.Add(*number++);
    }
  };
  return MakeGroupTable(ccx, answer.groupBy, answer.groups.AllKeys(), layout, write,
                        answer.results.kept.emplace_back());
}

Text LabelOf(const AggregateQuestion& question, const AggregatePlan& plan, const AggregateColumn& result) {
  const AggregateItem& item = question.statistics[result.item];
  const auto shown = [](double number) { return FromAscii(NumberToText(number, 12)); };
  Text label(result.aggregator->label);
  if (result.inList >= 0) {
    label += U"_" + FromAscii(std::to_string(result.use)) + U" " + shown(result.percentage);
  }
  if (item.aggregator == aggregator::above || item.aggregator == aggregator::below) {
    label += plan.wanted[result.place].column->isText ? item.texts[2] : shown(item.threshold);
  }
  if (!IsMissing(item.rangeLow) || !IsMissing(item.rangeHigh)) {
    label += U" in [" + shown(item.rangeLow) + U" " + shown(item.rangeHigh) + U"]";
  } else if (!item.texts[0].empty() || !item.texts[1].empty()) {
    label += U" in [" + item.texts[0] + U" " + item.texts[1] + U"]";
  }
  return result.inList >= 0 ? label : label + NumberOfUse("_", result.use);
}

// What the client wants of one column, with a row for each group.
QJTable TableOf(RequestContext& ccx, const AggregateQuestion& question, AggregateAnswer& answer,
                TextView name, std::span<const GroupPlace> order) {
  const auto& [groupBy, plan, groups, results] = answer;
  QJTable table = MakeQJTab(ccx, U"AggStatistics");
  std::vector<cDesc> columns{{U"Table", CellType::Character}};
  for (std::size_t i = 0; i < groupBy.keys.size(); ++i) {
    columns.push_back({groupBy.columns[i].column->name, CellType::Character, {}, groupBy.keys[i].width});
  }
  columns.push_back({U"Column", CellType::Character});
  std::vector<Text> texts;  // names and labels
  texts.reserve(2 * plan.results.size());
  for (const AggregateColumn& result : plan.results) {
    const CellType type = result.isText ? CellType::Character : CellType::Numeric;
    const std::size_t width = result.isText ? WidthOf(plan, result) : 0;
    if (!result.aggregator) {
      columns.push_back({plan.smallest[result.item]->name, type, {}, width});
      continue;
    }
    Text heading(result.aggregator->heading);
    if (result.inList >= 0) {
      heading = FromAscii("P_" + std::to_string(result.use) + "_" + std::to_string(result.inList));
    } else {
      heading += NumberOfUse("_", result.use);
    }
    const bool isWanted = plan.columns[result.item].column->name == name;
    const Text& itsName = texts.emplace_back(std::move(heading));
    const Text& label = texts.emplace_back(LabelOf(question, plan, result));
    columns.push_back({itsName, type, label, width, isWanted});
  }
  table.AddColumns(columns);
  for (const GroupPlace group : order) {
    Cells& cells = answer.groups[group];
    const double* number = cells.Numbers(group.number).data();
    const std::string* text = cells.Texts(group.number).data();
    table.Add(TextView(ccx.work.table->wideName));
    for (std::size_t i = 0; i < groupBy.keys.size(); ++i) table.Add(groups.Text(group, i));
    table.Add(name);
    for (const AggregateColumn& result : plan.results) {
      result.isText ? table.Add(std::string_view(*text++)) : table.Add(*number++);
    }
    table.EndRow();
  }
  return table;
}

// One table for each name of a column.
Status MakeTables(RequestContext& ccx, const AggregateQuestion& question, AggregateAnswer& answer) {
  RETURN_IF_FAILED(MergeOverGrid(ccx, answer.groups, GroupsAt::General));
  return Agreed(ccx, [&] {
    if (!ccx.instance.TalksToClients()) return Status();
    const std::vector<GroupPlace> order = OrderGroups(answer.groups, answer.groupBy.orders);
    std::vector<TextView> names;
    for (const AggregateColumn& result : answer.plan.results) {
      if (!result.aggregator) continue;
      const TextView name = answer.plan.columns[result.item].column->name;
      if (std::ranges::count(names, name) > 0) continue;
      names.push_back(name);
      answer.results.tables.push_back(TableOf(ccx, question, answer, name, order));
    }
    return Status();
  });
}

Status Compute(RequestContext& ccx, Parameters<AggregateQuestion>& question, AggregateAnswer& answer) {
  RETURN_IF_FAILED(question.Read());
  GroupBy& groupBy = answer.groupBy;
  AggregatePlan& plan = answer.plan;
  RETURN_IF_FAILED(PlanAggregation(ccx, question, groupBy, plan));
  if (question.aggregateFlags & question.kEachRow) return ZOLT_E_ACTION_NOT_APPLICABLE;

  Groups<Aggregates> found;
  const Aggregates fresh(plan.wanted);
  if (plan.time) {
    RETURN_IF_FAILED(ScanTimelines(ccx, ccx.work, groupBy, fresh, plan.gaps, GroupsAt::TheirOwner, found));
    const bool isSparse = plan.gaps == Gaps::Leave && !plan.window.beginsWithLine;
    if (isSparse && plan.window.kind != WindowRule::None) {
      RETURN_IF_FAILED(AddReachedSteps(ccx, groupBy, plan.window, found));
    }
  } else {
    RETURN_IF_FAILED(ScanGroups(ccx, ccx.work, groupBy, fresh, found, GroupsAt::TheirOwner));
  }
  RETURN_IF_FAILED(Finish(ccx, answer, found));
  const bool isKept = ccx.header.flags2 & flag2::resultAsTable && !groupBy.keys.empty();
  return isKept ? Tabulate(ccx, answer) : MakeTables(ccx, question, answer);
}

}  // namespace

Status AggregateRows(RequestContext& ccx) {
  Parameters<AggregateQuestion> question(ccx);
  AggregateAnswer answer;
  const Status status = Compute(ccx, question, answer);
  return SendAnswer(ccx, status, answer.results, AfterFailure::Zero);
}

}  // namespace zolt
