#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "engines/trees/tree_design.h"
#include "engines/values/percentiles.h"
#include "numeric/statistics/interval_lookup.h"
#include "scan/column_wise.h"
#include "scan/scan.h"

namespace zolt {
namespace {

constexpr double kInfinity = std::numeric_limits<double>::infinity();
// Stands for missing values, which thus get a bin below all others. Finite even if it is written with few
// digits.
constexpr double kForMissing = -1e308;

// The distinct values of a column in ascending order, if there are at most kMost.
class FewValues {
 public:
  static constexpr std::size_t kMost = 255;

  std::size_t Count() const { return count; }  // kMost + 1 if there are more
  std::span<const double> Values() const { return std::span(values).first(std::min(count, kMost)); }

  void Add(std::span<const double> numbers) {
    for (std::size_t i = 0; i < numbers.size() && count <= kMost; ++i) {
      if (!IsMissing(numbers[i])) Add(numbers[i]);
    }
  }
  void Merge(const FewValues& other) {
    Add(other.Values());
    if (other.count > kMost) count = kMost + 1;
  }

 private:
  void Add(double number) {
    const auto end = values.begin() + static_cast<std::ptrdiff_t>(count),
               place = std::lower_bound(values.begin(), end, number);
    if (place != end && *place == number) return;
    if (count++ == kMost) return;
    std::copy_backward(place, end, end + 1);
    *place = number;
  }

  std::array<double, kMost> values{};
  std::size_t count = 0;
};

// The values from one divider up to the next: the one that equals the lower divider, and the range of the
// others.
struct ValuesBetween {
  double divider = kInfinity;
  double lowest = kInfinity, highest = -kInfinity;

  void Merge(const ValuesBetween& other) {
    divider = std::min(divider, other.divider);
    lowest = std::min(lowest, other.lowest);
    highest = std::max(highest, other.highest);
  }
};

// Finds the values around the dividers of several columns.
struct DividedColumns {
  std::span<const ValueLocation> places;
  std::span<const IntervalLookup> dividers;
  std::vector<ValuesBetween> found{};  // by column, then range

  void Add(const SelectedRows& rows) {
    double room[SelectedRows::kMost];
    std::uint32_t ranges[SelectedRows::kMost];
    ValuesBetween* first = found.data();
    for (std::size_t column = 0; column < places.size(); first += dividers[column++].Ranges()) {
      const std::span<const double> numbers = rows.Numbers(places[column], room);
      dividers[column].Find(numbers, ranges);
      for (std::size_t i = 0; i < numbers.size(); ++i) {
        const double number = numbers[i];
        if (IsMissing(number)) continue;
        ValuesBetween& between = first[ranges[i]];
        if (number == dividers[column].First(ranges[i])) {
          between.divider = number;
        } else {
          between.lowest = std::min(between.lowest, number);
          between.highest = std::max(between.highest, number);
        }
      }
    }
  }
  void Merge(const DividedColumns& other) {
    for (std::size_t i = 0; i < found.size(); ++i) found[i].Merge(other.found[i]);
  }
  Status MergeOver(Communicator& grid, Status mine) { return MergeOverGrid(grid, mine, std::span(found)); }
};

// Returns a cut with few digits above `low` and not above `high`, near the middle.
double ReadableCut(double low, double high) {
  const double middle = low / 2 + high / 2;
  const double perUnit = std::pow(10, 1 - std::floor(std::log10(high - low)));  // 10 to 100 in the gap
  const double cut = std::round(middle * perUnit) / perUnit;
  return IsBelowEdge(low, cut) && cut <= high ? cut : high;
}

// Builds the bins of a column from its values in ascending order.
class BinMaker {
 public:
  explicit BinMaker(double minimum) : bins{{minimum}, {}}, first(minimum), last(minimum) {}

  // Adds the next range of values, which begins a new bin or belongs to the last one. Values that differ from
  // the first of a bin only by rounding errors belong to it; comparing them with the last one would put large
  // numbers with small differences all into the same bin.
  void Add(double lowest, double highest, bool begins = true) {
    if (begins && IsBelowEdge(first, lowest)) {
      const double cut = ReadableCut(last, lowest);
      bins.upper.push_back(cut);
      bins.lower.push_back(cut);
      first = lowest;
    }
    last = highest;
  }
  BinEdges Finish() {
    bins.upper.push_back(last);
    return std::move(bins);
  }

 private:
  BinEdges bins;
  double first, last;  // values of the current bin
};

BinEdges BinsOf(double lowest, std::span<const double> values) {
  BinMaker bins(lowest);
  for (const double value : values) bins.Add(value, value);
  return bins.Finish();
}

// Each bin ends with a percentile. A value that is the percentile for several percentages gets its own bin.
BinEdges BinsOf(double lowest, std::span<const double> percentiles, const IntervalLookup& dividers,
                std::span<const ValuesBetween> found) {
  BinMaker bins(lowest);
  const auto hasOthers = [&](std::size_t i) { return found[i].lowest != kInfinity; };
  for (std::size_t i = 0; i < found.size(); ++i) {
    if (found[i].divider != kInfinity) {
      const double percentile = dividers.First(i);
      const bool isFrequent = std::ranges::count(percentiles, percentile) > 1;
      bins.Add(percentile, percentile, isFrequent || !hasOthers(i - 1));
    }
    if (hasOthers(i)) bins.Add(found[i].lowest, found[i].highest);
  }
  return bins.Finish();
}

}  // namespace

Status FindFrequencyBins(RequestContext& ccx, const TreeDesign& design, std::span<const qjVar* const> columns,
                         std::span<const SummaryStats> ranges, std::vector<BinEdges>& bins) {
  const VisibleTable& rows = design.rows;
  const auto count = static_cast<std::size_t>(design.inputBins);
  const std::vector<ValueLocation> places = PlacesOf({columns.begin(), columns.end()});
  ColumnWise<FewValues> values{places, std::vector<FewValues>(places.size())};
  RETURN_IF_FAILED(RowScan(ccx, rows).Run(values));
  const auto lowestOf = [&](std::size_t i) {
    return design.separatesMissing && ranges[i].nMiss > 0 ? kForMissing : ranges[i].min;
  };
  bins.assign(columns.size(), {{0}, {0}});
  std::vector<std::size_t> others;  // columns with more values than bins
  std::vector<const qjVar*> otherColumns;
  for (std::size_t i = 0; i < columns.size(); ++i) {
    const FewValues& its = values.results[i];
    if (its.Count() > std::min(count, FewValues::kMost)) {
      others.push_back(i);
      otherColumns.push_back(columns[i]);
    } else if (its.Count() > 0) {
      bins[i] = BinsOf(lowestOf(i), its.Values());
    }
  }
  if (others.empty()) return {};

  std::vector<double> percentages;
  for (std::size_t i = 1; i < count; ++i) {
    percentages.push_back(100 * static_cast<double>(i) / static_cast<double>(count));
  }
  GroupBy all;
  Percentiles found;
  RETURN_IF_FAILED(FindPercentiles(ccx, rows, all, otherColumns, {percentages}, found));
  const auto percentilesOf = [&](std::size_t i) {
    return std::span<const double>(found.values).subspan(i * percentages.size(), percentages.size());
  };
  std::vector<IntervalLookup> dividers;
  std::size_t size = 0;
  for (std::size_t i = 0; i < others.size(); ++i) {
    const std::span<const double> its = percentilesOf(i);
    size += dividers.emplace_back(std::vector(its.begin(), its.end())).Ranges();
  }
  const std::vector<ValueLocation> otherPlaces = PlacesOf(otherColumns);
  DividedColumns divided{otherPlaces, dividers, std::vector<ValuesBetween>(size)};
  RETURN_IF_FAILED(RowScan(ccx, rows).Run(divided));
  std::span<const ValuesBetween> rest = divided.found;
  for (std::size_t i = 0; i < others.size(); ++i) {
    bins[others[i]] =
        BinsOf(lowestOf(others[i]), percentilesOf(i), dividers[i], rest.first(dividers[i].Ranges()));
    rest = rest.subspan(dividers[i].Ranges());
  }
  return {};
}

}  // namespace zolt
