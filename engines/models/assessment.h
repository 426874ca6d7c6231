// How well columns of predictions explain a target: whether one of its values, an event, comes, or how large
// it is. For that the rows of each group are counted by where their predictions stand among all others.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "engines/values/percentiles.h"
#include "numeric/statistics/assessment.h"

namespace zolt {

struct Assessment {
  GroupBy& groupBy;
  GroupBy& target;  // its levels, where there are events
  Work work{};      // rows that have a value in every column that counts
  std::vector<const qjVar*> predictions{};
  const qjVar* y = nullptr;
  std::vector<std::string> events{};  // none when the target is a number
  std::int32_t bins = 0;
  std::vector<double> cutOffs{};

  // What is found. A prediction in a group is a series, whose rows lie in segments: the bins and their
  // boundaries.
  Percentiles found{};
  std::vector<double> counts{};           // of the rows of each event, and of none
  std::vector<PredictedRows> segments{};  // for a target that is a number
  std::vector<RankMeasures> ranks{};      // of each series, event by event

  std::size_t Segments() const { return 2 * static_cast<std::size_t>(bins); }
  std::span<const double> BoundariesOf(std::size_t series) const {
    const auto count = static_cast<std::size_t>(bins - 1);
    return std::span(found.values).subspan(series * count, count);
  }
  std::span<const PredictedRows> SegmentsOf(std::size_t series) const {
    return std::span(segments).subspan(series * Segments(), Segments());
  }
  // By segment, then by the cut-offs between which they lie.
  std::span<const double> RowsOf(std::size_t series, std::size_t event) const {
    return std::span(counts).subspan(series * PerSeries() + event * PerEvent(), PerEvent());
  }
  std::vector<double> AllRowsOf(std::size_t series) const;  // whatever their event
  std::size_t PerEvent() const { return Segments() + cutOffs.size() + 1; }
  std::size_t PerSeries() const { return (events.size() + 1) * PerEvent(); }
};

// Collective.
Status CountAssessedRows(RequestContext& ccx, Assessment& assessment);

}  // namespace zolt
