// Global numbering of keys for all threads and processes.
//
// Each thread first assigns provisional numbers to the keys that it finds. When all keys are known, they get
// their final numbers in sorted order:
//
//   SharedKeys words(pool);
//   pool.Run([&](PoolThread& thread) {
//     TextKeys& mine = words.Of(thread);
//     for (...) found.Of(thread).push_back(mine.FindOrAdd({word, role}));
//   });
//   RETURN_IF_FAILED(words.Agree(grid));
//   for (std::uint32_t& word : found.Of(thread)) word = words.NumbersOf(thread.Index())[word];
//   words.All()[17].text;  // the same in all processes
//
// If there are so many keys that each thread would need a copy of most of them, they are buffered and then
// numbered in parallel, partitioned by hash:
//
//   BufferedKeys some;  // of a row chunk
//   const std::uint32_t place = some.Add({word, role});
//   RETURN_IF_FAILED(words.Number({&some, 1}));
//   RETURN_IF_FAILED(words.Agree(grid));
//   words.NumberOf(some.numbers[place]);
//
// Items, users and vertices are keys in table columns; ColumnKeys determines the keys of rows.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <concepts>
#include <cstdint>
#include <cstring>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "groups/levels.h"
#include "groups/text_keys.h"
#include "host/api/grid.h"
#include "host/api/interruption.h"
#include "host/api/missing.h"
#include "sparse/distributed_numbers.h"
#include "threads/pool.h"

namespace zolt {

// Buffered keys in the order in which they were found; they are numbered later.
class BufferedKeys {
 public:
  static constexpr int kPartitionBits = 6;
  static constexpr std::uint32_t kPartitions = 1 << kPartitionBits;  // partitions by hash

  std::uint32_t Add(const TextKey& key) {
    const std::uint64_t word = HashOfKey(key.text, Numbering::Mix(std::uint64_t{key.kind} + 1, seed | 1));
    const auto partition = static_cast<std::uint8_t>(word >> (64 - kPartitionBits));
    std::vector<char>& its = texts[partition];
    const Header header{word, static_cast<std::uint32_t>(key.text.size()), key.kind};
    // Lists are short, but there are many of them.
    constexpr std::size_t kWorthAsking = std::size_t{64} << 10;
    if ((unchecked += sizeof header + key.text.size()) >= kWorthAsking) {
      CheckInterruption(std::exchange(unchecked, 0));
    }
    const char* const bytes = reinterpret_cast<const char*>(&header);
    its.insert(its.end(), bytes, bytes + sizeof header);
    its.insert(its.end(), key.text.begin(), key.text.end());
    partitions.push_back(partition);
    return static_cast<std::uint32_t>(partitions.size() - 1);
  }

  // Random seed of the hashes. Processes that number their keys together must use the same one.
  std::uint64_t seed = Numbering::Mix(1);
  std::vector<std::uint32_t> numbers;  // provisional numbers, valid until the numbering is final

 private:
  friend class SharedKeys;

  // Precedes the text of each buffered key.
  struct Header {
    std::uint64_t word;
    std::uint32_t length, kind;
  };

  std::size_t unchecked = 0;                      // in bytes
  std::vector<std::uint8_t> partitions;           // of each key
  std::vector<char> texts[kPartitions];           // each key after its header
  std::vector<std::uint32_t> found[kPartitions];  // provisional numbers
};

// Serialized keys without an index; there may be duplicates.
class PackedKeys {
 public:
  std::uint32_t Add(const TextKey& key);
  // Takes over the serialized keys of another process.
  Status Read(AreaVector<std::byte> packed);

  std::uint32_t Size() const { return static_cast<std::uint32_t>(begins.size()); }
  TextKey operator[](std::uint32_t number) const {
    std::uint32_t head[2];  // length and kind
    std::memcpy(head, &bytes[begins[number]], sizeof head);
    const char* const text = reinterpret_cast<const char*>(bytes.data() + begins[number] + sizeof head);
    return {{text, head[0]}, head[1]};
  }

 private:
  AreaVector<std::byte> bytes;
  AreaVector<std::uint64_t> begins;
};

// The key of a number that is distinguished by value. Such keys sort like the numbers.
inline std::array<char, 8> KeyOfNumber(double number) {
  return std::bit_cast<std::array<char, 8>>(__builtin_bswap64(OrderWord(number)));
}
inline double NumberOfKey(std::string_view key) {
  std::uint64_t word = 0;
  std::copy_n(key.data(), std::min(key.size(), sizeof word), reinterpret_cast<char*>(&word));
  word = __builtin_bswap64(word);
  const double number = NumberOfWord(word);
  return IsMissing(number) ? MissingOfRank(static_cast<int>(word)) : number;
}

// The keys that one thread finds in a column. Most numeric keys are small integers: their texts are created
// only when the final numbers are assigned, and perhaps not in this process.
class ThreadKeys {
 public:
  static constexpr std::uint32_t kIntegerEnd = 1 << 20;

  // Must be called first. With `areToBeListed`, keys are only listed, because other processes will own and
  // deduplicate them.
  void Expect(const KeyColumn& itsColumn, bool areToBeListed) {
    column = itsColumn;
    areListed = areToBeListed;
    const bool isNumber = !column.place.isText && !column.IsDivided();
    const bool isShown = column.ShowsNumbers() && column.IsShownWhole(kIntegerEnd - 1);
    takesWholes = isNumber && (column.byValue || isShown);
  }
  // Whether small integers sort like their texts, so that AddIntegers may be used.
  bool TakesIntegers() const { return takesWholes; }

  std::uint32_t Add(const TextKey& key) {
    if (!integers.empty()) ConvertIntegers();
    return areListed ? listed.Add(key) : texts.FindOrAdd(key);
  }
  // Adds small integers; only possible before other keys. `known` contains the numbers of known integers and
  // `unknown` for all other integers. Branch-free, since new keys are unpredictable.
  void AddIntegers(std::span<const std::uint32_t> some, std::uint32_t unknown, std::uint32_t* known,
                   std::uint32_t* numbers) {
    auto next = static_cast<std::uint32_t>(integers.size());
    CheckCapacity(integers, next + some.size());
    integers.resize(next + some.size());
    for (std::size_t i = 0; i < some.size(); ++i) {
      const std::uint32_t its = known[some[i]];
      numbers[i] = known[some[i]] = its == unknown ? next : its;
      integers[next] = some[i];
      next += its == unknown;
    }
    integers.resize(next);
  }
  std::uint32_t Size() const {
    return texts.Size() + listed.Size() + static_cast<std::uint32_t>(integers.size());
  }

 private:
  friend class SharedKeys;

  bool HasTexts() const { return texts.Size() + listed.Size() > 0; }

  std::string_view TextOf(std::uint32_t integer) {
    const double number = integer;
    if (column.byValue) {
      const std::array<char, 8> key = KeyOfNumber(number);
      return buffer.assign(key.data(), key.size());
    }
    buffer.resize(column.width);
    column.Write(reinterpret_cast<const char*>(&number), buffer);
    return TrimRight(buffer);
  }
  void ConvertIntegers() {
    for (const std::uint32_t integer : std::exchange(integers, {})) Add({TextOf(integer)});
  }

  KeyColumn column;
  bool areListed = false, takesWholes = false;
  AreaVector<std::uint32_t> integers;  // empty once there are other keys
  TextKeys texts;
  PackedKeys listed;
  std::string buffer;  // buffer for a text
};

// Location of a key in a partitioned set.
struct KeyPlace {
  std::uint32_t part, number;
};

// Which processes own keys that are distributed. The coordinator has no rows of tables, but may own a part of
// derived data.
enum class KeyOwners { WorkerProcesses, All };

// The keys of all threads and processes, with their provisional and final numbers.
class SharedKeys {
 public:
  explicit SharedKeys(ThreadPool& threads)
      : pool(threads), found(threads.Size()), partitions(BufferedKeys::kPartitions) {}

  // The keys found by a thread, before the final numbering.
  TextKeys& Of(const PoolThread& thread) { return found[thread.Index()].keys.texts; }
  // Used instead of Of() for keys that other processes will own and deduplicate.
  PackedKeys& ListOf(const PoolThread& thread) { return found[thread.Index()].keys.listed; }
  // The same for the keys of a column of any type.
  ThreadKeys& FoundBy(std::size_t thread) { return found[thread].keys; }

  // Assigns provisional numbers to buffered keys. Not collective.
  Status Number(std::span<BufferedKeys> waiting);
  // The same for keys that Distribute will distribute and of which each process would encounter most: each
  // key is numbered only by the process determined by its hash. Collective.
  Status NumberByOwners(Communicator& grid, std::span<BufferedKeys> waiting);

  // Assigns the final numbers. All processes get all keys. Collective.
  Status Agree(Communicator& grid);

  // Assigns the final numbers if there are too many keys for every process. Each owner gets a contiguous
  // range of the sorted keys: `All()` then contains those of this process, whose first number is First();
  // processes know only the numbers of other keys. `rows` contains for each thread the number of rows per
  // key, for load balancing; without it, all keys have the same weight. Collective.
  Status Distribute(Communicator& grid, std::span<const AreaVector<std::uint32_t>> rows = {},
                    KeyOwners owners = KeyOwners::WorkerProcesses);
  const DistributedNumbers& Distributed() const { return distributed; }
  std::uint32_t First() const { return distributed.First(); }
  std::uint32_t Total() const { return distributed.Total(); }

  const TextKeys& All() const { return all; }
  TextKeys TakeAll() { return std::exchange(all, {}); }
  // The final numbers of a thread's keys, indexed by provisional number.
  std::span<const std::uint32_t> NumbersOf(std::size_t thread) const { return found[thread].numbers; }
  // The final number of a buffered key, given its provisional one.
  std::uint32_t NumberOf(std::uint32_t number) const {
    return partitions[number % BufferedKeys::kPartitions].numbers[number / BufferedKeys::kPartitions];
  }

 private:
  // The keys that one thread has found, and their final numbers.
  struct alignas(64) Found {  // a cache line of its own
    ThreadKeys keys;
    AreaVector<std::uint32_t> numbers;
  };

  std::vector<Found*> Lists();
  // Appends the provisional numbers of the buffered keys of one partition.
  Status NumberPartition(std::size_t partition, std::span<const char> texts,
                         std::vector<std::uint32_t>& numbers);
  Status TakeNumbers(std::span<BufferedKeys> waiting);
  Status NumberRequested(std::size_t rank, std::span<const std::vector<char>> requests,
                         std::vector<std::vector<std::uint32_t>>& replies);
  Status ShareNumbers(Communicator& grid);
  // Fast path if the keys of all processes are small integers without large gaps: a bitmap replaces hashing
  // and sending keys. Otherwise converts them to texts. Without `owners` all processes get all keys.
  Status AgreeOnIntegers(Communicator& grid, std::span<const AreaVector<std::uint32_t>> rows,
                         std::optional<KeyOwners> owners, bool& areDone);
  // Moves all distinct keys of this process to `parts`; `places` contains the new location of each key of
  // each list.
  Status TakeDistinct(std::vector<TextKeys>& parts, std::vector<AreaVector<KeyPlace>>& places);
  template <typename Keys>
  Status DistributeParts(Communicator& grid, std::vector<Keys>& parts,
                         std::span<const AreaVector<KeyPlace>> places,
                         std::span<const AreaVector<std::uint32_t>> rows, KeyOwners owners);

  ThreadPool& pool;
  std::vector<Found> found;       // by thread
  std::vector<Found> partitions;  // buffered keys, by partition
  // whether the partitions in `partitions` are distributed round-robin over the processes
  bool haveOwners = false;
  TextKeys all;
  DistributedNumbers distributed;  // all keys belong to one process, or each process has all
};

// Determines the keys of rows in a column: texts without trailing blanks, or numbers. Values are formatted
// only when they first occur. For use by one thread, always with the same set of keys.
class ColumnKeys {
 public:
  explicit ColumnKeys(const KeyColumn& column, std::uint32_t itsKind = 0) : levels(column), kind(itsKind) {}
  // For keys that are only listed: remembers all numbers, so that each is listed only once.
  static ColumnKeys ForLists(const KeyColumn& column) {
    if (column.place.isText || !column.HidesValue()) return ColumnKeys(column);
    ColumnKeys result({.place = column.place, .keepsMissing = column.keepsMissing, .byValue = true});
    result.shown = column;
    result.buffer.resize(column.width);
    return result;
  }

  // Finds or adds keys; TextKeys::kNone for rows with a missing value.
  void Find(const SelectedRows& rows, TextKeys& keys, std::uint32_t* numbers) {
    Find(rows, numbers, [&](const TextKey& key) { return keys.FindOrAdd(key); });
  }
  // Looks up keys after the final numbering; also TextKeys::kNone for unknown keys.
  void Find(const SelectedRows& rows, const TextKeys& keys, std::uint32_t* numbers) {
    Find(rows, numbers, [&](const TextKey& key) { return keys.Find(key); });
  }
  // Finds or adds keys of a thread, which must expect this column.
  void Find(const SelectedRows& rows, ThreadKeys& keys, std::uint32_t* numbers) {
    const auto numberOf = [&](const TextKey& key) { return keys.Add(key); };
    if (!keys.TakesIntegers()) return Find(rows, numbers, numberOf);
    std::uint32_t integers[SelectedRows::kMost];
    if (!areIntegers || !FindIntegers(rows, integers)) return FindAny(rows, numbers, numberOf);
    keys.AddIntegers({integers, rows.Size()}, kUnknown, ofIntegers.data(), numbers);
  }
  // The same with the number `numberOf(key)` for each key; it may be called several times for a key.
  template <typename NumberOf>
  requires std::invocable<NumberOf, TextKey>
  void Find(const SelectedRows& rows, std::uint32_t* numbers, NumberOf numberOf) {
    std::uint32_t integers[SelectedRows::kMost];
    if (!areIntegers || !FindIntegers(rows, integers)) return FindAny(rows, numbers, numberOf);
    std::uint16_t unknown[SelectedRows::kMost], places[SelectedRows::kMost];
    std::size_t count = 0;
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      numbers[i] = ofIntegers[integers[i]];
      unknown[count] = static_cast<std::uint16_t>(i);
      count += numbers[i] == kUnknown;
    }
    std::uint32_t found[SelectedRows::kMost];
    if (count > 0) FindAny(rows.Choose({unknown, count}, places), found, numberOf);
    for (std::size_t k = 0; k < count; ++k) {
      numbers[unknown[k]] = ofIntegers[integers[unknown[k]]] = found[k];
    }
  }

 private:
  static constexpr std::uint32_t kUnknown = TextKeys::kNone - 1;

  // Fast path without hashing for small integers. Returns false once there are other values.
  bool FindIntegers(const SelectedRows& rows, std::uint32_t* integers) {
    constexpr double kEnd = ThreadKeys::kIntegerEnd;
    double values[SelectedRows::kMost];
    rows.Gather(levels.Key().place, values);
    std::uint32_t most = 0;
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      // The bits of negative numbers, including -0, and missing values are greater.
      const bool isIn = std::bit_cast<std::uint64_t>(values[i]) < std::bit_cast<std::uint64_t>(kEnd);
      integers[i] = static_cast<std::uint32_t>(isIn ? values[i] : 0);
      areIntegers &= isIn && integers[i] == values[i];
      most = std::max(most, integers[i]);
    }
    if (!areIntegers) {
      ofIntegers = {};
    } else if (most >= ofIntegers.size()) {
      CheckCapacity(ofIntegers, std::bit_ceil(most + 1));
      ofIntegers.resize(std::bit_ceil(most + 1), kUnknown);
    }
    return areIntegers;
  }

  template <typename NumberOf>
  void FindAny(const SelectedRows& rows, std::uint32_t* numbers, NumberOf numberOf) {
    if (levels.Key().HidesValue()) {  // their texts needn't be numbered twice
      const auto ofText = [&](std::string_view text) { return numberOf({TrimRight(text), kind}); };
      return levels.Find(rows, ofText, numbers);
    }
    levels.Find(rows, numbers);
    while (known.size() < levels.Size()) {
      const auto level = static_cast<std::uint32_t>(known.size());
      if (shown) {
        shown->Write(levels.Raw(level).data(), buffer);
        known.push_back(numberOf({TrimRight(buffer), kind}));
      } else if (levels.Key().byValue && !levels.Key().place.isText) {
        const std::array<char, 8> key = KeyOfNumber(levels.Number(level));
        known.push_back(numberOf({{key.data(), key.size()}, kind}));
      } else {
        known.push_back(numberOf({TrimRight(levels.Text(level)), kind}));
      }
    }
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      if (numbers[i] != TextKeys::kNone) numbers[i] = known[numbers[i]];
    }
  }

  Levels levels;
  const std::uint32_t kind;
  bool areIntegers = !levels.Key().place.isText;  // whether all values so far were small integers
  AreaVector<std::uint32_t> ofIntegers;           // numbers of small integers
  AreaVector<std::uint32_t> known;                // by level
  std::optional<KeyColumn> shown;                 // set if levels are numbers and keys their texts
  std::string buffer;                             // buffer for such a text
};

}  // namespace zolt
