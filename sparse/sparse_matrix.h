// Sparse matrices in CSR format: terms in texts, ratings by users, items in baskets, edges of a graph.
//
//   std::vector<std::vector<SparseEntry<double>>> found;  // by row chunk: {user, item, rating}
//   SparseMatrix<double> ratings, byItem;
//   RETURN_IF_FAILED(ratings.Make(pool, found, users, items));
//   RETURN_IF_FAILED(ratings.Transpose(pool, byItem));
//   const auto [items, values] = ratings[user];
//
// Passes over the rows take an accumulator, like table scans:
//
//   struct Squares {
//     double sum = 0;
//     void Add(std::uint32_t user, const SparseRow<double>& row) {
//       for (const double rating : row.values) sum += rating * rating;
//     }
//     void Merge(const Squares& other) { sum += other.sum; }
//   };
//   RETURN_IF_FAILED(ratings.Run(pool, squares));
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <numeric>
#include <span>
#include <type_traits>
#include <utility>
#include <vector>

#include "host/api/interruption.h"
#include "runtime/process/memory_cache.h"
#include "scan/chunks.h"
#include "threads/pool.h"

namespace zolt {

// The value type of matrices that only store which entries exist.
struct NoValue {
  NoValue& operator+=(const NoValue&) { return *this; }
};

// An entry of a matrix that is being built.
template <typename Value>
struct SparseEntry {
  std::uint32_t row, column;
  [[no_unique_address]] Value value;
};

// All entries of a row.
template <typename Value>
struct SparseRow {
  std::span<const std::uint32_t> columns;  // ascending
  std::span<const Value> values;           // of these columns; empty for NoValue

  // The entries with columns from `begin` to below `end`.
  SparseRow Between(std::uint32_t begin, std::uint32_t end) const {
    const auto first = static_cast<std::size_t>(std::ranges::lower_bound(columns, begin) - columns.begin());
    const auto size =
        static_cast<std::size_t>(std::ranges::lower_bound(columns, end) - columns.begin()) - first;
    return {columns.subspan(first, size), values.empty() ? values : values.subspan(first, size)};
  }
};

// Splits rows into chunks with about the same number of entries; returns the begin of each chunk, then the
// end. `begins` contains the index of each row's first entry, then the number of entries.
std::vector<std::uint32_t> SplitEvenly(std::span<const std::size_t> begins, std::size_t maxChunks = 256);

// Ranges of rows for partitioning unsorted entries.
class RowRanges {
 public:
  explicit RowRanges(std::uint32_t rows)
      : shift(std::max(static_cast<int>(std::bit_width(rows)) - kBits, 0)),
        count((std::size_t{rows} >> shift) + 1) {}

  std::size_t Size() const { return count; }
  std::size_t Of(std::uint32_t row) const { return row >> shift; }
  std::size_t FirstOf(std::size_t range) const { return range << shift; }

 private:
  static constexpr int kBits = 10;  // so few that a processor can write to all of them alternately

  int shift;
  std::size_t count;
};

// Deleter for AreaArray.
struct FreeArray {
  std::size_t bytes;
  void operator()(void* items) const { FreeListMemory(items, bytes); }
};
// An uninitialized array. Large ones use huge pages and are recycled by a free list. Callers must check the
// memory limit before.
template <typename Item>
using AreaArray = std::unique_ptr<Item[], FreeArray>;
template <typename Item>
AreaArray<Item> MakeArray(std::size_t count) {
  return {static_cast<Item*>(AllocateListMemory(count * sizeof(Item))), {count * sizeof(Item)}};
}

// Entries partitioned by ranges of rows; those of the same position keep their order. The original lists
// aren't needed afterwards.
template <typename Value>
struct EntriesInRanges {
  using Entry = SparseEntry<Value>;

  explicit EntriesInRanges(std::uint32_t itsRows) : rows(itsRows), ranges(itsRows) {}

  // Partitions the entries of some lists. Ignores entries outside the matrix, such as those of keys without a
  // number.
  template <typename Lists>
  Status Sort(ThreadPool& pool, const Lists& lists, std::uint32_t columns);

  std::uint32_t rows;
  RowRanges ranges;                  // each is processed by a single thread later
  std::vector<std::size_t> edges{};  // begin of each range, then the end
  AreaArray<Entry> all{};
};

template <typename Value = double>
class SparseMatrix {
  static_assert(std::is_trivially_copyable_v<Value>);

 public:
  using Entry = SparseEntry<Value>;

  std::uint32_t Rows() const { return static_cast<std::uint32_t>(begins.size() - 1); }
  std::uint32_t Columns() const { return columnCount; }
  std::size_t Entries() const { return begins.back(); }
  std::size_t BeginOf(std::uint32_t row) const { return begins[row]; }  // index among all entries
  SparseRow<Value> operator[](std::uint32_t row) const {
    const std::size_t begin = begins[row], size = begins[row + 1] - begin;
    const std::span<const std::uint32_t> its(columns.get() + begin, size);
    if constexpr (!kHasValues) return {its, {}};
    return {its, {values.get() + begin, size}};
  }

  // The entries of all rows, concatenated.
  SparseRow<Value> All() const {
    return {{columns.get(), Entries()}, {values.get(), kHasValues ? Entries() : 0}};
  }

  // Prefetches a row, for non-sequential access.
  void Prefetch(std::uint32_t row) const { __builtin_prefetch(columns.get() + begins[row]); }
  // The same for reading rows from their end: prefetches the row needed soon and the index of a later one.
  // The hardware prefetcher starts only after several cache misses.
  void FetchEnd(std::uint32_t soon, std::uint32_t later) const {
    constexpr std::size_t kMost = 64, kLine = 8;  // in entries: maximum, and size of a cache line
    __builtin_prefetch(&begins[later + 1]);
    const std::size_t end = begins[soon + 1], count = std::min(end - begins[soon], kMost);
    for (std::size_t back = 0; back <= count; back += kLine) {
      __builtin_prefetch(columns.get() + (end - back));
      if constexpr (kHasValues) __builtin_prefetch(values.get() + (end - back));
    }
  }

  // Builds the matrix from entries in any order. Ignores entries outside the matrix, such as those of keys
  // without a number. `merge(value, next)` combines entries of the same position, in the order of the lists;
  // if it returns false, both entries remain.
  template <typename Merge, typename Lists = std::span<const std::vector<Entry>>>
  Status Make(ThreadPool& pool, const Lists& lists, std::uint32_t rows, std::uint32_t itsColumns,
              Merge merge) {
    EntriesInRanges<Value> entries(rows);
    RETURN_IF_FAILED(entries.Sort(pool, lists, itsColumns));
    return Make(pool, entries, itsColumns, merge);
  }
  // The same from partitioned entries, whose order is lost.
  template <typename Merge>
  Status Make(ThreadPool& pool, const EntriesInRanges<Value>& entries, std::uint32_t itsColumns, Merge merge);
  // Sums up entries of the same position.
  Status Make(ThreadPool& pool, std::span<const std::vector<Entry>> lists, std::uint32_t rows,
              std::uint32_t itsColumns) {
    return Make(pool, lists, rows, itsColumns, [](Value& sum, const Value& next) { sum += next; });
  }

  // Direct access to all entries, for writing.
  struct Room {
    std::span<std::uint32_t> columns;
    std::span<Value> values;

    void Put(std::size_t place, std::uint32_t column, [[maybe_unused]] const Value& value) const {
      columns[place] = column;
      if constexpr (kHasValues) values[place] = value;
    }
    void Put(std::size_t place, const SparseRow<Value>& some) const {
      std::ranges::copy(some.columns, columns.data() + place);
      if constexpr (kHasValues) std::ranges::copy(some.values, values.data() + place);
    }
  };
  // Allocates the entries of rows that begin at `itsBegins`, which also contains the end; the caller then
  // writes them. Reuses the previous memory of the matrix.
  Room Shape(AreaVector<std::size_t> itsBegins, std::uint32_t itsColumns);

  // Transposes the matrix with little additional memory. The columns of the result begin with the number
  // `first`. Rows of the result for which isWanted(row) is false are empty.
  template <typename IsWanted>
  Status Transpose(ThreadPool& pool, SparseMatrix& made, std::uint32_t first, IsWanted isWanted) const;
  Status Transpose(ThreadPool& pool, SparseMatrix& made, std::uint32_t first = 0) const {
    return Transpose(pool, made, first, [](std::uint32_t) { return true; });
  }

  // Runs a pass over the rows. The result doesn't depend on the number of threads.
  template <typename Accumulator>
  Status Run(ThreadPool& pool, Accumulator& total) const {
    const std::vector<std::uint32_t> chunks = Cut();
    return RunChunks(pool, chunks.size() - 1, total,
                     [&](PoolThread& thread, std::size_t chunk, Accumulator& part) -> Status {
                       for (std::uint32_t row = chunks[chunk]; row < chunks[chunk + 1]; ++row) {
                         if (row % kRowsPerCheck == 0 && thread.MustStop()) return {};
                         part.Add(row, (*this)[row]);
                       }
                       return {};
                     });
  }
  // Calls use(number, row) for each row, on all threads.
  template <typename Use>
  Status ForEachRow(ThreadPool& pool, Use use) const {
    struct Each {
      const Use& use;
      void Add(std::uint32_t number, const SparseRow<Value>& row) { use(number, row); }
      void Merge(const Each&) {}
    } each{use};
    return Run(pool, each);
  }

  // Calls use(number, columns, values) for each row; it may change the values.
  template <typename Use>
  Status ChangeEachRow(ThreadPool& pool, Use use) {
    return ForEachRow(pool, [&](std::uint32_t number, const SparseRow<Value>& row) {
      use(number, row.columns, std::span(values.get() + begins[number], row.values.size()));
    });
  }
  void Copy(SparseMatrix& made) const { made.Shape(begins, columnCount).Put(0, All()); }

  // Splits the rows into chunks for a pass; see SplitEvenly.
  std::vector<std::uint32_t> Cut(std::size_t maxChunks = 256) const { return SplitEvenly(begins, maxChunks); }

 private:
  static constexpr bool kHasValues = !std::is_empty_v<Value>;
  static constexpr std::uint32_t kRowsPerCheck = 1024;

  template <typename Merge>
  static bool Join(Merge& merge, Value& value, const Value& next) {
    if constexpr (!std::is_void_v<decltype(merge(value, next))>) return merge(value, next);
    merge(value, next);
    return true;
  }
  Room Places() const { return {{columns.get(), Entries()}, {values.get(), kHasValues ? Entries() : 0}}; }
  // Sorts the entries of the rows from `first` to below `end` and merges those of the same position. The rows
  // have space from `place` on; `sizes[row + 1]` returns how much of it a row uses.
  template <typename Merge>
  void FillRows(std::size_t first, std::size_t end, std::size_t place, std::span<Entry> its, Merge& merge,
                AreaVector<std::size_t>& sizes);
  // Removes the gaps left by merged entries, and frees their memory if it is large.
  void CloseGaps(AreaVector<std::size_t> sizes);
  // Stable LSD radix sort by column, independent of the lengths of rows. Uses both buffers and returns the
  // one with the result.
  std::span<Entry> SortByColumns(std::span<Entry> entries, std::span<Entry> other) const;

  std::uint32_t columnCount = 0;
  AreaVector<std::size_t> begins{0};  // begin of each row, then the end
  AreaArray<std::uint32_t> columns;
  AreaArray<Value> values;
  std::size_t capacity = 0;  // of both arrays, if allocated
};

template <typename Value>
typename SparseMatrix<Value>::Room SparseMatrix<Value>::Shape(AreaVector<std::size_t> itsBegins,
                                                              std::uint32_t itsColumns) {
  const std::size_t count = itsBegins.back(), valueCount = kHasValues ? count : 0;
  if (!columns || count > capacity) {
    *this = {};
    CheckInterruption(count * (sizeof(std::uint32_t) + sizeof(Value)));
    values = MakeArray<Value>(valueCount);
    columns = MakeArray<std::uint32_t>(count);
    capacity = count;
  }
  columnCount = itsColumns;
  begins = std::move(itsBegins);
  return {{columns.get(), count}, {values.get(), valueCount}};
}

template <typename Value>
template <typename Merge>
Status SparseMatrix<Value>::Make(ThreadPool& pool, const EntriesInRanges<Value>& entries,
                                 std::uint32_t itsColumns, Merge merge) {
  const std::vector<std::size_t>& edges = entries.edges;
  AreaVector<std::size_t> ends(std::size_t{entries.rows} + 1), sizes(ends.size());
  ends.back() = edges.back();  // number of unmerged entries
  (void)Shape(std::move(ends), itsColumns);
  const RowRanges& ranges = entries.ranges;
  RETURN_IF_FAILED(RunJobs(pool, ranges.Size(), edges.back() / 4096, [&](std::size_t range) {
    const std::span its(&entries.all[edges[range]], edges[range + 1] - edges[range]);
    FillRows(ranges.FirstOf(range), ranges.FirstOf(range + 1), edges[range], its, merge, sizes);
    return Status();
  }));
  CloseGaps(std::move(sizes));
  return {};
}

template <typename Value>
template <typename Merge>
void SparseMatrix<Value>::FillRows(std::size_t first, std::size_t end, std::size_t place,
                                   std::span<Entry> its, Merge& merge, AreaVector<std::size_t>& sizes) {
  for (const Entry& entry : its) ++begins[entry.row];
  for (std::size_t row = first; row < std::min<std::size_t>(end, Rows()); ++row) {
    place += std::exchange(begins[row], place);
  }
  const Room room = Places();
  const AreaArray<Entry> other = MakeArray<Entry>(its.size());
  for (const auto& [row, column, value] : SortByColumns(its, {other.get(), its.size()})) {
    std::size_t& size = sizes[row + 1];
    const std::size_t next = begins[row] + size;
    Value none{};
    const bool isSame = size > 0 && columns[next - 1] == column;
    if (isSame && Join(merge, kHasValues ? values[next - 1] : none, value)) continue;
    room.Put(next, column, value);
    ++size;
  }
}

template <typename Value>
void SparseMatrix<Value>::CloseGaps(AreaVector<std::size_t> sizes) {
  std::partial_sum(sizes.begin(), sizes.end(), sizes.begin());
  const AreaVector<std::size_t>& ends = sizes;
  const Room room = Places();
  for (std::uint32_t row = 0; row < Rows() && ends.back() < Entries(); ++row) {
    if (ends[row] == begins[row]) continue;
    const auto [its, itsValues] = (*this)[row];
    const std::size_t size = ends[row + 1] - ends[row];
    room.Put(ends[row], {its.first(size), itsValues.first(kHasValues ? size : 0)});
  }
  const bool areFew = ends.back() < Entries() / 2;
  begins = std::move(sizes);
  if (!areFew) return;
  SparseMatrix exact;
  Copy(exact);
  *this = std::move(exact);
}

template <typename Value>
std::span<SparseEntry<Value>> SparseMatrix<Value>::SortByColumns(std::span<Entry> entries,
                                                                 std::span<Entry> other) const {
  constexpr int kBits = 8;
  constexpr std::size_t kFew = 64;  // too few for a radix sort
  if (entries.size() <= kFew) return std::ranges::stable_sort(entries, {}, &Entry::column), entries;
  for (int shift = 0; std::uint64_t{columnCount} >> shift > 0; shift += kBits) {
    const auto digitOf = [shift](const Entry& entry) { return entry.column >> shift & ((1u << kBits) - 1); };
    std::array<std::size_t, (1u << kBits) + 1> next{};
    for (const Entry& entry : entries) ++next[digitOf(entry) + 1];
    std::partial_sum(next.begin(), next.end(), next.begin());
    for (const Entry& entry : entries) other[next[digitOf(entry)]++] = entry;
    std::swap(entries, other);
  }
  return entries;
}

template <typename Value>
template <typename IsWanted>
Status SparseMatrix<Value>::Transpose(ThreadPool& pool, SparseMatrix& made, std::uint32_t first,
                                      IsWanted isWanted) const {
  // Average number of entries per chunk and column.
  constexpr std::size_t kMaxChunks = 32, kWorthCounting = 4;
  const std::size_t wanted = Entries() / kWorthCounting / std::max<std::size_t>(columnCount, 1);
  const std::vector<std::uint32_t> cuts = Cut(std::clamp(wanted, std::size_t{1}, kMaxChunks));
  const std::size_t chunks = cuts.size() - 1;

  AreaVector<std::uint32_t> places(chunks * columnCount);  // position of each chunk in each column
  const auto placesOf = [&](std::size_t chunk) { return places.data() + chunk * columnCount; };
  RETURN_IF_FAILED(RunJobs(pool, chunks, chunks, [&](std::size_t chunk) {
    std::uint32_t* const its = placesOf(chunk);
    for (std::size_t i = begins[cuts[chunk]]; i < begins[cuts[chunk + 1]]; ++i) ++its[columns[i]];
    return Status();
  }));
  AreaVector<std::size_t> ends(std::size_t{columnCount} + 1);
  for (std::uint32_t column = 0; column < columnCount; ++column) {
    std::uint32_t count = 0;
    for (std::size_t chunk = 0; chunk < chunks; ++chunk)
      count += std::exchange(placesOf(chunk)[column], count);
    ends[column + 1] = ends[column] + (isWanted(column) ? count : 0);
  }
  const Room room = made.Shape(ends, first + Rows());
  return RunJobs(pool, chunks, chunks, [&](std::size_t chunk) {
    std::uint32_t* const its = placesOf(chunk);
    for (std::uint32_t row = cuts[chunk]; row < cuts[chunk + 1]; ++row) {
      for (std::size_t i = begins[row]; i < begins[row + 1]; ++i) {
        if (!isWanted(columns[i])) continue;
        const std::size_t place = ends[columns[i]] + its[columns[i]]++;
        room.columns[place] = first + row;
        if constexpr (kHasValues) room.values[place] = values[i];
      }
    }
    return Status();
  });
}

template <typename Value>
template <typename Lists>
Status EntriesInRanges<Value>::Sort(ThreadPool& pool, const Lists& lists, std::uint32_t columns) {
  const auto visit = [&](std::size_t list, auto use) {
    for (const Entry& entry : lists[list]) {
      if (entry.row < rows && entry.column < columns) use(entry);
    }
  };
  // Position of each list's entries in each range.
  std::vector<std::vector<std::size_t>> places(lists.size());
  RETURN_IF_FAILED(RunJobs(pool, lists.size(), lists.size(), [&](std::size_t list) {
    places[list].resize(ranges.Size());
    visit(list, [&, counts = places[list].data()](const Entry& entry) { ++counts[ranges.Of(entry.row)]; });
    return Status();
  }));
  edges = {0};
  for (std::size_t range = 0; range < ranges.Size(); ++range) {
    std::size_t count = edges.back();
    for (std::vector<std::size_t>& its : places) count += std::exchange(its[range], count);
    edges.push_back(count);
  }
  CheckInterruption(edges.back() * sizeof(Entry));
  all = MakeArray<Entry>(edges.back());
  return RunJobs(pool, lists.size(), lists.size(), [&](std::size_t list) {
    visit(list,
          [&, next = places[list].data()](const Entry& entry) { all[next[ranges.Of(entry.row)]++] = entry; });
    return Status();
  });
}

}  // namespace zolt
