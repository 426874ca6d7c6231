#include "engines/transform/measures.h"

namespace zolt {

Status Measure(RequestContext& ccx, const WeightedRows& rows, const QuantileSearch& quantileSearch,
               std::vector<MeasuredSeries>& wanted) {
  std::vector<TransformedSeries> sorted;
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
  std::vector<TransformedSeries> means, distances;
  std::vector<double*> ofMean, ofDistance;
  for (std::size_t i = 0; i < places.size(); ++i) {
    MeasuredSeries& each = wanted[places[i]];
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
  for (MeasuredSeries& each : wanted) {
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

}  // namespace zolt
