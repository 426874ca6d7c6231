// Distributes the rows of a time series without other keys over its segments. Segments take about the same
// work, and each process has consecutive ones.
#pragma once

#include <deque>
#include <vector>

#include "engines/aggregates/series_segment.h"

namespace zolt {

// What is computed for a time series.
struct SeriesQuery {
  const GroupBy& groupBy;  // its only key has the axis
  const Aggregates& fresh;
  WindowRule window;
  Gaps gaps;
  bool ofEachRow;
  StepLimit mostSteps;

  const KeyColumn& Time() const { return groupBy.keys.front(); }
};

// A time series that is cut into segments, which are distributed over the processes.
struct SeriesSegments {
  std::size_t Count() const { return edges.size() - 1; }
  std::size_t FirstOf(std::size_t owner) const { return std::min(owner * each, Count()); }
  bool IsMine(std::size_t segment) const { return segment / each == rank; }

  // The first step of each segment, then the end of the axis. Steps outside the axis belong to the first or
  // the last segment.
  std::vector<double> edges;
  std::size_t owners = 1, each = 1;    // processes with segments, and the number of segments of each
  std::size_t rank = 0;                // of this process
  std::deque<SeriesSegment> segments;  // empty for those of other processes
};

// Scans the table and finishes the segments of this process. Collective.
Status ScanSeriesSegments(RequestContext& ccx, const SeriesQuery& query, SeriesSegments& series);

}  // namespace zolt
