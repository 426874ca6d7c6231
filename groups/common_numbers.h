// Numbers for the keys of rows, which all workers of a process find in one table. Where there are many keys,
// a table for each worker would fill the caches with copies, and each would have to learn all keys.
//
// Who gets which number depends on the timing of threads: nothing in an answer may.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <span>
#include <vector>

#include "groups/keys.h"

namespace zolt {

class CommonNumbers {
 public:
  using Key = std::array<char, 44>;  // with zeros behind it

  // Whether keys of these columns can be numbered here.
  static bool Take(const GroupKeys& keys);

  // For at most so many keys, like those of a sample. So many finders may come, one after the other or not.
  CommonNumbers(const GroupKeys& sample, std::size_t mostKeys, std::size_t finders);

  // Serves one thread.
  class Finder {
   public:
    explicit Finder(CommonNumbers& itsAll) : all(itsAll), keys(all.width * SelectedRows::kMost) {}
    ~Finder() { all.unused += end - next; }

    // kNoGroup for a row that misses a key, and for some others once there are too many keys.
    void Find(const SelectedRows& rows, std::uint32_t* numbers);

   private:
    void FindInTable(const SelectedRows& rows, std::uint32_t* numbers);
    std::uint32_t FindOrAdd(const std::uint64_t* key, std::size_t place);

    CommonNumbers& all;
    std::vector<std::uint64_t> keys;  // of the rows in work, as slots have them
    std::uint32_t next = 0, end = 0;  // numbers that are this one's to give
  };

  // All numbers so far are less. Some of them stand for no key.
  std::size_t End() const { return std::min<std::size_t>(given.load(std::memory_order_relaxed), limit); }
  // Whether there are too many keys. It is sure when no finder is left, and never said in vain.
  bool IsFull() const { return given > limit; }
  bool HasTooMany() const { return IsFull() || given - unused - wholeCount > most; }

  std::size_t Bytes() const { return slots.size() * sizeof slots[0] + places.size() * sizeof places[0]; }

  // When no finder is left: the key of a number as GroupKeys copies it.
  Key KeyOf(std::uint32_t number) const;
  void Fetch(std::uint32_t number) const {
    if (number >= wholeCount) __builtin_prefetch(&slots[places[number - wholeCount] * width]);
  }

 private:
  static constexpr std::uint32_t kAtOnce = 64;  // numbers that a finder takes

  void ChooseWhole(const Levels& sample);

  std::vector<Levels> columns;
  const std::size_t length;  // of a key, in bytes
  const std::size_t width;   // of a slot, in words: the key, and in the last four bytes its number from 1 on
  const std::size_t most;

  // Whole numbers that lie close together need no table: they are numbered from the first one on.
  double firstWhole = 0;
  std::uint32_t wholeCount = 0;

  std::size_t limit;  // of numbers
  std::size_t mask;   // of places
  AreaVector<std::uint64_t> slots;
  std::vector<std::uint32_t> places;  // by number, behind the whole ones
  alignas(64) std::atomic<std::size_t> given = 0;
  std::atomic<std::size_t> unused = 0;
};

}  // namespace zolt
