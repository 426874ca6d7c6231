/*
 * Enters words and their consecutive numbers into a hash table, trying the following slots on a
 * collision. Add does not check whether the value is known, so callers look it up first. At least
 * a quarter of the slots stays free, which ends every search.
 */
#include "runtime/util/number_slots.h"

#include <random>
#include <stdexcept>

#include "host/api/interruption.h"

namespace zolt {

// Who could foresee the places would choose values that all meet in one.
const std::uint64_t NumberSlots::factor = [] {
  std::random_device random;
  // The lowest bit rules out a factor of 0, which would send all words to slot 0.
  return std::uint64_t{random()} << 32 | random() | 1;
}();

std::uint32_t NumberSlots::Add(std::uint64_t word, std::uint32_t shown) {
  if (size == kNone) throw std::length_error("numbering");
  if (size * 4 >= slots.size() * 3) Grow();
  std::size_t place = PlaceOf(word);
  while (slots[place].number != kNone) place = (place + 1) & mask;
  slots[place] = {word, static_cast<std::uint32_t>(size), shown};
  return static_cast<std::uint32_t>(size++);
}

void NumberSlots::Grow() {
  AskForRoom(slots, slots.size() + 1);
  std::vector<Slot> more(slots.size() * 2);
  const std::size_t newMask = more.size() - 1;
  for (const Slot& slot : slots) {
    if (slot.number == kNone) continue;
    std::size_t place = Mix(slot.word) & newMask;
    while (more[place].number != kNone) place = (place + 1) & newMask;
    more[place] = slot;
  }
  slots = std::move(more);
  mask = newMask;
}

}  // namespace zolt
