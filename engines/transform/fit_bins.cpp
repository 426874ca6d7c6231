#include "engines/transform/fit_bins.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>

#include "engines/transform/class_bins.h"
#include "host/api/formats.h"
#include "runtime/text/strings.h"
#include "threads/pool.h"

namespace zolt {
namespace {

// Sets only what is needed from here on: minimum, maximum and number of values.
Status FindRanges(RequestContext& ccx, const WeightedRows& rows, std::vector<TransformedSeries>& series) {
  std::vector<TransformedSeries*> others;
  std::vector<TransformedSeries> changed;
  for (TransformedSeries& each : series) {
    if (KeepsOrder(each)) {
      if (HasValues(each.stats)) {
        ApplySteps(each.steps, {&each.stats.min, 1});
        ApplySteps(each.steps, {&each.stats.max, 1});
      }
    } else {
      changed.push_back(each);
      others.push_back(&each);
    }
  }
  RETURN_IF_FAILED(Summarize(ccx, rows, changed));
  for (std::size_t i = 0; i < others.size(); ++i) others[i]->stats = changed[i].stats;
  return {};
}

double PercentageOf(std::int64_t cut, std::int64_t count) {
  return 100 * static_cast<double>(cut) / static_cast<double>(count);
}
// A quantile is the lower end of its bin. If the first one is the minimum, no value is below, and half of the
// rows may be in the wrong bin. Returns the next larger values for such series, as lower bounds of their
// cuts. Collective.
Status FindLeastCuts(RequestContext& ccx, const WeightedRows& rows, std::span<const TransformedSeries> series,
                     std::span<const double> firstCuts, std::vector<double>& leastCuts) {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  leastCuts.assign(series.size(), -kInfinity);
  std::vector<TransformedSeries> above;
  std::vector<std::size_t> places;
  for (std::size_t i = 0; i < series.size(); ++i) {
    const SummaryStats& stats = series[i].stats;
    if (!(firstCuts[i] <= stats.min && stats.min < stats.max)) continue;
    above.push_back(series[i]);
    above.back().steps.push_back({ValueStep::Trim, std::nextafter(stats.min, kInfinity), kInfinity});
    places.push_back(i);
  }
  RETURN_IF_FAILED(Summarize(ccx, rows, above));
  for (std::size_t i = 0; i < above.size(); ++i) leastCuts[places[i]] = above[i].stats.min;
  return {};
}

void AddCuts(std::int64_t bins, std::vector<double>& percentages) {
  for (std::int64_t cut = 1; cut < bins; ++cut) percentages.push_back(PercentageOf(cut, bins));
}

// For supervised methods: the number of small bins.
std::int64_t CountOfBins(const Transformation& t, const TransformVariable& variable,
                         const SummaryStats& stats) {
  if (t.BinsByClass()) return t.firstBinCount;
  if (t.binning == Binning::BinLog) {
    return static_cast<std::int64_t>(
        std::log2(std::max<double>(static_cast<double>(variable.levelCount), 2)));
  }
  if (t.binning == Binning::Pkid && t.bins < 1) {
    return std::max<std::int64_t>(std::llround(std::sqrt(stats.n)), 1);
  }
  return t.bins;
}

// Returns the class of the target that is the event. A prefix of a text suffices, unless another class
// matches exactly.
std::size_t FindEvent(const TransformPlan& plan, const TransformedColumn& column) {
  const Levels& levels = plan.variables[column.target].levels->Column(0);
  const bool isNumeric = plan.variables[column.target].IsNumeric();
  const std::optional<double> number = TextToNumber(column.event);
  const std::string_view event = TrimRight(std::string_view(column.event));
  std::size_t found = column.kNone;
  for (std::uint32_t level = 0; level < levels.Size(); ++level) {
    const bool isEvent =
        isNumeric ? number && levels.Number(level) == *number : TrimRight(levels.Raw(level)) == event;
    if (isEvent) return level;
    const bool beginsSo = !isNumeric && !event.empty() && levels.Raw(level).starts_with(event);
    if (beginsSo && found == column.kNone) found = level;
  }
  return found;
}

ClassBinning::Method MethodOf(Binning binning) {
  switch (binning) {
    case Binning::Mdlp: return ClassBinning::Mdlp;
    case Binning::ChiSplit: return ClassBinning::ChiSplit;
    case Binning::Tree: return ClassBinning::Tree;
    case Binning::EChi2: return ClassBinning::EChi2;
    case Binning::Khiops: return ClassBinning::Khiops;
    case Binning::MonotoneEvidence: return ClassBinning::Monotone;
    default: return ClassBinning::ChiMerge;
  }
}

// Merges the small bins of a supervised method, with their totals and counts.
void JoinBins(const TransformPlan& plan, TransformedColumn& column) {
  const Transformation& t = *column.transformation;
  const std::size_t classes = plan.ClassesOf(column);
  const ClassBinning rules{.method = MethodOf(t.binning),
                           .significance = t.significance,
                           .least = static_cast<std::size_t>(t.leastBins),
                           .most = static_cast<std::size_t>(t.mostBins),
                           .mostOfTree = static_cast<std::size_t>(t.treeBins),
                           .byRatio = t.treeCriterion == 2,
                           .keepsEmpty = t.keepsEmptyBins && column.bins.HasRange(),
                           .event = t.binning == Binning::MonotoneEvidence ? FindEvent(plan, column) : 0};
  const std::vector<std::size_t> begins = BinByClass(column.classCounts, classes, rules);
  std::vector<BinTotals> totals(begins.size());
  std::vector<double> cuts;
  const auto countsOf = [&](std::size_t bin) { return column.classCounts.data() + bin * classes; };
  for (std::size_t bin = 0, small = 0; bin < begins.size(); ++bin) {
    if (bin > 0) cuts.push_back(column.bins.cuts[begins[bin] - 1]);
    const std::size_t end = bin + 1 < begins.size() ? begins[bin + 1] : column.totals.size();
    for (; small < end; ++small) {
      totals[bin].Merge(column.totals[small]);
      const double* const from = countsOf(small);
      double* const to = countsOf(bin);  // in place: it isn't behind `from`
      if (small > begins[bin]) {
        std::transform(to, to + classes, from, to, std::plus());
      } else if (to != from) {
        std::copy_n(from, classes, to);
      }
    }
  }
  column.bins.count = static_cast<std::uint32_t>(begins.size());
  column.bins.cuts = std::move(cuts);
  column.totals = std::move(totals);
  column.classCounts.resize(begins.size() * classes);
  column.classCounts.shrink_to_fit();
}

}  // namespace

void AddPercentages(const TransformPlan& plan, const TransformedColumn& column,
                    std::vector<double>& percentages) {
  const TransformVariable& variable = plan.VariableOf(column);
  const Transformation& t = *column.transformation;
  if (t.HasQuantileBins()) AddCuts(CountOfBins(t, variable, variable.stats), percentages);
}

Status FindCuts(RequestContext& ccx, const WeightedRows& rows, const QuantileSearch& quantileSearch,
                TransformPlan& plan) {
  std::vector<TransformedSeries> made, sorted;
  std::vector<TransformedColumn*> columns;
  std::vector<double> percentages;
  for (TransformedColumn& column : plan.columns) {
    if (!column.transformation->HasBins()) continue;
    made.push_back({plan.VariableOf(column).column, column.steps, plan.VariableOf(column).stats});
    columns.push_back(&column);
  }
  RETURN_IF_FAILED(FindRanges(ccx, rows, made));
  const auto countOf = [&](std::size_t i) {
    return CountOfBins(*columns[i]->transformation, plan.VariableOf(*columns[i]), made[i].stats);
  };
  for (std::size_t i = 0; i < made.size(); ++i) {
    if (!columns[i]->transformation->HasQuantileBins()) continue;
    sorted.push_back(made[i]);
    AddCuts(countOf(i), percentages);
  }
  Quantiles quantiles;
  RETURN_IF_FAILED(quantileSearch.Find(sorted, std::move(percentages), quantiles));
  std::vector<double> firstCuts(made.size(), kMissing), leastCuts;
  for (std::size_t i = 0, next = 0; i < made.size(); ++i) {
    const Transformation& t = *columns[i]->transformation;
    const bool needsFirst = plan.hasOpenBins && t.binning == Binning::Quantile && countOf(i) > 1;
    if (needsFirst) firstCuts[i] = quantiles.Of(next, PercentageOf(1, countOf(i)));
    next += t.HasQuantileBins();
  }
  RETURN_IF_FAILED(FindLeastCuts(ccx, rows, made, firstCuts, leastCuts));
  return Agreed(ccx, [&] {
    std::size_t next = 0;
    for (std::size_t i = 0; i < made.size(); ++i) {
      const Transformation& t = *columns[i]->transformation;
      const TransformVariable& variable = plan.VariableOf(*columns[i]);
      const SummaryStats& stats = made[i].stats;
      const bool hasValues = HasValues(stats);
      const double lower = hasValues ? stats.min : kMissing, upper = hasValues ? stats.max : kMissing;
      const std::int64_t count = countOf(i);
      ValueBins& bins = columns[i]->bins;
      std::vector<double> cuts;
      if (t.HasQuantileBins()) {
        for (std::int64_t cut = 1; cut < count; ++cut) {
          cuts.push_back(std::max(quantiles.Of(next, PercentageOf(cut, count)), leastCuts[i]));
        }
        ++next;
        bins = ValueBins::Between(lower, upper, std::move(cuts));
      } else if (t.BinsByClass() && t.firstBins == FirstBins::Exact && variable.levelCount > 0 &&
                 variable.levelCount <= kMostExactBins) {
        for (std::uint32_t level = 1; level < variable.levels->Size(); ++level) {
          cuts.push_back(variable.levels->Column(0).Number(level));
        }
        bins = ValueBins::Between(lower, upper, std::move(cuts));
      } else {
        bins = ValueBins::OfEqualWidth(lower, upper, static_cast<std::uint32_t>(count));
        bins.areEqual = t.binning == Binning::Bucket;  // generated programs look others up by their cuts
      }
    }
    for (TransformedColumn* const column : columns) column->bins.areOpen = plan.hasOpenBins;
    const auto areNarrow = [](const TransformedColumn* column) { return column->bins.AreNarrow(); };
    if (std::ranges::any_of(columns, areNarrow)) {
      for (TransformedColumn* const column : columns) column->bins.tolerance = 0;
    }
    return Status();
  });
}

Status FinishBins(RequestContext& ccx, TransformPlan& plan) {
  constexpr std::size_t kWorthAThread = 16;  // columns
  const auto finish = [&](std::size_t i) {
    TransformedColumn& column = plan.columns[i];
    const Transformation& t = *column.transformation;
    if (t.BinsByClass()) JoinBins(plan, column);
    if (!t.HasBins() || t.statistics == 0) return Status();
    column.statistics = t.statistics;
    if (t.CountsEvents()) {
      column.eventClass = FindEvent(plan, column);
      if (column.eventClass == column.kNone) column.statistics = 0;
      if (plan.ClassesOf(column) != 2) column.statistics &= ~std::uint32_t{Association::kOfEvents};
    }
    ClassedBins bins = column.Classed(plan.ClassesOf(column));
    bins.skipsEmpty = plan.skipsEmpty;
    column.association = Associate(bins, column.statistics);
    return Status();
  };
  return Agreed(ccx, [&] {
    return RunJobs(ccx.Threads(), plan.columns.size(), plan.columns.size() / kWorthAThread, finish);
  });
}

}  // namespace zolt
