// The command aggregate: grouped, moving and running aggregates, with line plots.
#include "client/aggregates.h"
#include "client/results.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <stdexcept>

#include "client/statistics.h"
#include "client/tables.h"
#include "numeric/statistics/binning.h"
#include "programs/commands/column_statistic.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/error_messages.h"
#include "programs/commands/group_cells.h"
#include "programs/commands/new_tables.h"
#include "programs/commands/shown_numbers.h"
#include "programs/commands/text_table.h"
#include "programs/commands/time_steps.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

struct AggregateArguments : TableRows {
  std::vector<std::string> statistics, by;
  std::string time, window, along, made;
  bool isRunning = false;
  bool withGaps = false;
};

constexpr std::pair<std::string_view, std::uint32_t> kNames[] = {{"sum", aggregator::sum},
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

std::string Statistics() {
  std::string names;
  for (const auto& [name, code] : kNames) (names += name) += ", ";
  return names + "or a percentile such as p90";
}

// 0 for an unknown name.
std::uint32_t CodeOf(const std::string& name) {
  const auto found = std::ranges::find(kNames, name, &std::pair<std::string_view, std::uint32_t>::first);
  return found == std::end(kNames) ? 0 : found->second;
}

// Explains how to group by a further column, as in `--by region product`, which asks for the sum of
// `product`.
std::string SuggestGrouping(const std::vector<std::string>& by, const std::string& column) {
  std::vector<std::string> columns = by;
  columns.push_back(column);
  return by.empty() ? "" : " To group by it, write: --by " + ForShell(JoinList(columns));
}

// Parses price:mean, or price:p90 for a percentile.
RequestedAggregate ReadStatistic(const std::string& text, const DateColumns& dates) {
  const auto [column, name] = SuffixedColumn(text, dates);
  RequestedAggregate wanted{.column = Decode(column), .aggregator = CodeOf(name)};
  if (wanted.aggregator != 0) return wanted;
  double percentage = -1;
  const char* const end = name.data() + name.size();
  const bool isNumber = name.starts_with('p') && std::from_chars(name.data() + 1, end, percentage).ptr == end;
  if (!isNumber || percentage < 0 || percentage > 100) {
    const std::string known = SuggestStatistic(column, name);
    throw CLI::ValidationError(
        "Unknown statistic \"" + name + "\"." + (known.empty() ? " Use one of " + Statistics() + "." : known),
        CLI::ExitCodes::ValidationError);
  }
  wanted.aggregator = aggregator::percentile;
  wanted.percentiles.assign(1, percentage);
  return wanted;
}

// Fails if the column doesn't have the statistic. Those of columns that are empty until now are missing, as
// their maximum is.
void CheckSupports(const ServerAddress& server, const AggregateArguments& arguments, const DateColumns& dates,
                   RequestedAggregate& wanted) {
  const std::string column = Encode(wanted.column);
  const bool isSum = wanted.aggregator == aggregator::sum;
  const std::string grouping = isSum ? SuggestGrouping(arguments.by, column) : "";
  if (isSum) CheckHasSum(column, dates, grouping);
  if (wanted.aggregator == aggregator::min || wanted.aggregator == aggregator::max)
    NoteSortedTexts(server, arguments.table, column, dates);
  if (!FindAggregator(wanted.aggregator)->ofNumbers) return;
  const KnownColumn* const texts = FindTexts(dates, column);
  if (texts &&
      AskNumRows(server, {arguments.table, U"not missing(" + GenerateNLiteral(texts->name) + U')'}) == 0) {
    wanted = {.column = wanted.column, .aggregator = aggregator::max};
    return;
  }
  CheckHasNumbers(server, arguments.table, column, dates,
                  std::string(" has no numbers") + (isSum ? " to sum" : "") + ". Write " +
                      ForShell(ForList(column + ":n")) + ", for example.",
                  grouping);
}

bool NeedsOrder(const RequestedAggregate& wanted) {
  return wanted.aggregator == aggregator::firstNotEmpty || wanted.aggregator == aggregator::lastNotEmpty;
}

bool IsWidth(const std::string& text, double& width) {
  const char* const end = text.data() + text.size();
  const auto [last, error] = std::from_chars(text.data(), end, width);
  return error == std::errc() && last == end && width > 0;
}

// A maximum at the edge of an interval belongs to a new interval. The server would include it in the previous
// one, unless the range ends later.
double EndOfSteps(const ServerAddress& server, const AggregateArguments& arguments, const Text& column,
                  double width) {
  const std::vector<Text> time{column};
  const std::vector<QJPLIM_VARINFO> found = AskSummary(server, arguments.Selected(), time);
  if (found.empty() || IsMissing(found[0].max)) return kMissing;
  const double highest = found[0].max;
  return std::max(highest, (std::floor(highest / width + EdgeTolerance(width, highest)) + 0.5) * width);
}

void AddBins(const ServerAddress& server, const AggregateArguments& arguments, const Text& column,
             double width, AggregateParms& steps) {
  steps.binStart = 0;
  steps.binEnd = width;
  steps.idEnd = EndOfSteps(server, arguments, column, width);
  if (!arguments.window.empty()) {
    steps.windowBinStart = 0;
    if (!IsWidth(arguments.window, steps.windowBinEnd)) {
      throw CLI::ValidationError("--window", "\"" + arguments.window + "\" is not a positive number.");
    }
  }
}

void AddSteps(const ServerAddress& server, const AggregateArguments& arguments, const DateColumns& dates,
              AggregateRequest& request) {
  if (arguments.time.empty()) return;
  const SuffixedColumn time(arguments.time, dates);
  const Text column = Decode(time.name);
  request.Every(column, {});
  if (request.edge.empty()) request.edge = column;
  if (arguments.isRunning) request.steps.aggregateFlags |= AggregateParms::kWindowToDate;
  // Many small groups would have far more steps than rows.
  if (!arguments.by.empty() && !arguments.withGaps)
    request.steps.aggregateFlags |= AggregateParms::kNoFilling;
  double width = 0;
  if (!dates.Has(column) && IsWidth(time.how, width))
    return AddBins(server, arguments, column, width, request.steps);
  if (time.how.empty() || IsWidth(time.how, width)) {
    const std::vector<ColumnInfo> columns = AskColumnInfo(server, arguments.table);
    if (!FindColumn(columns, column)) throw std::runtime_error(NoColumn(time.name, columns));
    throw CLI::ValidationError("--time",
                               "The time step is missing. Write: --time " +
                                   ForShell(ForList(time.name + (dates.Has(column) ? ":month" : ":10"))));
  }
  const TimeStep step = ReadStep(time, dates);
  SuffixedColumn ofWindow = time;
  ofWindow.how = arguments.window;
  const Text window = arguments.window.empty() ? Text() : ReadStep(ofWindow, dates).name;
  request.Every(column, step.name, window);
  FillField(request.steps.idFormatName, step.format);
}

// Draws a vertical line plot beside a column, one row at a time.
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

// The requested columns of the result, with their headings.
struct Found {
  std::vector<std::string> headings;
  std::vector<const QJTabColumn*> columns;
  std::vector<Text> values;  // the source column if results are values of it, such as the maximum, or
                             // percentages, too; empty for counts and other sums
  std::vector<int> digits;
};

Found ChooseColumns(const AggregateArguments& arguments, const AggregateRequest& request,
                    const DateColumns& dates, const std::vector<QJTable>& tables) {
  Found found;
  const std::size_t keyCount = arguments.by.size() + !arguments.time.empty();
  for (const QJTable& table : tables) CheckShape(table, {'t' + std::string(keyCount, '.') + 't'});
  for (std::size_t i = 0; i < keyCount; ++i) {
    const QJTabColumn& key = tables.front().Columns()[1 + i];
    found.headings.push_back(Encode(key.Name()));
    found.columns.push_back(&key);
    found.values.emplace_back();
    found.digits.push_back(kAllDigits);
  }
  if (tables.front().Rows() == 0) {  // columns can't be identified then, but all are empty
    for (const std::string& statistic : arguments.statistics) {
      found.headings.push_back(statistic);
      found.columns.push_back(&tables.front().Columns().back());
      found.values.emplace_back();
      found.digits.push_back(kAsNeeded);
    }
    return found;
  }
  std::vector<const QJTabColumn*> taken;
  for (std::size_t i = 0; i < request.items.size(); ++i) {
    const Text& name = request.items[i].column;
    const std::uint32_t code = request.items[i].aggregator;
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
    const auto column = find(aggregator ? aggregator->heading : U"SUM");
    if (column == its.end()) continue;
    taken.push_back(&*column);
    found.headings.push_back(arguments.statistics[i]);
    found.columns.push_back(&*column);
    const bool isValue = aggregator && aggregator->valueRelation != ValueRelation::None;
    const bool isPercentage = HasUnit(code) && dates.ArePercentages(name);
    found.values.push_back(isValue || isPercentage ? name : Text());
    const bool isRounded = !isValue || code == aggregator::mean;
    found.digits.push_back(isRounded ? kAsNeeded : kAllDigits);
  }
  return found;
}

void Print(const Found& found, const DateColumns& dates, const GroupCells& keys, std::size_t rows,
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
  for (std::size_t row = 0; withLines && row < rows; ++row) {  // line plots need the rows in order
    cells.clear();
    cellsOf(row, cells);
    table.AddRow(cells);
  }
  table.Print();
}

void AddAggregate(CLI::App& command, const ServerAddress& server) {
  const auto arguments = std::make_shared<AggregateArguments>();
  AddRows(command, *arguments);
  AddList(
      command, "statistics", arguments->statistics,
      "Columns and their statistics, such as units:sum price:mean; by default the sum. Texts only have "
      "n, missing, distinct, min, max, mode, first and last. Statistics: " +
          Statistics() +
          ". The coefficient of variation (cv) is in percent. The mode is the smallest of the most frequent "
          "values, and missing if several values all occur once")
      ->required();
  AddBy(command, arguments->by);
  CLI::Option* const time =
      AddColumn(
          command, "--time", arguments->time,
          "Column and time step, such as date:month, or numeric column and width of its intervals, such "
          "as price:10. Without --by, steps without rows are shown, too. Time steps: " +
              TimeStepNames())
          ->type_name("COLUMN:STEP");
  command
      .add_option(
          "--window", arguments->window,
          "With --time, aggregate a moving window that ends with each step: its length, such as "
          "quarter, or 30 for a numeric column. The first steps, which have no whole window, have missing "
          "values; with --by, they are left out. With --gaps, they are shown, too, and steps before the "
          "first row of a group count as empty")
      ->needs(time)
      ->type_name("LENGTH");
  command
      .add_flag(
          "--running", arguments->isRunning,
          "With --time, aggregate all rows up to each step, or those since the beginning of each --window")
      ->needs(time);
  command
      .add_flag("--gaps", arguments->withGaps,
                "With --by and --time, show time steps or intervals without rows, too")
      ->needs(time);
  AddColumn(command, "--along", arguments->along,
            "Column that orders the rows for the statistics first and last, which skip missing values; by "
            "default that of --time. Rows with the same value there have the order of the table");
  AddInto(command, arguments->made);
  command.callback([&server, arguments] {
    if (!arguments->made.empty() && arguments->by.empty() && arguments->time.empty()) {
      throw InvalidCommand("--into requires --by or --time.");
    }
    const DateColumns dates(server, arguments->table);
    for (std::string& each : arguments->statistics) {
      if (SuffixedColumn(each, dates).how.empty())
        each += ":sum";  // makes the default visible in the heading
    }
    AggregateRequest request{.edge = Decode(arguments->along)};
    for (const std::string& each : arguments->statistics) {
      request.items.push_back(ReadStatistic(each, dates));
      CheckSupports(server, *arguments, dates, request.items.back());
    }
    AddSteps(server, *arguments, dates, request);
    if (request.edge.empty() && std::ranges::any_of(request.items, NeedsOrder)) {
      throw InvalidCommand("The statistics first and last require --along COLUMN or --time COLUMN:month.");
    }
    const Selection rows = arguments->Selected(arguments->by);
    if (!arguments->made.empty()) {
      for (std::string each : arguments->statistics) {
        each[each.rfind(':')] = '_';  // price_mean
        request.names.push_back(Decode(each));
      }
      const std::string made = AskAggregateTable(server, rows, request);
      if (made.empty()) throw std::runtime_error("No row has a value to aggregate.");
      return SaveResult(server, made, arguments->made);
    }
    const std::vector<QJTable> tables = AskAggregates(server, rows, request);
    const Found found = ChooseColumns(*arguments, request, dates, tables);
    Print(found, dates, {server, arguments->table, arguments->by}, tables.front().Rows(),
          arguments->by.size(), !arguments->time.empty() && TextTable::IsForPeople());
  });
}
const Command kAggregate("aggregate", "Compute grouped, moving and running aggregates", AddAggregate,
                         Topic::Statistics, "aggregate sales units:sum price:mean --by region");

}  // namespace
}  // namespace zolt
