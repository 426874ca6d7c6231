// A sparse matrix from table rows with two keys each: users and the items they rated, baskets and their
// items, callers and callees.
//
//   KeyPairs<double> ratings(ccx.Threads());
//   RETURN_IF_FAILED(ratings.Read(ccx, ccx.visible, {user, item, rating}, GroupsAt::Owners));
//   const auto [items, values] = ratings.matrix[5];
//   ratings.rows->All()[5].text;              // name of the user
//   ratings.columns->All()[items[0]].text;
//
// All processes know all keys. The entries are either in the coordinator or with the owners of the matrix
// rows: each process owns a contiguous range of rows, and its other rows are empty. If there are too many row
// keys for this, each process has only its own rows and their keys, numbered from 0 (distributeRows).
#pragma once

#include <cstdint>
#include <cstring>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "groups/merge_groups.h"
#include "scan/scan.h"
#include "sparse/distribute_entries.h"
#include "sparse/shared_keys.h"
#include "sparse/sparse_matrix.h"

namespace zolt {

// The columns to read: the keys of matrix rows and columns, and the values.
struct PairColumns {
  KeyColumn row, column;
  std::optional<ValueLocation> value{};  // if missing, each table row counts 1
  bool distributeRows = false;           // distributes rows with their keys; each process knows only its own
  KeyOwners owners = KeyOwners::WorkerProcesses;  // of the row keys
};

template <typename Value = double>
class KeyPairs {
 public:
  explicit KeyPairs(ThreadPool& threads)
      : rows(std::make_shared<SharedKeys>(threads)),
        columns(std::make_shared<SharedKeys>(threads)),
        pool(threads) {}

  // `merge(value, next)` combines the values of table rows with the same two keys, in table order.
  // Collective.
  template <typename Merge>
  Status Read(Communicator& grid, const RowSource& source, const PairColumns& places, GroupsAt where,
              Merge merge) {
    std::vector<Blocks> blocks(pool.Size());
    const bool isDistributed = places.distributeRows && grid.Size() > 1;
    FoundPairs found{this, &places, blocks.data(), isDistributed};
    for (std::size_t i = 0; i < pool.Size(); ++i) {
      rows->FoundBy(i).Expect(places.row, isDistributed);
      columns->FoundBy(i).Expect(places.column, false);
    }
    // Number of rows per key, by thread.
    std::vector<AreaVector<std::uint32_t>> rowsOf(grid.Size() > 1 ? pool.Size() : 0);
    const Status read = Agreed(grid, [&] {
      PerThread<Finder> finders(pool);  // freed early, as their hash tables are large
      found.finders = &finders;
      found.rowsOf = rowsOf;
      RETURN_IF_FAILED(RowScan(pool, source).Run(found));
      for (std::size_t i = 0; i < rowsOf.size(); ++i) rowsOf[i].resize(rows->FoundBy(i).Size());
      return Status();
    });
    RETURN_IF_FAILED(read);
    RETURN_IF_FAILED(isDistributed ? rows->Distribute(grid, rowsOf, places.owners) : rows->Agree(grid));
    RETURN_IF_FAILED(columns->Agree(grid));
    std::vector<std::span<Entry>> lists;
    RETURN_IF_FAILED(Agreed(grid, [&] {
      for (const auto& chunk : found.chunks) lists.push_back(chunk.entries);
      return RunJobs(pool, lists.size(), lists.size(), [&](std::size_t i) {
        const auto ofRows = rows->NumbersOf(found.chunks[i].thread);
        const auto ofColumns = columns->NumbersOf(found.chunks[i].thread);
        for (Entry& entry : lists[i]) {
          entry.row = ofRows[entry.row];
          entry.column = ofColumns[entry.column];
        }
        return Status();
      });
    }));
    const std::uint32_t count = rows->All().Size();
    const DistributedNumbers owners =
        places.distributeRows ? rows->Distributed() : DivideRows(grid, where, count);
    const auto forEachRow = [&](auto see) {
      for (std::size_t i = 0; i < rowsOf.size(); ++i) {
        const std::span<const std::uint32_t> numbers = rows->NumbersOf(i);
        for (std::size_t key = 0; key < numbers.size(); ++key) see(numbers[key], rowsOf[i][key]);
      }
    };
    EntriesInRanges<Value> entries(count);
    RETURN_IF_FAILED(grid.Size() > 1
                         ? SortAtOwners(grid, lists, owners, forEachRow, rows->First(), entries)
                         : Agreed(grid, [&] { return entries.Sort(pool, lists, columns->All().Size()); }));
    blocks.clear();  // makes space for the matrix
    return Agreed(grid, [&] { return matrix.Make(pool, entries, columns->All().Size(), merge); });
  }
  template <typename Merge>
  Status Read(RequestContext& ccx, const VisibleTable& visible, const PairColumns& places, GroupsAt where,
              Merge merge) {
    RowSource source;
    RETURN_IF_FAILED(Agreed(ccx, [&] { return OpenVisibleRows(ccx, visible, source); }));
    return Read(ccx.Grid(), source, places, where, merge);
  }
  // Sums up the values of equal pairs.
  Status Read(RequestContext& ccx, const VisibleTable& visible, const PairColumns& places, GroupsAt where) {
    return Read(ccx, visible, places, where, [](Value& sum, const Value& next) { sum += next; });
  }

  // Reads the values of the pairs if `Value` isn't a number. Sets the row key of table rows to ignore to
  // kNone.
  std::function<void(const SelectedRows& rows, Value* values, std::uint32_t* numbers)> readValues;

  std::shared_ptr<SharedKeys> rows, columns;
  SparseMatrix<Value> matrix;

 private:
  using Entry = SparseEntry<Value>;
  // Blocks of a thread; they never grow beyond their capacity, so entries have stable addresses.
  using Blocks = std::vector<AreaVector<Entry>>;

  struct Finder {  // per thread
    Finder(const PairColumns& places, bool listsRows)
        : rows(listsRows ? ColumnKeys::ForLists(places.row) : ColumnKeys(places.row)),
          columns(places.column) {}
    ColumnKeys rows, columns;
  };

  static DistributedNumbers DivideRows(Communicator& grid, GroupsAt where, std::uint32_t count) {
    const auto owners = static_cast<std::uint64_t>(grid.Size() - 1);
    DistributedNumbers distributed{{}, static_cast<std::size_t>(grid.Rank())};
    for (std::uint64_t i = 1; i <= owners; ++i) {
      distributed.ends.push_back(where == GroupsAt::Owners ? static_cast<std::uint32_t>(i * count / owners)
                                                           : 0);
    }
    distributed.ends.push_back(count);
    return distributed;
  }

  // The pairs found in chunks of the table, as the threads' provisional key numbers.
  struct FoundPairs {
    struct Chunk {
      std::size_t thread;
      std::span<Entry> entries;
    };
    KeyPairs* pairs;
    const PairColumns* places;
    Blocks* blocks;                                 // per thread
    bool listsRows;                                 // row keys are numbered by their owners
    std::span<AreaVector<std::uint32_t>> rowsOf{};  // rows per key for each thread, if needed
    PerThread<Finder>* finders = nullptr;
    Finder* finder = nullptr;
    ThreadKeys *rowKeys = nullptr, *columnKeys = nullptr;
    std::vector<Chunk> chunks{};

    void Begin(PoolThread& thread) {
      finder = &finders->Of(thread, *places, listsRows);
      rowKeys = &pairs->rows->FoundBy(thread.Index());
      columnKeys = &pairs->columns->FoundBy(thread.Index());
      chunks.assign(1, {thread.Index(), {}});
    }
    void Add(const SelectedRows& some) {
      std::uint32_t row[SelectedRows::kMost], column[SelectedRows::kMost];
      Value values[SelectedRows::kMost];
      finder->rows.Find(some, *rowKeys, row);
      finder->columns.Find(some, *columnKeys, column);
      ReadValues(some, values, row);
      AreaVector<Entry>& block = BlockFor(some.Size());
      const std::size_t begin = block.size() - chunks.back().entries.size();
      std::uint32_t* const counts = rowsOf.empty() ? nullptr : Counts();
      for (std::size_t i = 0; i < some.Size(); ++i) {
        if (row[i] == TextKeys::kNone || column[i] == TextKeys::kNone) continue;
        block.push_back({row[i], column[i], values[i]});
        if (counts) ++counts[row[i]];
      }
      chunks.back().entries = std::span(block).subspan(begin);
    }
    std::uint32_t* Counts() {
      AreaVector<std::uint32_t>& counts = rowsOf[chunks.back().thread];
      if (counts.size() < rowKeys->Size()) {
        CheckCapacity(counts, std::bit_ceil(rowKeys->Size()));
        counts.resize(std::bit_ceil(rowKeys->Size()));
      }
      return counts.data();
    }
    // Returns a block with capacity for `count` more entries; it ends with the last chunk.
    AreaVector<Entry>& BlockFor(std::size_t count) {
      constexpr std::size_t kLargest = (std::size_t{1} << 20) / sizeof(Entry);
      const std::size_t thread = chunks.back().thread;
      Blocks& its = blocks[thread];
      if (!its.empty() && its.back().size() + count <= its.back().capacity()) return its.back();
      const std::size_t size =
          std::max(count, std::min(its.empty() ? 0 : 2 * its.back().capacity(), kLargest));
      CheckInterruption(size * sizeof(Entry));
      its.emplace_back().reserve(size);
      if (!chunks.back().entries.empty()) chunks.push_back({thread, {}});
      return its.back();
    }
    void ReadValues(const SelectedRows& some, Value* values, [[maybe_unused]] std::uint32_t* row) const {
      if constexpr (std::is_arithmetic_v<Value>) {
        double numbers[SelectedRows::kMost];
        places->value ? some.Gather(*places->value, numbers) : void(std::fill_n(numbers, some.Size(), 1.0));
        std::transform(numbers, numbers + some.Size(), values,
                       [](double x) { return static_cast<Value>(x); });
      } else if constexpr (!std::is_empty_v<Value>) {
        pairs->readValues(some, values, row);
      }
    }
    void Merge(FoundPairs& other) { chunks.insert(chunks.end(), other.chunks.begin(), other.chunks.end()); }
  };

  ThreadPool& pool;
};

}  // namespace zolt
