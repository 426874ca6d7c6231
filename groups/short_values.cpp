/*
 * Counts distinct and missing values by alternating two parallel steps. Threads first read row
 * chunks into their own lists, one for each column and partition; then each list number goes to
 * one thread, which adds that list of all readers to a hash set. After the last round the sets are
 * complete and are counted or, on a grid, sent to the process that owns them, which merges and
 * counts them. CountShortValues splits the columns into batches that fit in memory and runs one
 * such scan for each batch.
 */
#include "groups/short_values.h"

#include <atomic>
#include <bit>
#include <cstring>

#include "groups/hash_aggregation.h"
#include "groups/key_set.h"
#include "groups/merge_groups.h"
#include "groups/value_reader.h"

namespace zolt {
namespace {

// Counts values that fit into a Key.
template <typename Key>
class DistinctValueScan {
 public:
  DistinctValueScan(ThreadPool& threads, const RowSource& rows, const ShortValues& itsRequest,
                    std::size_t itsPartitions)
      : pool(threads),
        source(rows),
        wanted(itsRequest),
        partitions(itsPartitions),
        setCount(wanted.columns.size() * partitions),
        shared(wanted.columns.size()) {}

  // Counts the values of the rows of this process.
  Status Count() {
    ShareKeys(!wanted.onDistinctValues && wanted.groups.ColumnCount() == 0);
    return FillSets([this](PoolThread& thread, std::size_t i, const Set& set) { Count(thread, i, set); });
  }
  // On a grid, each process removes its own duplicates and sends the rest to the processes that count them.
  Status Send(Communicator& grid, PartitionExchange& exchange) {
    // Bitmaps stay in the process that fills them, so a value found in two processes would be
    // counted in both. Here all values go through sets.
    ShareKeys(false);
    std::vector<std::vector<std::byte>> messages(setCount);
    const auto write = [&](PoolThread&, std::size_t i, const Set& set) {
      const std::vector<Key> keys = set.Keys();
      const std::span<const std::byte> bytes = std::as_bytes(std::span(keys));
      messages[i].assign(bytes.begin(), bytes.end());
    };
    RETURN_IF_FAILED(FillSets(write));
    // The last process receives no sets. With 3 processes, `owners` is 2 and set 5 goes to process
    // 1. Send needs at least two processes, or the modulo below would divide by zero.
    const auto owners = static_cast<std::size_t>(grid.Size()) - 1;
    exchange.out.resize(owners + 1);
    for (std::size_t i = 0; i < setCount; ++i) {
      if (!messages[i].empty()) exchange.out[i % owners].push_back({i, std::move(messages[i])});
    }
    return {};
  }
  Status Count(const PartitionExchange& exchange) {
    return ForEachSet(pool.Size(), [&](PoolThread& thread, std::size_t i) {
      // Senders removed only their own duplicates, so the same value can arrive in several
      // messages. Without messages the set stays empty and adds zero.
      Set set;
      for (const std::span<const std::byte> message : exchange.in[i]) {
        std::vector<Key> keys(message.size() / sizeof(Key));
        if (!keys.empty()) std::memcpy(keys.data(), message.data(), keys.size() * sizeof(Key));
        set.Add(keys);
      }
      Count(thread, i, set);
    });
  }
  std::size_t SetCount() const { return setCount; }

  // The order is group * columns + column. On a grid, missing values are counted where the rows
  // were read but distinct ones where the sets were merged, so the result of one process is only a
  // part of the total.
  std::vector<ValueCounts> Counts() {
    std::vector<ValueCounts> all(wanted.groups.Size() * wanted.columns.size());
    readers.ForEach([&](const ValueReader<Key>& reader) {
      for (std::size_t i = 0; i < all.size(); ++i) all[i].missing += reader.Missing()[i];
    });
    distinct.ForEach([&](const std::vector<double>& counts) {
      for (std::size_t i = 0; i < all.size(); ++i) all[i].distinct += counts[i];
    });
    for (std::size_t column = 0; column < shared.size(); ++column) {
      if (!shared[column].power) continue;
      std::vector<std::uint64_t> marks;
      // The bitmaps of all threads are combined before their bits are counted, since a value seen
      // by two threads must count once.
      readers.ForEach([&](const ValueReader<Key>& reader) { reader.Marks(column).AddTo(marks); });
      for (const std::uint64_t some : marks) all[column].distinct += std::popcount(some);
    }
    return all;
  }

 private:
  using Set = KeySet<Key>;

  // Allocates megabytes, so it is called in a step that may fail. Bitmaps can only replace sets if the caller
  // doesn't need the values and all rows form one group.
  void ShareKeys(bool canMark) {
    const bool areFew = shared.size() <= ValueReader<Key>::kFewColumns;
    if (!areFew || !source.file || !std::is_same_v<Key, SharedKeyCache::Key>) return;
    for (std::size_t i = 0; i < shared.size(); ++i) {
      shared[i].cache = &caches.emplace_back(static_cast<std::size_t>(source.file->LocalRows()));
      if (canMark && !wanted.columns[i].place.isText) shared[i].power = &powers.emplace_back(0);
    }
  }

  // Calls `use(thread, i, set)` for each complete set.
  template <typename Use>
  Status FillSets(Use use) {
    std::vector<Set> sets(setCount);
    chunks = SplitForAggregation(source);
    for (next = 0; next < chunks.size();) {
      waiting = 0;
      const std::size_t threads = std::min(chunks.size() - next, pool.Size());
      RETURN_IF_FAILED(pool.Run(threads, [this](PoolThread& thread) { return ReadChunks(thread); }));
      // Read when all threads have stopped taking chunks. `next` can be beyond the end, because a
      // thread that finds no chunk has still incremented it.
      const bool isLast = next >= chunks.size();
      const auto fill = [&](PoolThread& thread, std::size_t i) {
        Set &set = sets[i], &last = lastSet.Of(thread);
        if (set.Size() == 0) std::swap(set, last);  // it has about the right size
        readers.ForEach([&](ValueReader<Key>& reader) {
          // Only one thread works on set `i` in this step, so the set needs no lock although it
          // takes values from the readers of all threads.
          reader.Take(i).ForEach([&](std::span<const Key> keys) { set.Add(keys); });
        });
        if (!isLast) return;
        use(thread, i, set);
        set.Clear();
        std::swap(set, last);
      };
      constexpr std::size_t kMinPerThread = std::size_t{64} << 10;  // bytes
      // One thread for each 64 KiB of buffered values: 200 KiB give 3 threads. Less than 64 KiB
      // gives zero, which ForEachSet raises to one, so that the last round still completes the
      // sets.
      RETURN_IF_FAILED(ForEachSet(waiting / kMinPerThread, fill));
      readers.ForEach([](ValueReader<Key>& reader) { reader.Clear(); });
    }
    return {};
  }

  // Reads chunks until the buffered values exceed the memory limit.
  Status ReadChunks(PoolThread& thread) {
    ValueReader<Key>& reader = readers.Of(thread, wanted.groups, wanted.columns, partitions, shared);
    RowReader& rows = rowReaders.Of(thread, source);
    // The limit is tested before `next++`; in the other order a thread could take a chunk and
    // leave without reading it. `mostWaiting` must be above zero, or FillSets would make no
    // progress.
    for (std::size_t i; waiting < wanted.mostWaiting && (i = next++) < chunks.size();) {
      const std::size_t before = reader.Waiting();
      RETURN_IF_FAILED(AddRows(thread, rows, chunks[i], reader));
      // Added after the chunk was read, so the threads can exceed the limit by the chunks they are
      // working on.
      waiting += reader.Waiting() - before;
    }
    return {};
  }

  template <typename Visit>
  Status ForEachSet(std::size_t threads, Visit visit) {
    std::atomic<std::size_t> nextSet = 0;
    return pool.Run(std::clamp(threads, std::size_t{1}, pool.Size()), [&](PoolThread& thread) {
      for (std::size_t i; (i = nextSet++) < setCount && !thread.MustStop();) visit(thread, i);
      return Status();
    });
  }

  void Count(PoolThread& thread, std::size_t i, const Set& set) {
    // ReportValues casts a key to a double, which compiles only for keys of the same size.
    if constexpr (sizeof(Key) == sizeof(double)) {
      if (wanted.onDistinctValues) ReportValues(thread, set);
    }
    const std::size_t column = i / partitions, columns = wanted.columns.size();
    std::vector<double>& counts = distinct.Of(thread, wanted.groups.Size() * columns);
    if (wanted.groups.ColumnCount() == 0) return void(counts[column] += static_cast<double>(set.Size()));
    for (const Key& key : set.Keys()) {
      // The upper half of the last word is the group number. With 3 columns, group 4 of column 1
      // is at 4 * 3 + 1 = 13.
      const std::size_t place = (key.words.back() >> 32) * columns + column;
      // A group number past the last group leads beyond the end, and the key isn't counted.
      if (place < counts.size()) ++counts[place];
    }
  }

  void ReportValues(PoolThread& thread, const Set& set) {
    const std::vector<Key> keys = set.Keys();
    std::vector<double> numbers(keys.size());
    std::ranges::transform(keys, numbers.begin(), [](const Key& key) { return std::bit_cast<double>(key); });
    wanted.onDistinctValues(thread, numbers);
  }

  ThreadPool& pool;
  const RowSource& source;
  const ShortValues& wanted;
  const std::size_t partitions;
  const std::size_t setCount;  // one for each list of a reader
  std::vector<RowChunk> chunks;
  std::atomic<std::size_t> next = 0;     // next chunk
  std::atomic<std::size_t> waiting = 0;  // in bytes
  // Deques, because `shared` keeps pointers to the elements and emplace_back leaves existing ones
  // in place.
  std::deque<SharedKeyCache> caches;
  std::deque<DecimalBitmap::Power> powers;
  std::vector<typename ValueReader<Key>::Shared> shared;  // by column
  PerThread<RowReader> rowReaders{pool};
  PerThread<ValueReader<Key>> readers{pool};
  PerThread<std::vector<double>> distinct{pool};
  PerThread<Set> lastSet{pool};  // reuses the memory of the thread's previous set
};

template <std::size_t kWords>
Status CountColumns(Communicator& grid, ThreadPool& pool, const RowSource& rows, const ShortValues& wanted,
                    std::vector<ValueCounts>& counts) {
  const bool isOneProcess = grid.Size() == 1;
  DistinctValueScan<ShortKey<kWords>> pass(pool, rows, wanted, PartitionCount(grid));
  PartitionExchange exchange;
  if (!isOneProcess) {
    RETURN_IF_FAILED(Agreed(grid, [&] { return pass.Send(grid, exchange); }));
    RETURN_IF_FAILED(exchange.Exchange(grid, pass.SetCount()));
  }
  const auto count = [&]() -> Status {
    RETURN_IF_FAILED(isOneProcess ? pass.Count() : pass.Count(exchange));
    counts = pass.Counts();
    return {};
  };
  RETURN_IF_FAILED(Agreed(grid, count));
  MergeOverGrid(grid, std::span(counts));
  return {};
}

}  // namespace

// Without key columns ColumnCount() is zero, by which the scan knows that the size of a set is its
// count.
GroupKeys OneGroup() {
  GroupKeys keys({});
  std::span<const std::byte> noKey;
  (void)keys.Load(noKey);
  return keys;
}

// Rounds up to whole words. An 8-byte value takes 1 word alone but 2 with its 4-byte group number:
// (12 + 7) / 8 = 2.
std::size_t WordsOfValue(const KeyColumn& column, bool isGrouped) {
  const std::size_t bytes = column.RawLength() + (isGrouped ? sizeof(std::uint32_t) : 0);
  return (bytes + sizeof(std::uint64_t) - 1) / sizeof(std::uint64_t);
}

Status CountShortValues(Communicator& grid, ThreadPool& pool, const RowSource& rows,
                        const ShortValues& wanted, std::span<ValueCounts> counts) {
  const std::size_t all = wanted.columns.size();
  const bool isGrouped = wanted.groups.ColumnCount() > 0;
  // Maxima over the grid, so that all processes form the same batches. Otherwise their numbers of
  // collective calls in this loop could differ.
  const auto rowCount = static_cast<std::size_t>(grid.Maximum(rows.file ? rows.file->LocalRows() : 0));
  const auto threads = static_cast<std::size_t>(grid.Maximum(static_cast<std::int64_t>(pool.Size())));
  for (std::size_t begin = 0, end; begin < all; begin = end) {
    // Processes as many columns at once as fit in memory. Each thread needs lists for them and counts for all
    // groups.
    const std::size_t words = WordsOfValue(wanted.columns[begin], isGrouped);
    const std::size_t bytesPerThread =
        PartitionCount(grid) * kKeysInChunk * words * 8 + wanted.groups.Size() * sizeof(ValueCounts);
    const std::size_t bytes = rowCount * words * 8 + threads * bytesPerThread;
    // At least one column, even if it exceeds the limit. If a column needs 60 MiB and the limit is
    // 256 MiB, 4 columns are scanned together.
    const std::size_t most = std::max<std::size_t>(wanted.mostWaiting / bytes, 1);
    end = begin + 1;
    while (end < all && end < begin + most && WordsOfValue(wanted.columns[end], isGrouped) == words) ++end;

    const std::size_t some = end - begin;
    const ShortValues now{wanted.groups, wanted.columns.subspan(begin, some), wanted.mostWaiting,
                          wanted.onDistinctValues};
    std::vector<ValueCounts> found;
    // Any number other than 1 is handled as 2 words, so columns must not need more than
    // kMostWords.
    RETURN_IF_FAILED((words == 1 ? CountColumns<1> : CountColumns<2>)(grid, pool, rows, now, found));
    // Moves the counts from the batch's layout to that of all columns. With 5 columns and a batch
    // of 2 that begins at column 2, entry 3 is group 1, column 3, and goes to 1 * 5 + 2 + 1 = 8.
    for (std::size_t i = 0; i < found.size(); ++i) counts[i / some * all + begin + i % some] = found[i];
  }
  return {};
}

}  // namespace zolt
