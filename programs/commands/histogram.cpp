// The commands histogram and density.
#include <algorithm>
#include <cmath>
#include <map>

#include "client/columns.h"
#include "client/distributions.h"
#include "client/frequencies.h"
#include "client/groups.h"
#include "numeric/statistics/binning.h"
#include "programs/commands/bar.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/intervals.h"
#include "programs/commands/shown_numbers.h"
#include "programs/commands/text_table.h"
#include "programs/commands/visible_rows.h"
#include "programs/option_checks.h"

namespace zolt {
namespace {

struct Interval {
  double from, to, rows;
};

// Counts each value of an integer column with few distinct values, including values in between that don't
// occur. Empty for other columns.
std::vector<Interval> CountFewNumbers(const ServerAddress& server, const Selection& rows, const Text& column,
                                      double distinct) {
  constexpr double kFew = 20;
  if (distinct > kFew) return {};
  const std::vector columns{column}, formats{Text(U"BEST17.")};  // with all digits
  std::map<double, double> counts;
  const std::vector<ColumnLevels> found = AskFrequencies(server, rows, columns, formats);
  for (const Level& level : found.at(0).levels) {
    if (IsMissing(level.value)) continue;
    if (level.value != std::trunc(level.value)) return {};
    counts[level.value] = level.rows;
  }
  if (counts.empty()) return {};
  const double first = counts.begin()->first, last = counts.rbegin()->first;
  for (double value = first; last - first < kFew && value < last; ++value) counts.try_emplace(value, 0);
  std::vector<Interval> intervals;
  for (const auto& [value, count] : counts) intervals.push_back({value, value, count});
  return intervals;
}

// If distances are multiples of `step` and each possible value has an interval, From and To are this value.
std::vector<Interval> CountInIntervals(const ServerAddress& server, const Selection& rows, const Text& column,
                                       std::vector<double> limits, double step) {
  const double highest = limits.back(), range = highest - limits.front();
  limits.pop_back();
  const bool areValues =
      limits.back() == highest && std::round(range / step) + 1 == static_cast<double>(limits.size());
  std::vector<double> edges{limits.front()};
  for (std::size_t i = 1; i < limits.size(); ++i) {
    const double width = limits[i] - limits[i - 1];
    edges.push_back(limits[i] - EdgeTolerance(width, 0) * width);  // limits are rounded like values
  }
  const auto bins = AskHistogram(server, rows, {.column = column, .highest = highest, .edges = edges});
  std::vector<Interval> intervals;
  for (std::size_t i = 0; i < std::min(bins.size(), limits.size()); ++i) {
    const double next = i + 1 < limits.size() ? limits[i + 1] : highest;
    intervals.push_back({limits[i], areValues ? limits[i] : next, bins[i].count});
  }
  return intervals;
}

// Counts rows between quantiles, some of which may coincide.
std::vector<Interval> CountInEvenRanges(const ServerAddress& server, const Selection& rows,
                                        const Text& column, int count) {
  std::vector<Interval> intervals;
  for (const auto& bin :
       AskHistogram(server, rows, {.column = column, .bins = count, .haveEqualCounts = true})) {
    if (bin.count > 0 || bin.lower < bin.upper) intervals.push_back({bin.lower, bin.upper, bin.count});
  }
  return intervals;
}

void PrintIntervals(const std::vector<Interval>& intervals, const Text& column, const DateColumns& dates) {
  const auto isValue = [](const Interval& interval) { return interval.from == interval.to; };
  const bool areValues = TextTable::IsForPeople() && std::ranges::all_of(intervals, isValue);
  std::vector<Heading> headings{{"From", kNumbers}, {"To", kNumbers}, {"Rows", kNumbers}, kOverBars};
  if (areValues) headings = {{"Value", kNumbers}, {"Rows", kNumbers}, kOverBars};
  TextTable table(headings);
  double most = 1;
  for (const Interval& interval : intervals) most = std::max(most, interval.rows);
  for (const auto& [from, to, rows] : intervals) {
    const auto show = [&, width = to - from](double limit) {
      return dates.Show(column, limit, DigitsOfLimit(limit, width));
    };
    std::vector<std::string> cells{show(from)};
    if (!areValues) cells.push_back(show(to));
    cells.insert(cells.end(), {NumberText(rows), ""});
    table.AddRow(cells, BarOf(rows / most));
  }
  table.Print();
}

void AddHistogram(CLI::App& command, const ServerAddress& server) {
  struct Arguments : TableRows {
    std::string column, cut;
    int bins = 0;
  };
  const auto arguments = std::make_shared<Arguments>();
  AddRows(command, *arguments);
  AddColumn(command, "column", arguments->column, "Numeric column")->required();
  command
      .add_option("--bins", arguments->bins,
                  "Number of intervals; by default it depends on the number of rows")
      ->check(Between(1, 1000));
  command
      .add_option("--cut", arguments->cut,
                  "With --bins, how to choose the intervals: equal (of equal width, the default) or quantile "
                  "(with about as many rows each)")
      ->transform(OneOf(std::vector<std::string>{"equal", "quantile"}))
      ->needs("--bins")
      ->type_name("METHOD");
  command.callback([&server, arguments] {
    arguments->CheckHaveNumbers(server, {arguments->column}, "histogram");
    const DateColumns dates(server, arguments->table);
    const Text column = Decode(arguments->column);
    const Selection rows = arguments->Selected();
    if (arguments->cut == "quantile") {
      return PrintIntervals(CountInEvenRanges(server, rows, column, arguments->bins), column, dates);
    }
    constexpr std::int32_t kMany = 1000;
    const auto distinct = static_cast<double>(
        AskDistinct(server, rows, std::vector{column}, {}, kMany).at(0).columns.at(0).distinct);
    if (arguments->bins == 0) {
      const std::vector<Interval> values = CountFewNumbers(server, rows, column, distinct);
      if (!values.empty()) return PrintIntervals(values, column, dates);
    }
    const VisibleRows visible(server, rows, column);
    if (visible.Count() == 0) return PrintIntervals({}, column, dates);
    constexpr double kFewest = 5, kMost = 30;
    const auto about = static_cast<int>(std::clamp(2 * std::cbrt(visible.Count()), kFewest, kMost));
    const DateKind kind = dates.KindOf(column);
    const double low = visible.Lowest(), high = visible.Highest();
    const double sum = visible.Count() * (visible.Summary().mean - low);
    const std::vector<double> steps = StepsOf({visible.Count(), high - low, sum, distinct});
    const double step = steps.empty() ? 0 : steps.front();
    const std::vector<double> limits = arguments->bins > 0 ? DivideRange(low, high, arguments->bins, kind)
                                                           : ChooseLimits(low, high, about, kind, step);
    PrintIntervals(CountInIntervals(server, visible.Rows(), column, limits, step), column, dates);
    visible.PrintOutliers(dates);
  });
}
const Command kHistogram("histogram", "Draw a histogram", AddHistogram, Topic::Statistics,
                         "histogram sales price");

// Whether lines between every `step`th point, beginning with `first`, are close to the points between them.
bool AreEnough(const std::vector<double>& y, std::size_t first, std::size_t step) {
  const double tolerance = *std::ranges::max_element(y) / 10;
  for (std::size_t left = first; left + step < y.size(); left += step) {
    for (std::size_t i = 1; i < step; ++i) {
      const double part = static_cast<double>(i) / static_cast<double>(step);
      if (std::abs(y[left + i] - std::lerp(y[left], y[left + step], part)) > tolerance) return false;
    }
  }
  return true;
}

// People get few points of the fine grid that accurate densities need, among them the middle, but enough to
// show each peak.
void KeepSomePoints(Density& density) {
  if (density.y.empty() || !TextTable::IsForPeople()) return;
  constexpr std::size_t kFewest = 8;
  const std::size_t middle = density.y.size() / 2;
  std::size_t step = 8;
  while (step > 1 && (density.y.size() < kFewest * step || !AreEnough(density.y, middle % step, step)))
    step /= 2;
  for (std::vector<double>* const all : {&density.x, &density.y}) {
    std::vector<double> some;
    for (std::size_t i = middle % step; i < all->size(); i += step) some.push_back((*all)[i]);
    *all = std::move(some);
  }
}

void AddDensity(CLI::App& command, const ServerAddress& server) {
  struct Arguments : TableRows {
    std::string column;
  };
  const auto arguments = std::make_shared<Arguments>();
  AddRows(command, *arguments);
  AddColumn(command, "column", arguments->column,
            "Numeric column. The kernel is normal; its bandwidth is 0.785 times the interquartile range, or "
            "1.06 standard deviations if that is 0, divided by the fifth root of the number of values")
      ->required();
  command.callback([&server, arguments] {
    arguments->CheckHaveNumbers(server, {arguments->column}, "density");
    const Text column = Decode(arguments->column);
    const VisibleRows visible(server, arguments->Selected(), column);
    QJPLIM_KDE_PARMS parameters{};
    FillField(parameters.var, column);
    parameters.scale = 2;  // densities as fractions
    parameters.lowerBound = parameters.upperBound = kMissing;
    Density density = AskDensity(server, visible.Rows(), parameters);
    const DateColumns dates(server, arguments->table);
    dates.KeepApart(column, density.x, density.y);
    KeepSomePoints(density);
    std::ranges::transform(density.x, density.x.begin(), RoundedPlace);
    for (double& y : density.y) y = std::max(y, 0.0);  // removes negative rounding errors
    const double most = density.y.empty() ? 1 : *std::ranges::max_element(density.y);
    const double step = density.x.size() > 1 ? density.x[1] - density.x[0] : 1;
    TextTable table({{"Value", kNumbers}, {"Density", kNumbers}, kOverBars});
    for (std::size_t i = 0; i < density.x.size(); ++i) {
      table.AddRow({dates.Show(column, density.x[i], DigitsToShow(density.x[i], ToleranceOfPoint(step))),
                    NumberText(density.y[i]), ""},
                   BarOf(density.y[i] / most));
    }
    table.Print();
    visible.PrintOutliers(dates);
  });
}
const Command kDensity("density", "Estimate the density of a column (kernel density estimation)", AddDensity,
                       Topic::Statistics, "density sales price");

}  // namespace
}  // namespace zolt
