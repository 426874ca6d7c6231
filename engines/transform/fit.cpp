#include "engines/transform/fit.h"

#include <algorithm>
#include <cmath>

#include "engines/transform/count_bins.h"
#include "engines/transform/fit_bins.h"
#include "engines/transform/measures.h"
#include "engines/transform/transformed_series.h"
#include "groups/scan_groups.h"
#include "request/columns.h"
#include "scan/missing_value_filter.h"

namespace zolt {
namespace {

// Fits the phases of all transformations in their order.
class TransformFit {
 public:
  TransformFit(RequestContext& request, const VisibleTable& visible, TransformPlan& itsPlan)
      : ccx(request), plan(itsPlan) {
    rows.visible = visible;
    rows.weight = plan.weight;
    if (!plan.weight) return;
    rows.visible.clause = WithoutMissing(visible.clause, {PlaceOf(*plan.weight)}, ValuesIn::AllColumns);
  }

  Status Run() {
    RETURN_IF_FAILED(FindLevels());
    RETURN_IF_FAILED(DescribeColumns());
    RETURN_IF_FAILED(FindOutliers());
    RETURN_IF_FAILED(FitFunctions());
    RETURN_IF_FAILED(FindCuts(ccx, rows, quantileSearch, plan));
    RETURN_IF_FAILED(CountBins(ccx, rows, plan));
    return FinishBins(ccx, plan);
  }

 private:
  // The unchanged values of a variable.
  TransformedSeries SeriesOf(const TransformVariable& variable) const {
    return {variable.column, {}, variable.stats};
  }

  Status FindLevels() {
    for (TransformVariable& variable : plan.variables) {
      if (!variable.hasLevels) continue;
      GroupBy groupBy;
      groupBy.options.byValue = true;
      RETURN_IF_FAILED(Agreed(ccx, [&] {
        return groupBy.AddValues(ccx, rows.visible, {variable.column, {}});
      }));
      const std::size_t most = variable.hasClasses ? std::numeric_limits<std::size_t>::max() : kMostExactBins;
      RETURN_IF_FAILED(ListFewLevels(ccx, rows.visible, groupBy, most, variable.levelCount, variable.levels));
    }
    return {};
  }

  Status DescribeColumns() {
    std::vector<TransformedSeries> all;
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

  // Finds all foreseeable quantiles of unchanged columns in one search.
  Status FindColumnQuantiles() {
    std::vector<TransformedSeries> series;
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
      AddPercentages(plan, column, percentages);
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
    std::vector<MeasuredSeries> wanted;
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
    RETURN_IF_FAILED(Measure(ccx, rows, quantileSearch, wanted));
    for (std::size_t i = 0; i < wanted.size(); ++i) *targets[i] = wanted[i].scale;
    return {};
  }

  Status FindOutliers() {
    std::vector<TransformedSeries> sorted;
    std::vector<double> percentages;
    std::vector<TransformedColumn*> byPercent, byScore;
    std::vector<MeasuredSeries> scores;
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
    RETURN_IF_FAILED(Measure(ccx, rows, quantileSearch, scores));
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

  // Fits functions to the values after the treatment of outliers. The range excludes outliers even if they
  // are winsorized.
  Status FitFunctions() {
    std::vector<TransformedSeries> made;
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
    std::vector<MeasuredSeries> measured;
    for (std::size_t i = 0; i < made.size(); ++i) {
      measured.push_back({made[i], &columns[i]->transformation->functionMeasures});
    }
    RETURN_IF_FAILED(Measure(ccx, rows, quantileSearch, measured));
    for (std::size_t i = 0; i < made.size(); ++i) {
      columns[i]->location = measured[i].location;
      // If only the treatment of outliers has made all values equal, there is no scale.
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
        if (plan.acceptsTiny && !HasUnit(step)) step.b = kMissing;
      } else if (!t.arguments.empty()) {
        step.a = t.arguments[0];
      }
      step.acceptsTiny = plan.acceptsTiny;
      column.steps.push_back(step);
    }
    return {};
  }

  // Returns false if all values are equal except for rounding errors.
  static bool HasUnit(const ValueStep& step) {
    if (step.kind == ValueStep::Range) return ValueBins::AreApart(step.a, step.b);
    const double size = std::abs(step.a);
    return ValueBins::AreApart(size, size + step.b);
  }

  // Series without steps have the statistics of their columns already.
  Status SummarizeChanged(std::vector<TransformedSeries>& series) {
    std::vector<TransformedSeries> changed;
    for (const TransformedSeries& each : series) {
      if (!each.steps.empty()) changed.push_back(each);
    }
    RETURN_IF_FAILED(Summarize(ccx, rows, changed));
    std::size_t next = 0;
    for (TransformedSeries& each : series) {
      if (!each.steps.empty()) each.stats = changed[next++].stats;
    }
    return {};
  }

  RequestContext& ccx;
  TransformPlan& plan;
  WeightedRows rows;
  QuantileSearch quantileSearch{ccx, rows};
};

}  // namespace

Status FitTransforms(RequestContext& ccx, const VisibleTable& visible, TransformPlan& plan) {
  return TransformFit(ccx, visible, plan).Run();
}

}  // namespace zolt
