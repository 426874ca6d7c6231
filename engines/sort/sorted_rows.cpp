// An order over several processes without exchanging rows or keys: each process has its own rows sorted, and
// the boundaries of a window in each of them are found by comparing a few keys.
#include <algorithm>
#include <atomic>
#include <numeric>
#include <string>

#include "engines/sort/sort.h"
#include "scan/row_lookup.h"

namespace zolt {
namespace {

// The rows in the order of a sort key.
class SortedRows final : public OrderedRows {
 public:
  SortedRows(RequestContext& request, const RowSource& rowSource, const RowSource& itsKeySource,
             std::shared_ptr<const SortKey> sortKey, std::shared_ptr<const RowNumbers> sorted,
             CopiedRows copiedRows)
      : grid(request.Grid()),
        pool(request.Threads()),
        source(rowSource),
        keySource(itsKeySource),
        key(std::move(sortKey)),
        rows(std::move(sorted)),
        copies(std::move(copiedRows)),
        keyLookup(keySource),
        lookups(pool),
        known(static_cast<std::size_t>(grid.Size())) {
    Join(grid, GatherOverGrid(grid, std::int64_t{std::ssize(*rows)}));
    if (grid.Size() > 1) keyLength = key->ValueBytes() + sizeof(std::uint64_t);
    // The rows of a window can be in any block, so each window decompresses all of them.
    constexpr std::size_t kWorthUnpacking = std::size_t{32} << 20;
    if (grid.Maximum(HasPacked()) != 0) windowBytes = kWorthUnpacking;
  }

  std::int64_t CountAmong(std::int64_t count) override;
  Status Read(std::int64_t begin, std::int64_t end, const RecordLayout& records, RecordBatch& batch) override;

 private:
  bool HasPacked() const {
    const auto isPacked = [](const TableFile::Place& place) { return place.block->IsStream(); };
    return source.file && std::ranges::any_of(source.file->Blocks(), isPacked);
  }

  using Counts = std::vector<std::int64_t>;  // number of rows by process

  void WriteKey(std::int64_t number, const char* row, const char* computed, std::string& its) const;
  // Returns the key of a row, by its position among the rows of this process.
  std::string KeyAt(std::int64_t place);
  // Counts the rows of this process from `low` to `high` whose key is less than `other`, or equal to it if
  // `orSame` is set.
  std::int64_t CountBefore(const std::string& other, bool orSame, std::int64_t low, std::int64_t high);
  std::vector<std::size_t> CutPlaces(std::span<const std::int64_t> wanted,
                                     std::vector<std::uint32_t>& places) const;

  Communicator& grid;
  ThreadPool& pool;
  const RowSource source, keySource;
  const std::shared_ptr<const SortKey> key;
  const std::shared_ptr<const RowNumbers> rows;
  const CopiedRows copies;
  RowLookup keyLookup;
  // The row readers of a thread.
  struct Lookups {
    Lookups(const RowSource& source, const RowSource& keySource) : row(source), key(keySource) {}
    RowLookup row, key;
  };
  PerThread<Lookups> lookups;
  std::vector<std::string> keys;
  Status failure;  // of a step between two collective calls, to be reported by the next one that returns a
                   // status
  Counts known;    // how many of the first rows each process had at the last call of CountAmong
};

// Appends the row number, so that rows with equal keys are in table order.
void SortedRows::WriteKey(std::int64_t number, const char* row, const char* computed,
                          std::string& its) const {
  key->Write(row, computed, its);
  const std::int64_t among = copies.file ? copies.numbers[static_cast<std::size_t>(number)]
                                         : keySource.file->GlobalRowNumber(number);
  const std::uint64_t word = __builtin_bswap64(static_cast<std::uint64_t>(among));
  its.append(reinterpret_cast<const char*>(&word), sizeof word);
}

std::string SortedRows::KeyAt(std::int64_t place) {
  std::string found;
  const char *row, *computed;
  const std::int64_t number = (*rows)[static_cast<std::size_t>(place)];
  const Status status = keyLookup.Find(number, row, computed);
  KeepFirst(failure, status);
  if (status.Ok()) WriteKey(number, row, computed, found);
  return found;
}

std::int64_t SortedRows::CountBefore(const std::string& other, bool orSame, std::int64_t low,
                                     std::int64_t high) {
  while (low < high) {
    const std::int64_t middle = std::midpoint(low, high);
    const int order = KeyAt(middle).compare(other);
    if (order < 0 || (order == 0 && orSame)) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return low;
}

// Distributed selection: repeatedly compares with a pivot from the widest interval. All processes count their
// rows before the pivot, which narrows the intervals.
std::int64_t SortedRows::CountAmong(std::int64_t count) {
  if (grid.Size() == 1) return count;
  const auto self = static_cast<std::size_t>(grid.Rank());
  count = std::min(count, Total());
  const std::int64_t more = count - std::accumulate(known.begin(), known.end(), std::int64_t{0});
  Counts low = more >= 0 ? known : Counts(known.size()), high = counts;
  if (more >= 0) {
    for (std::size_t i = 0; i < high.size(); ++i) high[i] = std::min(high[i], low[i] + more);
  }
  for (;;) {
    std::size_t widest = 0;
    for (std::size_t i = 1; i < low.size(); ++i) {
      if (high[i] - low[i] > high[widest] - low[widest]) widest = i;
    }
    if (low[widest] == high[widest]) break;
    const std::int64_t middle = std::midpoint(low[widest], high[widest]);
    std::string pivot = self == widest ? KeyAt(middle) : std::string();
    BroadcastWhole(grid, static_cast<int>(widest), pivot);
    const std::int64_t mine =
        self == widest ? middle : CountBefore(pivot, self < widest, low[self], high[self]);
    const Counts before = GatherOverGrid(grid, mine);
    if (std::accumulate(before.begin(), before.end(), std::int64_t{0}) < count) {
      low = before;
      ++low[widest];
    } else {
      high = before;
    }
  }
  known = low;
  return known[self];
}

// Divides positions into jobs for threads. In compressed blocks they are sorted and divided at block
// boundaries, so that each block is decompressed once.
std::vector<std::size_t> SortedRows::CutPlaces(std::span<const std::int64_t> wanted,
                                               std::vector<std::uint32_t>& places) const {
  constexpr std::size_t kStep = 512;
  std::vector<std::size_t> ends;
  if (places.empty()) return ends;
  const std::span blocks = source.file->Blocks();
  if (!HasPacked()) {
    for (std::size_t end = kStep; end < places.size(); end += kStep) ends.push_back(end);
  } else {
    const auto number = [&](std::uint32_t place) { return wanted[place]; };
    std::ranges::sort(places, {}, number);
    for (const TableFile::Place& block : blocks.subspan(1)) {
      const auto end = std::ranges::lower_bound(places, block.firstRow, {}, number) - places.begin();
      if (end > 0 && (ends.empty() || static_cast<std::size_t>(end) > ends.back())) {
        ends.push_back(static_cast<std::size_t>(end));
      }
    }
  }
  if (ends.empty() || ends.back() < places.size()) ends.push_back(places.size());
  return ends;
}

Status SortedRows::Read(std::int64_t begin, std::int64_t end, const RecordLayout& records,
                        RecordBatch& batch) {
  RETURN_IF_FAILED(failure);
  const std::span wanted =
      std::span(*rows).subspan(static_cast<std::size_t>(begin), static_cast<std::size_t>(end - begin));
  std::vector<std::uint32_t> places(wanted.size());
  std::iota(places.begin(), places.end(), 0u);
  const std::vector<std::size_t> ends = CutPlaces(wanted, places);
  const bool needsKeys = grid.Size() > 1;
  batch.records.resize(wanted.size() * records.Length());
  keys.resize(needsKeys ? wanted.size() : 0);

  std::atomic<std::size_t> next = 0;
  const auto task = [&](PoolThread& thread) -> Status {
    Lookups& find = lookups.Of(thread, source, keySource);
    for (std::size_t i; (i = next++) < ends.size() && !thread.MustStop();) {
      const std::size_t first = i == 0 ? 0 : ends[i - 1];
      for (const std::uint32_t place : std::span(places).subspan(first, ends[i] - first)) {
        const char *row, *computed;
        RETURN_IF_FAILED(find.row.Find(wanted[place], row, computed));
        records.Write(row, computed, batch.records.data() + place * records.Length());
        if (!needsKeys) continue;
        RETURN_IF_FAILED(find.key.Find(wanted[place], row, computed));
        keys[place].clear();
        WriteKey(wanted[place], row, computed, keys[place]);
      }
    }
    return {};
  };
  RETURN_IF_FAILED(pool.Run(std::clamp(ends.size(), std::size_t{1}, pool.Size()), task));
  batch.keys.clear();
  batch.keyEnds.clear();
  for (const std::string& each : keys) {
    batch.keys += each;
    batch.keyEnds.push_back(static_cast<std::uint32_t>(batch.keys.size()));
  }
  return {};
}

}  // namespace

std::unique_ptr<OrderedRows> JoinSortedRows(RequestContext& ccx, const RowSource& source,
                                            const RowSource& keySource, std::shared_ptr<const SortKey> key,
                                            std::shared_ptr<const RowNumbers> rows, CopiedRows copies) {
  return std::make_unique<SortedRows>(ccx, source, keySource, std::move(key), std::move(rows),
                                      std::move(copies));
}

}  // namespace zolt
