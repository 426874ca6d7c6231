/*
 * Turns a scanned time series into sections: the steps of one segment, plus the earlier items that
 * its windows need. Scan has to come first, because it fills the segments, gathers the outlines of
 * all processes and checks the number of steps before any section is built. ForSections then works
 * in rounds, in which each process fetches what outlines cannot replace from processes of lower
 * rank and builds its own sections on several threads. CountSteps and SectionOf both go through
 * Walk, so the steps that were counted are the steps that get built.
 */
#include "engines/aggregates/segmented_series.h"

#include <algorithm>

namespace zolt {
namespace {

// What a process tells the other processes about one of its segments: the first and last step with rows. The
// merged aggregate states of the segment follow if there is a total.
struct OutlineHeader {
  // Copied into messages as raw bytes. With a 32-bit hasTotal the fields fill 24 bytes without
  // padding.
  double first, last;
  std::uint32_t segment, hasTotal;
};

}  // namespace

SegmentedSeries::SegmentedSeries(RequestContext& request, const SeriesQuery& itsQuery)
    : ccx(request),
      query(itsQuery),
      axis(*query.Time().axis),
      nothing(query.fresh.Fresh()),
      totals(query.fresh.Fresh()) {
  // Group 0 never gets rows. The items for steps without rows refer to it.
  nothing.Grow(1);
}

Status SegmentedSeries::Scan() {
  constexpr std::size_t kWorthAThread = 4096;  // items
  RETURN_IF_FAILED(ScanSeriesSegments(ccx, query, series));
  std::size_t items = 0;
  for (const SeriesSegment& segment : series.segments) items += segment.Items().size();
  threads = items / kWorthAThread;
  RETURN_IF_FAILED(ShareOutlines());
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    stepCounts.resize(series.Count());
    return RunJobs(ccx.Threads(), series.Count(), threads, [&](std::size_t i) {
      // The counts of other processes' segments stay 0, so the sums below cover the share of this
      // process.
      if (series.IsMine(i)) stepCounts[i] = CountSteps(i);
      return Status();
    });
  }));
  const double firstComplete = query.gaps == Gaps::Leave ? FirstCompleteStep(axis, query.window) : 0;
  double count = 0, hidden = 0;  // at most
  for (std::size_t i = 0; i < series.Count(); ++i) {
    count += stepCounts[i];
    // If the first complete step is 15, a segment that starts at 10 and has 20 steps hides 5 of
    // them, and one that starts at 15 or later hides none.
    hidden += std::clamp(firstComplete - series.edges[i], 0.0, stepCounts[i]);
  }
  return CheckSteps(ccx, query.groupBy, count, static_cast<double>(items), query.fresh.BytesPerGroup(),
                    query.mostSteps, hidden);
}

// Omits the total where it would only copy lists of values.
void SegmentedSeries::SaveOutline(std::size_t segment, std::vector<std::byte>& bytes) const {
  const std::span<const WindowItem> items = series.segments[segment].Items();
  if (items.empty()) return;
  // A total pays off only if it replaces several items and a later segment exists. If the first
  // step has already left the window where the next segment starts, Keeps can never hold for it,
  // so the total would not be used.
  const bool hasTotal = items.size() > 1 && segment + 1 < series.Count() && !query.fresh.StoresValues() &&
                        IsInWindow(axis, query.window, items.front().step, series.edges[segment + 1]);
  Append(bytes,
         OutlineHeader{items.front().step, items.back().step, static_cast<std::uint32_t>(segment), hasTotal});
  if (!hasTotal) return;
  Aggregates total = query.fresh.Fresh();
  total.Grow(1);
  Effort effort;
  for (const WindowItem& item : items) {
    effort.Spend(10);
    total.Merge(0, *item.states, item.number);
  }
  // No length is written. The reader finds the next header where merging these states ends.
  total.Save(0, bytes);
}

// Reads what SaveOutline wrote, for any number of segments in a row. The outlines and totals must
// already have their full size, as both are indexed by segment.
Status SegmentedSeries::TakeOutlines(std::span<const std::byte> bytes) {
  for (OutlineHeader head; !bytes.empty();) {
    if (!TakeValue(bytes, head) || head.segment >= series.Count()) return ZOLT_E_INVALID_OPTION;
    outlines[head.segment] = {head.first, head.last, {}};
    hasRows = true;
    // Rows after the end of the axis belong to the last segment, so its reach has to extend to
    // them.
    lastStep = std::max(lastStep, head.last);
    if (!head.hasTotal) continue;
    RETURN_IF_FAILED(totals.Merge(head.segment, bytes));
    // The total takes the last step of its segment, which keeps it in order between the items of
    // the segments before and after. It refers to group `segment` of the shared totals.
    outlines[head.segment]->total = {head.last, head.segment, &totals};
  }
  return {};
}

// Exchanges the outlines of all processes. Collective.
Status SegmentedSeries::ShareOutlines() {
  std::vector<std::byte> mine;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    std::vector<std::vector<std::byte>> each(series.Count());
    const Status status = RunJobs(ccx.Threads(), series.Count(), threads,
                                  [&](std::size_t i) { return SaveOutline(i, each[i]), Status(); });
    // Each job filled a list of its own, so the threads needed no lock. Segments without items,
    // including those of other processes, add nothing.
    for (const std::vector<std::byte>& its : each) mine.insert(mine.end(), its.begin(), its.end());
    return status;
  }));
  const std::vector<std::vector<std::byte>> all = GatherLists(ccx.Grid(), mine);
  return Agreed(ccx, [&]() -> Status {
    outlines.resize(series.Count());
    fetched = std::vector<std::optional<SeriesSegment>>(series.Count());
    totals.Grow(series.Count());
    lastStep = static_cast<double>(axis.Last());
    for (const std::vector<std::byte>& some : all) RETURN_IF_FAILED(TakeOutlines(some));
    return {};
  });
}

// The reach of segments `begin` to `end`.
SegmentedSeries::Reach SegmentedSeries::ReachOf(std::size_t begin, std::size_t end) const {
  // With edges 0, 10, 20, segment 0 reaches from 0 to 9. A segment whose two edges are equal gets
  // a last step before its first, which ItemsFor takes as empty.
  return {series.edges[begin], end == series.Count() ? lastStep : series.edges[end] - 1};
}

// Whether `step` is in the window of any later step in `reach`.
bool SegmentedSeries::Has(const Reach& reach, double step) const {
  // The start of a window does not move back, so an earlier step that is missing from the first
  // window is missing from the later ones too.
  return IsInWindow(axis, query.window, step, reach.first);
}
// Whether `step` stays in these windows as long as any later step before them.
bool SegmentedSeries::Keeps(const Reach& reach, double step) const {
  // Steps leave a moving window one by one, so the step must still be there at the end of the
  // reach. If windows hold a step and the nine before it, step 14 is in the window of 20 but not
  // in that of 24, and a total with it would be wrong for 24. For other kinds the first window
  // decides.
  const bool moves = query.window.kind == WindowRule::Moving;
  return IsInWindow(axis, query.window, step, moves ? reach.last : reach.first);
}

// Testing the first step is enough: if the earliest one stays, those after it stay as well.
bool SegmentedSeries::IsTotalEnough(const Reach& reach, std::size_t segment) const {
  return outlines[segment] && outlines[segment]->total && Keeps(reach, outlines[segment]->first);
}

// The items of an earlier segment that the windows in `reach` need.
std::span<const WindowItem> SegmentedSeries::ItemsFor(const Reach& reach, std::size_t segment) const {
  // The last step is the one that remains longest, so if it is out of reach, the whole segment is.
  if (!outlines[segment] || reach.first > reach.last || !Has(reach, outlines[segment]->last)) return {};
  if (IsTotalEnough(reach, segment)) return {&*outlines[segment]->total, 1};
  // Segments of other processes are empty here until FetchItems has received them, so it must have
  // run for this reach.
  const std::span<const WindowItem> items =
      (fetched[segment] ? *fetched[segment] : series.segments[segment]).Items();
  const auto isTooEarly = [&](const WindowItem& item) { return !Has(reach, item.step); };
  // Items are in order of time, so those within reach are a suffix that a binary search finds.
  return {std::ranges::partition_point(items, isTooEarly), items.end()};
}

// Calls use(owner, segment, items) for the items of this process that later ones need when each works on its
// segments from `begin` to `end`.
template <typename Use>
void SegmentedSeries::ForMessages(std::size_t begin, std::size_t end, Use use) const {
  for (std::size_t owner = series.rank + 1; owner < series.owners; ++owner) {
    // All processes go through their segments in the same rounds, so a sender can work out what
    // the others need without being asked.
    const Reach reach = ReachOf(series.FirstOf(owner) + begin, series.FirstOf(owner) + end);
    for (std::size_t i = series.FirstOf(series.rank); i < series.FirstOf(series.rank + 1); ++i) {
      const std::span<const WindowItem> items = ItemsFor(reach, i);
      // Totals came with the outlines and are known everywhere, so they are not sent again.
      if (!items.empty() && !IsTotalEnough(reach, i)) use(owner, i, items);
    }
  }
}

// The number of exchanges that keeps the messages of the busiest process within a cache. Collective.
std::size_t SegmentedSeries::CountLoads(std::size_t begin, std::size_t end) const {
  constexpr std::size_t kLoad = std::size_t{2} << 20;  // bytes
  std::size_t bytes = 0;
  ForMessages(begin, end,
              [&](std::size_t, std::size_t, auto items) { bytes += SeriesSegment::BytesOf(items); });
  // The maximum gives all processes the same number of exchanges, without which the collective
  // calls would not match.
  const auto most = static_cast<std::size_t>(ccx.Grid().Maximum(static_cast<std::int64_t>(bytes)));
  // Rounds up: 5 MiB take 3 exchanges, and nothing to send takes none. Segments are not split
  // between exchanges, so more than `each` of them would be of no use.
  return std::min((most + kLoad - 1) / kLoad, series.each);
}

// Replaces the items fetched before. Several exchanges reuse the same memory. Collective.
Status SegmentedSeries::FetchItems(std::size_t begin, std::size_t end) {
  for (std::optional<SeriesSegment>& segment : fetched) segment.reset();
  const std::size_t loads = CountLoads(begin, end);
  for (std::size_t load = 0; load < loads; ++load) {
    PartitionExchange exchange;
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      exchange.out.resize(series.owners + 1);
      ForMessages(begin, end, [&](std::size_t owner, std::size_t i, auto items) {
        // Spreads consecutive segments over the exchanges. The items of one segment for one owner
        // always travel in a single message.
        if (i % loads != load) return;
        exchange.out[owner].push_back({i, {}});
        std::vector<std::byte>& message = exchange.out[owner].back().bytes;
        ReserveMemory(message, SeriesSegment::BytesOf(items));
        // Only steps are sent, even if each row has its own state, since TakeItems merges rows of
        // the same step.
        SeriesSegment::SaveSteps(items, message);
      });
      return Status();
    }));
    RETURN_IF_FAILED(exchange.Exchange(ccx.Grid(), series.Count()));
    RETURN_IF_FAILED(Agreed(ccx, [&] { return TakeItems(exchange); }));
  }
  return {};
}

// Builds the fetched segments of one exchange, each in a job of its own. Segments from earlier
// exchanges of the round are kept.
Status SegmentedSeries::TakeItems(const PartitionExchange& exchange) {
  const auto count =
      std::ranges::count_if(exchange.in, [](const auto& messages) { return !messages.empty(); });
  return RunJobs(ccx.Threads(), series.Count(), static_cast<std::size_t>(count),
                 [&](std::size_t i) -> Status {
                   if (exchange.in[i].empty()) return {};
                   const std::span<const std::byte> message = exchange.in[i].front();
                   SeriesSegment& segment = fetched[i].emplace(query.fresh, false);
                   // A state for every step of the segment is worthwhile only if the message is
                   // large enough: 1000 steps need at least 8000 bytes. Otherwise steps are looked
                   // up one by one.
                   const double width = series.edges[i + 1] - series.edges[i];
                   if (width * sizeof(double) <= static_cast<double>(message.size()))
                     segment.ExpectSteps(series.edges[i], width);
                   RETURN_IF_FAILED(segment.Merge(message));
                   // Items are listed only by this call, and ItemsFor reads them.
                   segment.Finish();
                   return {};
                 });
}

// Windows that store all values would need the same items again for the next segments, so all are processed
// at once.
Status SegmentedSeries::ForSections(const UseSection& use) {
  constexpr std::size_t kFewest = 4;  // segments: a round fetches some items of the previous one again
  std::size_t atOnce = series.each;
  if (series.owners > 1 && !query.fresh.StoresValues() && CountLoads(0, series.each) > 1) {
    // The number of segments per round must be the same everywhere, because FetchItems is
    // collective and ForMessages assumes the rounds of the others. With 10 segments each and 4
    // threads, the rounds are 0 to 4, 4 to 8 and 8 to 10.
    const auto mostThreads = ccx.Grid().Maximum(static_cast<std::int64_t>(ccx.Threads().Size()));
    atOnce = std::max(static_cast<std::size_t>(mostThreads), kFewest);
  }
  for (std::size_t begin = 0; begin < series.each; begin += atOnce) {
    const std::size_t end = std::min(begin + atOnce, series.each);
    if (series.owners > 1) RETURN_IF_FAILED(FetchItems(begin, end));
    // Chosen anew in each round, since the fetched segments change.
    const Aggregates* fullest = &nothing;
    for (std::size_t i = 0; i < series.Count(); ++i) {
      const Aggregates& its = (fetched[i] ? *fetched[i] : series.segments[i]).states;
      if (its.BytesPerGroup() > fullest->BytesPerGroup()) fullest = &its;
    }
    // A process without segments runs no jobs but still goes through the rounds, to take part in
    // the collective calls.
    const std::size_t count = series.rank < series.owners ? end - begin : 0;
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      return RunJobs(ccx.Threads(), count, count, [&](std::size_t i) {
        Section section = SectionOf(series.FirstOf(series.rank) + begin + i, *fullest);
        // Partition numbers go round the owners: with 3 owners, the segment at index 2 of rank 1
        // is partition 7.
        return use((begin + i) * series.owners + series.rank, section), Status();
      });
    }));
  }
  return {};
}

// Calls useItem(item) for the items of a segment and, interleaved in order, useGap(begin, end) for the steps
// without rows that the result contains: all of them, or those whose windows have rows.
template <typename UseItem, typename UseGap>
void SegmentedSeries::Walk(std::size_t segment, UseItem useItem, UseGap useGap) const {
  const bool fills = query.gaps == Gaps::Fill && hasRows;
  const bool reaches = !query.ofEachRow && query.window.kind != WindowRule::None;
  const double first = series.edges[segment], end = series.edges[segment + 1];
  double before = -HUGE_VAL;  // last step with rows
  // Outlines are in order of time, so the last one found has the latest step, even if another
  // process owns that segment.
  for (std::size_t i = 0; i < segment; ++i) {
    if (outlines[i]) before = outlines[i]->last;
  }
  const auto useGapUntil = [&](double next) {
    if (before + 1 >= next) return;
    // Steps before this segment are left to earlier ones, so no gap is counted twice. When filling
    // segment 10 to 20 after a row at step 7, with its only item at 13, the gaps are 10 to 13 and
    // 14 to 20. Without filling, the first segment may start before the axis, as its rows may.
    const double begin = segment == 0 && !fills ? before + 1 : std::max(before + 1, first);
    if (fills) {
      next = std::min(next, end);
    } else {
      // Without an earlier row, or if windows do not reach, the gap becomes empty.
      next = reaches && before > -HUGE_VAL ? EndOfReach(axis, query.window, before + 1, next) : begin;
    }
    if (begin < next) useGap(begin, next);
  };
  for (const WindowItem& item : series.segments[segment].Items()) {
    useGapUntil(item.step);
    useItem(item);
    before = item.step;
  }
  useGapUntil(end);
}

// Counts a step once however many rows have it: items at 3, 3 and 5 make 2 steps. The start value
// must differ from any step, or the first item would be missed.
double SegmentedSeries::CountSteps(std::size_t segment) const {
  double count = 0, last = kMissing;
  Walk(
      segment, [&](const WindowItem& item) { count += std::exchange(last, item.step) != item.step; },
      [&](double begin, double end) { count += end - begin; });
  return count;
}

SegmentedSeries::Section SegmentedSeries::SectionOf(std::size_t segment, const Aggregates& fullest) {
  const auto steps = static_cast<std::size_t>(stepCounts[segment]);
  WindowItems items;
  // Going through the segments in order keeps the items sorted by step. A segment without steps
  // needs no earlier items.
  for (std::size_t i = 0; steps > 0 && i < segment; ++i) {
    const std::span<const WindowItem> reached = ItemsFor(ReachOf(segment, segment + 1), i);
    items.insert(items.end(), reached.begin(), reached.end());
  }
  const std::size_t begin = items.size(),
                    all = begin + std::max(steps, series.segments[segment].Items().size());
  ReserveMemory(items, all);
  std::vector<Levels> levels{Levels(query.Time())};
  levels.front().FreeIndex();  // they are never searched
  levels.front().Reserve(steps);
  Effort effort;
  const auto add = [&](const WindowItem& item) {
    effort.Spend(5);
    // The first own item has no predecessor here: the item before it, if there is one, comes from
    // an earlier segment. Further rows of the same step add items but no key.
    const bool isNew = items.size() == begin || items.back().step != item.step;
    if (isNew) levels.front().List(reinterpret_cast<const char*>(&item.step));
    items.push_back(item);
  };
  Walk(segment, add, [&](double step, double end) {
    for (; step < end; ++step) add({step, 0, &nothing});
  });
  return {GroupKeys(std::move(levels), nullptr, query.groupBy.orders), std::move(items), begin,
          series.segments[segment], fullest};
}

}  // namespace zolt
