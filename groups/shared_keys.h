// Numbers of keys on which all threads and processes agree.
//
// Each worker numbers the keys that it finds; once all are known, they are numbered for good, in their order:
//
//   SharedKeys words(pool);
//   pool.Run([&](Worker& worker) {
//     TextKeys& mine = words.Of(worker);
//     for (...) found.Of(worker).push_back(mine.FindOrAdd({word, role}));
//   });
//   RETURN_IF_FAILED(words.Agree(grid));
//   for (std::uint32_t& word : found.Of(worker)) word = words.NumbersOf(worker.Index())[word];
//   words.All()[17].text;  // the same one in all processes
//
// Where there are so many that each worker would know most of them, keys wait until all workers number them
// together, each worker some of the keys:
//
//   WaitingKeys some;  // of a piece of the rows
//   const std::uint32_t place = some.Add({word, role});
//   RETURN_IF_FAILED(words.Number({&some, 1}));
//   RETURN_IF_FAILED(words.Agree(grid));
//   words.NumberOf(some.numbers[place]);
//
// Items, users and vertices stand in columns: ColumnKeys tells which keys rows have there.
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

#include "groups/dealt_numbers.h"
#include "groups/levels.h"
#include "groups/text_keys.h"
#include "host/api/grid.h"
#include "host/api/interruption.h"
#include "host/api/missing.h"
#include "workers/pool.h"

namespace zolt {

// Keys in the order in which they were found, which get their numbers later.
class WaitingKeys {
 public:
  static constexpr int kBitsOfShare = 6;
  static constexpr std::uint32_t kShares = 1 << kBitsOfShare;  // by the words of keys

  std::uint32_t Add(const TextKey& key) {
    const std::uint64_t word = HashOfKey(key.text, Numbering::Mix(std::uint64_t{key.kind} + 1, chance | 1));
    const auto share = static_cast<std::uint8_t>(word >> (64 - kBitsOfShare));
    std::vector<char>& its = texts[share];
    const Header header{word, static_cast<std::uint32_t>(key.text.size()), key.kind};
    constexpr std::size_t kWorthAsking = std::size_t{64} << 10;  // no list is long, but there are many
    if ((unasked += sizeof header + key.text.size()) >= kWorthAsking) {
      CheckInterruption(std::exchange(unasked, 0));
    }
    const char* const bytes = reinterpret_cast<const char*>(&header);
    its.insert(its.end(), bytes, bytes + sizeof header);
    its.insert(its.end(), key.text.begin(), key.text.end());
    shares.push_back(share);
    return static_cast<std::uint32_t>(shares.size() - 1);
  }

  // What words are made with. Processes that number their keys together take that of one of them.
  std::uint64_t chance = Numbering::Mix(1);
  std::vector<std::uint32_t> numbers;  // once they have them, until all agree

 private:
  friend class SharedKeys;

  struct Header {
    std::uint64_t word;
    std::uint32_t length, kind;
  };

  std::size_t unasked = 0;                    // bytes
  std::vector<std::uint8_t> shares;           // of each
  std::vector<char> texts[kShares];           // behind their headers
  std::vector<std::uint32_t> found[kShares];  // numbers
};

// Keys one behind the other, as they go to another process. Nobody looks for them, and one may come again.
class PackedKeys {
 public:
  std::uint32_t Add(const TextKey& key);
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

// The key of a number that is told apart by its value: such keys are in the order of their numbers.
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

// The keys of a column that one worker finds. Most numbers that are keys are whole and not large: they need
// no text before all agree, and perhaps none in this process.
class FoundKeys {
 public:
  static constexpr std::uint32_t kEndOfWholes = 1 << 20;

  // To be called first. Keys that are to be dealt to other processes are only listed: these find out which
  // are the same.
  void Expect(const KeyColumn& itsColumn, bool areToBeListed) {
    column = itsColumn;
    areListed = areToBeListed;
    const bool isNumber = !column.place.isText && !column.IsDivided();
    const bool isShown = column.ShowsNumbers() && column.IsShownWhole(kEndOfWholes - 1);
    takesWholes = isNumber && (column.byValue || isShown);
  }
  // Whether such numbers are in the order of their texts.
  bool TakesWholes() const { return takesWholes; }

  std::uint32_t Add(const TextKey& key) {
    if (!wholes.empty()) WriteWholes();
    return areListed ? listed.Add(key) : texts.FindOrAdd(key);
  }
  // Before any others. `known` tells the keys of numbers that have come, and `unknown` for the rest. Without
  // branches: nobody can foresee which ones are new.
  void AddWholes(std::span<const std::uint32_t> some, std::uint32_t unknown, std::uint32_t* known,
                 std::uint32_t* numbers) {
    auto next = static_cast<std::uint32_t>(wholes.size());
    AskForRoom(wholes, next + some.size());
    wholes.resize(next + some.size());
    for (std::size_t i = 0; i < some.size(); ++i) {
      const std::uint32_t its = known[some[i]];
      numbers[i] = known[some[i]] = its == unknown ? next : its;
      wholes[next] = some[i];
      next += its == unknown;
    }
    wholes.resize(next);
  }
  std::uint32_t Size() const {
    return texts.Size() + listed.Size() + static_cast<std::uint32_t>(wholes.size());
  }

 private:
  friend class SharedKeys;

  bool HasTexts() const { return texts.Size() + listed.Size() > 0; }

  std::string_view TextOf(std::uint32_t whole) {
    const double number = whole;
    if (column.byValue) {
      const std::array<char, 8> key = KeyOfNumber(number);
      return room.assign(key.data(), key.size());
    }
    room.resize(column.width);
    column.Write(reinterpret_cast<const char*>(&number), room);
    return TrimRight(room);
  }
  void WriteWholes() {
    for (const std::uint32_t whole : std::exchange(wholes, {})) Add({TextOf(whole)});
  }

  KeyColumn column;
  bool areListed = false, takesWholes = false;
  AreaVector<std::uint32_t> wholes;  // unless there are others
  TextKeys texts;
  PackedKeys listed;
  std::string room;  // for the text of one
};

// Where a key is among those of all.
struct KeyPlace {
  std::uint32_t part, number;
};

// The process that talks to clients holds no rows of tables, but may have its part of what is made of them.
enum class DealtTo { Workers, All };

class SharedKeys {
 public:
  explicit SharedKeys(WorkerPool& workers)
      : pool(workers), found(workers.Size()), shares(WaitingKeys::kShares) {}

  // Those that a worker has found, until all agree.
  TextKeys& Of(const Worker& worker) { return found[worker.Index()].keys.texts; }
  // In their place, for keys that are to be dealt to other processes: these find out which are the same.
  PackedKeys& ListOf(const Worker& worker) { return found[worker.Index()].keys.listed; }
  // The same for those of a column, whichever they are.
  FoundKeys& FoundBy(std::size_t worker) { return found[worker].keys; }

  // Gives keys that wait their numbers. Not collective.
  Status Number(std::span<WaitingKeys> waiting);
  // The same for keys that are to be dealt, and of which each process would meet most: each is numbered only
  // by the process that its word chooses. Collective.
  Status NumberByOwners(Communicator& grid, std::span<WaitingKeys> waiting);

  // Collective. Every process gets all keys, also one that has found none.
  Status Agree(Communicator& grid);

  // The same for keys that are too many for that. Each of the owners gets some that follow each
  // other in the order of all: `All()` are those of this process then, of which the first is number First().
  // Others know no more of theirs than their numbers. `rows` tells for each worker how many have his keys, so
  // that processes get as much to do as others; or each key counts the same. Collective.
  Status Deal(Communicator& grid, std::span<const AreaVector<std::uint32_t>> rows = {},
              DealtTo owners = DealtTo::Workers);
  const DealtNumbers& Dealt() const { return dealt; }
  std::uint32_t First() const { return dealt.First(); }
  std::uint32_t Total() const { return dealt.Total(); }

  const TextKeys& All() const { return all; }
  TextKeys TakeAll() { return std::exchange(all, {}); }
  // What the keys that a worker had are called now, by their numbers there.
  std::span<const std::uint32_t> NumbersOf(std::size_t worker) const { return found[worker].numbers; }
  std::uint32_t NumberOf(std::uint32_t number) const {
    return shares[number % WaitingKeys::kShares].numbers[number / WaitingKeys::kShares];
  }

 private:
  struct alignas(64) Found {  // a cache line of its own
    FoundKeys keys;
    AreaVector<std::uint32_t> numbers;
  };

  std::vector<Found*> Lists();
  // Appends the numbers of keys of one share, as they wait.
  Status NumberShare(std::size_t share, std::span<const char> texts, std::vector<std::uint32_t>& numbers);
  Status TakeNumbers(std::span<WaitingKeys> waiting);
  Status Answer(std::size_t rank, std::span<const std::vector<char>> questions,
                std::vector<std::vector<std::uint32_t>>& answers);
  Status ShareNumbers(Communicator& grid);
  // Agrees on keys that are small whole numbers in all processes, and close to each other: counted by number,
  // they needn't be looked for nor sent. Others get their texts. Without `owners` all know all.
  Status AgreeOnWholes(Communicator& grid, std::span<const AreaVector<std::uint32_t>> rows,
                       std::optional<DealtTo> owners, bool& areDone);
  // All keys here without repetition, which leave their lists, and where those of each list are then.
  Status TakeDistinct(std::vector<TextKeys>& parts, std::vector<AreaVector<KeyPlace>>& places);
  template <typename Keys>
  Status DealParts(Communicator& grid, std::vector<Keys>& parts, std::span<const AreaVector<KeyPlace>> places,
                   std::span<const AreaVector<std::uint32_t>> rows, DealtTo owners);

  WorkerPool& pool;
  std::vector<Found> found;   // by each worker
  std::vector<Found> shares;  // of those that have waited
  bool haveOwners = false;    // these shares: one after the other is that of the next process
  TextKeys all;
  DealtNumbers dealt;  // one process has them all, or each thinks so
};

// Which keys rows have in a column: their texts without the blanks behind them, or their numbers. Values are
// formatted when they are first seen. Serves one thread, always with the same keys.
class ColumnKeys {
 public:
  explicit ColumnKeys(const KeyColumn& column, std::uint32_t itsKind = 0) : levels(column), kind(itsKind) {}
  // For keys that are only listed: it forgets no number, so that each is listed once.
  static ColumnKeys ForLists(const KeyColumn& column) {
    if (column.place.isText || !column.HidesValue()) return ColumnKeys(column);
    ColumnKeys made({.place = column.place, .keepsMissing = column.keepsMissing, .byValue = true});
    made.shown = column;
    made.room.resize(column.width);
    return made;
  }

  // TextKeys::kNone for rows that miss a value.
  void Find(const SelectedRows& rows, TextKeys& keys, std::uint32_t* numbers) {
    Find(rows, numbers, [&](const TextKey& key) { return keys.FindOrAdd(key); });
  }
  // The same for keys that all agree on: TextKeys::kNone for others, too.
  void Find(const SelectedRows& rows, const TextKeys& keys, std::uint32_t* numbers) {
    Find(rows, numbers, [&](const TextKey& key) { return keys.Find(key); });
  }
  // The same for those of a worker, who expects this column.
  void Find(const SelectedRows& rows, FoundKeys& keys, std::uint32_t* numbers) {
    const auto numberOf = [&](const TextKey& key) { return keys.Add(key); };
    if (!keys.TakesWholes()) return Find(rows, numbers, numberOf);
    std::uint32_t wholes[SelectedRows::kMost];
    if (!areWhole || !FindWholes(rows, wholes)) return FindAny(rows, numbers, numberOf);
    keys.AddWholes({wholes, rows.Size()}, kUnknown, ofWhole.data(), numbers);
  }
  // The same with the numbers that `numberOf(key)` has. It may be asked for a key again.
  template <typename NumberOf>
  requires std::invocable<NumberOf, TextKey>
  void Find(const SelectedRows& rows, std::uint32_t* numbers, NumberOf numberOf) {
    std::uint32_t wholes[SelectedRows::kMost];
    if (!areWhole || !FindWholes(rows, wholes)) return FindAny(rows, numbers, numberOf);
    std::uint16_t unknown[SelectedRows::kMost], places[SelectedRows::kMost];
    std::size_t count = 0;
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      numbers[i] = ofWhole[wholes[i]];
      unknown[count] = static_cast<std::uint16_t>(i);
      count += numbers[i] == kUnknown;
    }
    std::uint32_t found[SelectedRows::kMost];
    if (count > 0) FindAny(rows.Choose({unknown, count}, places), found, numberOf);
    for (std::size_t k = 0; k < count; ++k) {
      numbers[unknown[k]] = ofWhole[wholes[unknown[k]]] = found[k];
    }
  }

 private:
  static constexpr std::uint32_t kUnknown = TextKeys::kNone - 1;

  // Most numbers that are keys are whole and not large, and needn't be hashed. False once there are others.
  bool FindWholes(const SelectedRows& rows, std::uint32_t* wholes) {
    constexpr double kEnd = FoundKeys::kEndOfWholes;
    double values[SelectedRows::kMost];
    rows.Gather(levels.Key().place, values);
    std::uint32_t most = 0;
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      // Below zero, whose sign may be shown, and of missing values there are greater words.
      const bool isIn = std::bit_cast<std::uint64_t>(values[i]) < std::bit_cast<std::uint64_t>(kEnd);
      wholes[i] = static_cast<std::uint32_t>(isIn ? values[i] : 0);
      areWhole &= isIn && wholes[i] == values[i];
      most = std::max(most, wholes[i]);
    }
    if (!areWhole) {
      ofWhole = {};
    } else if (most >= ofWhole.size()) {
      AskForRoom(ofWhole, std::bit_ceil(most + 1));
      ofWhole.resize(std::bit_ceil(most + 1), kUnknown);
    }
    return areWhole;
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
        shown->Write(levels.Raw(level).data(), room);
        known.push_back(numberOf({TrimRight(room), kind}));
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
  bool areWhole = !levels.Key().place.isText;  // all values so far, and not too large
  AreaVector<std::uint32_t> ofWhole;           // their numbers
  AreaVector<std::uint32_t> known;             // by level
  std::optional<KeyColumn> shown;              // where levels are its values, and keys their texts
  std::string room;                            // for one of these
};

}  // namespace zolt
