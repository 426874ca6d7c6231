/*
 * Counts rows by the rank of their predictions and, on request, compares the rows of each event
 * with the others. CountRows finds the percentiles of each series first, then sorts the rows into
 * the segments that these bound. If ranks are wanted, FindRanks either sorts all predictions or
 * repeats the counting with a finer division. The accumulators share one numbering: a series is
 * the group times the number of predictions plus the column, and the number after the last event
 * stands for rows without one.
 */
#include "engines/models/assessment.h"

#include <algorithm>
#include <functional>
#include <numeric>
#include <unordered_map>

#include "engines/values/value_counts.h"
#include "groups/serialization.h"
#include "numeric/statistics/interval_lookup.h"
#include "request/tables.h"
#include "scan/merge_objects.h"
#include "scan/scan.h"
#include "threads/sort.h"

namespace zolt {
namespace {

// Returns the segment of a prediction. The boundaries are in descending order.
std::size_t SegmentOf(const Assessment& of, std::size_t series, double prediction) {
  const std::span<const double> boundaries = of.BoundariesOf(series);
  // Finds the first boundary that isn't above the prediction. Even segments lie between
  // boundaries, odd ones hold the predictions equal to one. With boundaries 0.8, 0.5, 0.2, a
  // prediction of 0.9 gives 0, 0.8 gives 1, 0.6 gives 2 and 0.1 gives 6. So 4 bins use segments 0
  // to 6, and the last of their 8 stays empty.
  const auto next = std::ranges::lower_bound(boundaries, prediction, std::greater());
  const auto place = static_cast<std::size_t>(next - boundaries.begin());
  return 2 * place + (next != boundaries.end() && *next == prediction);
}

// Numbers events by their texts, without leading and trailing blanks.
class Events {
 public:
  explicit Events(std::span<const std::string> texts) : count(texts.size()) {
    // try_emplace keeps the first number of a repeated text. The keys are views, so the texts have
    // to outlive this object.
    for (std::uint32_t i = 0; i < count; ++i) numbers.try_emplace(TrimBlanks(texts[i]), i);
  }
  std::size_t Count() const { return count; }
  // Returns the first event with this text, or the number of events if there is none.
  std::uint32_t Find(std::string_view text) const {
    const auto found = numbers.find(TrimBlanks(text));
    return found == numbers.end() ? static_cast<std::uint32_t>(count) : found->second;
  }

 private:
  const std::size_t count;
  std::unordered_map<std::string_view, std::uint32_t> numbers;
};

// Finds the events of rows. Not thread-safe.
class EventFinder {
 public:
  EventFinder(const KeyColumn& target, const Events& itsEvents) : levels(target), events(&itsEvents) {}

  void Find(const SelectedRows& rows, std::uint32_t* found) {
    levels.Find(rows, found);
    // The text of a level is looked up among the events just once, when the level is new. With "b"
    // as the only event and levels numbered in the order a, b, c, the cache holds 1, 0, 1.
    while (eventOf.size() < levels.Size()) {
      eventOf.push_back(events->Find(levels.Text(static_cast<std::uint32_t>(eventOf.size()))));
    }
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      found[i] = found[i] < eventOf.size() ? eventOf[found[i]] : static_cast<std::uint32_t>(events->Count());
    }
  }

 private:
  Levels levels;
  const Events* events;
  std::vector<std::uint32_t> eventOf;
};

// Finds the groups and the events of rows. Base of accumulators.
struct EventScan {
  struct Finder {
    GroupKeys groups;
    EventFinder events;
  };

  const Assessment& of;
  const Events& events;
  PerThread<Finder>& finders;
  // Null until Begin, which has to come before Find.
  Finder* finder = nullptr;

  void Begin(PoolThread& thread) {
    finder = &finders.Of(thread, Finder{of.found.groups, EventFinder(of.target.keys.front(), events)});
  }
  void Find(const SelectedRows& rows, std::uint32_t* groups, std::uint32_t* eventOf) const {
    finder->groups.Find(rows, groups);
    finder->events.Find(rows, eventOf);
  }
};

// Counts the rows of each series by event, see Assessment::RowsOf.
struct EventCounts : EventScan {
  const IntervalLookup& intervals;  // between the cut-offs
  std::vector<double> counts{};

  void Add(const SelectedRows& rows) {
    std::uint32_t groups[SelectedRows::kMost], eventOf[SelectedRows::kMost], between[SelectedRows::kMost];
    double values[SelectedRows::kMost];
    Find(rows, groups, eventOf);
    for (std::size_t column = 0; column < of.predictions.size(); ++column) {
      rows.Gather(PlaceOf(*of.predictions[column]), values);
      intervals.Find({values, rows.Size()}, between);
      for (std::size_t i = 0; i < rows.Size(); ++i) {
        // Rows outside the known groups have no series, so they are left out.
        if (groups[i] >= of.found.groups.Size()) continue;
        Count(groups[i] * of.predictions.size() + column, eventOf[i], values[i], between[i], 1);
      }
    }
  }
  // Adds the rows twice, to a segment and to an interval between the cut-offs. With 4 bins, 2
  // cut-offs and 1 event, PerEvent() is 8 + 3 = 11, and event 1 of series 1 starts at 22 + 11 =
  // 33. The counts must have their full size before, as entries are addressed directly.
  void Count(std::size_t series, std::size_t event, double value, std::size_t interval, double rows) {
    double* const target = &counts[series * of.PerSeries() + event * of.PerEvent()];
    target[SegmentOf(of, series, value)] += rows;
    target[of.Segments() + interval] += rows;
  }
  void Merge(const EventCounts& other) {
    std::ranges::transform(counts, other.counts, counts.begin(), std::plus());
  }
  Status MergeOver(Communicator& grid, Status mine) { return AddOverGrid(grid, mine, counts); }
};

// Collects the predictions of all rows.
struct RankedRows : EventScan {
  struct Row {
    double prediction;
    std::uint32_t series, event;

    bool operator<(const Row& other) const {  // the largest predictions of a series are first
      return series != other.series ? series < other.series : prediction > other.prediction;
    }
  };
  std::vector<Row> all{};

  void Add(const SelectedRows& rows) {
    std::uint32_t groups[SelectedRows::kMost], eventOf[SelectedRows::kMost];
    double values[SelectedRows::kMost];
    Find(rows, groups, eventOf);
    for (std::size_t column = 0; column < of.predictions.size(); ++column) {
      rows.Gather(PlaceOf(*of.predictions[column]), values);
      for (std::size_t i = 0; i < rows.Size(); ++i) {
        if (groups[i] >= of.found.groups.Size()) continue;
        const std::size_t series = groups[i] * of.predictions.size() + column;
        all.push_back({values[i], static_cast<std::uint32_t>(series), eventOf[i]});
      }
    }
  }
  void Merge(const RankedRows& other) { all.insert(all.end(), other.all.begin(), other.all.end()); }

  void Save(std::vector<std::byte>& bytes) const { Append(bytes, all); }
  Status Merge(std::span<const std::byte> bytes) {
    std::vector<Row> more;
    if (!TakeValue(bytes, more)) return ZOLT_E_INVALID_OPTION;
    all.insert(all.end(), more.begin(), more.end());
    return {};
  }
};

// Sums of a numeric target by series and segment.
struct ValueSums {
  const Assessment& of;
  PerThread<GroupKeys>& keys;
  std::vector<PredictedRows> segments{};
  GroupKeys* finder = nullptr;

  void Begin(PoolThread& thread) { finder = &keys.Of(thread, of.found.groups); }
  // Numbers the series as EventCounts does, but there is no division by event: the entry is series
  // * Segments() plus the segment. The segments must have their full size before the scan.
  void Add(const SelectedRows& rows) {
    std::uint32_t groups[SelectedRows::kMost];
    double values[SelectedRows::kMost], targets[SelectedRows::kMost];
    finder->Find(rows, groups);
    rows.Gather(PlaceOf(*of.y), targets);
    for (std::size_t column = 0; column < of.predictions.size(); ++column) {
      rows.Gather(PlaceOf(*of.predictions[column]), values);
      for (std::size_t i = 0; i < rows.Size(); ++i) {
        if (groups[i] >= of.found.groups.Size()) continue;
        const std::size_t series = groups[i] * of.predictions.size() + column;
        PredictedRows& segment = segments[series * of.Segments() + SegmentOf(of, series, values[i])];
        ++segment.rows;
        segment.prediction.Add(values[i]);
        segment.target.Add(targets[i]);
        segment.squares += (values[i] - targets[i]) * (values[i] - targets[i]);
      }
    }
  }
  void Merge(const ValueSums& other) {
    for (std::size_t i = 0; i < segments.size(); ++i) segments[i].Merge(other.segments[i]);
  }
  Status MergeOver(Communicator& grid, Status mine) { return MergeOverGrid(grid, mine, std::span(segments)); }
};

// Uses fewer row chunks if each has many counts.
ChunkSizes CutForCounts(std::size_t count) {
  constexpr std::size_t kMany = 1 << 20;
  return count > kMany ? ChunkSizes{.maxChunks = 8} : ChunkSizes{};
}

template <typename Element>
Status MakeRoom(RequestContext& ccx, std::size_t count, std::vector<Element>& elements) {
  return Agreed(ccx, [&] {
    const double bytes = static_cast<double>(count) * sizeof(Element);
    // Allows for a copy per thread and two more: a million doubles with 8 threads are checked as
    // 80 MB.
    const Status status =
        TablesOf(ccx).Limit().CheckTemporaryMemory(bytes * static_cast<double>(ccx.Threads().Size() + 2));
    if (status.Ok()) elements.resize(count);
    return status;
  });
}

RowKinds KindsOf(const Assessment& of, const Events& events) {
  // One kind per event, and a last one for the other rows. The lambda owns its finder and is
  // mutable because a search can extend the finder's cache of levels.
  return {events.Count() + 1,
          [finder = EventFinder(of.target.keys.front(), events)](
              const SelectedRows& rows, std::uint32_t* found) mutable { finder.Find(rows, found); }};
}

// Finds the boundaries and the event counts of a single group in one pass, if possible.
Status FindAtOnce(RequestContext& ccx, Assessment& assessment, EventCounts& counts) {
  RowKinds kinds{1,
                 [](const SelectedRows& rows, std::uint32_t* found) { std::fill_n(found, rows.Size(), 0); }};
  const bool hasEvents = counts.events.Count() > 0;
  if (hasEvents) kinds = KindsOf(assessment, counts.events);
  std::vector<ColumnCounts> columns;
  RETURN_IF_FAILED(CountValues(ccx, assessment.visible, PlacesOf(assessment.predictions),
                               {.parts = assessment.bins}, assessment.cutOffs, kinds, columns));
  // No columns means that one pass was not possible. The assessment is still unchanged then, and
  // CountRows sees from the empty stats that it has to find the percentiles itself.
  if (columns.empty()) return {};
  Percentiles& found = assessment.found;
  std::span<const std::byte> noKeys;
  (void)found.groups.Load(noKeys);
  for (const ColumnCounts& column : columns) {
    found.stats.emplace_back().min = column.min;
    found.values.insert(found.values.end(), column.percentiles.begin(), column.percentiles.end());
  }
  if (!hasEvents) return {};
  RETURN_IF_FAILED(MakeRoom(ccx, columns.size() * assessment.PerSeries(), counts.counts));
  for (std::size_t i = 0; i < columns.size(); ++i) {
    const double* rows = columns[i].rows.data();
    // With a single group, the column is the series. A range goes into one segment as a whole, by
    // its first value. The counts are ordered by range, then by kind, so with 2 kinds, event 1 of
    // range 3 is entry 7.
    for (std::size_t range = 0; range < columns[i].ranges.Ranges(); ++range) {
      const double first = columns[i].ranges.First(range);  // represents all values of the range
      const std::size_t interval = counts.intervals.Find(first);
      for (std::size_t event = 0; event < kinds.count; ++event) {
        counts.Count(i, event, first, interval, *rows++);
      }
    }
  }
  return {};
}

// Puts its results in found and in either segments, for a numeric target, or counts. The
// percentiles have to come first, as SegmentOf takes its boundaries from them. Stats that are
// already there are kept, so a new division needs an assessment whose found is empty.
Status CountRows(RequestContext& ccx, const Events& events, Assessment& assessment) {
  PerThread<EventCounts::Finder> finders(ccx.Threads());
  const IntervalLookup intervals(assessment.cutOffs);
  EventCounts counts{{assessment, events, finders}, intervals};
  if (assessment.groupBy.keys.empty()) RETURN_IF_FAILED(FindAtOnce(ccx, assessment, counts));
  if (assessment.found.stats.empty()) {
    const RequestedQuantiles cuts{.parts = assessment.bins};
    RETURN_IF_FAILED(FindPercentiles(ccx, assessment.visible, assessment.groupBy, assessment.predictions,
                                     cuts, assessment.found));
  }
  const std::size_t series = assessment.found.stats.size();
  if (assessment.events.empty()) {
    PerThread<GroupKeys> keys(ccx.Threads());
    ValueSums sums{assessment, keys};
    RETURN_IF_FAILED(MakeRoom(ccx, series * assessment.Segments(), sums.segments));
    RETURN_IF_FAILED(RowScan(ccx, assessment.visible, CutForCounts(14 * sums.segments.size())).Run(sums));
    assessment.segments = std::move(sums.segments);
    return {};
  }
  // Not empty if FindAtOnce has already counted; another scan would add every row a second time.
  if (counts.counts.empty()) {
    RETURN_IF_FAILED(MakeRoom(ccx, series * assessment.PerSeries(), counts.counts));
    RETURN_IF_FAILED(RowScan(ccx, assessment.visible, CutForCounts(counts.counts.size())).Run(counts));
  }
  assessment.counts = std::move(counts.counts);
  return {};
}

double RowsIn(std::span<const double> counts) { return std::accumulate(counts.begin(), counts.end(), 0.0); }

// Compares the events with the other rows by rank, from their counts in ascending ranges.
void CompareEvents(const ColumnCounts& column, std::size_t events, std::vector<RankMeasures>& ranks) {
  const std::size_t ranges = column.ranges.Ranges(), kinds = events + 1;
  std::vector<double> all, found(ranges), others(ranges);
  // Turns the ranges around, so that the largest predictions come first. With 3 ranges and 1
  // event, i = 0 stands for range 2: found[0] is entry 4 of the rows, and all[0] is the sum of
  // entries 4 and 5.
  for (std::size_t range = ranges; range-- > 0;) {
    all.push_back(RowsIn(std::span(column.rows).subspan(range * kinds, kinds)));
  }
  for (std::size_t event = 0; event < events; ++event) {
    for (std::size_t i = 0; i < ranges; ++i) {
      found[i] = column.rows[(ranges - 1 - i) * kinds + event];
      others[i] = all[i] - found[i];
    }
    ranks.push_back(CompareRanks(found, others, RowsIn(all)));
  }
}

// Compares each event of a series with the other rows, which are sorted.
void CompareEvents(std::span<const RankedRows::Row> rows, std::size_t events,
                   std::vector<RankMeasures>& ranks) {
  // The rows with an event and the others, by prediction. Consecutive predictions without the event are
  // counted together, as their order doesn't matter.
  struct Segments {
    std::vector<double> found, others;
    std::size_t end = 0;  // of the counted rows

    void AddOthers(std::size_t newEnd) {
      found.push_back(0);
      others.push_back(static_cast<double>(newEnd - end));
      end = newEnd;
    }
  };
  std::vector<Segments> ofEvents(events);
  // Goes through runs of equal predictions, which the descending order puts side by side. A run
  // adds segments only to the events that occur in it, so their number depends on the rows with an
  // event, not on events times rows.
  for (std::size_t begin = 0, end; begin < rows.size(); begin = end) {
    const auto isLess = [&](const RankedRows::Row& row) { return row.prediction < rows[begin].prediction; };
    end = static_cast<std::size_t>(std::ranges::find_if(rows.subspan(begin), isLess) - rows.begin());
    for (const RankedRows::Row& row : rows.subspan(begin, end - begin)) {
      if (row.event == events) continue;
      Segments& its = ofEvents[row.event];
      // At the first row of an event in this run, closes the gap since its last segment and adds
      // one for the run, from which rows then move to found. For predictions 0.9, 0.7, 0.5, 0.5
      // with the event in the first and third, found ends as 0, 1, 0, 1, 0 and others as 0, 0, 1,
      // 1, 0. Further rows of the run see an end past begin and add no segment.
      if (its.end <= begin) {
        its.AddOthers(begin);
        its.AddOthers(end);
      }
      ++its.found.back();
      --its.others.back();
    }
  }
  for (Segments& its : ofEvents) {
    // Adds the rows after the last run with the event. An event without rows gets a single
    // segment, with all rows as others.
    its.AddOthers(rows.size());
    ranks.push_back(CompareRanks(its.found, its.others, static_cast<double>(rows.size())));
  }
}

// Computes exact rank measures.
Status SortRows(RequestContext& ccx, const Events& events, Assessment& assessment) {
  PerThread<EventScan::Finder> finders(ccx.Threads());
  RankedRows rows{{assessment, events, finders}};
  RETURN_IF_FAILED(RowScan(ccx, assessment.visible).Run(rows));
  RETURN_IF_FAILED(MergeObjects(ccx.Grid(), rows));
  std::vector<RankMeasures>& ranks = assessment.ranks;
  const auto compare = [&]() -> Status {
    // The merged rows are compared on one process. It has to be the last rank, from which the
    // ranks are broadcast below.
    if (!ccx.instance.TalksToClients()) return {};
    RETURN_IF_FAILED(ParallelSort(ccx.Threads(), rows.all, std::less()));
    std::span<const RankedRows::Row> left(rows.all);
    // Includes series without rows, so that the ranks have an entry for each event of each series
    // and stay in step with their numbers.
    for (std::uint32_t series = 0; series < assessment.found.stats.size(); ++series) {
      const auto isNext = [&](const RankedRows::Row& row) { return row.series > series; };
      const auto count = static_cast<std::size_t>(std::ranges::find_if(left, isNext) - left.begin());
      CompareEvents(left.first(count), events.Count(), ranks);
      left = left.subspan(count);
    }
    return {};
  };
  RETURN_IF_FAILED(Agreed(ccx, compare));
  BroadcastWhole(ccx.Grid(), ccx.Grid().Size() - 1, ranks);
  return {};
}

// Computes rank measures. For very many rows, these are approximate: rows are divided so finely that hardly
// any two share a range.
Status FindRanks(RequestContext& ccx, const Events& events, Assessment finer, Assessment& assessment) {
  constexpr std::size_t kMostParts = 10'000, kMostCounts = 1 << 22;
  double rows = 0, predictions = 0;  // of the largest group, and of all
  const std::size_t series = assessment.found.stats.size();
  // Reads the event counts, so the assessment needs events: for a numeric target CountRows leaves
  // the counts empty. Only the segments are summed, as the intervals after them hold the same rows
  // again.
  for (std::size_t i = 0; i < series; ++i) {
    const std::vector<double> all = assessment.AllRowsOf(i);
    const double its = RowsIn(std::span(all).first(assessment.Segments()));
    rows = std::max(rows, its);
    predictions += its;
  }
  // With groups, sorting is much faster than the approximation.
  const bool hasGroups = !assessment.groupBy.keys.empty();
  if (predictions <= (hasGroups ? 1 << 24 : 1 << 20)) {
    const double bytes = 2 * sizeof(RankedRows::Row) * predictions;
    // Allows for two copies of the rows: at 16 bytes each, 1 << 24 predictions take 512 MB. Too
    // little memory is no error here, but leads to the approximation.
    const Status memory = Agreed(ccx, [&] { return TablesOf(ccx).Limit().CheckTemporaryMemory(bytes); });
    if (memory.Ok()) return SortRows(ccx, events, assessment);
  }
  // Limits the parts by the counts they need, two segments per part for each series and kind. 1000
  // series and 3 events leave 4,194,304 / 8000 = 524 parts; 10 series and 1 event would allow
  // 104,857, which is cut to 10,000. Two parts are the fewest that have a boundary between them.
  const std::size_t room = kMostCounts / (2 * series * (events.Count() + 1));
  const auto most = static_cast<double>(std::clamp<std::size_t>(room, 2, kMostParts));
  if (!hasGroups) {
    std::vector<ColumnCounts> columns;
    RETURN_IF_FAILED(CountInEvenRanges(ccx, assessment.visible, PlacesOf(assessment.predictions),
                                       static_cast<std::size_t>(most), KindsOf(assessment, events), columns));
    for (const ColumnCounts& column : columns) CompareEvents(column, events.Count(), assessment.ranks);
    if (!columns.empty()) return {};
  }
  // More bins than rows in the largest group would gain nothing. Without cut-offs, a single
  // interval is left after the segments.
  finer.bins = static_cast<std::int32_t>(std::clamp(rows, 2.0, most));
  finer.cutOffs.clear();
  RETURN_IF_FAILED(CountRows(ccx, events, finer));
  for (std::size_t i = 0; i < series; ++i) {
    const std::vector<double> all = finer.AllRowsOf(i);
    std::vector<double> others(finer.Segments());
    for (std::size_t event = 0; event < events.Count(); ++event) {
      const std::span<const double> found = finer.RowsOf(i, event).first(others.size());
      // The segments already run from the largest predictions down, as the boundaries descend, so
      // nothing is turned around as in CompareEvents.
      std::ranges::transform(std::span(all).first(others.size()), found, others.begin(), std::minus());
      assessment.ranks.push_back(CompareRanks(found, others, RowsIn(found) + RowsIn(others)));
    }
  }
  return {};
}

}  // namespace

std::vector<double> Assessment::AllRowsOf(std::size_t series) const {
  std::vector<double> rows(PerEvent());
  // Goes up to events.size() itself, the place of the rows without an event.
  for (std::size_t event = 0; event <= events.size(); ++event) {
    std::ranges::transform(rows, RowsOf(series, event), rows.begin(), std::plus());
  }
  return rows;
}

Status CountAssessedRows(RequestContext& ccx, Assessment& assessment) {
  const Events events(assessment.events);
  // Copied before CountRows fills in the results. With percentiles already present, the finer
  // count in FindRanks would not look for its own, and the boundaries wouldn't match its number of
  // bins. The groupBy and target members are references, so the copy shares them.
  const Assessment requested = assessment;
  RETURN_IF_FAILED(CountRows(ccx, events, assessment));
  if (!assessment.comparesRows) return {};
  return FindRanks(ccx, events, requested, assessment);
}

}  // namespace zolt
