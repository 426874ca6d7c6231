#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace zolt {

// Where the numbers of values are found by their words: 64 bits of each, which few others should share. Who
// owns the slots keeps the values.
class NumberSlots {
 public:
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;
  struct Slot {
    std::uint64_t word;
    std::uint32_t number = kNone;
    std::uint32_t shown = kNone;  // instead of the number
  };

  // Nobody can foresee it.
  static std::uint64_t Mix(std::uint64_t word, std::uint64_t by = factor) {
    const auto product = static_cast<unsigned __int128>(word) * by;
    return static_cast<std::uint64_t>(product) ^ static_cast<std::uint64_t>(product >> 64);
  }

  std::size_t Size() const { return size; }
  std::size_t Bytes() const { return slots.capacity() * sizeof(Slot); }
  void Fetch(std::uint64_t word) const { __builtin_prefetch(&slots[PlaceOf(word)]); }
  // `isIt(number)` tells whether that value is meant, and not another one with the same word.
  template <typename IsIt>
  std::uint32_t Find(std::uint64_t word, IsIt isIt) const {
    for (std::size_t place = PlaceOf(word);; place = (place + 1) & mask) {
      const Slot& slot = slots[place];
      if (slot.number == kNone) return kNone;
      if (slot.word == word && isIt(slot.number)) return slot.number;
    }
  }
  // The next number, for a value that isn't known yet.
  std::uint32_t Add(std::uint64_t word, std::uint32_t shown);
  std::uint32_t Add(std::uint64_t word) { return Add(word, static_cast<std::uint32_t>(size)); }

 private:
  std::size_t PlaceOf(std::uint64_t word) const { return Mix(word) & mask; }
  void Grow();

  const static std::uint64_t factor;
  static constexpr std::size_t kFirst = 64;  // a power of two, as always

  std::size_t size = 0;
  std::size_t mask = kFirst - 1;
  std::vector<Slot> slots = std::vector<Slot>(kFirst);
};

}  // namespace zolt
