#include "engines/transform/fit.h"

#include <algorithm>
#include <cmath>

#include "engines/transform/class_bins.h"
#include "engines/transform/count_bins.h"
#include "engines/transform/made_series.h"
#include "groups/scan_groups.h"
#include "host/api/formats.h"
#include "request/columns.h"
#include "runtime/text/strings.h"
#include "scan/present_rows.h"

namespace zolt {
namespace {

constexpr std::size_t kMostExactBins = 1000;

// A series whose middle and scale are wanted.
struct Measured {
  MadeSeries series;  // with its statistics
  const Measures* measures;
  double location = kMissing, scale = kMissing;
};

class TransformFit {
 public:
  TransformFit(RequestContext& request, TransformPlan& itsPlan) : ccx(request), plan(itsPlan) {
    rows.work = ccx.work;
    rows.weight = plan.weight;
    if (!plan.weight) return;
    rows.work.clause = WithValues(ccx.work.clause, {PlaceOf(*plan.weight)}, ValuesIn::AllColumns);
  }

  Status Run() {
    RETURN_IF_FAILED(FindLevels());
    RETURN_IF_FAILED(DescribeColumns());
    RETURN_IF_FAILED(FindOutliers());
    RETURN_IF_FAILED(FitFunctions());
    RETURN_IF_FAILED(PlaceBins());
    RETURN_IF_FAILED(CountBins(ccx, rows, plan));
    return FinishBins();
  }

 private:
  // Of one variable.
  MadeSeries SeriesOf(const TransformVariable& variable) const {
    return {variable.column, {}, variable.stats};
  }

  Status FindLevels() {
    for (TransformVariable& variable : plan.variables) {
      if (!variable.hasLevels) continue;
      GroupBy groupBy;
      groupBy.options.byValue = true;
      RETURN_IF_FAILED(Agreed(ccx, [&] { return groupBy.AddValues(ccx, rows.work, {variable.column, {}}); }));
      const std::size_t most = variable.hasClasses ? std::numeric_limits<std::size_t>::max() : kMostExactBins;
      RETURN_IF_FAILED(ListFewLevels(ccx, rows.work, groupBy, most, variable.levelCount, variable.levels));
    }
    return {};
  }

  Status DescribeColumns() {
    std::vector<MadeSeries> all;
    for (const TransformVariable& variable : plan.variables) all.push_back(SeriesOf(variable));
    RETURN_IF_FAILED(Summarize(ccx, rows, all));
    for (std::size_t i = 0; i < all.size(); ++i) plan.variables[i].stats = all[i].stats;
    for (TransformVariable& variable : plan.variables) {
      if (!variable.IsNumeric()) continue;
      variable.mean = MeanOf(variable.stats);
      variable.deviation = DeviationOf(variable.stats);
    }
    RETURN_IF_FAILED(FindColumnQuantiles());
    return FindRobustScales();
  }

  // All that is going to be asked of columns as they are, in one search.
  Status FindColumnQuantiles() {
    std::vector<MadeSeries> series;
    std::vector<std::size_t> places;
    std::vector<double> percentages{25, 50, 75};
    for (const TransformedColumn& column : plan.columns) {
      const Transformation& t = *column.transformation;
      if (!t.NeedsQuantiles()) continue;
      if (places.empty() || !std::ranges::count(places, column.variable)) {
        series.push_back(SeriesOf(plan.VariableOf(column)));
        places.push_back(column.variable);
      }
      if (t.bounds == OutlierBounds::Percentile) {
        percentages.insert(percentages.end(), {t.lowPercent, t.highPercent});
      }
      for (const Measures* const measures : {&t.zScore, &t.functionMeasures}) {
        if (!measures->HasPercents()) continue;
        percentages.insert(percentages.end(), {measures->lowPercent, measures->highPercent});
      }
      if (!HasQuantileBins(t)) continue;
      const TransformVariable& variable = plan.VariableOf(column);
      AddCuts(CountOfBins(t, variable, variable.stats), percentages);
    }
    RETURN_IF_FAILED(quantileSearch.Prepare(series, percentages));
    Quantiles quartiles;
    RETURN_IF_FAILED(quantileSearch.Find(series, {25, 50, 75}, quartiles));
    for (std::size_t i = 0; i < places.size(); ++i) {
      TransformVariable& variable = plan.variables[places[i]];
      variable.q1 = quartiles.Of(i, 25), variable.median = quartiles.Of(i, 50);
      variable.q3 = quartiles.Of(i, 75);
    }
    return {};
  }

  template <typename Condition>
  bool AnyOf(std::size_t variable, Condition condition) const {
    return std::ranges::any_of(plan.columns, [&](const TransformedColumn& column) {
      return column.variable == variable && condition(*column.transformation);
    });
  }

  Status FindRobustScales() {
    std::vector<Measured> wanted;
    std::vector<double*> targets;
    static constexpr Measures kGini{.scale = ScaleType::GiniDifference, .factor = 1};
    static constexpr Measures kMad{.scale = ScaleType::Mad, .factor = 1};
    for (std::size_t i = 0; i < plan.numericCount; ++i) {
      TransformVariable& variable = plan.variables[i];
      const auto find = [&](const Measures& measures, double& target) {
        const auto uses = [&](const Transformation& t) {
          return t.zScore.scale == measures.scale || t.functionMeasures.scale == measures.scale;
        };
        if (!AnyOf(i, uses)) return;
        wanted.push_back({SeriesOf(variable), &measures});
        targets.push_back(&target);
      };
      find(kGini, variable.giniDifference);
      find(kMad, variable.mad);
    }
    RETURN_IF_FAILED(Measure(wanted));
    for (std::size_t i = 0; i < wanted.size(); ++i) *targets[i] = wanted[i].scale;
    return {};
  }

  // The middles and scales of series. What only sorted values tell takes a few more passes.
  Status Measure(std::vector<Measured>& wanted) {
    std::vector<MadeSeries> sorted;
    std::vector<double> percentages;
    std::vector<std::size_t> places;
    for (std::size_t i = 0; i < wanted.size(); ++i) {
      const Measures& measures = *wanted[i].measures;
      if (!measures.NeedsQuantiles()) continue;
      sorted.push_back(wanted[i].series);
      places.push_back(i);
      percentages.insert(percentages.end(), {25, 50, 75});
      if (measures.HasPercents()) {
        percentages.insert(percentages.end(), {measures.lowPercent, measures.highPercent});
      }
    }
    Quantiles quantiles;
    RETURN_IF_FAILED(quantileSearch.Find(sorted, percentages, quantiles));
    std::vector<MadeSeries> means, distances;
    std::vector<double*> ofMean, ofDistance;
    for (std::size_t i = 0; i < places.size(); ++i) {
      Measured& each = wanted[places[i]];
      const Measures& measures = *each.measures;
      const double median = quantiles.Of(i, 50);
      if (measures.location == LocationType::Median) each.location = median;
      if (measures.scale == ScaleType::Iqr) each.scale = quantiles.Of(i, 75) - quantiles.Of(i, 25);
      if (measures.HasPercents()) {
        const auto kind =
            measures.location == LocationType::WinsorizedMean ? ValueStep::Winsor : ValueStep::Trim;
        means.push_back(each.series);
        means.back().steps.push_back(
            {kind, quantiles.Of(i, measures.lowPercent), quantiles.Of(i, measures.highPercent)});
        ofMean.push_back(&each.location);
      }
      if (measures.scale == ScaleType::Mad) {
        distances.push_back(each.series);
        distances.back().steps.insert(distances.back().steps.end(),
                                      {{ValueStep::Center, median}, {ValueStep::Abs}});
        ofDistance.push_back(&each.scale);
      }
    }
    RETURN_IF_FAILED(Summarize(ccx, rows, means));
    for (std::size_t i = 0; i < means.size(); ++i) *ofMean[i] = MeanOf(means[i].stats);
    RETURN_IF_FAILED(Summarize(ccx, rows, distances));
    Quantiles medians;
    RETURN_IF_FAILED(quantileSearch.Find(distances, {50}, medians));
    for (std::size_t i = 0; i < distances.size(); ++i) *ofDistance[i] = medians.Of(i, 50);
    for (Measured& each : wanted) {
      const Measures& measures = *each.measures;
      if (measures.location == LocationType::Mean) each.location = MeanOf(each.series.stats);
      if (measures.scale == ScaleType::Deviation) each.scale = DeviationOf(each.series.stats);
      if (measures.scale == ScaleType::GiniDifference) {
        RETURN_IF_FAILED(FindGiniDifference(ccx, rows, each.series, each.scale));
      }
      each.scale = IsMissing(each.scale) ? kMissing : each.scale * measures.factor;
    }
    return {};
  }

  Status FindOutliers() {
    std::vector<MadeSeries> sorted;
    std::vector<double> percentages;
    std::vector<TransformedColumn*> byPercent, byScore;
    std::vector<Measured> scores;
    for (TransformedColumn& column : plan.columns) {
      const Transformation& t = *column.transformation;
      const TransformVariable& variable = plan.VariableOf(column);
      column.imputed = ImputedValue(t, variable);
      if (t.bounds == OutlierBounds::Iqr) {
        const double distance = (variable.q3 - variable.q1) * t.iqrFactor;
        column.low = variable.q1 - distance, column.high = variable.q3 + distance;
      } else if (t.bounds == OutlierBounds::Percentile) {
        sorted.push_back(SeriesOf(variable));
        percentages.insert(percentages.end(), {t.lowPercent, t.highPercent});
        byPercent.push_back(&column);
      } else if (t.bounds == OutlierBounds::ZScore) {
        scores.push_back({SeriesOf(variable), &t.zScore});
        byScore.push_back(&column);
      }
    }
    Quantiles quantiles;
    RETURN_IF_FAILED(quantileSearch.Find(sorted, percentages, quantiles));
    for (std::size_t i = 0; i < byPercent.size(); ++i) {
      byPercent[i]->low = quantiles.Of(i, byPercent[i]->transformation->lowPercent);
      byPercent[i]->high = quantiles.Of(i, byPercent[i]->transformation->highPercent);
    }
    RETURN_IF_FAILED(Measure(scores));
    for (std::size_t i = 0; i < byScore.size(); ++i) {
      const double distance = scores[i].scale * byScore[i]->transformation->zScoreFactor;
      byScore[i]->zLocation = scores[i].location;
      byScore[i]->low = scores[i].location - distance, byScore[i]->high = scores[i].location + distance;
    }
    for (TransformedColumn& column : plan.columns) {
      if (IsMissing(column.low) || IsMissing(column.high)) column.low = column.high = kMissing;
      if (IsMissing(column.low)) continue;
      const bool isTrimmed = column.transformation->treatment == OutlierTreatment::Trim;
      column.steps.push_back({isTrimmed ? ValueStep::Trim : ValueStep::Winsor, column.low, column.high});
    }
    return {};
  }

  static double ImputedValue(const Transformation& t, const TransformVariable& variable) {
    const bool hasValues = HasValues(variable.stats);
    switch (t.imputation) {
      case Imputation::Mean: return variable.mean;
      case Imputation::Median: return variable.median;
      case Imputation::Value: return t.imputedValue;
      case Imputation::Minimum: return hasValues ? variable.stats.min : kMissing;
      case Imputation::Maximum: return hasValues ? variable.stats.max : kMissing;
      default: return kMissing;
    }
  }

  // From the values as outliers leave them. A range is that of the values that are none.
  Status FitFunctions() {
    std::vector<MadeSeries> made;
    std::vector<TransformedColumn*> columns;
    for (TransformedColumn& column : plan.columns) {
      const FunctionType function = column.transformation->function;
      if (function > FunctionType::Range) continue;
      made.push_back(SeriesOf(plan.VariableOf(column)));
      made.back().steps = column.steps;
      if (function == FunctionType::Range && !column.steps.empty())
        made.back().steps[0].kind = ValueStep::Trim;
      columns.push_back(&column);
    }
    RETURN_IF_FAILED(SummarizeChanged(made));
    std::vector<Measured> measured;
    for (std::size_t i = 0; i < made.size(); ++i) {
      measured.push_back({made[i], &columns[i]->transformation->functionMeasures});
    }
    RETURN_IF_FAILED(Measure(measured));
    for (std::size_t i = 0; i < made.size(); ++i) {
      columns[i]->location = measured[i].location;
      // Values that are all the same because of what has gone have no scale.
      const bool isNone = measured[i].scale == 0 && !made[i].steps.empty();
      columns[i]->scale = isNone ? kMissing : measured[i].scale;
    }
    std::size_t next = 0;
    for (TransformedColumn& column : plan.columns) {
      const Transformation& t = *column.transformation;
      if (t.function == FunctionType::None) continue;
      ValueStep step{static_cast<ValueStep::Kind>(ValueStep::Center + static_cast<int>(t.function) - 1)};
      if (t.function <= FunctionType::Range) {
        const SummaryStats& stats = made[next++].stats;
        const bool hasValues = HasValues(stats);
        if (t.function == FunctionType::Range) {
          step = {ValueStep::Range, hasValues ? stats.min : kMissing, hasValues ? stats.max : kMissing,
                  t.arguments[0], t.arguments[1]};
        } else {
          step.a = column.location, step.b = column.scale;
        }
      } else if (!t.arguments.empty()) {
        step.a = t.arguments[0];
      }
      column.steps.push_back(step);
    }
    return {};
  }

  // Those without steps have the statistics of their columns.
  Status SummarizeChanged(std::vector<MadeSeries>& series) {
    std::vector<MadeSeries> changed;
    for (const MadeSeries& each : series) {
      if (!each.steps.empty()) changed.push_back(each);
    }
    RETURN_IF_FAILED(Summarize(ccx, rows, changed));
    std::size_t next = 0;
    for (MadeSeries& each : series) {
      if (!each.steps.empty()) each.stats = changed[next++].stats;
    }
    return {};
  }

  // Only the ends and the number of values count from here on.
  Status FindRanges(std::vector<MadeSeries>& series) {
    std::vector<MadeSeries*> others;
    std::vector<MadeSeries> changed;
    for (MadeSeries& each : series) {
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

  static double PercentageOf(std::int64_t cut, std::int64_t count) {
    return 100 * static_cast<double>(cut) / static_cast<double>(count);
  }
  static void AddCuts(std::int64_t bins, std::vector<double>& percentages) {
    for (std::int64_t cut = 1; cut < bins; ++cut) percentages.push_back(PercentageOf(cut, bins));
  }

  static bool HasQuantileBins(const Transformation& t) {
    return t.binning == Binning::Quantile || t.binning == Binning::Pkid ||
           (t.BinsByClass() && t.firstBins == FirstBins::Quantile);
  }

  // Before those by class are put together.
  static std::int64_t CountOfBins(const Transformation& t, const TransformVariable& variable,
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

  Status PlaceBins() {
    std::vector<MadeSeries> made, sorted;
    std::vector<TransformedColumn*> columns;
    std::vector<double> percentages;
    for (TransformedColumn& column : plan.columns) {
      if (!column.transformation->HasBins()) continue;
      made.push_back(SeriesOf(plan.VariableOf(column)));
      made.back().steps = column.steps;
      columns.push_back(&column);
    }
    RETURN_IF_FAILED(FindRanges(made));
    const auto countOf = [&](std::size_t i) {
      return CountOfBins(*columns[i]->transformation, plan.VariableOf(*columns[i]), made[i].stats);
    };
    for (std::size_t i = 0; i < made.size(); ++i) {
      if (!HasQuantileBins(*columns[i]->transformation)) continue;
      sorted.push_back(made[i]);
      AddCuts(countOf(i), percentages);
    }
    Quantiles quantiles;
    RETURN_IF_FAILED(quantileSearch.Find(sorted, std::move(percentages), quantiles));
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
        if (HasQuantileBins(t)) {
          for (std::int64_t cut = 1; cut < count; ++cut) {
            cuts.push_back(quantiles.Of(next, PercentageOf(cut, count)));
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
          bins.areEqual = t.binning == Binning::Bucket;  // programs look the others up by their cuts
        }
      }
      return Status();
    });
  }

  // Which class of the target the event is.
  std::size_t FindEvent(const TransformedColumn& column) const {
    const Levels& levels = plan.variables[column.target].levels->Column(0);
    const bool isNumeric = plan.variables[column.target].IsNumeric();
    const std::optional<double> number = TextToNumber(column.event);
    for (std::uint32_t level = 0; level < levels.Size(); ++level) {
      const bool isEvent = isNumeric
                               ? number && levels.Number(level) == *number
                               : TrimRight(levels.Raw(level)) == TrimRight(std::string_view(column.event));
      if (isEvent) return level;
    }
    return column.kNone;
  }

  void JoinBins(TransformedColumn& column) const {
    const Transformation& t = *column.transformation;
    const std::size_t classes = plan.ClassesOf(column);
    ClassBinning rules{.method = t.binning == Binning::Mdlp       ? ClassBinning::Mdlp
                                 : t.binning == Binning::ChiSplit ? ClassBinning::ChiSplit
                                 : t.binning == Binning::Tree     ? ClassBinning::Tree
                                                                  : ClassBinning::ChiMerge,
                       .significance = t.significance,
                       .least = static_cast<std::size_t>(t.leastBins),
                       .most = static_cast<std::size_t>(t.mostBins),
                       .mostOfTree = static_cast<std::size_t>(t.treeBins),
                       .byRatio = t.treeCriterion == 2};
    const std::vector<std::size_t> begins = BinByClass(column.classCounts, classes, rules);
    std::vector<BinTotals> totals(begins.size());
    std::vector<double> counts(begins.size() * classes), cuts;
    for (std::size_t bin = 0, small = 0; bin < begins.size(); ++bin) {
      if (bin > 0) cuts.push_back(column.bins.cuts[begins[bin] - 1]);
      const std::size_t end = bin + 1 < begins.size() ? begins[bin + 1] : column.totals.size();
      for (; small < end; ++small) {
        totals[bin].Merge(column.totals[small]);
        for (std::size_t i = 0; i < classes; ++i) {
          counts[bin * classes + i] += column.classCounts[small * classes + i];
        }
      }
    }
    column.bins = ValueBins::Between(column.bins.lower, column.bins.upper, std::move(cuts));
    column.totals = std::move(totals);
    column.classCounts = std::move(counts);
  }

  Status FinishBins() {
    constexpr std::size_t kWorthAWorker = 16;  // columns
    const auto finish = [&](std::size_t i) {
      TransformedColumn& column = plan.columns[i];
      const Transformation& t = *column.transformation;
      if (t.BinsByClass()) JoinBins(column);
      if (!t.HasBins() || t.statistics == 0) return Status();
      column.statistics = t.statistics;
      if (t.CountsEvents()) {
        column.eventClass = FindEvent(column);
        if (column.eventClass == column.kNone) column.statistics = 0;
        if (plan.ClassesOf(column) != 2) column.statistics &= ~std::uint32_t{Association::kOfEvents};
      }
      column.association = Associate(column.Classed(plan.ClassesOf(column)), column.statistics);
      return Status();
    };
    return Agreed(ccx, [&] {
      return RunJobs(ccx.Workers(), plan.columns.size(), plan.columns.size() / kWorthAWorker, finish);
    });
  }

  RequestContext& ccx;
  TransformPlan& plan;
  WeightedRows rows;
  QuantileSearch quantileSearch{ccx, rows};
};

}  // namespace

Status FitTransforms(RequestContext& ccx, TransformPlan& plan) { return TransformFit(ccx, plan).Run(); }

}  // namespace zolt
