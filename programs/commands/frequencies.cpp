#include "client/frequencies.h"
#include "client/columns.h"
#include "client/groups.h"
#include "client/statistics.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <unordered_map>

#include "actions/stats/association_records.h"
#include "programs/commands/bar.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/key_cells.h"
#include "programs/commands/measured_column.h"
#include "programs/commands/text_table.h"
#include "programs/commands/time_parts.h"
#include "request/flags.h"
#include "runtime/text/literals.h"

namespace zolt {
namespace {

struct LevelsQuestion : TableRows {
  std::vector<std::string> columns;
  std::vector<std::string> by;
  std::string cells, frequency;  // a column and its statistic, as in price:mean
  int bins = 0;
  bool withTests = false;
  bool asShares = false;
};

// 1 to 3 for ( 1,  3], which the server writes.
std::string SideText(const std::string& label, const CrossTabAnswer::Side& side) {
  const std::string text = ShownValue(label, !side.values.empty());
  const std::size_t comma = text.find(',');
  const bool isInterval = !side.values.empty() && comma != text.npos && (text[0] == '(' || text[0] == '[');
  if (!isInterval) return text;
  return Trimmed(text.substr(1, comma - 1)) + " to " +
         Trimmed(text.substr(comma + 1, text.size() - comma - 2));
}

std::string Percent(double share) {
  if (IsMissing(share) || !TextTable::IsForPeople()) return NumberText(share * 100);
  char text[16];
  std::snprintf(text, sizeof text, "%.1f", share * 100);
  return text;
}

// People read above a table of which group it is, programs in its first columns.
std::vector<Heading> GroupHeadings(const LevelsQuestion& question) {
  return TextTable::IsForPeople() ? std::vector<Heading>() : KeyHeadings(question.by);
}
std::vector<std::string> GroupCells(const CrossTabAnswer& answer) {
  return TextTable::IsForPeople() ? std::vector<std::string>() : answer.key;
}

// The columns of all groups, each once and in their order.
CrossTabAnswer::Side ColumnsOf(const std::vector<CrossTabAnswer>& answers) {
  std::vector<std::pair<double, std::string>> all;
  for (const CrossTabAnswer& answer : answers) {
    const auto& [labels, values, statistics] = answer.columns;
    for (std::size_t i = 0; i < labels.size(); ++i)
      all.emplace_back(values.empty() ? 0 : values[i], labels[i]);
  }
  if (answers.size() > 1) std::ranges::sort(all);
  all.erase(std::unique(all.begin(), all.end()), all.end());
  CrossTabAnswer::Side side;
  for (const auto& [value, label] : all) side.labels.push_back(label);
  if (!answers.empty() && !answers.front().columns.values.empty()) side.values.resize(all.size());
  return side;
}

// A cell without rows is missing, and adds nothing.
double SumOf(std::span<const double> cells) {
  double sum = 0;
  for (const double cell : cells) sum += IsMissing(cell) ? 0 : cell;
  return sum;
}

double ShareOf(double cell, double sum) { return sum == 0 ? kMissing : IsMissing(cell) ? 0 : cell / sum; }

void PrintCells(const std::vector<CrossTabAnswer>& answers, const LevelsQuestion& question,
                const DateColumns& dates) {
  const CrossTabAnswer::Side all = ColumnsOf(answers);
  std::vector<Heading> headings = GroupHeadings(question);
  headings.push_back({GroupWord(question.columns[0]).name});
  std::vector<std::string> labels;
  for (const std::string& label : all.labels) labels.push_back(SideText(label, all));
  constexpr std::size_t kShort = 16;
  if (TextTable::IsForPeople()) labels = ShortenApart(labels, kShort);
  for (const std::string& label : labels) headings.push_back({label, kNumbers});
  if (all.labels.empty()) headings.push_back({"Rows", kNumbers});
  TextTable table(headings);
  for (const CrossTabAnswer& answer : answers) {
    const std::size_t columns = std::max(answer.columns.labels.size(), std::size_t{1});
    if (answer.cells.empty()) continue;
    const std::vector<double>& cells = answer.cells.back();
    std::unordered_map<std::string_view, std::size_t> places;
    for (std::size_t i = 0; i < answer.columns.labels.size(); ++i) places[answer.columns.labels[i]] = i;
    for (std::size_t row = 0; row < answer.rows.labels.size(); ++row) {
      const auto own = std::span(cells).subspan(row * columns, columns);
      const double sum = SumOf(own);
      std::vector<std::string> line = GroupCells(answer);
      line.push_back(SideText(answer.rows.labels[row], answer.rows));
      for (std::size_t i = 0; i < std::max(all.labels.size(), std::size_t{1}); ++i) {
        const auto place = all.labels.empty() ? places.end() : places.find(all.labels[i]);
        const double cell = all.labels.empty() ? own[0] : place == places.end() ? 0 : own[place->second];
        line.push_back(question.asShares        ? Percent(ShareOf(cell, sum))
                       : question.cells.empty() ? NumberText(cell)
                                                : MeasuredColumn(question.cells).Show(cell, dates));
      }
      table.AddRow(line);
    }
  }
  table.Print();
}

void PrintMeasures(const std::vector<CrossTabAnswer>& answers, const LevelsQuestion& question) {
  std::vector<Heading> headings = GroupHeadings(question);
  const char* const measures =
      TextTable::IsForPeople() ? "" : "Measure";  // without a name they'd be left out
  headings.insert(headings.end(),
                  {{measures}, {"Value", kNumbers}, {"Error, df", kNumbers}, {"p", kNumbers}});
  TextTable table(headings);
  for (const CrossTabAnswer& answer : answers) {
    for (const AssociationRecord& measure : answer.measures) {
      const double p = measure.probability;
      std::vector<std::string> cells = GroupCells(answer);
      cells.insert(cells.end(), {Encode(FieldText(measure.name)), NumberText(measure.value),
                                 NumberText(measure.errorOrFreedom), IsMissing(p) ? "" : ProbabilityText(p)});
      table.AddRow(cells);
    }
  }
  table.Print();
}

constexpr int kManyValues = 50;  // that numbers may have without being shown in intervals; dates never are

struct CountedGroup {
  std::vector<std::string> keys;
  double rows;
};

// In the order of their values, those without a value first. Some number of the table has as many values and
// gaps as a group has rows.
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
                 const KeyCells& keys) {
  double total = 0, most = 1;
  for (const CountedGroup& group : groups) {
    total += group.rows;
    most = std::max(most, group.rows);
  }
  std::vector<Heading> headings = KeyHeadings(by);
  headings.insert(headings.end(), {{"Rows", kNumbers}, {"%", kNumbers}, kOverBars});
  TextTable table(headings);
  for (const CountedGroup& group : groups) {
    std::vector<std::string> cells = keys.Show(group.keys);
    for (std::string& cell : cells) {
      if (cell.empty() || cell == ".") cell = TextTable::IsForPeople() ? "(missing)" : "";
    }
    cells.insert(cells.end(), {NumberText(group.rows), Percent(group.rows / std::max(total, 1.0)), ""});
    table.AddRow(cells, BarOf(group.rows / most));
  }
  table.Print();
}

void AddCount(CLI::App& command, const ServerAddress& server) {
  const auto question = std::make_shared<LevelsQuestion>();
  AddRows(command, *question);
  AddBy(command, question->by, "For each value of these columns, and for rows that miss one");
  command.callback([&server, question] {
    if (question->by.empty()) {
      const std::string count = std::to_string(AskNumRows(server, question->Selected()));
      if (TextTable::IsForPeople()) return static_cast<void>(std::puts(count.c_str()));
      TextTable table({{"Rows", kNumbers}});
      table.AddRow({count});
      return table.Print();
    }
    Selection rows = question->Selected(question->by);
    rows.by.withMissing = true;
    const std::vector<CountedGroup> groups = CountGroups(server, rows);
    const KeyCells keys(server, question->table, question->by);
    PrintCounts(groups, question->by, keys);
    if (question->by.size() > 1 || groups.size() <= kManyValues || keys.AreTexts()) return;
    PrintNote("In intervals: zolt histogram " + question->table + ' ' + GroupWord(question->by[0]).name);
  });
}
const Command kCount("count", "Count the rows of a table, or those of each value", AddCount, Topic::Rows,
                     "count sales --by region");

// Of numbers beside dates, which the server would divide, too. 0: each value is shown.
std::int32_t IntervalsOf(const ServerAddress& server, const LevelsQuestion& question, const Text& column,
                         const DateColumns& dates) {
  constexpr std::int32_t kIntervals = 6;
  if (dates.Has(column)) return 0;
  const auto found = AskDistinct(server, question.Selected(), std::vector{column}, {}, kManyValues);
  const bool hasMany = found.at(0).columns.at(0).distinct >= kManyValues;
  return !hasMany ? 0 : question.bins > 0 ? question.bins : kIntervals;
}

// Tells which sides are shown in intervals, if any is.
bool TellIntervals(const ServerAddress& server, const LevelsQuestion& question, const DateColumns& dates,
                   const CrossTabQuestion& sides, const CrossTabAnswer& answer) {
  bool areThere = false;
  const auto tell = [&](const Text& column, const CrossTabAnswer::Side& side) {
    if (side.values.empty() || IntervalsOf(server, question, column, dates) == 0) return;
    areThere = true;
    const auto found = AskDistinct(server, question.Selected(), std::vector{column});
    PrintNote(WithoutControls(Encode(column)) + " has " +
              CountText(found.at(0).columns.at(0).distinct, "value") + ": " +
              CountText(static_cast<std::int64_t>(side.labels.size()), "interval") + ". --bins chooses.");
  };
  tell(sides.rows.column, answer.rows);
  tell(sides.columns.column, answer.columns);
  return areThere;
}

// From the cells that have rows, which are all that the server sends: counts or, with frequencies, their
// sums.
std::vector<AssociationRecord> MeasureCells(const CrossTabAnswer& table, bool hasFrequency) {
  const std::vector<double>& cells = hasFrequency ? table.cells.back() : table.cells.front();
  CountTable counts(table.rows.labels.size(), table.columns.labels.size());
  for (std::size_t i = 0; i < table.cellRows.size(); ++i) {
    counts.Add(static_cast<std::size_t>(table.cellRows[i]), static_cast<std::size_t>(table.cellColumns[i]),
               cells[i]);
  }
  return AssociationsOf(counts, true, true);
}

// The measures of the values themselves, whatever intervals the tables show.
void MeasureValues(const ServerAddress& server, Selection rows, CrossTabQuestion sides, bool hasFrequency,
                   std::vector<CrossTabAnswer>& tables) {
  rows.by.mergeLimit = 0;
  sides.rows.bins = sides.columns.bins = 0;
  const std::vector<CrossTabAnswer> exact = AskCrossTab(server, rows, sides);
  for (CrossTabAnswer& table : tables) {
    const auto same = std::ranges::find(exact, table.key, &CrossTabAnswer::key);
    table.measures = same == exact.end() || same->cells.empty() ? std::vector<AssociationRecord>()
                                                                : MeasureCells(*same, hasFrequency);
  }
}

// Puts the empty cells between the others.
void FillCells(const LevelsQuestion& question, CrossTabAnswer& answer) {
  constexpr std::size_t kMany = 1'000'000, kMost = 100'000'000;
  const std::size_t height = std::max(answer.rows.labels.size(), std::size_t{1}),
                    width = std::max(answer.columns.labels.size(), std::size_t{1}), all = height * width;
  if (all > kMany) {
    const std::string text = "The table has " + std::to_string(height) + " rows and " +
                             std::to_string(width) +
                             " columns. To list only the pairs of values that occur, write: count " +
                             question.table + " --by " + question.columns[0] + ' ' + question.columns[1];
    if (all > kMost) throw std::runtime_error(text);
    PrintNote(text);
  }
  for (std::size_t i = 0; i < answer.cells.size(); ++i) {
    const bool isCount = !question.frequency.empty() || answer.codes[i] == statistic::n;
    std::vector<double> filled(all, isCount ? 0 : kMissing);
    for (std::size_t cell = 0; cell < answer.cellRows.size(); ++cell) {
      const auto row = static_cast<std::size_t>(answer.cellRows[cell]);
      filled[row * width + static_cast<std::size_t>(answer.cellColumns[cell])] = answer.cells[i][cell];
    }
    answer.cells[i] = std::move(filled);
  }
}

// Rows are counted where they have a value in all columns.
void TellOmitted(const ServerAddress& server, const TableRows& question, const std::vector<Text>& columns) {
  const std::int64_t omitted =
      AskNumRows(server, question.Selected()) - AskNumRows(server, question.With(columns));
  if (omitted == 0) return;
  std::string names;
  for (const Text& column : columns) {
    if (!names.empty()) names += &column == &columns.back() ? " or " : ", ";
    names += Encode(column);
  }
  PrintRemark("Omitted: " + CountText(omitted, "row") + " without a value of " + WithoutControls(names) +
              '.');
}

void AddCrossTab(CLI::App& command, const ServerAddress& server) {
  const auto question = std::make_shared<LevelsQuestion>();
  AddRows(command, *question);
  command.add_option("columns", question->columns, "The rows and the columns of the table")
      ->required()
      ->expected(2);
  CLI::Option* const cells =
      command.add_option("--cells", question->cells,
                         "price:mean shows the mean price instead of the number of rows. Others are " +
                             MeasuredColumn::Statistics());
  command
      .add_option("--frequency", question->frequency,
                  "Column that tells how many observations a row stands for")
      ->excludes(cells);
  AddBy(command, question->by, "A table for each value of these columns");
  command.add_option("--bins", question->bins, "About how many intervals numbers with many values have")
      ->check(CLI::Range(1, 1000).description(""));
  command.add_flag("--shares", question->asShares, "Show the percentages of each row");
  command.add_flag("--details", question->withTests, "Tests and measures of association, too");
  command.callback([&server, question] {
    const DateColumns dates(server, question->table);
    const bool hasFrequency = !question->frequency.empty();
    if (hasFrequency) {  // rows that stand for nothing make no levels
      const std::string counts = Encode(GenerateNLiteral(Decode(question->frequency))) + " > 0";
      question->where = question->where.empty() ? counts : "(" + question->where + ") and " + counts;
    }
    Selection rows = question->Selected(question->by);
    rows.by.flags |= flag::withoutEmpty;
    for (std::string& column : question->columns) column = WithFormat(column, dates);
    const GroupWord down(question->columns[0]), across(question->columns[1]);
    CrossTabQuestion sides{.rows = {.column = Decode(down.name), .format = Decode(down.format)},
                           .columns = {.column = Decode(across.name), .format = Decode(across.format)},
                           .weight = Decode(question->frequency),
                           .statistics = hasFrequency ? statistic::sum : 0};
    if (!question->cells.empty()) {
      const MeasuredColumn measured(question->cells);
      measured.Check(dates);
      sides.weight = Decode(measured.name);
      sides.statistics = measured.statistic | (question->withTests ? statistic::n : 0);
    }
    const auto isDate = [&](const Text& column) { return dates.Has(column); };
    if (question->bins > 0 || isDate(sides.rows.column) || isDate(sides.columns.column) ||
        std::ranges::any_of(rows.by.columns, isDate)) {
      sides.rows.bins = IntervalsOf(server, *question, sides.rows.column, dates);
      sides.columns.bins = IntervalsOf(server, *question, sides.columns.column, dates);
    } else {
      rows.by.mergeLimit = kManyValues;
    }
    bool isFirst = true;
    const KeyCells keys(server, question->table, question->by);
    std::vector<CrossTabAnswer> tables = AskCrossTab(server, rows, sides);
    const bool haveIntervals =
        !tables.empty() && TellIntervals(server, *question, dates, sides, tables.front());
    if (haveIntervals && question->withTests) {
      MeasureValues(server, rows, sides, hasFrequency, tables);
    } else if (question->withTests) {
      for (CrossTabAnswer& table : tables) table.measures = MeasureCells(table, hasFrequency);
    }
    for (CrossTabAnswer& table : tables) FillCells(*question, table);
    for (CrossTabAnswer& answer : tables) answer.key = keys.Show(answer.key);
    const auto print = [&](const std::vector<CrossTabAnswer>& answers) {
      const bool haveMeasures =
          std::ranges::any_of(answers, [](const CrossTabAnswer& answer) { return !answer.measures.empty(); });
      if (!haveMeasures) return PrintCells(answers, *question, dates);
      if (NamedTables::Begin("counts")) PrintCells(answers, *question, dates);
      if (NamedTables::Begin("measures")) PrintMeasures(answers, *question);
    };
    if (!TextTable::IsForPeople()) return print(tables);
    for (const CrossTabAnswer& answer : tables) {
      if (!std::exchange(isFirst, false)) PrintGap();
      std::string group;
      for (const std::string& text : answer.key) group += (group.empty() ? "" : ", ") + text;
      if (!group.empty()) std::printf("%s\n\n", WithoutControls(group).c_str());
      print({answer});
    }
    std::vector<Text> columns{sides.rows.column, sides.columns.column};
    std::ranges::copy(rows.by.columns, std::back_inserter(columns));
    if (!sides.weight.empty()) columns.push_back(sides.weight);
    TellOmitted(server, *question, columns);
  });
}
const Command kCrossTab("crosstab", "Count rows by the values of two columns together", AddCrossTab,
                        Topic::Columns, "crosstab sales region product");

}  // namespace
}  // namespace zolt
