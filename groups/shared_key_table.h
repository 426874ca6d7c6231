// A shared hash table that numbers the keys of rows for all threads of a process. If there are many keys,
// separate tables would fill the caches with copies, and each thread would have to insert all keys.
//
// The numbers depend on the timing of threads, so results must not depend on them.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <span>
#include <vector>

#include "groups/keys.h"

namespace zolt {

class SharedKeyTable {
 public:
  using Key = std::array<char, 44>;  // padded with zeros

  // Whether keys of these columns are supported.
  static bool Supports(const GroupKeys& keys);

  // For up to `mostKeys` keys similar to those of a sample, and for `finders` objects of type Finder in
  // total.
  SharedKeyTable(const GroupKeys& sample, std::size_t mostKeys, std::size_t finders);

  // For use by one thread.
  class Finder {
   public:
    explicit Finder(SharedKeyTable& itsAll) : all(itsAll), keys(all.width * SelectedRows::kMost) {}
    ~Finder() { all.unused += end - next; }

    // Finds or adds the keys of rows. kNoGroup for rows with a missing key, and for some other rows if there
    // are too many keys.
    void Find(const SelectedRows& rows, std::uint32_t* numbers);

   private:
    void FindInTable(const SelectedRows& rows, std::uint32_t* numbers);
    std::uint32_t FindOrAdd(const std::uint64_t* key, std::size_t place);

    SharedKeyTable& all;
    std::vector<std::uint64_t> keys;  // of the current rows, in the format of slots
    std::uint32_t next = 0, end = 0;  // numbers reserved for this thread
  };

  // An upper bound of all numbers so far. Some numbers below it are unused.
  std::size_t End() const { return std::min<std::size_t>(nextNumber.load(std::memory_order_relaxed), limit); }
  // Whether there are too many keys. Exact only after all finders have been destroyed, but never true without
  // reason.
  bool IsFull() const { return nextNumber > limit; }
  bool HasTooMany() const { return IsFull() || nextNumber - unused - integerCount > most; }

  std::size_t Bytes() const { return slots.size() * sizeof slots[0] + places.size() * sizeof places[0]; }

  // The key of a number in the format of GroupKeys::Copy. Only after all finders have been destroyed.
  Key KeyOf(std::uint32_t number) const;
  void Prefetch(std::uint32_t number) const {
    if (number >= integerCount) __builtin_prefetch(&slots[places[number - integerCount] * width]);
  }

 private:
  static constexpr std::uint32_t kAtOnce = 64;  // numbers reserved at a time

  void ChooseIntegerRange(const Levels& sample);

  std::vector<Levels> columns;
  const std::size_t length;  // of a key in bytes
  const std::size_t width;   // of a slot in words: the key, and in the last four bytes its number + 1
  const std::size_t most;

  // A dense range of integers needs no table: these are numbered consecutively.
  double firstInteger = 0;
  std::uint32_t integerCount = 0;

  std::size_t limit;  // of numbers
  std::size_t mask;   // number of slots - 1
  AreaVector<std::uint64_t> slots;
  std::vector<std::uint32_t> places;  // slot by number; without the integers
  alignas(64) std::atomic<std::size_t> nextNumber = 0;
  std::atomic<std::size_t> unused = 0;
};

}  // namespace zolt
