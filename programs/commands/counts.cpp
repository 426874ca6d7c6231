#include "client/columns.h"
#include "client/frequencies.h"
#include "client/groups.h"
#include "client/statistics.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <set>
#include <unordered_map>

#include "actions/stats/association_records.h"
#include "programs/commands/bar.h"
#include "programs/commands/column_statistic.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/group_cells.h"
#include "programs/commands/intervals.h"
#include "programs/commands/messages.h"
#include "programs/commands/result_tables.h"
#include "programs/commands/shown_numbers.h"
#include "programs/commands/text_table.h"
#include "programs/commands/time_steps.h"
#include "programs/option_checks.h"
#include "request/flags.h"
#include "runtime/text/literals.h"

namespace zolt {
namespace {

struct CountArguments : TableRows {
  std::vector<std::string> columns;
  std::vector<std::string> by;
  std::string cells, frequency;  // `cells` is a column with a statistic, as in price:mean
  int bins = 0;
  bool withTests = false;
  bool asShares = false;
};

// Whether a label is one of the server's intervals, such as ( 1,  3].
bool IsInterval(const std::string& label, const CrossTabResult::Side& side) {
  return !side.values.empty() && label.find(',') != label.npos && (label[0] == '(' || label[0] == '[');
}

// Formats intervals as 1 to 3, also between dates.
std::string SideText(const std::string& label, const CrossTabResult::Side& side, const std::string& column,
                     const DateColumns& dates) {
  const std::string text = ShownValue(label, !side.values.empty());
  const GroupColumn its(column);
  const Text name = Decode(its.name);
  const bool arePercentages = TextTable::IsForPeople() && its.format.empty() && dates.ArePercentages(name);
  const auto show = [&](const std::string& edge) -> std::string {
    constexpr double kRounding = 1e-6;
    const auto number = TextToNumber(edge);
    if (arePercentages && number) return PercentageText(*number);
    return dates.Has(name) ? dates.Show(name, std::ceil(std::stod(edge) - kRounding)) : Trimmed(edge);
  };
  if (!IsInterval(text, side)) return arePercentages ? show(text) : text;
  const std::size_t comma = text.find(',');
  return show(text.substr(1, comma - 1)) + " to " + show(text.substr(comma + 1, text.size() - comma - 2));
}

std::string Percent(double share) {
  return IsMissing(share) || !TextTable::IsForPeople() ? NumberText(share * 100) : PercentText(share);
}

// Programs get the group in the first columns, people as a heading.
std::vector<Heading> GroupHeadings(const CountArguments& arguments) {
  return TextTable::IsForPeople() ? std::vector<Heading>() : GroupingHeadings(arguments.by);
}
std::vector<std::string> KeyCellsOf(const CrossTabResult& answer) {
  return TextTable::IsForPeople() ? std::vector<std::string>() : answer.key;
}

// The union of the columns of all groups, sorted.
CrossTabResult::Side ColumnsOf(const std::vector<CrossTabResult>& answers) {
  std::vector<std::pair<double, std::string>> all;
  for (const CrossTabResult& answer : answers) {
    const auto& [labels, values, statistics] = answer.columns;
    for (std::size_t i = 0; i < labels.size(); ++i)
      all.emplace_back(values.empty() ? 0 : values[i], labels[i]);
  }
  if (answers.size() > 1) std::ranges::sort(all);
  all.erase(std::unique(all.begin(), all.end()), all.end());
  CrossTabResult::Side side;
  for (const auto& [value, label] : all) side.labels.push_back(label);
  if (!answers.empty() && !answers.front().columns.values.empty()) side.values.resize(all.size());
  return side;
}

// Empty cells are missing and count as 0.
double SumOf(std::span<const double> cells) {
  double sum = 0;
  for (const double cell : cells) sum += IsMissing(cell) ? 0 : cell;
  return sum;
}

double ShareOf(double cell, double sum) { return sum == 0 ? kMissing : IsMissing(cell) ? 0 : cell / sum; }

void PrintCells(const std::vector<CrossTabResult>& answers, const CountArguments& arguments,
                const DateColumns& dates) {
  const CrossTabResult::Side all = ColumnsOf(answers);
  std::vector<Heading> headings = GroupHeadings(arguments);
  headings.push_back({GroupColumn(arguments.columns[0]).name});
  std::vector<std::string> labels;
  for (const std::string& label : all.labels) {
    labels.push_back(SideText(label, all, arguments.columns[1], dates));
  }
  const bool areTexts = all.values.empty();
  for (const std::string& label : labels)
    headings.push_back({.text = label, .isOverNumbers = true, .isValue = areTexts});
  if (all.labels.empty()) headings.push_back({"Rows", kNumbers});
  TextTable table(headings);
  for (const CrossTabResult& answer : answers) {
    const std::size_t columns = std::max(answer.columns.labels.size(), std::size_t{1});
    if (answer.cells.empty()) continue;
    const std::vector<double>& cells = answer.cells.back();
    std::unordered_map<std::string_view, std::size_t> places;
    for (std::size_t i = 0; i < answer.columns.labels.size(); ++i) places[answer.columns.labels[i]] = i;
    for (std::size_t row = 0; row < answer.rows.labels.size(); ++row) {
      const auto own = std::span(cells).subspan(row * columns, columns);
      const double sum = SumOf(own);
      std::vector<std::string> line = KeyCellsOf(answer);
      line.push_back(SideText(answer.rows.labels[row], answer.rows, arguments.columns[0], dates));
      for (std::size_t i = 0; i < std::max(all.labels.size(), std::size_t{1}); ++i) {
        const auto place = all.labels.empty() ? places.end() : places.find(all.labels[i]);
        const double cell = all.labels.empty() ? own[0] : place == places.end() ? 0 : own[place->second];
        line.push_back(arguments.asShares        ? Percent(ShareOf(cell, sum))
                       : arguments.cells.empty() ? NumberText(cell)
                                                 : ColumnStatistic(arguments.cells, dates).Show(cell, dates));
      }
      table.AddRow(line);
    }
  }
  table.Print();
}

void PrintMeasures(const std::vector<CrossTabResult>& answers, const CountArguments& arguments) {
  std::vector<Heading> headings = GroupHeadings(arguments);
  // Programs don't get columns without a heading.
  const char* const measures = TextTable::IsForPeople() ? "" : "Measure";
  headings.insert(headings.end(),
                  {{measures}, {"Value", kNumbers}, {"Error, df", kNumbers}, {"p", kNumbers}});
  TextTable table(headings);
  for (const CrossTabResult& answer : answers) {
    for (const AssociationRecord& measure : answer.measures) {
      const double p = measure.probability;
      std::vector<std::string> cells = KeyCellsOf(answer);
      cells.insert(cells.end(), {Encode(FieldText(measure.name)), NumberText(measure.value),
                                 NumberText(measure.errorOrFreedom), IsMissing(p) ? "" : ProbabilityText(p)});
      table.AddRow(cells);
    }
  }
  table.Print();
}

constexpr int kManyValues = 50;  // maximum number of distinct numbers that aren't grouped into intervals

struct CountedGroup {
  std::vector<std::string> keys;
  double rows;
};

// Counts the rows of each group, sorted by value. The number of rows is that of the values and missing values
// of any numeric column.
std::vector<CountedGroup> CountGroups(const ServerAddress& server, const Selection& rows) {
  std::vector<CountedGroup> groups;
  const std::vector<ColumnInfo> columns = AskColumnInfo(server, rows.table);
  const auto number = std::ranges::find_if(
      columns, [](const ColumnInfo& column) { return column.record.type == QJPLIM_COLINFO::kNumeric; });
  if (number != columns.end()) {
    const std::vector<Text> names{Text(FieldText(number->record.name))};
    AskGroupSummary(server, rows, names, [&](const GroupStatistics& group) {
      groups.push_back({group.keys, group.columns.at(0).n + group.columns.at(0).nMiss});
    });
    return groups;
  }
  const QJTable all = AskGroups(server, rows, {.ranking = {.by = Ranking::Rows}}).best;
  const auto cells = all.Columns();
  for (std::size_t row = 0; row < all.Rows(); ++row) {
    CountedGroup& group = groups.emplace_back();
    for (std::size_t i = 0; i < rows.by.columns.size(); ++i)
      group.keys.emplace_back(cells[i + 1].TextAt(row));
    group.rows = cells.back().Numbers()[row];
  }
  std::ranges::sort(groups, {}, &CountedGroup::keys);
  return groups;
}

void PrintCounts(const std::vector<CountedGroup>& groups, const std::vector<std::string>& by,
                 const GroupCells& keys) {
  double total = 0, most = 1;
  for (const CountedGroup& group : groups) {
    total += group.rows;
    most = std::max(most, group.rows);
  }
  std::vector<Heading> headings = GroupingHeadings(by);
  headings.insert(headings.end(), {{"Rows", kNumbers}, {"%", kNumbers}, kOverBars});
  TextTable table(headings);
  for (const CountedGroup& group : groups) {
    std::vector<std::string> cells = keys.Show(group.keys);
    for (std::size_t i = 0; i < cells.size(); ++i) {
      const bool isMissing = cells[i].empty() || (cells[i] == "." && !keys.IsText(i));
      if (isMissing) cells[i] = TextTable::IsForPeople() ? "(missing)" : "";
    }
    cells.insert(cells.end(), {NumberText(group.rows), Percent(group.rows / std::max(total, 1.0)), ""});
    table.AddRow(cells, BarOf(group.rows / most));
  }
  table.Print();
}

void AddCount(CLI::App& command, const ServerAddress& server) {
  const auto arguments = std::make_shared<CountArguments>();
  AddRows(command, *arguments);
  AddBy(command, arguments->by,
        "Group by these columns; date:month groups the column date by month, such as 2024-07. Missing values "
        "are a group, too");
  command.callback([&server, arguments] {
    if (arguments->by.empty()) {
      const std::string count = std::to_string(AskNumRows(server, arguments->Selected()));
      if (TextTable::IsForPeople()) return static_cast<void>(std::puts(count.c_str()));
      TextTable table({{"Rows", kNumbers}});
      table.AddRow({count});
      return table.Print();
    }
    Selection rows = arguments->Selected(arguments->by);
    rows.by.withMissing = true;
    const std::vector<CountedGroup> groups = CountGroups(server, rows);
    const GroupCells keys(server, arguments->table, arguments->by);
    PrintCounts(groups, arguments->by, keys);
    if (arguments->by.size() > 1 || groups.size() <= kManyValues || keys.AreTexts()) return;
    PrintInfo("To count in intervals, use 'zolt histogram'.");
  });
}
const Command kCount("count", "Count rows, or the rows of each group", AddCount, Topic::Rows,
                     "count sales --by region");

// Number of intervals for a numeric column; 0 if each value is shown. Needed if there are dates or groups,
// for which the server would choose intervals, too. Dates only have them on request.
std::int32_t IntervalsOf(const ServerAddress& server, const CountArguments& arguments,
                         const CrossTabRequest::Side& side, const DateColumns& dates) {
  constexpr std::int32_t kIntervals = 6;
  if (FindTexts(dates, Encode(side.column))) return 0;
  const bool isWanted = arguments.bins > 0, isDate = dates.Has(side.column);
  if (isWanted ? isDate && !side.format.empty() : isDate || !side.format.empty()) return 0;
  const std::int32_t many = isWanted ? arguments.bins + 1 : kManyValues;
  const auto found = AskDistinct(server, arguments.Selected(), std::vector{side.column}, {}, many);
  return found.at(0).columns.at(0).distinct < many ? 0 : isWanted ? arguments.bins : kIntervals;
}

// Chooses round intervals. Previous servers choose others.
void DivideRange(const ServerAddress& server, const CountArguments& arguments, const DateColumns& dates,
                 CrossTabRequest::Side& side) {
  const auto found = AskSummary(server, arguments.Selected(), std::vector{side.column});
  if (found.empty() || !(found[0].min < found[0].max)) return;
  std::tie(side.lowest, side.highest) =
      CoverRange(found[0].min, found[0].max, arguments.bins, dates.KindOf(side.column));
}

// Reports which columns are shown in intervals. With groups, not every table has all intervals.
void PrintIntervalCounts(const ServerAddress& server, const CountArguments& arguments,
                         const CrossTabRequest& sides, const std::vector<CrossTabResult>& answers) {
  const auto tell = [&](const Text& column, CrossTabResult::Side CrossTabResult::*which) {
    std::set<std::string> intervals;
    for (const CrossTabResult& answer : answers) {
      const CrossTabResult::Side& side = answer.*which;
      std::ranges::copy_if(side.labels, std::inserter(intervals, intervals.end()),
                           [&](const std::string& label) { return IsInterval(label, side); });
    }
    const auto count = static_cast<std::int64_t>(intervals.size());
    if (count == 0 || count == arguments.bins) return;
    const auto found = AskDistinct(server, arguments.Selected(), std::vector{column});
    PrintInfo(WithoutControls(Encode(column)) + " has " +
              CountText(found.at(0).columns.at(0).distinct, "value") + ": " + CountText(count, "interval") +
              (arguments.bins == 0      ? ". Use --bins to change the number."
               : count < arguments.bins ? ". The others have no rows."
                                        : "."));
  };
  tell(sides.rows.column, &CrossTabResult::rows);
  tell(sides.columns.column, &CrossTabResult::columns);
}

// Association measures of a table, from its non-empty cells: their counts, or sums of frequencies.
std::vector<AssociationRecord> MeasureCells(const CrossTabResult& table, bool hasFrequency) {
  const std::vector<double>& cells = hasFrequency ? table.cells.back() : table.cells.front();
  CountTable counts(table.rows.labels.size(), table.columns.labels.size());
  for (std::size_t i = 0; i < table.cellRows.size(); ++i) {
    counts.Add(static_cast<std::size_t>(table.cellRows[i]), static_cast<std::size_t>(table.cellColumns[i]),
               cells[i]);
  }
  return AssociationsOf(counts, true, true);
}

// Expands the sparse result to all cells.
void FillCells(const CountArguments& arguments, CrossTabResult& answer) {
  constexpr std::size_t kMany = 1'000'000, kMost = 100'000'000;
  const std::size_t height = std::max(answer.rows.labels.size(), std::size_t{1}),
                    width = std::max(answer.columns.labels.size(), std::size_t{1}), all = height * width;
  if (all > kMany) {
    const std::string text =
        std::string("The table ") + (all > kMost ? "would have " : "has ") + std::to_string(height) +
        " rows and " + std::to_string(width) +
        " columns. To list only the pairs of values that occur, use 'zolt count' with --by " +
        ForShell(JoinList(arguments.columns)) + ".";
    if (all > kMost) throw std::runtime_error(text);
    PrintInfo(text);
  }
  for (std::size_t i = 0; i < answer.cells.size(); ++i) {
    const bool isCount = !arguments.frequency.empty() || answer.codes[i] == statistic::n;
    std::vector<double> filled(all, isCount ? 0 : kMissing);
    for (std::size_t cell = 0; cell < answer.cellRows.size(); ++cell) {
      const auto row = static_cast<std::size_t>(answer.cellRows[cell]);
      filled[row * width + static_cast<std::size_t>(answer.cellColumns[cell])] = answer.cells[i][cell];
    }
    answer.cells[i] = std::move(filled);
  }
}

void AddCrossTab(CLI::App& command, const ServerAddress& server) {
  const auto arguments = std::make_shared<CountArguments>();
  AddRows(command, *arguments);
  AddList(command, "columns", arguments->columns,
          "Two columns: the values of the first become the rows of the result, those of the second its "
          "columns")
      ->required()
      ->expected(1, 2);
  CLI::Option* const cells =
      AddColumn(command, "--cells", arguments->cells,
                "Show a statistic instead of the number of rows, such as price:mean. Statistics: " +
                    ColumnStatistic::Statistics())
          ->type_name("COLUMN:STATISTIC");
  AddColumn(command, "--frequency", arguments->frequency,
            "Column with the number of observations that each row represents")
      ->excludes(cells);
  AddBy(command, arguments->by, "Make a table for each group of these columns");
  command
      .add_option("--bins", arguments->bins,
                  "Number of intervals for numeric columns and dates with more values")
      ->check(Between(1, 1000));
  command.add_flag("--shares", arguments->asShares, "Show percentages of each row instead of counts");
  command.add_flag("--details", arguments->withTests,
                   "Also show tests and measures of association, such as chi-square");
  command.callback([&server, arguments] {
    if (arguments->columns.size() != 2)
      throw CLI::ArgumentMismatch::AtLeast("columns", 2, arguments->columns.size());
    const DateColumns dates(server, arguments->table);
    const bool hasFrequency = !arguments->frequency.empty();
    if (hasFrequency) {  // rows with frequency 0 must not create levels
      const std::string counts = Encode(GenerateNLiteral(Decode(arguments->frequency))) + " > 0";
      arguments->where = arguments->where.empty() ? counts : "(" + arguments->where + ") and " + counts;
    }
    Selection rows = arguments->Selected(arguments->by);
    rows.by.flags |= flag::withoutEmpty;
    for (std::string& column : arguments->columns) column = WithFormat(column, dates);
    const GroupColumn down(arguments->columns[0]), across(arguments->columns[1]);
    CrossTabRequest sides{.rows = {.column = Decode(down.name), .format = Decode(down.format)},
                          .columns = {.column = Decode(across.name), .format = Decode(across.format)},
                          .weight = Decode(arguments->frequency),
                          .statistics = hasFrequency ? statistic::sum : 0};
    if (!arguments->cells.empty()) {
      const ColumnStatistic measured(arguments->cells, dates);
      measured.Check(server, arguments->table, dates);
      sides.weight = Decode(measured.name);
      sides.statistics = measured.statistic | (arguments->withTests ? statistic::n : 0);
    }
    const auto isDate = [&](const Text& column) { return dates.Has(column); };
    if (arguments->bins > 0 || isDate(sides.rows.column) || isDate(sides.columns.column) ||
        !rows.by.columns.empty()) {
      for (CrossTabRequest::Side* const side : {&sides.rows, &sides.columns}) {
        side->bins = IntervalsOf(server, *arguments, *side, dates);
        if (arguments->bins > 0 && side->bins > 0) DivideRange(server, *arguments, dates, *side);
      }
      if (arguments->bins > 0) rows.by.flags2 |= flag2::exactBins;
    } else {
      rows.by.mergeLimit = kManyValues;
    }
    bool isFirst = true;
    const GroupCells keys(server, arguments->table, arguments->by);
    std::vector<CrossTabResult> tables = AskCrossTab(server, rows, sides);
    PrintIntervalCounts(server, *arguments, sides, tables);
    if (arguments->withTests) {
      for (CrossTabResult& table : tables) table.measures = MeasureCells(table, hasFrequency);
    }
    for (CrossTabResult& table : tables) FillCells(*arguments, table);
    for (CrossTabResult& answer : tables) answer.key = keys.Show(answer.key);
    const auto print = [&](const std::vector<CrossTabResult>& answers) {
      const bool haveMeasures =
          std::ranges::any_of(answers, [](const CrossTabResult& answer) { return !answer.measures.empty(); });
      if (haveMeasures ? NamedTables::Begin("counts") : NamedTables::BeginOnly("counts")) {
        PrintCells(answers, *arguments, dates);
      }
      if (haveMeasures && NamedTables::Begin("measures")) PrintMeasures(answers, *arguments);
    };
    if (!TextTable::IsForPeople()) return print(tables);
    std::vector<Text> columns{sides.rows.column, sides.columns.column};
    std::ranges::copy(rows.by.columns, std::back_inserter(columns));
    if (!sides.weight.empty()) columns.push_back(sides.weight);
    const std::string omitted = arguments->DescribeOmitted(server, columns);
    for (const CrossTabResult& answer : tables) {
      if (!std::exchange(isFirst, false)) PrintGap();
      std::string group;
      for (const std::string& text : answer.key) group += (group.empty() ? "" : ", ") + text;
      if (!group.empty()) std::printf("%s\n\n", WithoutControls(group).c_str());
      print({answer});
    }
    if (!omitted.empty()) PrintMessage(omitted);
    if (arguments->withTests && (sides.statistics & statistic::sum) && !hasFrequency) {
      const std::string column = WithoutControls(ForShell(Encode(sides.weight)));
      PrintInfo("The measures are those of the numbers of rows. If " + column +
                " counts observations, use --frequency " + column + '.');
    }
  });
}
const Command kCrossTab("crosstab", "Cross-tabulate two columns", AddCrossTab, Topic::Statistics,
                        "crosstab sales region product");

}  // namespace
}  // namespace zolt
