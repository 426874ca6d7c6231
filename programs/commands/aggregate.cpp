// Statistics of groups over time, as numbers and as lines that run down beside them.
#include "client/aggregates.h"
#include "client/results.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <stdexcept>

#include "client/statistics.h"
#include "client/tables.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/key_cells.h"
#include "programs/commands/made_tables.h"
#include "programs/commands/text_table.h"
#include "programs/commands/time_parts.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

struct AggregateArguments : TableRows {
  std::vector<std::string> statistics, by;
  std::string time, window, along, made;
  bool isRunning = false;
  bool withGaps = false;
};

// What people call them.
std::uint32_t CodeOf(const std::string& name) {
  static constexpr std::pair<std::string_view, std::uint32_t> kNames[] = {
      {"sum", aggregator::sum},
      {"mean", aggregator::mean},
      {"n", aggregator::n},
      {"missing", aggregator::nMiss},
      {"distinct", aggregator::nDistinct},
      {"min", aggregator::min},
      {"max", aggregator::max},
      {"std", aggregator::std},
      {"stderr", aggregator::stdErr},
      {"var", aggregator::var},
      {"cv", aggregator::cv},
      {"median", aggregator::q2},
      {"mode", aggregator::mode},
      {"first", aggregator::firstNotEmpty},
      {"last", aggregator::lastNotEmpty},
      {"skewness", aggregator::skewness},
      {"kurtosis", aggregator::kurtosis}};
  const auto found = std::ranges::find(kNames, name, &std::pair<std::string_view, std::uint32_t>::first);
  return found == std::end(kNames) ? 0 : found->second;
}

// price:mean, or price:p90 for a percentile. The sum when nothing is said.
AggregateWanted ReadStatistic(const std::string& text, const DateColumns& dates) {
  const std::size_t colon = text.rfind(':');
  if (colon == text.npos) {
    CheckHasSum(text, dates);
    return {.column = Decode(text)};
  }
  const std::string name = text.substr(colon + 1);
  AggregateWanted wanted{.column = Decode(text.substr(0, colon)), .aggregator = CodeOf(name)};
  if (wanted.aggregator == aggregator::sum) CheckHasSum(text.substr(0, colon), dates);
  if (wanted.aggregator != 0) return wanted;
  double percentage = -1;
  const char* const end = name.data() + name.size();
  const bool isNumber = name.starts_with('p') && std::from_chars(name.data() + 1, end, percentage).ptr == end;
  if (!isNumber || percentage < 0 || percentage > 100) {
    throw CLI::ValidationError("columns", "\"" + name + "\" is no statistic.");
  }
  wanted.aggregator = aggregator::percentile;
  wanted.percentiles.assign(1, percentage);
  return wanted;
}

bool NeedsOrder(const AggregateWanted& wanted) {
  return wanted.aggregator == aggregator::firstNotEmpty || wanted.aggregator == aggregator::lastNotEmpty;
}

bool IsWidth(const std::string& text, double& width) {
  const char* const end = text.data() + text.size();
  const auto [last, error] = std::from_chars(text.data(), end, width);
  return error == std::errc() && last == end && width > 0;
}

// A largest value at the edge of a step begins one of its own. The server counts it to the one before, unless
// the steps go on.
double EndOfSteps(const ServerAddress& server, const AggregateArguments& asked, const Text& column,
                  double width) {
  constexpr double kRounding = 1e-9;
  const std::vector<Text> time{column};
  const std::vector<QJPLIM_VARINFO> found = AskSummary(server, asked.Selected(), time);
  if (found.empty() || IsMissing(found[0].max)) return kMissing;
  return std::max(found[0].max, (std::floor(found[0].max / width + kRounding) + 0.5) * width);
}

void AddBins(const ServerAddress& server, const AggregateArguments& asked, const Text& column, double width,
             AggregateParms& steps) {
  steps.binStart = 0;
  steps.binEnd = width;
  steps.idEnd = EndOfSteps(server, asked, column, width);
  if (!asked.window.empty()) {
    steps.windowBinStart = 0;
    if (!IsWidth(asked.window, steps.windowBinEnd)) {
      throw CLI::ValidationError("--window", "\"" + asked.window + "\" is no width.");
    }
  }
}

void AddSteps(const ServerAddress& server, const AggregateArguments& asked, const DateColumns& dates,
              AggregationQuestion& question) {
  if (asked.time.empty()) return;
  const TakenColumn time(asked.time);
  const Text column = Decode(time.name);
  question.Every(column, {});
  if (question.edge.empty()) question.edge = column;
  if (asked.isRunning) question.steps.aggregateFlags |= AggregateParms::kWindowToDate;
  // Many groups of few rows have far more steps than rows.
  if (!asked.by.empty() && !asked.withGaps) question.steps.aggregateFlags |= AggregateParms::kNoFilling;
  double width = 0;
  if (!dates.Has(column) && IsWidth(time.how, width))
    return AddBins(server, asked, column, width, question.steps);
  if (time.how.empty() || IsWidth(time.how, width)) {
    throw CLI::ValidationError("--time",
                               "In which steps? Write " + time.name + (dates.Has(column) ? ":month" : ":10"));
  }
  const TimeStep step = ReadStep(time, dates);
  const Text window =
      asked.window.empty() ? Text() : ReadStep(TakenColumn(time.name + ':' + asked.window), dates).name;
  question.Every(column, step.name, window);
  FillField(question.steps.idFormatName, step.format);
}

// One result beside the others, with a line that runs down from value to value.
class RunningLine {
 public:
  RunningLine(double itsLow, double itsHigh) : low(itsLow), high(itsHigh) {}

  void Begin() { before = -1; }
  std::string Draw(double value) {
    if (IsMissing(value)) return Begin(), "";
    const int place = high > low ? static_cast<int>(std::lround((value - low) / (high - low) * kWidth)) : 0;
    const int from = std::exchange(before, place) < 0 ? place : last;
    last = place;
    std::string line;
    for (int i = 0; i <= std::max(from, place); ++i) {
      const bool isBetween = i > std::min(from, place) && i < std::max(from, place);
      line += from == place && i == place ? "│"
              : i == from                 ? (place > from ? "╰" : "╯")
              : i == place                ? (place > from ? "╮" : "╭")
              : isBetween                 ? "─"
                                          : " ";
    }
    return line;
  }

 private:
  static constexpr int kWidth = 15;

  const double low, high;
  int before = -1, last = 0;
};

// The columns that were asked for, in their order; a heading for each.
struct Found {
  std::vector<std::string> headings;
  std::vector<const QJTabColumn*> columns;
  std::vector<Text> values;  // whose values they have, such as the largest one; none for counts and sums
  std::vector<int> digits;
};

Found ChooseColumns(const AggregateArguments& asked, const AggregationQuestion& question,
                    const std::vector<QJTable>& tables) {
  Found found;
  const std::size_t keyCount = asked.by.size() + !asked.time.empty();
  for (const QJTable& table : tables) CheckShape(table, {'t' + std::string(keyCount, '.') + 't'});
  for (std::size_t i = 0; i < keyCount; ++i) {
    const QJTabColumn& key = tables.front().Columns()[1 + i];
    found.headings.push_back(Encode(key.Name()));
    found.columns.push_back(&key);
    found.values.emplace_back();
    found.digits.push_back(kAllDigits);
  }
  if (tables.front().Rows() == 0) {  // nothing says which columns are whose, but all are as empty
    for (const std::string& statistic : asked.statistics) {
      found.headings.push_back(statistic);
      found.columns.push_back(&tables.front().Columns().back());
      found.values.emplace_back();
      found.digits.push_back(kFewDigits);
    }
    return found;
  }
  std::vector<const QJTabColumn*> taken;
  for (std::size_t i = 0; i < question.items.size(); ++i) {
    const Text& name = question.items[i].column;
    const std::uint32_t code = question.items[i].aggregator;
    const auto isIts = [&](const QJTable& table) {
      return IsSameName(Decode(table.Columns()[1 + keyCount].TextAt(0)), name);
    };
    const auto table = std::ranges::find_if(tables, isIts);
    if (table == tables.end()) continue;
    const auto its = table->Columns().subspan(2 + keyCount);
    const auto find = [&](TextView heading) {
      return std::ranges::find_if(its, [&](const QJTabColumn& column) {
        const bool fits = column.Name() == heading || column.Name().starts_with(Text(heading) + U"_");
        return fits && std::ranges::count(taken, &column) == 0;
      });
    };
    const Aggregator* const aggregator = FindAggregator(code);
    auto column = find(aggregator ? aggregator->heading : U"SUM");
    std::string heading = asked.statistics[i];
    if (column == its.end()) {  // the server counts texts that have no such statistic
      column = find(U"N");
      heading = Encode(name) + ":n";
    }
    if (column == its.end()) continue;
    taken.push_back(&*column);
    found.headings.push_back(heading);
    found.columns.push_back(&*column);
    const bool isValue = aggregator && aggregator->kinship != Kinship::None;
    found.values.push_back(isValue ? name : Text());
    const bool isMean = !isValue || code == aggregator::mean;
    found.digits.push_back(isMean ? kFewDigits : kAllDigits);
  }
  return found;
}

void Print(const Found& found, const DateColumns& dates, const KeyCells& keys, std::size_t rows,
           std::size_t groupColumns, bool withLines) {
  std::vector<Heading> headings;
  std::vector<RunningLine> lines;
  for (std::size_t i = 0; i < found.columns.size(); ++i) {
    const QJTabColumn& column = *found.columns[i];
    headings.push_back({found.headings[i], column.IsNumeric()});
    if (!column.IsNumeric() || !withLines) continue;
    headings.push_back({""});
    double low = HUGE_VAL, high = -HUGE_VAL;
    for (const double value : column.Numbers()) low = std::fmin(low, value), high = std::fmax(high, value);
    lines.emplace_back(low, high);
  }
  TextTable table(headings);
  const auto cellsOf = [&](std::size_t row, std::vector<std::string>& cells) {
    bool isNewGroup = false;
    auto line = lines.begin();
    for (std::size_t i = 0; i < found.columns.size(); ++i) {
      const QJTabColumn& column = *found.columns[i];
      if (!column.IsNumeric()) {
        const std::string_view text = column.TextAt(row);
        cells.push_back(found.values[i].empty() ? keys.Show(i, text) : std::string(text));
        isNewGroup |=
            withLines && i < groupColumns && row > 0 && column.TextAt(row) != column.TextAt(row - 1);
        continue;
      }
      cells.push_back(dates.Show(found.values[i], column.Numbers()[row], found.digits[i]));
      if (!withLines) continue;
      if (isNewGroup) line->Begin();
      cells.push_back(line++->Draw(column.Numbers()[row]));
    }
  };
  if (!withLines) table.AddRows(rows, cellsOf);
  std::vector<std::string> cells;
  for (std::size_t row = 0; withLines && row < rows; ++row) {  // which go on from row to row
    cells.clear();
    cellsOf(row, cells);
    table.AddRow(cells);
  }
  table.Print();
}

void AddAggregate(CLI::App& command, const ServerAddress& server) {
  const auto asked = std::make_shared<AggregateArguments>();
  AddRows(command, *asked);
  command
      .add_option(
          "statistics", asked->statistics,
          "units:sum price:mean. Others are n, missing, distinct, min, max, std, stderr, var, cv, median, "
          "p90, mode, first, last, skewness and kurtosis")
      ->required();
  AddBy(command, asked->by);
  CLI::Option* const time = command.add_option("--time", asked->time,
                                               "Step by step, without --by also where nothing is: day:month, "
                                               "and of numbers price:10. Other steps are " +
                                                   TimeWords());
  command.add_option("--window", asked->window, "Each step with those before it: quarter")->needs(time);
  command.add_flag("--running", asked->isRunning, "Each step with all before it in its window")->needs(time);
  command.add_flag("--gaps", asked->withGaps, "Groups have all steps, too, also where they have no rows")
      ->needs(time);
  command.add_option("--along", asked->along,
                     "The column that tells what is first and last; usually the time");
  AddInto(command, asked->made);
  command.callback([&server, asked] {
    if (!asked->made.empty() && asked->by.empty() && asked->time.empty()) {
      throw WrittenWrongly("A table needs --by or --time.");
    }
    for (std::string& each : asked->statistics) {
      if (each.find(':') == each.npos) each += ":sum";  // so that people see what they get
    }
    const DateColumns dates(server, asked->table);
    AggregationQuestion question{.edge = Decode(asked->along)};
    for (const std::string& each : asked->statistics) question.items.push_back(ReadStatistic(each, dates));
    AddSteps(server, *asked, dates, question);
    if (question.edge.empty() && std::ranges::any_of(question.items, NeedsOrder)) {
      throw WrittenWrongly("What is first and last needs --along COLUMN or --time COLUMN:month.");
    }
    const Selection rows = asked->Selected(asked->by);
    if (!asked->made.empty()) {
      for (std::string each : asked->statistics) {
        each[each.rfind(':')] = '_';  // price_mean
        question.names.push_back(Decode(each));
      }
      const std::string made = AskAggregateTable(server, rows, question);
      if (made.empty()) throw std::runtime_error("No row has a value to add up.");
      return KeepMade(server, made, asked->made);
    }
    const std::vector<QJTable> tables = AskAggregates(server, rows, question);
    const Found found = ChooseColumns(*asked, question, tables);
    Print(found, dates, {server, asked->table, asked->by}, tables.front().Rows(), asked->by.size(),
          !asked->time.empty() && TextTable::IsForPeople());
  });
}
const Command kAggregate("aggregate", "Statistics of groups over time, in moving windows and so far",
                         AddAggregate, Topic::Columns, "aggregate sales units:sum price:mean --by region");

}  // namespace
}  // namespace zolt
