#include "actions/groups/aggregate_tables.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <optional>
#include <unordered_map>
#include <utility>

#include "groups/by_value.h"
#include "results/groups/result_table.h"
#include "results/layout.h"
#include "results/send.h"
#include "runtime/text/format.h"

namespace zolt {
namespace {

// Maximum width of texts in a result column, in bytes.
std::size_t WidthOf(const AggregatePlan& plan, const AggregateColumn& result) {
  return std::max<std::size_t>(plan.wanted[result.place].column->column.width,
                               result.missingValue.text.size());
}

// Returns nothing for the first use.
Text NumberOfUse(const char* before, int use, const char* behind = "") {
  return use == 0 ? Text() : FromAscii(before + std::to_string(use) + behind);
}

Text HeadingOf(const AggregateColumn& result) {
  if (result.inList < 0) return Text(result.aggregator->heading) + NumberOfUse("_", result.use);
  return FromAscii("P_" + std::to_string(result.use) + "_" + std::to_string(result.inList));
}

// such as `_sales_Mean_`
ColumnName NameInTable(const AggregatePlan& plan, const AggregateColumn& result) {
  if (!result.name.empty()) return result.name;
  const Text ending = result.inList < 0 ? Text(result.aggregator->ending) + NumberOfUse("", result.use, "_")
                                        : U"_" + HeadingOf(result) + U"_";
  return {U"_", plan.columns[result.item].column->name, ending};
}

Text Shown(double number) { return qjzFormat("%g", {number}); }

Text LabelOf(const AggregateQuery& query, const AggregatePlan& plan, const AggregateColumn& result) {
  const AggregateItem& item = query.statistics[result.item];
  Text label(result.aggregator->label);
  if (result.inList >= 0) {
    label += U"_" + FromAscii(std::to_string(result.use)) + U" " + Shown(result.percentage);
  }
  if (item.aggregator == aggregator::above || item.aggregator == aggregator::below) {
    label += plan.wanted[result.place].column->isText ? item.texts[2] : Shown(item.threshold);
  }
  if (!IsMissing(item.rangeLow) || !IsMissing(item.rangeHigh)) {
    label += U" in [" + Shown(item.rangeLow) + U" " + Shown(item.rangeHigh) + U"]";
  } else if (!item.texts[0].empty() || !item.texts[1].empty()) {
    label += U" in [" + item.texts[0] + U" " + item.texts[1] + U"]";
  }
  return result.inList >= 0 ? label : label + NumberOfUse("_", result.use);
}

// Cache for the texts of steps, which most series share.
class StepTexts {
 public:
  StepTexts(const KeyColumn& itsKey, std::size_t rows) : key(itsKey), cached(std::min(rows, kMost)) {}

  std::string_view Of(double step) {
    auto& [cachedStep, text] = cached[static_cast<std::size_t>(std::abs(step)) % cached.size()];
    if (cachedStep != step) {
      text = key.TextOf(key.Label(step));
      cachedStep = step;
    }
    return text;
  }

 private:
  static constexpr std::size_t kMost = 4096;
  struct CachedText {
    double step = kMissing;
    std::string text{};
  };

  const KeyColumn& key;
  std::vector<CachedText> cached;
};

// A result with its index in the numbers or texts of a row.
struct PlacedResult {
  const AggregateColumn* column;
  std::size_t place;
};

// The results of each analysed column, in the order of first use. All include the smallest values.
struct ResultsOfColumn {
  TextView name;
  std::vector<PlacedResult> results;
};
std::vector<ResultsOfColumn> SortResults(const AggregatePlan& plan) {
  std::vector<ResultsOfColumn> columns;
  std::unordered_map<TextView, std::size_t> places;
  std::size_t numbers = 1, texts = 0;  // the first number is the time of the row
  for (const AggregateColumn& result : plan.results) {
    const PlacedResult placed{&result, result.isText ? texts++ : numbers++};
    if (!result.aggregator) {
      for (ResultsOfColumn& column : columns) column.results.push_back(placed);
      continue;
    }
    const TextView name = plan.columns[result.item].column->name;
    const auto [cached, isNew] = places.try_emplace(name, columns.size());
    if (isNew) columns.push_back({name, {}});
    columns[cached->second].results.push_back(placed);
  }
  return columns;
}

void AddColumns(const AggregateQuery& query, const AggregateResult& aggregateResult,
                std::span<const PlacedResult> results, QJTable& table) {
  const AggregatePlan& plan = aggregateResult.plan;
  std::vector<cDesc> columns{{U"Table", CellType::Character}};
  for (std::size_t i = 0; i < aggregateResult.groupBy.keys.size(); ++i) {
    columns.push_back({aggregateResult.groupBy.columns[i].column->name,
                       CellType::Character,
                       {},
                       aggregateResult.groupBy.keys[i].width});
  }
  columns.push_back({U"Column", CellType::Character});
  std::vector<Text> texts;  // headings and labels
  texts.reserve(2 * results.size());
  for (const auto& [result, place] : results) {
    const CellType type = result->isText ? CellType::Character : CellType::Numeric;
    const std::size_t width = result->isText ? WidthOf(plan, *result) : 0;
    if (!result->aggregator) {
      columns.push_back({plan.smallest[result->item]->name, type, {}, width});
      continue;
    }
    const Text& heading = texts.emplace_back(HeadingOf(*result));
    const Text& label = texts.emplace_back(LabelOf(query, plan, *result));
    columns.push_back({heading, type, label, width});
  }
  table.AddColumns(columns);
}

// Column-wise buffer for rows, because tables add many cells of a column at once much faster than single
// ones.
class RowBuffer {
 public:
  explicit RowBuffer(std::size_t columns) : cells(columns) {}

  bool IsFull() const { return count >= kMany; }
  void Add(double number) { cells[next++].numbers.push_back(number); }
  void Add(std::string_view text) { cells[next++].texts.push_back(text); }  // must stay valid
  void Add(TextView text) { cells[next++].constant = text; }                // the same in all rows
  void AddCopy(std::string_view text) { Add(copies.emplace_back(text)); }
  void EndRow() { next = 0, ++count; }

  void MoveTo(QJTable& table) {
    if (count == 0) return;
    for (auto& [numbers, texts, constant] : cells) {
      if (!numbers.empty()) {
        table.Add(numbers);
      } else {
        texts.empty() ? table.AddSame(constant, count) : table.Add(texts);
      }
      numbers.clear(), texts.clear();
    }
    table.EndRows(std::exchange(count, 0));
    copies.clear();
  }

 private:
  static constexpr std::size_t kMany = 512;
  struct BufferedColumn {
    std::vector<double> numbers;
    std::vector<std::string_view> texts;
    TextView constant;
  };

  std::vector<BufferedColumn> cells;
  std::deque<std::string> copies;
  std::size_t next = 0, count = 0;
};

// Creates the table for one column, with a row for each group.
QJTable TableOf(RequestContext& ccx, const AggregateQuery& query, AggregateResult& aggregateResult,
                const ResultsOfColumn& column, std::span<const GroupPlace> order) {
  constexpr std::size_t kAhead = 8;
  const std::vector<KeyColumn>& keys = aggregateResult.groupBy.keys;
  QJTable table = MakeQJTab(ccx, U"AggStatistics");
  AddColumns(query, aggregateResult, column.results, table);
  table.BeginRowsWith({Text(ccx.visible.table->wideName)});
  std::optional<StepTexts> steps;
  RowBuffer rows(keys.size() + 1 + column.results.size());
  if (aggregateResult.plan.time) steps.emplace(keys.back(), order.size());
  for (std::size_t next = 0; next < order.size(); ++next) {
    if (next + kAhead < order.size()) {  // prefetch, because groups are scattered in memory
      const GroupPlace soon = order[next + kAhead];
      aggregateResult.groups.Keys(soon).Prefetch(soon.number);
      aggregateResult.groups[soon].Prefetch(soon.number);
    }
    const GroupPlace group = order[next];
    Cells& cells = aggregateResult.groups[group];
    cells.ForRows(group.number, [&](std::uint32_t row) {
      const std::span<const double> numbers = cells.Numbers(row);
      const double place = numbers[0];
      for (std::size_t i = 0; i < keys.size(); ++i) {
        if (!keys[i].axis) {
          rows.Add(aggregateResult.groups.Text(group, i));
        } else if (IsMissing(place)) {
          rows.AddCopy(steps->Of(aggregateResult.groups.Keys(group).StepOf(group.number)));
        } else {
          rows.AddCopy(keys[i].TextOf(place));
        }
      }
      rows.Add(column.name);
      for (const auto& [result, at] : column.results) {
        result->isText ? rows.AddCopy(cells.Texts(row)[at]) : rows.Add(numbers[at]);
      }
      rows.EndRow();
      if (rows.IsFull()) rows.MoveTo(table);
    });
  }
  rows.MoveTo(table);
  return table;
}

}  // namespace

// Counts only what each row certainly needs.
std::int64_t MostStepsOfReply(const RequestContext& ccx, const AggregateResult& aggregateResult) {
  constexpr std::int64_t kSamples = 64;
  const KeyColumn& time = aggregateResult.groupBy.keys.back();
  std::size_t ofTime = time.width;
  for (std::int64_t i = 0; i < kSamples; ++i) {
    const auto step = static_cast<double>(time.axis->Last() / kSamples * i);
    ofTime = std::min(ofTime, TrimBlanks(time.TextOf(time.Label(step))).size());
  }
  std::size_t longest = 0;
  for (const ResultsOfColumn& column : SortResults(aggregateResult.plan)) {
    constexpr std::size_t kOfText = sizeof(std::int32_t);  // besides its characters
    const std::size_t texts = 2 + aggregateResult.groupBy.keys.size();
    std::size_t bytes = texts * kOfText + ccx.visible.table->wideName.size() + ofTime + column.name.size();
    for (const PlacedResult& result : column.results)
      bytes += result.column->isText ? kOfText : sizeof(double);
    longest = std::max(longest, bytes);
  }
  return static_cast<std::int64_t>(kLargestBlob / longest);
}

Status MakeAggregateTable(RequestContext& ccx, AggregateResult& aggregateResult) {
  const AggregatePlan& plan = aggregateResult.plan;
  RowLayout layout;
  AddKeyColumns(aggregateResult.groupBy, layout);
  for (const AggregateColumn& result : plan.results) {
    if (!result.aggregator) {
      layout.AddRawVar(*plan.smallest[result.item]);
    } else if (result.isText) {
      layout.AddChrVar(NameInTable(plan, result), static_cast<std::int64_t>(WidthOf(plan, result)));
    } else {
      const qjVar& source = *plan.columns[result.item].column;
      qjVar column = DerivedNumberColumn(&source, result.aggregator->valueRelation);
      // Its name only contains the index of the percentage.
      if (result.inList >= 0)
        column.label = U"Percentile " + Shown(result.percentage) + U" of " + source.name;
      layout.AddVar(std::move(column), NameInTable(plan, result));
    }
  }
  const auto write = [&](GroupPlace group, GroupRows& rows) {
    Cells& cells = aggregateResult.groups[group];
    aggregateResult.groups[rows.soon].Prefetch(rows.soon.number);
    cells.ForRows(group.number, [&](std::uint32_t i) {
      const double* number = cells.Numbers(i).data();
      const std::string* text = cells.Texts(i).data();
      RowWriter& row = rows.Add(*number++);
      for (const AggregateColumn& result : plan.results) {
        result.isText ? row.Add(std::string_view(*text++)) : row.Add(*number++);
      }
    });
  };
  const KeyValues values =
      KnowAllValues(aggregateResult.groupBy) ? KeyValues::KnownOfText : KeyValues::OfText;
  std::size_t all = 0;
  for (const auto& partition : aggregateResult.groups.partitions) all += partition.states.Rows();
  const std::size_t rowsOfGroup =
      std::max(all / std::max(aggregateResult.groups.Size(), std::size_t{1}), std::size_t{1});
  return MakeGroupTable(ccx, aggregateResult.groupBy, aggregateResult.groups.KeysForTable(), layout, write,
                        aggregateResult.results.stored.emplace_back(), values, rowsOfGroup);
}

Status MakeAggregateTables(RequestContext& ccx, const AggregateQuery& query,
                           AggregateResult& aggregateResult) {
  RETURN_IF_FAILED(MergeOverGrid(ccx, aggregateResult.groups, GroupsAt::General));
  return Agreed(ccx, [&] {
    if (!ccx.instance.TalksToClients()) return Status();
    const std::vector<GroupPlace> order =
        OrderGroups(aggregateResult.groups.AllKeys(), aggregateResult.groupBy.orders, &ccx.Threads());
    for (const ResultsOfColumn& column : SortResults(aggregateResult.plan)) {
      aggregateResult.results.tables.push_back(TableOf(ccx, query, aggregateResult, column, order));
    }
    return Status();
  });
}

}  // namespace zolt
