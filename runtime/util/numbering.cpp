/*
 * Stores each value once, at its number times the padded length, and finds the number through a
 * separate hash table of words. Growing the table moves only slots, so numbers stay the same.
 */
#include "runtime/util/numbering.h"

#include <algorithm>
#include <bit>
#include <random>
#include <stdexcept>

#include "host/api/interruption.h"

namespace zolt {
namespace {

constexpr std::size_t kFirstSlots = 8;  // all sizes are powers of two

}  // namespace

// With a fixed factor, clients could choose values with colliding hashes.
const std::uint64_t Numbering::factor = [] {
  // HashOf starts from this factor, so words of long values differ between processes and must not
  // be stored.
  std::random_device random;
  return std::uint64_t{random()} << 32 | random() | 1;
}();

// Room below the length of a value, such as the default 0, means no padding.
Numbering::Numbering(std::size_t bytesPerValue, std::size_t itsRoom)
    : length(bytesPerValue),
      paddedLength(std::max(bytesPerValue, itsRoom)),
      mask(kFirstSlots - 1),
      slots(kFirstSlots) {}

std::uint64_t Numbering::LongWord(const char* value) const { return HashOf(value); }

std::uint32_t Numbering::Add(std::uint64_t word, const char* value, std::uint32_t shown) {
  if (size == kNone) throw std::length_error("numbering");
  if (size * 4 >= slots.size() * 3) Grow(2 * slots.size());
  std::size_t place = PlaceOf(word);
  while (slots[place].number != kNone) place = (place + 1) & mask;
  // The number is taken before List advances the size.
  slots[place] = {word, static_cast<std::uint32_t>(size), shown};
  List(value);
  return slots[place].number;
}

void Numbering::Reserve(std::size_t count) {
  // Enough slots to add up to `count` values in total without growing: 48 values need 65, rounded
  // up to 128. A mask of 0 means that FreeIndex was called.
  const std::size_t wanted = std::bit_ceil(count * 4 / 3 + 1);
  if (mask > 0 && wanted > slots.size()) Grow(wanted);
  values.reserve(count * paddedLength);
}

void Numbering::Grow(std::size_t slotCount) {
  CheckCapacity(slots, slotCount / 2 + 1);
  CheckCapacity(values, values.capacity() + 1);
  Slots more(slotCount);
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
