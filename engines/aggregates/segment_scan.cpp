#include "engines/aggregates/segment_scan.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "engines/aggregates/step_finder.h"

namespace zolt {
namespace {

// A sampled step and the number of rows of this process that it represents.
struct StepSample {
  double step, rows;
};

double RowsOf(std::span<const StepSample> samples) {
  double rows = 0;
  for (const StepSample& sample : samples) rows += sample.rows;
  return rows;
}

// Samples rows of the whole table.
Status SampleSteps(const RowSource& source, const KeyColumn& time, std::vector<StepSample>& samples) {
  constexpr std::size_t kMostPlaces = 128, kMostPacked = 8, kRowsForPlace = 4096, kOfPlace = 16;
  if (!source.file || source.file->LocalRows() == 0) return {};
  const auto all = static_cast<std::size_t>(source.file->LocalRows());
  const std::size_t most = source.file->Blocks().front().block->compressed ? kMostPacked : kMostPlaces;
  RowReader reader(source);
  for (const RowChunk& chunk : DivideRowsEvenly(source, std::min(all / kRowsForPlace + 1, most))) {
    if (chunk.empty()) continue;
    RETURN_IF_FAILED(reader.Open(chunk.front()));
    const SelectedRows* const rows = reader.Next();
    if (!rows || rows->Size() == 0) continue;
    double times[SelectedRows::kMost];
    rows->Gather(time.place, times);
    const std::size_t count = std::min(rows->Size(), kOfPlace);
    const double each =
        static_cast<double>(RowsIn(chunk) * rows->Size()) / static_cast<double>(rows->count * count);
    for (std::size_t i = 0; i < count; ++i) {
      const double step = time.axis->StepOf(times[i * rows->Size() / count]);
      if (!IsMissing(step)) samples.push_back({step, each});
    }
  }
  return {};
}

// Returns the first steps of `segments` segments with about equal numbers of rows, then `end`.
std::vector<double> EdgesOfSegments(std::vector<StepSample> samples, std::size_t segments, double end) {
  std::ranges::stable_sort(samples, {}, &StepSample::step);
  const double all = RowsOf(samples);
  double before = 0;
  std::vector<double> edges{0};
  for (const auto& [step, rows] : samples) {
    while (edges.size() < segments &&
           before * static_cast<double>(segments) >= all * static_cast<double>(edges.size())) {
      edges.push_back(std::clamp(step, 0.0, end - 1));
    }
    before += rows;
  }
  edges.resize(segments, end - 1);
  edges.push_back(end);
  return edges;
}

// Threads read one row chunk after another. If a chunk has many rows for each step, they aggregate these
// first; otherwise they buffer the rows. After some chunks everything is sent to the processes that own the
// segments, always in the same order, so the result doesn't depend on the number of threads.
class SegmentScan {
 public:
  SegmentScan(RequestContext& request, const SeriesQuery& itsQuery, SeriesSegments& itsSeries)
      : ccx(request), query(itsQuery), series(itsSeries) {}

  Status Run() {
    std::vector<StepSample> samples;
    const auto sample = [&] {
      RETURN_IF_FAILED(OpenVisibleRows(ccx, ccx.visible, source));
      return pool.Run(1, [&](PoolThread&) { return SampleSteps(source, time, samples); });
    };
    RETURN_IF_FAILED(Agreed(ccx, sample));
    series.owners = static_cast<std::size_t>(std::max(grid.Size() - 1, 1));
    const auto rows = static_cast<std::size_t>(grid.Sum(source.file ? source.file->LocalRows() : 0));
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      ChooseChunks(rows / series.owners);
      // If all steps take the same work, only the total number of rows matters.
      if (AreStepsAlike()) samples = {{0, RowsOf(samples)}};
      return Status();
    }));
    const std::vector<std::vector<StepSample>> ofAll = GatherLists(grid, samples);
    RETURN_IF_FAILED(Agreed(ccx, [&] { return ChooseSegments(ofAll), Status(); }));
    for (std::span<const RowChunk> rest = chunks; !rest.empty();) {
      const auto some = rest.first(std::min(ofRound, rest.size()));
      rest = rest.subspan(some.size());
      RETURN_IF_FAILED(Agreed(ccx, [&] { return RunRound(some); }));
      if (series.owners > 1) RETURN_IF_FAILED(exchange.Exchange(grid, series.Count()));
    }
    return Agreed(ccx, [&] {
      RETURN_IF_FAILED(AddReceived());
      found.clear();
      return ForSegments(
          [&](std::size_t i) { return series.IsMine(i) ? series.segments[i].Finish() : void(), Status(); });
    });
  }

 private:
  // What a row chunk contributes to the segments: buffered rows or aggregate states.
  struct Chunk {
    std::vector<BufferedRows> buffered;  // by segment; empty if rows are aggregated
    std::optional<SeriesSegment> sums;   // aggregate states of the chunk's steps, if rows are aggregated
  };

  // Adds batches of rows to a Chunk.
  struct ChunkAccumulator {
    const SegmentScan& pass;
    StepFinder& stepOf;
    Chunk& chunk;
    // Buffer for rows without a step, which are dropped.
    std::vector<char> dropped = std::vector<char>(pass.stride);

    void Add(const SelectedRows& rows) {
      double room[SelectedRows::kMost];
      RowTime rowTimes[SelectedRows::kMost];
      const std::span<const double> times = rows.Numbers(pass.time.place, room);
      for (std::size_t i = 0; i < times.size(); ++i) rowTimes[i].step = stepOf(times[i]);
      for (std::size_t i = 0; pass.query.ofEachRow && i < times.size(); ++i) {
        if (IsMissing(rowTimes[i].step)) continue;
        rowTimes[i].place = pass.time.axis->PlaceOf(times[i]);
        rowTimes[i].number = rows.GlobalRowNumber(i);
      }
      chunk.sums ? chunk.sums->Add(rows, rowTimes) : Buffer(rows, rowTimes);
    }

    void Buffer(const SelectedRows& rows, const RowTime* rowTimes) {
      std::uint32_t segments[SelectedRows::kMost];
      pass.FindSegments(rowTimes, {segments, rows.Size()});
      char* places[SelectedRows::kMost];
      const std::size_t length = pass.stride;
      const bool ofEachRow = pass.query.ofEachRow;
      for (std::size_t i = 0; i < rows.Size(); ++i) {
        char* const row =
            IsMissing(rowTimes[i].step) ? dropped.data() : chunk.buffered[segments[i]].Add(length);
        ofEachRow ? std::memcpy(row, &rowTimes[i], sizeof rowTimes[i])
                  : std::memcpy(row, &rowTimes[i].step, sizeof(double));
        places[i] = row + RowTime::Length(ofEachRow);
      }
      pass.fresh.BufferRows(rows, places);
    }
  };

  bool HasFewSums() const { return hasFewSteps && !fresh.StoresValues(); }
  bool AreStepsAlike() const { return HasFewSums() && query.gaps == Gaps::Fill; }

  // Depends on the average number of rows per process, so that all processes choose alike.
  void ChooseChunks(std::size_t rows) {
    constexpr std::size_t kUsual = 64, kFew = 16;                                              // chunks
    constexpr std::size_t kLeastRows = 1 << 12, kBufferedRows = 1 << 15, kMostRows = 1 << 18;  // per chunk
    // Minimum number of rows per step for direct aggregation: each list of values takes memory of its own.
    const double enough = steps * (fresh.StoresValues() ? 256 : 8);
    const auto countFor = [&](std::size_t most, std::size_t mostRows) {
      return std::max(std::clamp(rows / kLeastRows, std::size_t{1}, most), rows / mostRows);
    };
    const auto addsUp = [&](std::size_t count) {
      return !query.ofEachRow && static_cast<double>(rows / count) >= enough;
    };
    std::size_t count = countFor(kUsual, kMostRows);
    if (!addsUp(count) && addsUp(countFor(kFew, kMostRows))) count = countFor(kFew, kMostRows);
    hasFewSteps = addsUp(count);
    buffersRows = !hasFewSteps && fresh.MayBufferRows();
    if (buffersRows) count = countFor(kUsual, kBufferedRows);
    chunks = DivideRowsEvenly(source, count);
    rowsOfChunk = rows / count;

    // Data for other processes is copied several times, so it must fit into a cache.
    const std::size_t mostWaiting = std::size_t{series.owners > 1 ? 4u : 64u} << 20;  // bytes
    const std::size_t ofSteps = (hasFewSteps ? static_cast<std::size_t>(steps) : rowsOfChunk) *
                                (fresh.BytesPerGroup() + sizeof(WindowItem));
    const std::size_t ofValues = fresh.StoresValues() ? rowsOfChunk * sizeof(double) : 0;
    atOnce = mostWaiting / (1 + (buffersRows ? rowsOfChunk * stride : ofSteps + ofValues)) + 1;
    ofRound = atOnce;
    // Sums of few steps take no more memory for more chunks, so they are sent once.
    if (HasFewSums()) ofRound = count, atOnce = std::min(atOnce, pool.Size() * pool.Size());
    threads = rows / kLeastRows + 1;
  }

  void ChooseSegments(std::span<const std::vector<StepSample>> ofAll) {
    constexpr double kFew = 1024, kMost = 1 << 30;  // steps
    std::vector<StepSample> samples;
    for (const std::vector<StepSample>& some : ofAll) samples.insert(samples.end(), some.begin(), some.end());
    const double rows = RowsOf(samples);
    if (AreStepsAlike()) samples.clear();
    WeighSteps(samples);
    const std::size_t count = CountSegments();
    series.edges = EdgesOfSegments(std::move(samples), count, steps);
    series.each = count / series.owners;
    series.rank = static_cast<std::size_t>(grid.Rank());
    searched.assign(series.edges.begin(), series.edges.end() - 1);
    searched.resize(std::bit_ceil(count), HUGE_VAL);
    // The steps of a segment are an array unless most of them would have no rows.
    const double most = std::min(2 * rows / static_cast<double>(count) + kFew, kMost);
    for (std::size_t i = 0; i < count; ++i) {
      SeriesSegment& segment = series.segments.emplace_back(fresh, query.ofEachRow);
      const double width = series.edges[i + 1] - series.edges[i], expected = width <= most ? width : 0;
      if (HasFewSums() && series.owners > 1)
        remoteSums.emplace_back(fresh, false).ExpectSteps(series.edges[i], expected);
      if (!series.IsMine(i)) continue;
      segment.ExpectSteps(series.edges[i], expected);
      segment.ExpectRows(rows / static_cast<double>(count));
    }
  }

  // If one window contains all steps, each segment needs all values of those before it, so fewer segments are
  // less work.
  std::size_t CountSegments() const {
    constexpr std::size_t kForFewest = 64;
    const bool isOneWindow =
        query.window.kind == WindowRule::ToDate && IsInWindow(*time.axis, query.window, 0, steps - 1);
    return PartitionCount(grid, isOneWindow && fresh.StoresValues() ? kForFewest : 1);
  }

  // If the result contains all steps, each costs as much as some rows, and more if its window begins in
  // another segment.
  void WeighSteps(std::vector<StepSample>& samples) const {
    constexpr double kRowsForStep = 4, kRowsForReached = 2, kMostPlaces = 1024;
    const double places = std::min(steps, kMostPlaces), length = LongestWindow(*time.axis, query.window);
    const bool isLong =
        query.window.kind == WindowRule::Moving && length * static_cast<double>(series.owners) > steps / 2;
    for (double i = 0; i < places; ++i) {
      const double step = std::floor(i / places * steps);
      const double all = steps * (kRowsForStep + (isLong && step >= length ? kRowsForReached : 0));
      samples.push_back({step, (query.gaps == Gaps::Fill ? all : 1) / places});
    }
  }

  // Binary searches for all rows in lockstep, so that none waits for the one before.
  void FindSegments(const RowTime* rowTimes, std::span<std::uint32_t> segments) const {
    const double* const edges = searched.data();
    std::ranges::fill(segments, 0);
    for (auto half = static_cast<std::uint32_t>(searched.size() / 2); half > 0; half /= 2) {
      for (std::size_t i = 0; i < segments.size(); ++i) {
        segments[i] += half & -std::uint32_t{edges[segments[i] + half] <= rowTimes[i].step};
      }
    }
  }

  template <typename Job>
  Status ForSegments(Job job) {
    return RunJobs(pool, series.Count(), threads, job);
  }

  // Reads the chunks between two exchanges.
  Status RunRound(std::span<const RowChunk> rowChunks) {
    RETURN_IF_FAILED(AddReceived());
    exchange.out.resize(static_cast<std::size_t>(grid.Size()));
    std::vector<std::vector<std::byte>> messages(series.Count());
    for (std::size_t first = 0; source.file && first < rowChunks.size(); first += atOnce) {
      RETURN_IF_FAILED(
          ReadAndDistribute(rowChunks.subspan(first, std::min(atOnce, rowChunks.size() - first)), messages));
    }
    for (std::size_t i = 0; i < messages.size(); ++i) {
      if (!remoteSums.empty()) {
        remoteSums[i].Finish();
        remoteSums[i].Save(remoteSums[i].Items(), messages[i]);
      }
      if (!messages[i].empty()) exchange.out[i / series.each].push_back({i, std::move(messages[i])});
      if (!buffersRows || series.IsMine(i)) continue;
      for (const Chunk& chunk : found) exchange.Lend(i / series.each, i, chunk.buffered[i]);
    }
    return {};
  }

  Status ReadAndDistribute(std::span<const RowChunk> rowChunks, std::span<std::vector<std::byte>> messages) {
    found.clear();  // frees their memory for the next ones
    found = std::vector<Chunk>(rowChunks.size());
    std::atomic<std::size_t> next = 0;
    const auto read = [&](PoolThread& thread) -> Status {
      for (std::size_t i; (i = next++) < rowChunks.size();)
        RETURN_IF_FAILED(Read(thread, rowChunks[i], found[i]));
      return {};
    };
    RETURN_IF_FAILED(pool.Run(std::min(rowChunks.size(), pool.Size()), read));
    return ForSegments([&](std::size_t i) { return AddToSegment(i, messages[i]), Status(); });
  }

  Status Read(PoolThread& thread, const RowChunk& rowChunk, Chunk& chunk) {
    if (buffersRows) {
      chunk.buffered = BufferedRows::CreateMany(series.Count(), RowsIn(rowChunk), stride);
    } else {
      chunk.sums.emplace(fresh, query.ofEachRow);
    }
    if (hasFewSteps) {
      chunk.sums->ExpectSteps(0, steps);
      chunk.sums->states.Expect(rowsOfChunk / static_cast<std::size_t>(steps) * 3 / 4);
    }
    ChunkAccumulator accumulator{*this, finders.Of(thread, *time.axis), chunk};
    RETURN_IF_FAILED(AddRows(thread, readers.Of(thread, source), rowChunk, accumulator));
    if (chunk.sums) chunk.sums->Finish();
    return {};
  }

  // Adds what the chunks have for segment i to it, or writes it to the message for its owner.
  void AddToSegment(std::size_t i, std::vector<std::byte>& message) {
    SeriesSegment* const segment = series.IsMine(i)     ? &series.segments[i]
                                   : remoteSums.empty() ? nullptr
                                                        : &remoteSums[i];
    if (!segment && !buffersRows) {
      std::size_t bytes = 0;
      for (const Chunk& chunk : found) bytes += SeriesSegment::BytesOf(ItemsIn(i, chunk.sums->Items()));
      message.reserve(bytes);
    }
    for (const auto& [buffered, sums] : found) {
      if (sums) {
        const std::span<const WindowItem> items = ItemsIn(i, sums->Items());
        segment ? segment->Merge(*sums, items) : sums->Save(items, message);
      } else if (segment) {
        buffered[i].ForEach([&](const char* rows, std::size_t bytes) {
          segment->AddBuffered(std::as_bytes(std::span(rows, bytes)));
        });
      }
    }
  }
  std::span<const WindowItem> ItemsIn(std::size_t segment, std::span<const WindowItem> all) const {
    const auto at = [&](std::size_t i) {
      return std::ranges::lower_bound(all, series.edges[i], {}, &WindowItem::step);
    };
    return {segment == 0 ? all.begin() : at(segment),
            segment + 1 == series.Count() ? all.end() : at(segment + 1)};
  }

  Status AddReceived() {
    const PartitionExchange received = std::exchange(exchange, {});
    if (received.in.empty()) return {};
    return ForSegments([&](std::size_t i) -> Status {
      for (const std::span<const std::byte> message : received.in[i]) {
        if (buffersRows) series.segments[i].AddBuffered(message);
        if (!buffersRows) RETURN_IF_FAILED(series.segments[i].Merge(message));
      }
      return {};
    });
  }

  RequestContext& ccx;
  const SeriesQuery& query;
  SeriesSegments& series;
  Communicator& grid = ccx.Grid();
  ThreadPool& pool = ccx.Threads();
  const KeyColumn& time = query.Time();
  const Aggregates& fresh = query.fresh;
  const double steps = static_cast<double>(time.axis->Last()) + 1;
  const std::size_t stride = SeriesSegment::BufferedLength(fresh, query.ofEachRow);
  RowSource source;
  std::vector<RowChunk> chunks;  // the same number in each process
  std::size_t rowsOfChunk = 0;
  std::size_t atOnce = 1, ofRound = 1;  // chunks
  std::size_t threads = 1;              // number of threads that the work justifies
  bool hasFewSteps = false, buffersRows = false;
  std::vector<double> searched;  // first steps of segments, padded with infinity to a power of two
  PerThread<RowReader> readers{pool};
  PerThread<StepFinder> finders{pool};
  std::deque<SeriesSegment> remoteSums;  // by segment, if sums are sent once
  std::vector<Chunk> found;              // the last chunks, whose buffers are lent to the exchange
  PartitionExchange exchange;
};

}  // namespace

Status ScanSeriesSegments(RequestContext& ccx, const SeriesQuery& query, SeriesSegments& series) {
  return SegmentScan(ccx, query, series).Run();
}

}  // namespace zolt
