// Table order is the order of row numbers. Each process has its own rows in that order.
#include <algorithm>
#include <atomic>
#include <optional>

#include "engines/sort/ordered_rows.h"
#include "scan/row_reader.h"
#include "scan/visible_rows.h"
#include "tables/row_ranges.h"
#include "threads/pool.h"

namespace zolt {
namespace {

constexpr std::int64_t kMostRows = 4096;

// A range of rows in a block, and the number of them that the request sees.
struct OrderedRowRange {
  BlockRowRange run;
  std::int64_t first = 0;  // number of the first visible row among those of the process
  std::int64_t count = 0;

  // In a range where every row is visible, steps in visible rows equal steps in the block, so
  // ReadChunk can skip rows by adding.
  bool IsWhole() const { return count == run.end - run.begin; }
};

// The rows in the order of the table.
class TableOrder final : public OrderedRows {
 public:
  // Without a file there are no ranges, so the process counts no rows but can still take part in
  // Join. The ranges point at entries of Blocks(), which must stay in place as long as this object
  // is used.
  TableOrder(RequestContext& request, const RowSource& rows)
      : pool(request.Threads()), rank(request.Grid().Rank()), source(rows), readers(pool) {
    if (!source.file) return;
    for (const TableFile::Place& place : source.file->Blocks()) {
      for (std::int64_t begin = 0; begin < place.block->rows; begin += kMostRows) {
        chunks.push_back({{&place, begin, std::min(begin + kMostRows, place.block->rows)}});
      }
    }
  }

  Status CountRows(std::int64_t most);
  void Join(Communicator& grid);

  std::int64_t CountAmong(std::int64_t count) override;
  std::vector<RowSequence> OwnersInOrder(std::int64_t begin, std::int64_t end) const override;
  Status Read(std::int64_t begin, std::int64_t end, const RecordLayout& records, RecordBatch& batch) override;

 private:
  // Threads take ranges from a shared counter, so ranges may finish in any order. `visit` may
  // therefore change only its own range, or memory that no other range touches.
  template <typename Visit>
  Status ForEach(std::span<OrderedRowRange> some, Visit visit);
  Status Count(PoolThread& thread, OrderedRowRange& chunk);
  Status ReadChunk(RowReader& reader, const OrderedRowRange& chunk, std::int64_t begin, std::int64_t end,
                   const RecordLayout& records, char* target) const;

  ThreadPool& pool;
  const int rank;
  const RowSource source;
  PerThread<RowReader> readers;
  std::vector<OrderedRowRange> chunks;
  std::int64_t mine = 0;              // number of visible rows of this process
  std::vector<PlacedRowRange> order;  // of the rows of all processes
};

template <typename Visit>
Status TableOrder::ForEach(std::span<OrderedRowRange> some, Visit visit) {
  std::atomic<std::size_t> next = 0;
  const auto task = [&](PoolThread& thread) -> Status {
    for (std::size_t i; (i = next++) < some.size() && !thread.MustStop();) {
      RETURN_IF_FAILED(visit(thread, some[i]));
    }
    return {};
  };
  return some.empty() ? Status() : pool.Run(std::min(some.size(), pool.Size()), task);
}

// Many requests need only the first rows, so the pass reads one range, then twice as many each time.
Status TableOrder::CountRows(std::int64_t most) {
  std::size_t done = 0;
  // With `most` at 5000 and ranges of 4096 visible rows, the first pass counts one range, the
  // second two more, and the loop ends with 12288 rows.
  for (std::size_t step = 1; done < chunks.size() && mine < most; step *= 2) {
    const std::span some = std::span(chunks).subspan(done, std::min(step, chunks.size() - done));
    RETURN_IF_FAILED(
        ForEach(some, [&](PoolThread& thread, OrderedRowRange& chunk) { return Count(thread, chunk); }));
    // Done after the pass and in one thread, because each number depends on the counts before it:
    // counts of 10, 0 and 5 give 0, 10 and 10.
    for (OrderedRowRange& chunk : some) chunk.first = std::exchange(mine, mine + chunk.count);
    done += some.size();
  }
  // Uncounted ranges have no valid `first`. Dropping them leaves the first `most` rows of the
  // whole order correct, since a process drops ranges only behind at least `most` visible rows of
  // its own.
  chunks.resize(done);
  return {};
}

Status TableOrder::Count(PoolThread& thread, OrderedRowRange& chunk) {
  if (!source.where && !chunk.run.place->marks) {
    chunk.count = chunk.run.end - chunk.run.begin;
    return {};
  }
  RowReader& reader = readers.Of(thread, source);
  RETURN_IF_FAILED(reader.Open(chunk.run));
  while (const SelectedRows* rows = reader.Next()) chunk.count += static_cast<std::int64_t>(rows->Size());
  return {};
}

void TableOrder::Join(Communicator& grid) {
  std::vector<ProcessRowRange> rowRanges;
  for (const auto& [run, first, count] : chunks) {
    AddRowRange(rowRanges, run.place->NumbersOf(run.begin, run.end), count);
  }
  order = OrderRowRanges(grid, rowRanges);
  std::vector<std::int64_t> ofProcesses(static_cast<std::size_t>(grid.Size()));
  for (const PlacedRowRange& rowRange : order) {
    ofProcesses[static_cast<std::size_t>(rowRange.owner)] += rowRange.rows;
  }
  OrderedRows::Join(grid, std::move(ofProcesses));
}

std::int64_t TableOrder::CountAmong(std::int64_t count) {
  std::int64_t found = 0;
  for (const PlacedRowRange& rowRange : order) {
    // If this process owns rows 0 to 30 and 50 to 55 of the order, a count of 52 finds 30 + 2 =
    // 32. The clamp gives 0 for ranges that begin behind the count.
    if (rowRange.owner == rank) found += std::clamp(count - rowRange.first, std::int64_t{0}, rowRange.rows);
  }
  return found;
}

std::vector<RowSequence> TableOrder::OwnersInOrder(std::int64_t begin, std::int64_t end) const {
  std::vector<RowSequence> owners;
  // The range before the first one that starts behind `begin` is the one that can hold `begin`.
  // This needs `order` sorted by `first`.
  auto next = std::ranges::upper_bound(order, begin, {}, &PlacedRowRange::first);
  if (next != order.begin()) --next;
  for (; next != order.end() && next->first < end; ++next) {
    const std::int64_t rows = std::min(next->first + next->rows, end) - std::max(next->first, begin);
    // Ranges without visible rows are left out, as is a range that ends before `begin`.
    if (rows > 0) owners.push_back({next->owner, rows});
  }
  return owners;
}

Status TableOrder::Read(std::int64_t begin, std::int64_t end, const RecordLayout& records,
                        RecordBatch& batch) {
  batch.records.resize(static_cast<std::size_t>(end - begin) * records.Length());
  // Must come before the search: a process without ranges would otherwise step back from the start
  // of an empty vector.
  if (begin == end) return {};
  // Of several ranges with the same `first`, this takes the last, and those before it are empty.
  // With firsts 0, 10, 10 and 15, rows 12 to 20 need the third and fourth ranges.
  const auto first = std::ranges::upper_bound(chunks, begin, {}, &OrderedRowRange::first) - 1;
  const auto last = std::ranges::lower_bound(chunks, end, {}, &OrderedRowRange::first);
  return ForEach({first, last}, [&](PoolThread& thread, const OrderedRowRange& chunk) {
    return ReadChunk(readers.Of(thread, source), chunk, begin, end, records, batch.records.data());
  });
}

Status TableOrder::ReadChunk(RowReader& reader, const OrderedRowRange& chunk, std::int64_t begin,
                             std::int64_t end, const RecordLayout& records, char* target) const {
  BlockRowRange run = chunk.run;
  std::int64_t at = chunk.first;
  // A range starting at 4096 that is read from 5000 skips 904 rows unread. If some rows are
  // hidden, their places are unknown, so the loop below reads and counts from the start.
  if (chunk.IsWhole() && at < begin) {
    run.begin += begin - at;
    at = begin;
  }
  RETURN_IF_FAILED(reader.Open(run));
  while (at < end) {
    const SelectedRows* const rows = reader.Next();
    if (!rows) break;
    const auto size = static_cast<std::int64_t>(rows->Size());
    // With `at` 10, `begin` 12, `end` 20 and 5 rows, rows 2 to 4 go to places 0 to 2 of the
    // target.
    for (std::int64_t i = std::max(begin - at, std::int64_t{0}); i < std::min(size, end - at); ++i) {
      const auto row = static_cast<std::size_t>(i), place = static_cast<std::size_t>(at + i - begin);
      records.Write(rows->Row(row), rows->Computed(row), target + place * records.Length());
    }
    at += size;
  }
  return {};
}

}  // namespace

Status FindTableOrder(RequestContext& ccx, const VisibleTable& visible, std::int64_t most,
                      std::unique_ptr<OrderedRows>& rows) {
  std::unique_ptr<TableOrder> found;
  const Status status = Agreed(ccx, [&] {
    RowSource source;
    RETURN_IF_FAILED(OpenVisibleRows(ccx, visible, source));
    found = std::make_unique<TableOrder>(ccx, source);
    return found->CountRows(most);
  });
  RETURN_IF_FAILED(status);
  // Join needs all processes, so it follows the common status. `rows` is set last and keeps its
  // old value on failure.
  found->Join(ccx.Grid());
  rows = std::move(found);
  return {};
}

}  // namespace zolt
