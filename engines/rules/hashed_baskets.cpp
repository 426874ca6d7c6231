/*
 * Turns rows of purchases into a sparse matrix with a row for each basket and its items in
 * ascending order. In the scan, each thread serializes rows into buffers of its own, with item
 * numbers of its own. Once the processes share item numbers and the row counts of the partitions,
 * the partitions go to their owners in rounds, where threads group them into baskets. The counts
 * fix the place of each partition in the matrix, so threads can fill it at the same time without
 * locks. All processes must take these collective steps in the same order.
 */
#include "engines/rules/hashed_baskets.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <numeric>

#include "runtime/text/strings.h"
#include "tables/memory.h"

namespace zolt {
namespace {

// The basket keys of rows. Numbers and texts are their own keys, so that there is no need to store those
// already seen.
class BasketKeys {
 public:
  // Keeps a reference, so the column must outlive this object. `levels` is built from the member
  // `column`, which therefore has to stay declared before it.
  explicit BasketKeys(const KeyColumn& itsColumn) : column(itsColumn), levels(column) {}

  // Valid until the next call. Sets the items of rows without a basket to TextKeys::kNone.
  void Find(const SelectedRows& rows, std::string_view* keys, std::uint32_t* items) {
    if (!column.byValue) return FindFormatted(rows, keys, items);
    column.place.isText ? FindTexts(rows, keys, items) : FindNumbers(rows, keys, items);
  }

 private:
  // `found` gets the position of each row's text in `formatted`, and the key is a view of the text
  // there. So rows with different raw values share a basket if they are formatted alike.
  void FindFormatted(const SelectedRows& rows, std::string_view* keys, std::uint32_t* items) {
    std::uint32_t found[SelectedRows::kMost];
    levels.Find(rows, formatted, found);
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      // Both branches are cast to void because the types of the assignments differ.
      found[i] == TextKeys::kNone ? void(items[i] = TextKeys::kNone)
                                  : void(keys[i] = formatted[found[i]].text);
    }
  }
  void FindTexts(const SelectedRows& rows, std::string_view* keys, std::uint32_t* items) const {
    const ColumnValues values = rows.Values(column.place);
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      // Texts have a fixed width, so trailing blanks are cut off before keys are compared or
      // hashed. A blank text becomes an empty key, which is a basket of its own if the column
      // keeps missing values.
      keys[i] = TrimRight(std::string_view(values.Of(rows.Place(i)), column.RawLength()));
      if (keys[i].empty() && !column.keepsMissing) items[i] = TextKeys::kNone;
    }
  }
  // The views need bytes that outlast this function, so the key of each number is put into
  // `ofNumbers`. The next call overwrites them.
  void FindNumbers(const SelectedRows& rows, std::string_view* keys, std::uint32_t* items) {
    double room[SelectedRows::kMost];
    const std::span<const double> numbers = rows.Numbers(column.place, room);
    for (std::size_t i = 0; i < numbers.size(); ++i) {
      ofNumbers[i] = KeyOfNumber(numbers[i]);
      keys[i] = {ofNumbers[i].data(), ofNumbers[i].size()};
      if (IsMissing(numbers[i]) && !column.keepsMissing) items[i] = TextKeys::kNone;
    }
  }

  const KeyColumn& column;
  ColumnKeys levels;
  TextKeys formatted;
  std::array<char, 8> ofNumbers[SelectedRows::kMost];
};

// Serialized form of a buffered row: its item, its value, the length of its key and the key.
template <typename Value>
struct BufferedPurchase {
  // An empty type has a sizeof of 1, so 0 is used instead to keep it out of the buffer. The header
  // then takes 4 + 0 + 1 = 5 bytes.
  static constexpr std::size_t kOfValue = std::is_empty_v<Value> ? 0 : sizeof(Value);
  static constexpr std::size_t kHeader = sizeof(std::uint32_t) + kOfValue + 1;
  static constexpr std::uint8_t kSameKey = 254;  // instead of a length: same key as the row before
  static constexpr std::uint8_t kLongKey = 255;  // four more bytes with the length follow

  std::uint32_t item;
  [[no_unique_address]] Value value;
  bool hasSameKey;
  std::string_view key;

  // Has to match what Write fills, because readers step from row to row by this size. Without a
  // value, a key of 8 bytes yields 5 + 8 = 13 bytes and a repeated key 5. A key of 254 bytes needs
  // the long form: 5 + 4 + 254 = 263.
  std::size_t Size() const {
    return kHeader + (hasSameKey ? 0 : key.size() + (key.size() < kSameKey ? 0 : sizeof(std::uint32_t)));
  }
  // Rows follow each other without padding, hence memcpy for all fields. The item has to come
  // first, since ReplaceItemNumbers overwrites it in place.
  void Write(std::byte* to) const {
    std::memcpy(to, &item, sizeof item);
    std::memcpy(to + sizeof item, &value, kOfValue);
    const auto length = static_cast<std::uint32_t>(key.size());
    to[kHeader - 1] = static_cast<std::byte>(hasSameKey ? kSameKey : length < kSameKey ? length : kLongKey);
    if (hasSameKey) return;
    to += kHeader;
    if (length >= kSameKey) std::memcpy(std::exchange(to, to + sizeof length), &length, sizeof length);
    std::ranges::copy(std::as_bytes(std::span(key)), to);
  }
  // The key is a view into the buffer. It stays empty if the row has the key of the row before,
  // which the caller must then remember.
  static BufferedPurchase At(const std::byte* from) {
    BufferedPurchase row{};
    std::memcpy(&row.item, from, sizeof row.item);
    if constexpr (kOfValue > 0) std::memcpy(&row.value, from + sizeof row.item, kOfValue);
    auto length = static_cast<std::uint32_t>(from[kHeader - 1]);
    row.hasSameKey = length == kSameKey;
    from += kHeader;
    if (length == kLongKey) std::memcpy(&length, std::exchange(from, from + sizeof length), sizeof length);
    if (!row.hasSameKey) row.key = {reinterpret_cast<const char*>(from), length};
    return row;
  }
};

// Buffered rows of one thread: for each partition strips that never move. They are allocated from regions of
// huge pages, which the search reuses later.
class BufferedPurchases {
 public:
  using Strip = std::span<std::byte>;
  struct List {
    std::vector<Strip> strips;  // the last one may have free space
    std::byte* next = nullptr;
    std::size_t left = 0, rows = 0;

    // Cuts the unused rest off the last strip, so that the strips consist of complete rows. A
    // second call changes nothing because `left` is 0 by then, and a later Add would begin a new
    // strip.
    std::span<const Strip> End() {
      if (left > 0) strips.back() = strips.back().first(strips.back().size() - std::exchange(left, 0));
      return strips;
    }
  };

  explicit BufferedPurchases(std::size_t partitions) : lists(partitions) {}

  // Returns the place for a row of this length. A row that doesn't fit goes to a new strip as a
  // whole, so each strip can be decoded from its start. The prefetch is for writing: consecutive
  // rows go to many different lists.
  std::byte* Add(List& list, std::size_t length) {
    if (length > list.left) AddStrip(list, length);
    __builtin_prefetch(list.next + 128, 1);
    ++list.rows;
    list.left -= length;
    return std::exchange(list.next, list.next + length);
  }

  std::vector<List> lists;
  std::size_t bytes = 0;  // of all strips

 private:
  void AddStrip(List& list, std::size_t length) {
    constexpr std::size_t kFirst = 256, kLargest = std::size_t{8} << 10,
                          kLargestRegion = std::size_t{2} << 20;
    list.End();
    // Strips grow with the data, to half of what a partition has on average: with 256 lists and 1
    // MiB in strips, the next one gets 2 KiB. A longer row gets a strip of its own length.
    list.left = std::max(std::clamp(bytes / lists.size() / 2, kFirst, kLargest), length);
    if (list.left > blank.size()) {
      // The first region has 8 KiB, enough for 32 of the smallest strips. What is left of the
      // region before is given up.
      const std::size_t size = std::max(std::clamp(8 * bytes, kLargest, kLargestRegion), list.left);
      if (size >= kLargestRegion) CheckInterruption(size);  // smaller ones needn't check
      blank = {regions.emplace_back(size).data(), size};
    }
    list.strips.push_back(blank.first(list.left));
    list.next = std::exchange(blank, blank.subspan(list.left)).data();
    bytes += list.left;
  }

  std::vector<RowMemory> regions;
  Strip blank;  // the rest of the last one
};

// Groups the rows of a partition into baskets. Not thread-safe.
template <typename Value>
class BasketPacker {
 public:
  using Room = typename SparseMatrix<Value>::Room;

  // Writes the baskets to `room` from `begin` on. Returns the number of rows of each.
  std::vector<std::uint32_t> Pack(std::span<const PartitionExchange::Bytes> messages, std::size_t rows,
                                  const Room& room, std::size_t begin) {
    for (AreaVector<Entry>* const each : {&found, &sorted}) {
      if (rows <= each->capacity()) continue;
      CheckCapacity(*each, rows);
      each->reserve(rows * 9 / 8);  // the next partitions are about as large
    }
    found.clear();
    std::vector<std::uint32_t> sizes = Number(messages);
    // Counting sort by basket. For sizes 2 and 3, `ends` begins as 0, 2, 5, so that ends[i] is
    // where basket i begins. Placing an entry advances it, and after the loop it is 2, 5, 5: now
    // ends[i] is where basket i ends, and the sort below subtracts the size to get back to its
    // begin.
    ends.assign(sizes.size() + 1, 0);
    std::inclusive_scan(sizes.begin(), sizes.end(), ends.begin() + 1, std::plus(), std::size_t{0});
    sorted.resize(rows);
    for (const Entry& entry : found) sorted[ends[entry.row]++] = entry;
    for (std::size_t i = 0; i < sizes.size(); ++i) {
      effort.Spend(2 * sizes[i]);
      // Entries with the same item become neighbours. They are kept here, and it is up to the
      // reader of the matrix to merge them.
      std::ranges::sort(std::span(sorted).subspan(ends[i] - sizes[i], sizes[i]), {}, &Entry::column);
    }
    for (const Entry& entry : sorted) room.Put(begin++, entry.column, entry.value);
    return sizes;
  }

 private:
  using Entry = SparseEntry<Value>;

  // Numbers the baskets by key and counts their rows. A row with the same key inherits the basket
  // of the row before it, so the first row of a message must have its key. BufferRows ensures
  // this, and also that it holds for each thread's part of a message.
  std::vector<std::uint32_t> Number(std::span<const PartitionExchange::Bytes> messages) {
    TextKeys known;
    std::uint32_t basket = 0;
    for (const PartitionExchange::Bytes message : messages) {
      effort.Spend(message.size() / 4);
      for (std::size_t at = 0; at < message.size();) {
        const auto row = BufferedPurchase<Value>::At(&message[at]);
        if (!row.hasSameKey) basket = known.FindOrAdd({row.key});
        found.push_back({basket, row.item, row.value});
        at += row.Size();
      }
    }
    std::vector<std::uint32_t> sizes(known.Size());
    for (const Entry& entry : found) ++sizes[entry.row];
    return sizes;
  }

  AreaVector<Entry> found, sorted;
  std::vector<std::size_t> ends;
  Effort effort;
};

template <typename Value>
// Reads the rows, exchanges the partitions, and groups the rows of each into baskets.
class HashedBaskets {
 public:
  HashedBaskets(Communicator& itsGrid, ThreadPool& threads, const BasketColumns& itsColumns,
                SharedKeys& allItems)
      : grid(itsGrid), pool(threads), columns(itsColumns), items(allItems) {}

  // Scan must come first, as it finds the items and sizes `counts`. Only after Agree can item
  // numbers be translated, and only the summed counts tell an owner how much room it needs. `made`
  // gets its real row ends last, when all partitions are packed.
  Status Read(const RowSource& rows, SparseMatrix<Value>& made) {
    RETURN_IF_FAILED(Agreed(grid, [&] { return Scan(rows); }));
    RETURN_IF_FAILED(items.Agree(grid));
    AddOverGrid(grid, counts);
    RETURN_IF_FAILED(Agreed(grid, [&] { return MakeRoom(made); }));
    const std::size_t step = PartitionsAtOnce();
    for (std::size_t first = 0; first < partitions; first += step) {
      RETURN_IF_FAILED(ExchangePartitions(first, std::min(step, partitions - first)));
    }
    return Agreed(grid, [&] { return made.Shape(std::move(ends), items.All().Size()), Status(); });
  }

 private:
  using Row = BufferedPurchase<Value>;
  static constexpr std::size_t kPartitions = 256;  // at least

  struct Finder {  // of one thread
    explicit Finder(const BasketColumns& places) : baskets(places.basket), items(places.item) {}
    BasketKeys baskets;
    ColumnKeys items;
  };
  struct BufferingScan {
    HashedBaskets* baskets;
    PerThread<Finder>* finders;
    const PoolThread* thread = nullptr;

    void Begin(const PoolThread& reader) { thread = &reader; }
    void Add(const SelectedRows& rows) {
      baskets->BufferRows(rows, finders->Of(*thread, baskets->columns), *thread);
    }
    // Nothing to merge: each thread has filled its own element of `buffered`, and Scan adds up
    // their counts.
    void Merge(const BufferingScan&) {}
  };

  Status Scan(const RowSource& rows) {
    buffered.assign(pool.Size(), BufferedPurchases(partitions));
    PerThread<Finder> finders(pool);  // large, and not needed after the scan
    BufferingScan scan{this, &finders};
    RETURN_IF_FAILED(RowScan(pool, rows).Run(scan));
    counts.resize(partitions);
    for (const BufferedPurchases& its : buffered) {
      for (std::size_t i = 0; i < partitions; ++i) counts[i] += static_cast<double>(its.lists[i].rows);
      bytes += its.bytes;
    }
    return {};
  }

  void BufferRows(const SelectedRows& rows, Finder& finder, const PoolThread& thread) {
    std::string_view keys[SelectedRows::kMost];
    std::uint32_t numbers[SelectedRows::kMost];
    Value values[SelectedRows::kMost];
    // The items have to be found first: the search for baskets then overwrites the numbers of rows
    // without a basket with kNone.
    finder.items.Find(rows, items.Of(thread), numbers);
    finder.baskets.Find(rows, keys, numbers);
    if constexpr (!std::is_empty_v<Value>) columns.Read(rows, values, numbers);
    BufferedPurchases& mine = buffered[thread.Index()];
    BufferedPurchases::List* list = nullptr;  // of the row before
    std::string_view before;
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      if (numbers[i] == TextKeys::kNone) continue;
      // `list` is null until a row is stored, so the first one of each call includes its key.
      // Comparing keys wouldn't suffice, because `before` starts empty and an empty key can be
      // valid. Skipped rows leave both unchanged: the next row with the same key still directly
      // follows its predecessor in the list.
      const Row row{numbers[i], values[i], list && keys[i] == before, keys[i]};
      // Scales the upper 32 bits of the hash to the range from 0 to partitions - 1. With 256
      // partitions, upper bits of 0x80000000 yield 128. All rows of a basket get the same
      // partition, whichever thread or process reads them.
      if (!row.hasSameKey) list = &mine.lists[(HashOfKey(keys[i], 0) >> 32) * partitions >> 32];
      row.Write(mine.Add(*list, row.Size()));
      before = keys[i];
    }
  }

  // Partitions of other owners get no rows, so their begin equals the next one and `begins` can be
  // indexed by any partition. The matrix is first shaped as a single row with all entries, which
  // gives the threads room to write to before the baskets are known.
  Status MakeRoom(SparseMatrix<Value>& made) {
    begins.assign(1, 0);
    for (std::size_t i = 0; i < partitions; ++i) {
      if (std::cmp_not_equal(i % processes, grid.Rank())) counts[i] = 0;
      if (counts[i] >= TextKeys::kNone) return ZOLT_E_NO_MEMORY;
      begins.push_back(begins.back() + static_cast<std::size_t>(counts[i]));
    }
    room = made.Shape({0, begins.back()}, items.All().Size());
    return {};
  }

  // Limits the data in transit, but occupies all threads of all owners.
  std::size_t PartitionsAtOnce() {
    constexpr std::size_t kAtOnce = std::size_t{2} << 20;  // bytes for a thread
    const auto most = static_cast<std::size_t>(grid.Maximum(static_cast<std::int64_t>(bytes)));
    const auto threads = static_cast<std::size_t>(grid.Maximum(static_cast<std::int64_t>(pool.Size())));
    // Maxima over the grid give all processes the same number of rounds. Example: 2 processes, 256
    // partitions, 8 threads and 64 MiB are 8 MiB for a thread, so 128 / (8 / 2 + 1) = 25
    // partitions for each owner, or 50 in a round. Being a multiple of `processes`, a round gives
    // owners equal numbers of partitions.
    return std::max(partitions / processes / (most / threads / kAtOnce + 1), threads) * processes;
  }

  Status ExchangePartitions(std::size_t first, std::size_t count) {
    PartitionExchange exchange;
    RETURN_IF_FAILED(Agreed(grid, [&] { return AddMessages(first, count, exchange); }));
    RETURN_IF_FAILED(exchange.Exchange(grid, partitions));
    return Agreed(grid, [&] {
      // Threads finish partitions in any order. Their sizes are kept by partition, so that AddEnds
      // can append them in the order in which the rows lie in the matrix.
      std::vector<std::vector<std::uint32_t>> sizes(count);  // of the baskets of each partition
      std::atomic<std::size_t> next = first;
      RETURN_IF_FAILED(pool.Run(ThreadsFor(begins[first + count] - begins[first]), [&](PoolThread& thread) {
        for (std::size_t i; (i = next++) < first + count && !thread.MustStop();) {
          if (exchange.in[i].empty()) continue;
          sizes[i - first] =
              packers.Of(thread).Pack(exchange.in[i], begins[i + 1] - begins[i], room, begins[i]);
        }
        return Status();
      }));
      return AddEnds(sizes, first + count);
    });
  }
  std::size_t ThreadsFor(std::size_t rows) const {
    constexpr std::size_t kWorthAThread = 4096;
    return std::min(rows / kWorthAThread + 1, pool.Size());
  }

  // Puts all rows of a partition into one message, with the item numbers that all processes share.
  Status AddMessages(std::size_t first, std::size_t count, PartitionExchange& exchange) {
    std::vector<std::vector<std::byte>> messages(count);
    // A row takes at least kHeader bytes, so the quotient is an upper bound for the buffered rows.
    // Each list belongs to one job, so trimming its strips needs no lock.
    RETURN_IF_FAILED(RunJobs(pool, count, ThreadsFor(bytes / Row::kHeader), [&](std::size_t i) {
      std::vector<std::byte>& message = messages[i];
      std::size_t size = 0;
      for (BufferedPurchases& its : buffered) {
        for (const BufferedPurchases::Strip some : its.lists[first + i].End()) size += some.size();
      }
      ReserveMemory(message, size);
      for (std::size_t thread = 0; thread < buffered.size(); ++thread) {
        // The strips have been trimmed by End above. Each has rows of one thread, so its numbers
        // are translated with the table of that thread.
        for (const BufferedPurchases::Strip some : buffered[thread].lists[first + i].strips) {
          message.insert(message.end(), some.begin(), some.end());
          ReplaceItemNumbers(std::span(message).last(some.size()), items.NumbersOf(thread));
        }
      }
      return Status();
    }));
    exchange.out.resize(processes);
    for (std::size_t i = 0; i < count; ++i) {
      if (messages[i].empty()) continue;
      exchange.out[(first + i) % processes].push_back({first + i, std::move(messages[i])});
    }
    return {};
  }
  static void ReplaceItemNumbers(std::span<std::byte> message, std::span<const std::uint32_t> numbers) {
    for (std::size_t at = 0; at < message.size();) {
      const Row row = Row::At(&message[at]);
      std::memcpy(&message[at], &numbers[row.item], sizeof row.item);
      at += row.Size();
    }
  }

  // Extrapolates the number of baskets from the partitions that are done.
  Status AddEnds(std::span<const std::vector<std::uint32_t>> sizes, std::size_t done) {
    // `ends` starts with a 0, so its size is one more than the number of baskets so far.
    std::size_t count = ends.size();
    for (const std::vector<std::uint32_t>& its : sizes) count += its.size();
    if (count > TextKeys::kNone) return ZOLT_E_NO_MEMORY;
    if (count > ends.capacity()) {
      // With 10,000 ends after 50 of 256 partitions, this reserves 10,000 * 256 / 50 * 9 / 8 =
      // 57,600. If that turns out too small, a later round extrapolates again.
      const std::size_t expected = count * partitions / done * 9 / 8;
      ReserveMemory(ends, expected);
    }
    for (const std::vector<std::uint32_t>& its : sizes) {
      for (const std::uint32_t size : its) ends.push_back(ends.back() + size);
    }
    return {};
  }

  Communicator& grid;
  ThreadPool& pool;
  const BasketColumns& columns;
  SharedKeys& items;
  // The number of partitions is rounded up to a multiple of the processes, for example to 258 for
  // 3.
  const std::size_t processes = static_cast<std::size_t>(grid.Size());
  // Process i owns each partition p with p % processes == i.
  const std::size_t partitions = (kPartitions + processes - 1) / processes * processes;

  std::vector<BufferedPurchases> buffered;  // by thread
  std::size_t bytes = 0;                    // of these
  std::vector<double> counts;               // number of rows of each partition
  std::vector<std::size_t> begins;          // of the partitions of this process, in its matrix
  typename SparseMatrix<Value>::Room room;
  AreaVector<std::size_t> ends{0};  // of its baskets there
  PerThread<BasketPacker<Value>> packers{pool};
};

}  // namespace

template <typename Value>
Status ReadByHash(Communicator& grid, ThreadPool& pool, const RowSource& rows, const BasketColumns& columns,
                  SharedKeys& items, SparseMatrix<Value>& made) {
  return HashedBaskets<Value>(grid, pool, columns, items).Read(rows, made);
}
template Status ReadByHash(Communicator&, ThreadPool&, const RowSource&, const BasketColumns&, SharedKeys&,
                           SparseMatrix<NoValue>&);
template Status ReadByHash(Communicator&, ThreadPool&, const RowSource&, const BasketColumns&, SharedKeys&,
                           SparseMatrix<PurchaseTime>&);

}  // namespace zolt
