/*
 * Turns keys of rows into numbers that are the same for all threads, without locks. Where the keys
 * are one column of nearby integers, Finder::Find computes the number from the value; the other
 * rows go to FindInTable, which only reads slots, and from there to FindOrAdd if their key wasn't
 * met. A slot is claimed and published through its last word, which holds the end of the key and
 * the number plus one. Finders reserve numbers from nextNumber in blocks, and once it passes the
 * limit, no further block is given out.
 */
#include "groups/shared_key_table.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <thread>

#include "host/api/clones.h"
#include "host/api/interruption.h"
#include "runtime/util/short_copy.h"

namespace zolt {
namespace {

constexpr std::uint64_t kBeingAdded = 0xFFFFFFFF;  // temporary number while a thread writes the key
constexpr int kBeforeNumber = 32;                  // shift of the number in the last word of a slot
static_assert(std::endian::native == std::endian::little);

// Rounds the key and its four-byte number up to whole words: 12 bytes take (12 + 4 + 7) / 8 = 2
// words, 13 bytes take 3.
std::size_t WidthOfSlot(std::size_t length) { return (length + sizeof(std::uint32_t) + 7) / 8; }

// The last word indicates whether the other words can be read.
std::atomic_ref<std::uint64_t> LastWord(std::uint64_t* slot, std::size_t width) {
  return std::atomic_ref(slot[width - 1]);
}

// Returns kNoGroup if the slot has a different key or none. Branch-free, since the result is unpredictable.
template <typename Width>
std::uint32_t NumberIn(std::uint64_t* slot, const std::uint64_t* key, Width width) {
  // Pairs with the release store in FindOrAdd: whoever sees a final number here also sees the
  // whole key, so relaxed loads suffice for the other words.
  const std::uint64_t last = LastWord(slot, width).load(std::memory_order_acquire);
  std::uint64_t differs = static_cast<std::uint32_t>(last ^ key[width - 1]);
  for (std::size_t i = 0; i + 1 < width; ++i) {
    differs |= std::atomic_ref(slot[i]).load(std::memory_order_relaxed) ^ key[i];
  }
  const auto fromOne = static_cast<std::uint32_t>(last >> kBeforeNumber);
  // An empty slot has 0 here, which wraps to kNoGroup even if the key is all zeros. kBeingAdded -
  // 1 would look like a number, so it needs its own mask.
  return (fromOne - 1) | -std::uint32_t{differs != 0} | -std::uint32_t{fromOne == kBeingAdded};
}

template <typename Width>
std::size_t HashOfSlot(const std::uint64_t* key, Width width) {
  std::uint64_t hash = 0;
  for (std::size_t i = 0; i < width; ++i) hash = Numbering::Mix(hash ^ key[i]) + i;
  return Numbering::Mix(hash);
}

// Numbers consecutive integers, beginning with `first`. Returns false if some values aren't integers or are
// out of range: these get kNoGroup.
ZOLT_CLONES bool NumberIntegers(std::span<const double> values, double first, std::uint32_t count,
                                std::uint32_t* numbers) {
  std::uint32_t areAll = 1;
  for (std::size_t i = 0; i < values.size(); ++i) {
    const double behind = values[i] - first;
    const bool isAmong = (behind >= 0) & (behind < count);
    // Converting a missing or distant value would be undefined, so 0 takes its place and the
    // comparison below fails. With first = 10 and count = 5, 12 gets 2, while 12.5 and 15 get
    // kNoGroup.
    const auto whole = static_cast<std::int32_t>(isAmong ? behind : 0.0);
    const bool isWhole = first + whole == values[i];
    numbers[i] = isWhole ? static_cast<std::uint32_t>(whole) : kNoGroup;
    areAll &= isWhole;
  }
  return areAll;
}

}  // namespace

bool SharedKeyTable::Supports(const GroupKeys& keys) {
  return keys.CanBuffer() && keys.CopiedLength() <= sizeof(Key);
}

SharedKeyTable::SharedKeyTable(const GroupKeys& sample, std::size_t mostKeys, std::size_t finders)
    : length(sample.CopiedLength()), width(WidthOfSlot(length)), most(mostKeys) {
  for (std::size_t i = 0; i < sample.ColumnCount(); ++i) columns.emplace_back(sample.Column(i).Key());
  if (columns.size() == 1 && !columns[0].Key().place.isText) ChooseIntegerRange(sample.Column(0));
  // Each finder can leave part of its last block unused, so there is room for one more block per
  // finder. The integer range must be known by now, as table numbers begin behind it.
  const std::size_t inTable = most + finders * kAtOnce;
  nextNumber = integerCount;
  limit = integerCount + inTable;
  // At least an eighth more slots than numbers, so empty ones remain and the search in FindOrAdd
  // ends. For 1256 numbers, 1256 + 157 = 1413 is rounded up to 2048 slots.
  mask = std::bit_ceil(inTable + inTable / 8) - 1;
  CheckCapacity(slots, (mask + 1) * width);
  slots.resize((mask + 1) * width);
  places.resize(inTable);
}

void SharedKeyTable::ChooseIntegerRange(const Levels& sample) {
  // Extends the range for values missing in the sample.
  constexpr double kLargest = 0x1p52, kMargin = 1.0 / 128;
  double least = kLargest, largest = -kLargest;
  for (std::uint32_t level = 0; level < sample.Size(); ++level) {
    const double value = sample.Number(level);
    if (IsMissing(value)) continue;
    if (value != std::trunc(value) || std::abs(value) >= kLargest) return;
    least = std::min(least, value);
    largest = std::max(largest, value);
  }
  // Without any value in the sample, least is still above largest. On each early return
  // integerCount stays 0, and all keys go to the table.
  if (least > largest || largest - least > static_cast<double>(most)) return;
  // For a sample from 1000 to 1256 the margin is 2: the range begins at 998 and has 261 integers.
  const double margin = std::ceil((largest - least) * kMargin);
  firstInteger = least - margin;
  integerCount = static_cast<std::uint32_t>(largest + margin - firstInteger + 1);
}

SharedKeyTable::Key SharedKeyTable::KeyOf(std::uint32_t number) const {
  const double value = firstInteger + number;
  // A reserved number that no key received still has place 0, so its result means nothing. Copying
  // just `length` bytes leaves out the number behind the key.
  const void* const its = number < integerCount ? static_cast<const void*>(&value)
                                                : &slots[places[number - integerCount] * width];
  Key key{};
  CopyShort(key.data(), static_cast<const char*>(its), length);
  return key;
}

void SharedKeyTable::Finder::Find(const SelectedRows& rows, std::uint32_t* numbers) {
  if (all.integerCount == 0) return FindInTable(rows, numbers);
  double buffer[SelectedRows::kMost];
  const std::span<const double> values = rows.Numbers(all.columns[0].Key().place, buffer);
  if (NumberIntegers(values, all.firstInteger, all.integerCount, numbers)) return;
  std::uint16_t remaining[SelectedRows::kMost], chosen[SelectedRows::kMost];
  std::size_t count = 0;
  for (std::uint16_t i = 0; i < rows.Size(); ++i) {
    // Written for every row, but kept only if the count advances; this avoids a branch.
    remaining[count] = i;
    count += numbers[i] == kNoGroup;
  }
  std::uint32_t found[SelectedRows::kMost];
  FindInTable(rows.Choose({remaining, count}, chosen), found);
  for (std::size_t i = 0; i < count; ++i) numbers[remaining[i]] = found[i];
}

// Most keys are in their own slot, most of the remaining ones in the next slot: all rows try the first slot,
// then the remaining ones try the next.
void SharedKeyTable::Finder::FindInTable(const SelectedRows& rows, std::uint32_t* numbers) {
  constexpr std::size_t kLooks = 3;
  bool isMissing[SelectedRows::kMost] = {};
  char* copied = reinterpret_cast<char*>(keys.data());
  for (const Levels& column : all.columns) {
    column.Copy(rows, copied, all.width * sizeof(std::uint64_t), isMissing);
    copied += column.RawLength();
  }
  std::uint32_t places[SelectedRows::kMost];
  std::uint16_t left[SelectedRows::kMost];
  std::size_t count = rows.Size();
  const auto look = [&, table = all.slots.data(), last = all.mask, its = keys.data()](auto words) {
    for (std::uint16_t i = 0; i < count; ++i) {
      left[i] = i;
      places[i] = static_cast<std::uint32_t>(HashOfSlot(its + i * words, words) & last);
      __builtin_prefetch(table + places[i] * words);
    }
    for (std::size_t step = 0; step < kLooks; ++step) {
      // The span takes the old count before it is reset. Rows still without a number are then
      // moved to the front of the same array, never past the one being read.
      for (const std::uint16_t i : std::span(left, std::exchange(count, 0))) {
        numbers[i] = NumberIn(table + ((places[i] + step) & last) * words, its + i * words, words);
        left[count] = i;
        count += numbers[i] == kNoGroup;
      }
    }
  };
  all.width == 2 ? look(std::integral_constant<std::size_t, 2>()) : look(all.width);
  for (const std::uint16_t i : std::span(left, count)) {
    // The search starts again at the first slot, since another thread may have added the key
    // meanwhile. Rows with a missing key aren't added and keep kNoGroup.
    if (!isMissing[i]) numbers[i] = FindOrAdd(&keys[i * all.width], places[i]);
  }
}

std::uint32_t SharedKeyTable::Finder::FindOrAdd(const std::uint64_t* key, std::size_t place) {
  const std::size_t words = all.width;
  for (;; place = (place + 1) & all.mask) {
    std::uint64_t* const slot = &all.slots[place * words];
    const std::atomic_ref last = LastWord(slot, words);
    std::uint64_t there = last.load(std::memory_order_acquire);
    // Reserves numbers before claiming the slot, because other threads wait for a claimed slot
    // until it has its number. If the block doesn't fit, nextNumber stays above the limit, which
    // is what IsFull() reports.
    if (there == 0 && next == end) {
      const std::size_t first = all.nextNumber.fetch_add(kAtOnce);
      if (first + kAtOnce > all.limit) return kNoGroup;
      next = static_cast<std::uint32_t>(first);
      end = next + kAtOnce;
    }
    // One thread wins the slot. A weak exchange could fail on a slot that is still empty; the key
    // would then be added further on and could get two numbers.
    if (there == 0 && last.compare_exchange_strong(there, kBeingAdded << kBeforeNumber)) {
      for (std::size_t i = 0; i + 1 < words; ++i)
        std::atomic_ref(slot[i]).store(key[i], std::memory_order_relaxed);
      all.places[next - all.integerCount] = static_cast<std::uint32_t>(place);
      // Publishes the key: number 70 is stored as 71 in the upper half. That half must be zero in
      // the key's last word, or it would corrupt the number.
      last.store(key[words - 1] | std::uint64_t{next + 1} << kBeforeNumber, std::memory_order_release);
      return next++;
    }
    while (last.load(std::memory_order_acquire) >> kBeforeNumber == kBeingAdded) std::this_thread::yield();
    // The thread that won the slot may have added this very key, so it is compared before moving
    // on.
    if (const std::uint32_t number = NumberIn(slot, key, words); number != kNoGroup) return number;
  }
}

}  // namespace zolt
