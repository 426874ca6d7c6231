// Numbers for pairs of keys, of which most have none: terms in texts, ratings by users, items in baskets,
// edges of a graph. Rows are compressed (CSR).
//
//   std::vector<std::vector<SparseEntry<double>>> found;  // by pieces of the rows: {user, item, rating}
//   SparseMatrix<double> ratings, byItem;
//   RETURN_IF_FAILED(ratings.Make(pool, found, users, items));
//   RETURN_IF_FAILED(ratings.Transpose(pool, byItem));
//   const auto [items, values] = ratings[user];
//
// Passes over the rows take an accumulator, as scans do:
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
#include "runtime/process/heap.h"
#include "scan/pieces.h"
#include "workers/pool.h"

namespace zolt {

// Where it only counts which pairs there are.
struct NoValue {
  NoValue& operator+=(const NoValue&) { return *this; }
};

template <typename Value>
struct SparseEntry {
  std::uint32_t row, column;
  [[no_unique_address]] Value value;
};

template <typename Value>
struct SparseRow {
  std::span<const std::uint32_t> columns;  // ascending
  std::span<const Value> values;           // of these columns; none for NoValue

  // Those from `begin` to below `end`.
  SparseRow Between(std::uint32_t begin, std::uint32_t end) const {
    const auto first = static_cast<std::size_t>(std::ranges::lower_bound(columns, begin) - columns.begin());
    const auto size =
        static_cast<std::size_t>(std::ranges::lower_bound(columns, end) - columns.begin()) - first;
    return {columns.subspan(first, size), values.empty() ? values : values.subspan(first, size)};
  }
};

// Where pieces of rows begin that have about as many entries each, then the end. `begins` tells where rows
// begin among the entries, then their number.
std::vector<std::uint32_t> CutEvenly(std::span<const std::size_t> begins, std::size_t mostPieces = 256);

// Ranges of rows that follow each other, for entries that come in any order: there they wait for the others.
class RowRanges {
 public:
  explicit RowRanges(std::uint32_t rows)
      : shift(std::max(static_cast<int>(std::bit_width(rows)) - kBits, 0)),
        count((std::size_t{rows} >> shift) + 1) {}

  std::size_t Size() const { return count; }
  std::size_t Of(std::uint32_t row) const { return row >> shift; }
  std::size_t FirstOf(std::size_t range) const { return range << shift; }

 private:
  static constexpr int kBits = 10;  // so many that a processor writes to all of them at once

  int shift;
  std::size_t count;
};

// Not filled ahead, as a vector would be. Large ones come in huge pages, and serve the next one. Whoever
// makes one asks the limit first.
struct FreeArray {
  std::size_t bytes;
  void operator()(void* items) const { FreeListMemory(items, bytes); }
};
template <typename Item>
using AreaArray = std::unique_ptr<Item[], FreeArray>;
template <typename Item>
AreaArray<Item> MakeArray(std::size_t count) {
  return {static_cast<Item*>(TakeListMemory(count * sizeof(Item))), {count * sizeof(Item)}};
}

// Entries that lie in ranges of rows, those of each place in their order. Where they have come from isn't
// needed any more.
template <typename Value>
struct EntriesInRanges {
  using Entry = SparseEntry<Value>;

  explicit EntriesInRanges(std::uint32_t itsRows) : rows(itsRows), ranges(itsRows) {}

  // From lists; those beyond the rows and columns are left out, such as keys without a number.
  template <typename Lists>
  Status Sort(WorkerPool& pool, const Lists& lists, std::uint32_t columns);

  std::uint32_t rows;
  RowRanges ranges;                  // each of which is one worker's in the end
  std::vector<std::size_t> edges{};  // where each range begins, then the end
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
  std::size_t BeginOf(std::uint32_t row) const { return begins[row]; }  // among all entries
  SparseRow<Value> operator[](std::uint32_t row) const {
    const std::size_t begin = begins[row], size = begins[row + 1] - begin;
    const std::span<const std::uint32_t> its(columns.get() + begin, size);
    if constexpr (!kHasValues) return {its, {}};
    return {its, {values.get() + begin, size}};
  }

  // The entries of all rows, one after the other.
  SparseRow<Value> All() const {
    return {{columns.get(), Entries()}, {values.get(), kHasValues ? Entries() : 0}};
  }

  // For those who go on with another row than the next one.
  void Fetch(std::uint32_t row) const { __builtin_prefetch(columns.get() + begins[row]); }
  // The same for those who read rows from their ends: first one of them, then another one. Processors fetch
  // ahead by themselves only when they have waited several times.
  void FetchEnd(std::uint32_t soon, std::uint32_t later) const {
    constexpr std::size_t kMost = 64, kLine = 8;  // entries, and those that memory brings together
    __builtin_prefetch(&begins[later + 1]);
    const std::size_t end = begins[soon + 1], count = std::min(end - begins[soon], kMost);
    for (std::size_t back = 0; back <= count; back += kLine) {
      __builtin_prefetch(columns.get() + (end - back));
      if constexpr (kHasValues) __builtin_prefetch(values.get() + (end - back));
    }
  }

  // From entries in any order; those beyond the rows and columns are left out, such as keys without a number.
  // `merge(value, next)` joins those of the same place, in the order of the lists. One that returns false
  // leaves both.
  template <typename Merge, typename Lists = std::span<const std::vector<Entry>>>
  Status Make(WorkerPool& pool, const Lists& lists, std::uint32_t rows, std::uint32_t itsColumns,
              Merge merge) {
    EntriesInRanges<Value> entries(rows);
    RETURN_IF_FAILED(entries.Sort(pool, lists, itsColumns));
    return Make(pool, entries, itsColumns, merge);
  }
  // The same from sorted ones, which lie in no order then.
  template <typename Merge>
  Status Make(WorkerPool& pool, const EntriesInRanges<Value>& entries, std::uint32_t itsColumns, Merge merge);
  // Adds them.
  Status Make(WorkerPool& pool, std::span<const std::vector<Entry>> lists, std::uint32_t rows,
              std::uint32_t itsColumns) {
    return Make(pool, lists, rows, itsColumns, [](Value& sum, const Value& next) { sum += next; });
  }

  // The places of all entries, one row after the other.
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
  // For those who know where the rows begin, and then their end, and fill them themselves. The memory of what
  // it was before serves again.
  Room Shape(AreaVector<std::size_t> itsBegins, std::uint32_t itsColumns);

  // Takes little memory beside that of both. The columns of the one that is made begin with `first`. Its rows
  // are empty unless they are wanted.
  template <typename IsWanted>
  Status Transpose(WorkerPool& pool, SparseMatrix& made, std::uint32_t first, IsWanted isWanted) const;
  Status Transpose(WorkerPool& pool, SparseMatrix& made, std::uint32_t first = 0) const {
    return Transpose(pool, made, first, [](std::uint32_t) { return true; });
  }

  // A pass over the rows. Results don't depend on the number of workers.
  template <typename Accumulator>
  Status Run(WorkerPool& pool, Accumulator& total) const {
    const std::vector<std::uint32_t> pieces = Cut();
    return RunPieces(pool, pieces.size() - 1, total,
                     [&](Worker& worker, std::size_t piece, Accumulator& part) -> Status {
                       for (std::uint32_t row = pieces[piece]; row < pieces[piece + 1]; ++row) {
                         if (row % kRowsBetweenQuestions == 0 && worker.MustStop()) return {};
                         part.Add(row, (*this)[row]);
                       }
                       return {};
                     });
  }
  // Calls use(number, row) for each, on all workers.
  template <typename Use>
  Status ForEachRow(WorkerPool& pool, Use use) const {
    struct Each {
      const Use& use;
      void Add(std::uint32_t number, const SparseRow<Value>& row) { use(number, row); }
      void Merge(const Each&) {}
    } each{use};
    return Run(pool, each);
  }

  // The same with use(number, columns, values), which may change the values.
  template <typename Use>
  Status ChangeEachRow(WorkerPool& pool, Use use) {
    return ForEachRow(pool, [&](std::uint32_t number, const SparseRow<Value>& row) {
      use(number, row.columns, std::span(values.get() + begins[number], row.values.size()));
    });
  }
  void Copy(SparseMatrix& made) const { made.Shape(begins, columnCount).Put(0, All()); }

  std::vector<std::uint32_t> Cut(std::size_t mostPieces = 256) const { return CutEvenly(begins, mostPieces); }

 private:
  static constexpr bool kHasValues = !std::is_empty_v<Value>;
  static constexpr std::uint32_t kRowsBetweenQuestions = 1024;

  template <typename Merge>
  static bool Join(Merge& merge, Value& value, const Value& next) {
    if constexpr (!std::is_void_v<decltype(merge(value, next))>) return merge(value, next);
    merge(value, next);
    return true;
  }
  Room Places() const { return {{columns.get(), Entries()}, {values.get(), kHasValues ? Entries() : 0}}; }
  // Puts all entries of the rows from `first` to below `end` there, in order and each place once. They have
  // room from `place` on, and `sizes[row + 1]` will tell how much of it a row needs.
  template <typename Merge>
  void FillRows(std::size_t first, std::size_t end, std::size_t place, std::span<Entry> its, Merge& merge,
                AreaVector<std::size_t>& sizes);
  // Closes the gaps that joined entries have left, and gives back their memory where it is much.
  void CloseGaps(AreaVector<std::size_t> sizes);
  // Those of one column stay in their order. A radix sort, for which it doesn't matter how long rows are. It
  // ends in one of the two.
  std::span<Entry> SortByColumns(std::span<Entry> entries, std::span<Entry> other) const;

  std::uint32_t columnCount = 0;
  AreaVector<std::size_t> begins{0};  // of the rows, then the end
  AreaArray<std::uint32_t> columns;
  AreaArray<Value> values;
  std::size_t capacity = 0;  // of these two, where there are any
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
Status SparseMatrix<Value>::Make(WorkerPool& pool, const EntriesInRanges<Value>& entries,
                                 std::uint32_t itsColumns, Merge merge) {
  const std::vector<std::size_t>& edges = entries.edges;
  AreaVector<std::size_t> ends(std::size_t{entries.rows} + 1), sizes(ends.size());
  ends.back() = edges.back();  // of those that lie there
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
  constexpr std::size_t kFew = 64;  // for which it isn't worth counting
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
Status SparseMatrix<Value>::Transpose(WorkerPool& pool, SparseMatrix& made, std::uint32_t first,
                                      IsWanted isWanted) const {
  constexpr std::size_t kMostPieces = 32, kWorthCounting = 4;  // entries of a piece in a column
  const std::size_t wanted = Entries() / kWorthCounting / std::max<std::size_t>(columnCount, 1);
  const std::vector<std::uint32_t> cuts = Cut(std::clamp(wanted, std::size_t{1}, kMostPieces));
  const std::size_t pieces = cuts.size() - 1;

  AreaVector<std::uint32_t> places(pieces * columnCount);  // of each piece in each column
  const auto placesOf = [&](std::size_t piece) { return places.data() + piece * columnCount; };
  RETURN_IF_FAILED(RunJobs(pool, pieces, pieces, [&](std::size_t piece) {
    std::uint32_t* const its = placesOf(piece);
    for (std::size_t i = begins[cuts[piece]]; i < begins[cuts[piece + 1]]; ++i) ++its[columns[i]];
    return Status();
  }));
  AreaVector<std::size_t> ends(std::size_t{columnCount} + 1);
  for (std::uint32_t column = 0; column < columnCount; ++column) {
    std::uint32_t count = 0;
    for (std::size_t piece = 0; piece < pieces; ++piece)
      count += std::exchange(placesOf(piece)[column], count);
    ends[column + 1] = ends[column] + (isWanted(column) ? count : 0);
  }
  const Room room = made.Shape(ends, first + Rows());
  return RunJobs(pool, pieces, pieces, [&](std::size_t piece) {
    std::uint32_t* const its = placesOf(piece);
    for (std::uint32_t row = cuts[piece]; row < cuts[piece + 1]; ++row) {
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
Status EntriesInRanges<Value>::Sort(WorkerPool& pool, const Lists& lists, std::uint32_t columns) {
  const auto visit = [&](std::size_t list, auto use) {
    for (const Entry& entry : lists[list]) {
      if (entry.row < rows && entry.column < columns) use(entry);
    }
  };
  std::vector<std::vector<std::size_t>> places(
      lists.size());  // where each list has its entries of each range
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
