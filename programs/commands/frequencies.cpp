#include "client/frequencies.h"
#include "client/groups.h"
#include "client/statistics.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <numeric>

#include "actions/stats/association_records.h"
#include "programs/commands/bar.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/key_cells.h"
#include "programs/commands/text_table.h"
#include "programs/commands/time_parts.h"
#include "request/flags.h"
#include "runtime/text/literals.h"

namespace zolt {
namespace {

struct LevelsQuestion : TableRows {
  std::vector<std::string> columns;
  std::vector<std::string> by;
  std::string weight, frequency;
  int bins = 0;
  bool withTests = false;
  bool asShares = false;
};

std::string Percent(double share) {
  if (!TextTable::IsForPeople()) return NumberText(share * 100);
  char text[16];
  std::snprintf(text, sizeof text, "%.1f", share * 100);
  return text;
}

void PrintLevels(const ColumnLevels& column) {
  double total = 0, most = 1;
  for (const Level& level : column.levels) {
    total += level.rows;
    most = std::max(most, level.rows);
  }
  TextTable table({{Encode(column.name)}, {"Rows", kNumbers}, {"%", kNumbers}, kOverBars});
  for (const Level& level : column.levels) {
    table.AddRow({ShownValue(level.text, column.isNumeric), NumberText(level.rows),
                  Percent(level.rows / std::max(total, 1.0)), ""},
                 BarOf(level.rows / most));
  }
  table.Print();
}

// One column a line, with its most frequent levels.
void PrintClassColumns(std::vector<ColumnLevels> columns) {
  constexpr std::size_t kMost = 5;
  TextTable table({{"Column"}, {"Levels", kNumbers}, {"Most frequent"}});
  for (auto& [name, isNumeric, levels] : columns) {
    const auto shown = levels.begin() + static_cast<std::ptrdiff_t>(std::min(levels.size(), kMost));
    std::ranges::stable_sort(levels, std::greater<>(), &Level::rows);
    std::string texts;
    for (auto level = levels.begin(); level != shown; ++level) {
      const std::string text = ShownValue(level->text, isNumeric);
      texts += (texts.empty() ? "" : ", ") + (text.empty() ? "(missing)" : text);
    }
    if (shown != levels.end()) texts += ", ...";
    table.AddRow({Encode(name), std::to_string(levels.size()), texts});
  }
  table.Print();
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

void PrintCells(const std::vector<CrossTabAnswer>& answers, const LevelsQuestion& question,
                const DateColumns& dates) {
  const CrossTabAnswer::Side all = ColumnsOf(answers);
  std::vector<Heading> headings = GroupHeadings(question);
  headings.push_back({GroupWord(question.columns[0]).name});
  for (const std::string& label : all.labels) {
    headings.push_back({ShownValue(label, !all.values.empty()), kNumbers});
  }
  if (all.labels.empty()) headings.push_back({"Rows", kNumbers});
  TextTable table(headings);
  for (const CrossTabAnswer& answer : answers) {
    const std::size_t columns = std::max(answer.columns.labels.size(), std::size_t{1});
    const std::vector<double>& cells = answer.cells.back();
    for (std::size_t row = 0; row < answer.rows.labels.size(); ++row) {
      const auto own = std::span(cells).subspan(row * columns, columns);
      const double sum = std::accumulate(own.begin(), own.end(), 0.0);
      std::vector<std::string> line = GroupCells(answer);
      line.push_back(ShownValue(answer.rows.labels[row], !answer.rows.values.empty()));
      for (std::size_t i = 0; i < std::max(all.labels.size(), std::size_t{1}); ++i) {
        const auto place = all.labels.empty() ? answer.columns.labels.begin()
                                              : std::ranges::find(answer.columns.labels, all.labels[i]);
        const bool isThere = all.labels.empty() || place != answer.columns.labels.end();
        const double cell =
            isThere ? own[static_cast<std::size_t>(place - answer.columns.labels.begin())] : 0;
        line.push_back(question.asShares ? Percent(cell / sum) : dates.Show(Decode(question.weight), cell));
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

// The levels are those of rows that have a value.
void TellMissing(const ServerAddress& server, Selection rows, const Text& column) {
  const Text isMissing = U"missing(" + GenerateNLiteral(column) + U")";
  rows.where = rows.where.empty() ? isMissing : U"(" + rows.where + U") and " + isMissing;
  rows.by = {};
  const std::int64_t count = AskNumRows(server, rows);
  if (count == 0) return;
  std::fprintf(stderr, "%s more %s no %s.\n", std::to_string(count).c_str(),
               count == 1 ? "row has" : "rows have", WithoutControls(Encode(column)).c_str());
}

constexpr int kManyValues = 50;  // that numbers may have without being shown in intervals; dates never are

void AddFrequency(CLI::App& command, const ServerAddress& server) {
  const auto question = std::make_shared<LevelsQuestion>();
  AddRows(command, *question);
  AddList(command, "columns", question->columns, "Which ones; of dates day:month has the months")->required();
  command.add_option("--bins", question->bins, "Show numbers with many values in so many bins");
  command.callback([&server, question] {
    const DateColumns dates(server, question->table);
    bool isFirst = true;
    for (const std::string& word : question->columns) {
      const Grouping wanted = question->Selected({WithFormat(word, dates)}).by;
      const bool areDates = dates.Has(wanted.columns[0]);
      if (areDates && question->bins > 0) {
        throw CLI::ValidationError("--bins", "Intervals of dates are shown by zolt histogram " +
                                                 question->table + ' ' + GroupWord(word).name + " --bins " +
                                                 std::to_string(question->bins));
      }
      Selection rows = question->Selected();
      rows.by.mergeLimit = areDates ? 0 : question->bins > 0 ? question->bins : kManyValues;
      rows.by.bins = question->bins;
      if (!std::exchange(isFirst, false)) PrintGap();
      PrintLevels(AskFrequencies(server, rows, wanted.columns, wanted.formats).at(0));
      TellMissing(server, rows, wanted.columns[0]);
    }
  });
}
const Command kFrequency("frequency", "Count how often each value of a column occurs", AddFrequency,
                         Topic::Columns);

void AddLevels(CLI::App& command, const ServerAddress& server) {
  struct Names {
    std::string table, column;
  };
  const auto names = std::make_shared<Names>();
  command.add_option("table", names->table)->required();
  command.add_option("column", names->column, "Show all levels of this column");
  command.callback([&server, names] {
    const std::vector<ColumnLevels> columns = AskClassLevels(server, names->table, Decode(names->column));
    if (names->column.empty()) return PrintClassColumns(columns);
    if (columns.empty()) throw std::runtime_error("The table keeps no levels of " + names->column + ".");
    PrintLevels(columns.front());
  });
}
const Command kLevels("levels", "Show the levels of text columns, which load --levels keeps", AddLevels,
                      Topic::Columns);

// Of numbers beside dates, which the server would divide, too. 0: each value is shown.
std::int32_t IntervalsOf(const ServerAddress& server, const LevelsQuestion& question, const Text& column,
                         const DateColumns& dates) {
  constexpr std::int32_t kIntervals = 6;
  if (dates.Has(column)) return 0;
  const auto found = AskDistinct(server, question.Selected(), std::vector{column}, {}, kManyValues);
  return found.at(0).columns.at(0).distinct < kManyValues ? 0 : kIntervals;
}

// Tells which sides are shown in intervals, if any is.
bool TellIntervals(const ServerAddress& server, const LevelsQuestion& question, const DateColumns& dates,
                   const CrossTabQuestion& sides, const CrossTabAnswer& answer) {
  bool areThere = false;
  const auto tell = [&](const Text& column, const CrossTabAnswer::Side& side) {
    if (side.values.empty() || IntervalsOf(server, question, column, dates) == 0) return;
    areThere = true;
    std::fprintf(stderr, "%s has many values and is shown in intervals.\n",
                 WithoutControls(Encode(column)).c_str());
  };
  tell(sides.rows.column, answer.rows);
  tell(sides.columns.column, answer.columns);
  return areThere;
}

// Cells hold sums of the frequencies. The server has measured how many rows they have.
void MeasureObservations(CrossTabAnswer& table, bool isWanted) {
  std::vector<double>& counts = table.cells.back();
  std::ranges::replace_if(
      counts, [](double count) { return IsMissing(count); }, 0);
  if (!isWanted) return;
  table.measures =
      AssociationsOf({table.rows.labels.size(), table.columns.labels.size(), counts}, true, true);
}

// The measures of the values themselves, whatever intervals the tables show.
void MeasureValues(const ServerAddress& server, Selection rows, CrossTabQuestion sides,
                   std::vector<CrossTabAnswer>& tables) {
  rows.by.mergeLimit = 0;
  sides.rows.bins = sides.columns.bins = 0;
  std::vector<CrossTabAnswer> exact = AskCrossTab(server, rows, sides);
  if (sides.statistics == statistic::sum) {
    for (CrossTabAnswer& table : exact) MeasureObservations(table, true);
  }
  for (CrossTabAnswer& table : tables) {
    const auto same = std::ranges::find(exact, table.key, &CrossTabAnswer::key);
    table.measures = same == exact.end() ? std::vector<AssociationRecord>() : std::move(same->measures);
  }
}

void AddCrossTab(CLI::App& command, const ServerAddress& server) {
  const auto question = std::make_shared<LevelsQuestion>();
  AddRows(command, *question);
  command.add_option("columns", question->columns, "The rows and the columns of the table")
      ->required()
      ->expected(2);
  CLI::Option* const mean = command.add_option("--mean", question->weight,
                                               "Show the mean of this column instead of the number of rows");
  command
      .add_option("--frequency", question->frequency,
                  "Column that tells how many observations a row stands for")
      ->excludes(mean);
  AddBy(command, question->by, "A table for each value of these columns");
  command.add_flag("--shares", question->asShares, "Show the percentages of each row");
  command.add_flag("--tests", question->withTests, "Add tests and measures of association");
  command.callback([&server, question] {
    const DateColumns dates(server, question->table);
    const bool hasFrequency = !question->frequency.empty();
    if (hasFrequency) {  // rows that stand for nothing make no levels
      const std::string counts = Encode(GenerateNLiteral(Decode(question->frequency))) + " > 0";
      question->where = question->where.empty() ? counts : "(" + question->where + ") and " + counts;
    }
    Selection rows = question->Selected(question->by);
    if (question->withTests) rows.by.flags2 |= flag2::measures | flag2::tests;
    for (std::string& column : question->columns) column = WithFormat(column, dates);
    const GroupWord down(question->columns[0]), across(question->columns[1]);
    CrossTabQuestion sides{.rows = {.column = Decode(down.name), .format = Decode(down.format)},
                           .columns = {.column = Decode(across.name), .format = Decode(across.format)},
                           .weight = Decode(hasFrequency ? question->frequency : question->weight),
                           .statistics = hasFrequency ? statistic::sum : 0};
    const auto isDate = [&](const Text& column) { return dates.Has(column); };
    if (isDate(sides.rows.column) || isDate(sides.columns.column) ||
        std::ranges::any_of(rows.by.columns, isDate)) {
      sides.rows.bins = IntervalsOf(server, *question, sides.rows.column, dates);
      sides.columns.bins = IntervalsOf(server, *question, sides.columns.column, dates);
    } else {
      rows.by.mergeLimit = kManyValues;
    }
    bool isFirst = true;
    const KeyCells keys(server, question->table, question->by);
    std::vector<CrossTabAnswer> tables = AskCrossTab(server, rows, sides);
    for (CrossTabAnswer& table : tables) {
      if (hasFrequency) MeasureObservations(table, question->withTests);
    }
    const bool haveIntervals =
        !tables.empty() && TellIntervals(server, *question, dates, sides, tables.front());
    if (haveIntervals && question->withTests) MeasureValues(server, rows, sides, tables);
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
  });
}
const Command kCrossTab("crosstab", "Count rows by the values of two columns together", AddCrossTab,
                        Topic::Columns);

}  // namespace
}  // namespace zolt
