// A time series without other keys, processed in parallel: it is cut into segments, which are distributed
// over all threads of all processes.
//
// The windows of a segment reach back into earlier ones. Where all steps of an earlier segment stay in these
// windows as long as any of them does, a single item with their total replaces them. So a segment needs about
// as many items of others as it has itself, however long windows are, unless they store all values. Items of
// other processes are fetched for a few segments at a time.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "engines/aggregates/segment_scan.h"

namespace zolt {

// Finds the steps of the series and what their windows contain.
class SegmentedSeries {
 public:
  // The steps of a segment that the result contains.
  struct Section {
    GroupKeys keys;     // in the order of time, only to be read
    WindowItems items;  // within reach of the windows; the segment's own ones start at `begin`
    std::size_t begin;
    const SeriesSegment& segment;
    const Aggregates& fullest;  // the largest aggregate states that items refer to
  };

  SegmentedSeries(RequestContext& request, const SeriesQuery& itsQuery);

  // Fails with ZOLT_W_GROUP_LIMIT or ZOLT_E_MEMORY_LIMIT before it allocates memory for too many steps
  // without rows. Collective.
  Status Scan();

  // Segments are distributed like partitions of groups, but each process has consecutive ones, in rank order.
  std::size_t Partitions() const { return series.Count(); }
  // Calls `use` for the sections that this process owns, on several threads. Collective.
  using UseSection = std::function<void(std::size_t partition, Section& section)>;
  Status ForSections(const UseSection& use);

 private:
  // A range of steps whose windows are evaluated.
  struct Reach {
    double first, last;
  };

  // What all processes know of a segment with rows.
  struct Outline {
    double first, last;               // steps
    std::optional<WindowItem> total;  // all its items merged, if windows may need that
  };

  void SaveOutline(std::size_t segment, std::vector<std::byte>& bytes) const;
  Status TakeOutlines(std::span<const std::byte> bytes);
  Status ShareOutlines();
  Reach ReachOf(std::size_t begin, std::size_t end) const;
  bool Has(const Reach& reach, double step) const;
  bool Keeps(const Reach& reach, double step) const;
  bool IsTotalEnough(const Reach& reach, std::size_t segment) const;
  std::span<const WindowItem> ItemsFor(const Reach& reach, std::size_t segment) const;
  template <typename Use>
  void ForMessages(std::size_t begin, std::size_t end, Use use) const;
  std::size_t CountLoads(std::size_t begin, std::size_t end) const;
  Status FetchItems(std::size_t begin, std::size_t end);
  Status TakeItems(const PartitionExchange& exchange);
  template <typename UseItem, typename UseGap>
  void Walk(std::size_t segment, UseItem useItem, UseGap useGap) const;
  double CountSteps(std::size_t segment) const;
  Section SectionOf(std::size_t segment, const Aggregates& fullest);

  RequestContext& ccx;
  const SeriesQuery query;
  const Axis& axis;
  SeriesSegments series;
  Aggregates nothing;                                 // the state of steps without rows
  std::vector<std::optional<Outline>> outlines;       // by segment
  Aggregates totals;                                  // by segment
  std::vector<std::optional<SeriesSegment>> fetched;  // by segment: steps received from other processes
  std::size_t threads = 1;                            // number of threads that the work justifies
  bool hasRows = false;
  double lastStep = 0;             // of the axis, or of rows after its end
  std::vector<double> stepCounts;  // by segment
};

}  // namespace zolt
