// Assesses predictions: how well they discriminate the events of a target (its levels), or how close they are
// to a numeric target. The rows of each group are counted by the rank of their prediction among all
// predictions.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "engines/values/percentiles.h"
#include "numeric/statistics/assessment.h"

namespace zolt {

// The parameters of an assessment, and its results.
struct Assessment {
  GroupBy& groupBy;
  GroupBy& target;         // its levels, if there are events
  VisibleTable visible{};  // rows with values in all columns
  std::vector<const qjVar*> predictions{};
  const qjVar* y = nullptr;
  std::vector<std::string> events{};  // empty for a numeric target
  std::int32_t bins = 0;
  std::vector<double> cutOffs{};
  bool comparesRows = false;  // compute `ranks`

  // The results. The predictions of a column in a group are a series, whose rows are divided into segments:
  // the bins and their boundaries.
  Percentiles found{};
  std::vector<double> counts{};           // rows with each event, and with none
  std::vector<PredictedRows> segments{};  // for a numeric target
  std::vector<RankMeasures> ranks{};      // for each series and event

  std::size_t Segments() const { return 2 * static_cast<std::size_t>(bins); }
  std::span<const double> BoundariesOf(std::size_t series) const {
    const auto count = static_cast<std::size_t>(bins - 1);
    return std::span(found.values).subspan(series * count, count);
  }
  std::span<const PredictedRows> SegmentsOf(std::size_t series) const {
    return std::span(segments).subspan(series * Segments(), Segments());
  }
  // The rows with an event by segment, followed by the rows between the cut-offs.
  std::span<const double> RowsOf(std::size_t series, std::size_t event) const {
    return std::span(counts).subspan(series * PerSeries() + event * PerEvent(), PerEvent());
  }
  std::vector<double> AllRowsOf(std::size_t series) const;  // for all events
  std::size_t PerEvent() const { return Segments() + cutOffs.size() + 1; }
  std::size_t PerSeries() const { return (events.size() + 1) * PerEvent(); }
};

// Collective.
Status CountAssessedRows(RequestContext& ccx, Assessment& assessment);

}  // namespace zolt
