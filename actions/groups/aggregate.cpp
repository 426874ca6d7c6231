// Statistics of columns for groups of rows, for steps of time and for windows of these.
#include <algorithm>
#include <optional>

#include "actions/groups/actions.h"
#include "actions/groups/aggregate_question.h"
#include "engines/aggregates/all_steps.h"
#include "engines/aggregates/cells.h"
#include "engines/aggregates/most_frequent.h"
#include "engines/aggregates/row_aggregates.h"
#include "engines/values/percentiles.h"
#include "groups/distinct.h"
#include "groups/result_table.h"
#include "request/flags.h"
#include "request/wire.h"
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

// Works out what the client wants of the groups of a partition: a row for each, or for each of their rows.
class Finisher {
 public:
  Finisher(const AggregatePlan& itsPlan, const Axis* itsAxis, Cells& itsCells)
      : plan(itsPlan), axis(itsAxis), cells(itsCells) {}

  void Finish(ByGroup<Aggregates>& groups) {
    cells.Grow(groups.keys.Size());
    if (!axis || plan.window.kind == WindowRule::None) {
      for (std::uint32_t group = 0; group < groups.keys.Size(); ++group) Write(group, groups.parts, group);
      return;
    }
    const Timelines lines(groups.keys);
    const std::size_t most = std::min(groups.keys.Size(), static_cast<std::size_t>(axis->WindowLength()) + 1);
    Windows windows(groups.parts, *axis, plan.window, most);
    std::vector<WindowItem> items;
    for (std::size_t i = 0; i < lines.Count(); ++i) {
      items.clear();
      for (const std::uint32_t group : lines[i]) {
        items.push_back({groups.keys.StepOf(group), group, &groups.parts});
      }
      windows.ForEach(items, [&](std::size_t item, Aggregates& parts, std::uint32_t number) {
        Write(items[item].number, parts, number);
      });
    }
  }

  // Part `i` of the line of an axis that is cut.
  void FinishPart(ByGroup<Aggregates>& groups, std::span<const WindowItem> line, std::size_t i,
                  std::size_t parts) {
    cells.Grow(groups.keys.Size());
    if (groups.keys.Size() == 0) return;
    const std::int64_t first = static_cast<std::int64_t>(i) * axis->PartLength(parts);
    const std::int64_t reached = BeginOfWindow(*axis, plan.window, first);
    const auto items = line.subspan(static_cast<std::size_t>(reached),
                                    static_cast<std::size_t>(first - reached) + groups.keys.Size());
    Windows windows(groups.parts, *axis, plan.window, static_cast<std::size_t>(axis->WindowLength()) + 1);
    const auto write = [&](std::size_t item, Aggregates& window, std::uint32_t number) {
      Write(items[item].number, window, number);
    };
    windows.ForEach(items, write, static_cast<std::size_t>(first - reached));
  }

  void Finish(ByGroup<RowAggregates>& groups) {
    auto& [keys, its] = groups;
    cells.Grow(keys.Size());
    const Timelines lines(keys);
    std::size_t longest = 0;
    for (std::size_t i = 0; i < lines.Count(); ++i) {
      std::size_t rows = 0;
      for (const std::uint32_t group : lines[i]) rows += its[group].size();
      longest = std::max(longest, rows);
    }
    Windows windows(its.parts, *axis, plan.window, longest);
    std::vector<WindowItem> items;
    for (std::size_t i = 0; i < lines.Count(); ++i) {
      const std::vector<RowInGroup> rows = InOrder(groups, lines[i]);
      items.clear();
      for (const auto& [group, row] : rows) items.push_back({keys.StepOf(group), row.part, &its.parts});
      windows.ForEach(items, [&](std::size_t item, Aggregates& parts, std::uint32_t number) {
        Write(rows[item].group, parts, number, rows[item].row.place);
      });
    }
  }

 private:
  struct RowInGroup {
    std::uint32_t group;
    RowAggregates::Row row;
  };
  // Step after step; within one as the table has them, or by their own places where these order it.
  std::vector<RowInGroup> InOrder(const ByGroup<RowAggregates>& groups,
                                  std::span<const std::uint32_t> line) const {
    std::vector<RowInGroup> rows;
    for (const std::uint32_t group : line) {
      const auto begin = static_cast<std::ptrdiff_t>(rows.size());
      for (const RowAggregates::Row& row : groups.parts[group]) rows.push_back({group, row});
      std::ranges::sort(rows.begin() + begin, rows.end(), {}, [&](const RowInGroup& each) {
        return std::pair(plan.window.beginsWithLine ? each.row.place : 0, each.row.number);
      });
    }
    return rows;
  }

  void Write(std::uint32_t group, Aggregates& parts, std::uint32_t number, double place = kMissing) {
    const std::uint32_t row = cells.AddRow(group);
    double* nextNumber = cells.Numbers(row).data();
    std::string* nextText = cells.Texts(row).data();
    *nextNumber++ = place;
    for (const AggregateColumn& result : plan.results) {
      if (result.known) {
        result.isText ? void(*nextText++ = result.known->text) : void(*nextNumber++ = result.known->number);
        continue;
      }
      result.isText ? void(*nextText++ = parts.Text(number, result.place))
                    : void(*nextNumber++ = parts.Number(number, result.place, result.percentage));
    }
  }

  const AggregatePlan& plan;
  const Axis* const axis;
  Cells& cells;
};

// Whether all workers can share the work when there is but one line: windows then reach back into other parts
// of it, which costs much where they are as long as these, unless all values of each window are looked at.
bool MayCutLine(RequestContext& ccx, const AggregateQuestion& question, const AggregateAnswer& answer,
                bool keepsValues) {
  const AggregatePlan& plan = answer.plan;
  if (!plan.time || answer.groupBy.keys.size() != 1) return false;
  const bool isMoved = question.windowShift != 0;  // even beyond the steps
  if (isMoved || question.aggregateFlags & question.kEachRow) return false;
  if (plan.window.kind == WindowRule::None) return true;
  if (ccx.Grid().Size() > 1) return false;  // where the other parts may be elsewhere
  if (plan.gaps != Gaps::Fill) return false;
  const Axis& axis = *answer.groupBy.keys.back().axis;
  return keepsValues || axis.WindowLength() * 2 <= axis.PartLength(PartitionCount(ccx.Grid()));
}

// In the process that has the groups. Calls finish(finisher, i) for each partition.
template <typename Parts, typename FinishOne>
Status Finish(RequestContext& ccx, AggregateAnswer& answer, Groups<Parts>& found, FinishOne finish) {
  const AggregatePlan& plan = answer.plan;
  const Axis* const axis = plan.time ? answer.groupBy.keys.back().axis.get() : nullptr;
  const auto texts =
      static_cast<std::size_t>(std::ranges::count(plan.results, true, &AggregateColumn::isText));
  const Cells fresh(1 + plan.results.size() - texts, texts);
  for (const auto& partition : found.partitions) {
    answer.groups.partitions.push_back({partition.keys.Fresh(), fresh});
  }
  const auto finishOne = [&](std::size_t i) {
    auto& [keys, cells] = answer.groups.partitions[i];
    Finisher finisher(plan, axis, cells);
    finish(finisher, i);
    keys = std::move(found.partitions[i].keys);
    return Status();
  };
  return Agreed(ccx, [&] {
    return RunJobs(ccx.Workers(), found.partitions.size(), found.partitions.size(), finishOne);
  });
}
template <typename Parts>
Status Finish(RequestContext& ccx, AggregateAnswer& answer, Groups<Parts>& found) {
  return Finish(ccx, answer, found,
                [&](Finisher& finisher, std::size_t i) { finisher.Finish(found.partitions[i]); });
}

// The windows of a line that is cut and has no gaps.
Status FinishCutLine(RequestContext& ccx, AggregateAnswer& answer, Groups<Aggregates>& found) {
  std::vector<WindowItem> line;
  const std::size_t count = found.partitions.size();
  const auto findItems = [&](std::size_t i) {
    const auto& [keys, parts] = found.partitions[i];
    for (std::uint32_t group = 0; group < keys.Size(); ++group) {
      const double step = keys.StepOf(group);
      line[static_cast<std::size_t>(step)] = {step, group, &parts};
    }
    return Status();
  };
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    AskForRoom(line, found.Size());
    line.resize(found.Size());
    return RunJobs(ccx.Workers(), count, count, findItems);
  }));
  return Finish(ccx, answer, found, [&](Finisher& finisher, std::size_t i) {
    finisher.FinishPart(found.partitions[i], line, i, count);
  });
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
    cells.ForRows(group.number, [&](std::uint32_t i) {
      const double* number = cells.Numbers(i).data();
      const std::string* text = cells.Texts(i).data();
      RowWriter& row = rows.Add(*number++);
      for (const AggregateColumn& result : plan.results) {
        result.isText ? row.Add(std::string_view(*text++)) : row.Add(*number++);
      }
    });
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

// The texts of steps, which most lines have in common.
class StepTexts {
 public:
  StepTexts(const KeyColumn& itsKey, std::size_t rows) : key(itsKey), known(std::min(rows, kMost)) {}

  std::string_view Of(double step) {
    auto& [its, text] = known[static_cast<std::size_t>(step) % known.size()];
    if (its != step) {
      text = key.TextOf(key.Label(step));
      its = step;
    }
    return text;
  }

 private:
  static constexpr std::size_t kMost = 4096;
  struct Known {
    double step = -1;
    std::string text{};
  };

  const KeyColumn& key;
  std::vector<Known> known;
};

// What the client wants of one column, with a row for each group.
QJTable TableOf(RequestContext& ccx, const AggregateQuestion& question, AggregateAnswer& answer,
                TextView name, std::span<const GroupPlace> order) {
  const GroupBy& groupBy = answer.groupBy;
  const AggregatePlan& plan = answer.plan;
  const Groups<Cells>& groups = answer.groups;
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
  table.BeginRowsWith({Text(ccx.work.table->wideName)});
  std::optional<StepTexts> steps;
  if (plan.time) steps.emplace(groupBy.keys.back(), order.size());
  for (const GroupPlace group : order) {
    Cells& cells = answer.groups[group];
    cells.ForRows(group.number, [&](std::uint32_t row) {
      const double* number = cells.Numbers(row).data();
      const std::string* text = cells.Texts(row).data();
      const double place = *number++;
      for (std::size_t i = 0; i < groupBy.keys.size(); ++i) {
        const KeyColumn& key = groupBy.keys[i];
        if (!key.axis) {
          table.Add(groups.Text(group, i));
          continue;
        }
        IsMissing(place) ? table.Add(steps->Of(groups.Keys(group).StepOf(group.number)))
                         : table.Add(std::string_view(key.TextOf(place)));
      }
      table.Add(name);
      for (const AggregateColumn& result : plan.results) {
        result.isText ? table.Add(std::string_view(*text++)) : table.Add(*number++);
      }
      table.EndRow();
    });
  }
  return table;
}

// One table for each name of a column.
Status MakeTables(RequestContext& ccx, const AggregateQuestion& question, AggregateAnswer& answer) {
  RETURN_IF_FAILED(MergeOverGrid(ccx, answer.groups, GroupsAt::General));
  return Agreed(ccx, [&] {
    if (!ccx.instance.TalksToClients()) return Status();
    const std::vector<GroupPlace> order =
        OrderGroups(answer.groups.AllKeys(), answer.groupBy.orders, &ccx.Workers());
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

template <typename Item>
std::size_t PlaceIn(std::vector<Item>& items, const Item& item) {
  const auto found = std::ranges::find(items, item);
  const auto place = static_cast<std::size_t>(found - items.begin());
  if (found == items.end()) items.push_back(item);
  return place;
}

Status FindPercentiles(RequestContext& ccx, AggregatePlan& plan) {
  std::vector<const qjVar*> columns;
  std::vector<double> percentages;
  std::vector<std::pair<AggregateColumn*, std::pair<std::size_t, std::size_t>>> wanted;
  for (AggregateColumn& result : plan.results) {
    if (IsMissing(result.percentage)) continue;
    const std::size_t column = PlaceIn(columns, plan.columns[result.item].column);
    wanted.push_back({&result, {column, PlaceIn(percentages, result.percentage)}});
  }
  if (wanted.empty()) return {};
  GroupBy allRows;
  Percentiles found;
  RETURN_IF_FAILED(FindPercentiles(ccx, ccx.work, allRows, columns, {percentages}, found));
  for (const auto& [result, place] : wanted) {
    result->known = KnownValue{found.values[place.first * percentages.size() + place.second]};
  }
  return {};
}

Status CountDistinct(RequestContext& ccx, AggregatePlan& plan) {
  DistinctQuestion question;
  std::vector<AggregateColumn*> wanted;
  for (AggregateColumn& result : plan.results) {
    if (result.aggregator->code != aggregator::nDistinct) continue;
    wanted.push_back(&result);
    question.columns.push_back(plan.columns[result.item]);
  }
  if (wanted.empty()) return {};
  GroupBy allRows;
  allRows.options.keepsMissing = (ccx.header.flags & flag::keepMissing) != 0;
  DistinctGroups found;
  const std::vector<ValuePlace> places = question.Places();
  RETURN_IF_FAILED(CountDistinct(ccx, ccx.work, question, places, allRows, found, GroupsAt::TheirOwner));
  std::vector<double> counts(wanted.size());
  for (const auto& [keys, parts] : found.partitions) {
    for (std::size_t i = 0; i < counts.size() && keys.Size() > 0; ++i) counts[i] += parts[0][i].distinct;
  }
  AddOverGrid(ccx.Grid(), counts);
  for (std::size_t i = 0; i < counts.size(); ++i) wanted[i]->known = KnownValue{counts[i]};
  return {};
}

// What needs all values of a column, when all rows are one group: there are ways to find that in which all
// workers of all processes have a part.
Status FindInAllRows(RequestContext& ccx, AggregatePlan& plan) {
  RETURN_IF_FAILED(FindPercentiles(ccx, plan));
  RETURN_IF_FAILED(CountDistinct(ccx, plan));
  for (AggregateColumn& result : plan.results) {
    Aggregate& wanted = plan.wanted[result.place];
    if (result.aggregator->code == aggregator::mode) {
      MostFrequent found;
      RETURN_IF_FAILED(FindMostFrequent(ccx, plan.columns[result.item], found));
      const bool isMode = wanted.column->hasAnyMode || found.times > 1 || found.values == 1;
      result.known = isMode ? KnownValue{found.number, found.text} : KnownValue{};
    }
    if (result.known) wanted.aggregator = 0;
  }
  return {};
}

// All rows are a group, even if there are none.
void AddOnlyGroup(RequestContext& ccx, Groups<Aggregates>& found) {
  if (ccx.Grid().Sum(static_cast<std::int64_t>(found.Size())) > 0 || ccx.Grid().Rank() != 0) return;
  std::span<const std::byte> noKeys;
  (void)found.partitions.front().keys.Load(noKeys);
  found.partitions.front().parts.Grow(1);
}

Status Compute(RequestContext& ccx, Parameters<AggregateQuestion>& question, AggregateAnswer& answer) {
  RETURN_IF_FAILED(question.Read());
  GroupBy& groupBy = answer.groupBy;
  AggregatePlan& plan = answer.plan;
  RETURN_IF_FAILED(PlanAggregation(ccx, question, groupBy, plan));
  if (groupBy.keys.empty()) RETURN_IF_FAILED(FindInAllRows(ccx, plan));
  const Aggregates fresh(plan.wanted);
  if (MayCutLine(ccx, question, answer, fresh.KeepsValues())) groupBy.keys.back().isCut = true;
  const GroupsAt place = GroupsAt::TheirOwner;
  if (question.aggregateFlags & question.kEachRow) {
    constexpr int kRowsOfProcess = 40;  // bits
    const std::int64_t firstNumber = std::int64_t{ccx.Grid().Rank()} << kRowsOfProcess;
    const RowAggregates ofRows(fresh.Fresh(), groupBy.keys.back(), firstNumber);
    Groups<RowAggregates> found;
    RETURN_IF_FAILED(ScanGroups(ccx, ccx.work, groupBy, ofRows, found, place));
    RETURN_IF_FAILED(Finish(ccx, answer, found));
  } else {
    Groups<Aggregates> found;
    if (std::ranges::all_of(plan.results, [](const auto& result) { return result.known.has_value(); })) {
      found = Groups<Aggregates>({}, fresh, 1);
    } else {
      RETURN_IF_FAILED(plan.time && plan.gaps == Gaps::Fill
                           ? ScanAllSteps(ccx, groupBy, fresh, place, found)
                           : ScanGroups(ccx, ccx.work, groupBy, fresh, found, place));
    }
    if (groupBy.keys.empty()) AddOnlyGroup(ccx, found);
    const bool isSparse = plan.time && plan.gaps == Gaps::Leave && !plan.window.beginsWithLine;
    if (isSparse && plan.window.kind != WindowRule::None) {
      RETURN_IF_FAILED(AddReachedSteps(ccx, groupBy, plan.window, found));
    }
    const bool isCut = plan.time && groupBy.keys.back().isCut && plan.window.kind != WindowRule::None;
    RETURN_IF_FAILED(isCut ? FinishCutLine(ccx, answer, found) : Finish(ccx, answer, found));
  }
  std::int64_t rows = 0;
  for (const auto& partition : answer.groups.partitions)
    rows += static_cast<std::int64_t>(partition.parts.Rows());
  if (groupBy.IsTooMany(static_cast<std::size_t>(ccx.Grid().Sum(rows)))) return ZOLT_W_GROUP_LIMIT;
  const bool isKept = WantsTable(ccx) && !groupBy.keys.empty();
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
