// Dictionary encoding of values and keys.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <iterator>
#include <string_view>
#include <vector>

#include "runtime/process/memory_cache.h"

namespace zolt {

// Hash of a key; identical in all processes.
inline std::uint64_t HashOfKey(std::string_view key, std::uint64_t before) {
  constexpr std::uint64_t kFactor = 0x9E3779B97F4A7C15;
  const auto mix = [](std::uint64_t hash, std::uint64_t word) {
    const auto product = static_cast<unsigned __int128>(hash ^ word) * kFactor;
    return static_cast<std::uint64_t>(product) ^ static_cast<std::uint64_t>(product >> 64);
  };
  const std::size_t length = key.size(), wholeWords = length / 8 * 8;
  std::uint64_t hash = mix(before, length + 1), word = 0;
  for (std::size_t at = 0; at < wholeWords; at += 8) {
    std::memcpy(&word, key.data() + at, 8);
    hash = mix(hash, word);
  }
  if (length == wholeWords) return hash;
  // The remaining bytes, padded with zeros. Copying them in parts first would stall on store forwarding.
  if (wholeWords > 0) {
    std::memcpy(&word, key.data() + length - 8, 8);
    return mix(hash, word >> 8 * (wholeWords + 8 - length));
  }
  for (std::size_t at = 0; at < length; ++at)
    word |= std::uint64_t{static_cast<unsigned char>(key[at])} << 8 * at;
  return mix(hash, word);
}

// Numbers values of a fixed length in the order of their first occurrence, for dictionary encoding. A hash
// table with open addressing and linear probing.
//
// Lookups don't allocate memory. Many values are looked up fastest together:
//
//   if (!known.FindMany(count, [&](std::size_t i) { return values[i]; }, numbers)) {
//     for (i...) if (numbers[i] == known.kNone) numbers[i] = known.FindOrAdd(values[i]);
//   }
class Numbering {
 public:
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;

  // Each value may be followed by padding: `itsRoom` is the total length.
  explicit Numbering(std::size_t bytesPerValue, std::size_t itsRoom = 0);

  std::size_t Size() const { return size; }
  std::size_t Length() const { return length; }  // length of a value
  std::size_t Bytes() const { return values.capacity() + slots.capacity() * sizeof(Slot); }
  // Includes the padding.
  std::string_view operator[](std::uint32_t number) const {
    return {values.data() + number * paddedLength, paddedLength};
  }

  // The value itself if it is short, else its hash.
  std::uint64_t Word(const char* value) const { return length <= 8 ? ShortWord(value) : LongWord(value); }
  void Prefetch(std::uint64_t word) const { __builtin_prefetch(&slots[PlaceOf(word)]); }
  std::uint32_t Find(std::uint64_t word, const char* value) const {
    for (std::size_t place = PlaceOf(word);; place = (place + 1) & mask) {
      const Slot& slot = slots[place];
      if (slot.number == kNone) return kNone;
      if (slot.word == word &&
          (length <= 8 || std::memcmp(&values[slot.number * paddedLength], value, length) == 0))
        return slot.number;
    }
  }
  std::uint32_t Find(std::string_view value) const { return Find(Word(value.data()), value.data()); }
  // Looks up many values, where `valueAt(i)` returns the address of one: kNone for unknown ones. Returns
  // false if there are any.
  template <typename ValueAt>
  bool FindMany(std::size_t count, ValueAt valueAt, std::uint32_t* numbers) const;
  void Reserve(std::size_t count);  // also reserves hash slots unless FreeIndex was called
  // Adds an unknown value. FindMany can return a different number, `shown`, for it.
  std::uint32_t Add(std::uint64_t word, const char* value) {
    return Add(word, value, static_cast<std::uint32_t>(size));
  }
  std::uint32_t Add(std::uint64_t word, const char* value, std::uint32_t shown);

  // Appends a value that can't be looked up.
  void List(const char* value) {
    values.insert(values.end(), value, value + length);
    if (paddedLength > length) values.resize(values.size() + paddedLength - length, ' ');
    ++size;
  }

  // Frees the hash table, which takes most of the memory. Afterwards values can only be read by number.
  void FreeIndex() {
    slots = Slots(1);
    mask = 0;
  }

  // Unpredictable for clients.
  static std::uint64_t Mix(std::uint64_t word, std::uint64_t by = factor);

  std::uint32_t FindOrAdd(const char* value) {
    const std::uint64_t word = Word(value);
    const std::uint32_t known = Find(word, value);
    return known != kNone ? known : Add(word, value);
  }

 private:
  struct Slot {
    std::uint64_t word;
    std::uint32_t number = kNone;
    std::uint32_t shown = kNone;  // returned by FindMany
  };
  using Slots = AreaVector<Slot>;

  template <typename Integer>
  static std::uint64_t Load(const char* from) {
    Integer integer;
    std::memcpy(&integer, from, sizeof integer);
    return integer;
  }
  // Combines the first and last bytes, which may overlap.
  std::uint64_t ShortWord(const char* value) const {
    if (length == 8) return Load<std::uint64_t>(value);
    if (length >= 4) return Load<std::uint32_t>(value) | Load<std::uint32_t>(value + length - 4) << 32;
    if (length >= 2) return Load<std::uint16_t>(value) | Load<std::uint16_t>(value + length - 2) << 16;
    return length ? Load<std::uint8_t>(value) : 0;
  }
  // Calls `use` with a function that computes the word of a value, specialized for the length.
  template <typename Use>
  auto WithWords(Use use) const {
    if (length == 8) return use([](const char* value) { return Load<std::uint64_t>(value); });
    if (length < 4) return use([this](const char* value) { return ShortWord(value); });
    return use([end = length - 4](const char* value) {
      return Load<std::uint32_t>(value) | Load<std::uint32_t>(value + end) << 32;
    });
  }
  std::uint64_t LongWord(const char* value) const;
  // For lookups of many values longer than a word.
  std::uint64_t HashOf(const char* value) const {
    std::uint64_t hash = factor;
    for (std::size_t at = 0; at + 8 < length; at += 8)
      hash = Mix(hash ^ Load<std::uint64_t>(value + at)) + at;
    return Mix(hash ^ Load<std::uint64_t>(value + length - 8));
  }
  bool IsAt(std::uint32_t number, const char* value) const {
    const char* const known = &values[number * paddedLength];
    if (length > 16) return std::memcmp(known, value, length) == 0;
    const auto isSame = [=](std::size_t at) {
      return Load<std::uint64_t>(known + at) == Load<std::uint64_t>(value + at);
    };
    return isSame(0) && isSame(length - 8);
  }
  std::size_t PlaceOf(std::uint64_t word) const { return Mix(word) & mask; }
  void Grow(std::size_t slotCount);

  const static std::uint64_t factor;

  std::size_t length;
  std::size_t paddedLength;
  std::size_t size = 0;
  std::size_t mask;
  Slots slots;
  AreaVector<char> values;
};

inline std::uint64_t Numbering::Mix(std::uint64_t word, std::uint64_t by) {
  const auto product = static_cast<unsigned __int128>(word) * by;
  return static_cast<std::uint64_t>(product) ^ static_cast<std::uint64_t>(product >> 64);
}

template <typename ValueAt>
bool Numbering::FindMany(std::size_t count, ValueAt valueAt, std::uint32_t* numbers) const {
  constexpr std::size_t kSlotsAtHand = 8192;  // fit the L2 cache
  const Slot* const first = slots.data();
  const std::size_t last = mask;
  const std::uint64_t by = factor;
  const bool isShort = length <= 8;
  const auto find = [=, this](std::uint64_t word, const char* value) {
    const auto isOther = [&](const Slot& slot) {
      if (slot.word != word) return slot.number != kNone;
      // `shown` of a free slot is kNone, too.
      return !isShort && slot.number != kNone && !IsAt(slot.number, value);
    };
    std::size_t place = Mix(word, by) & last;
    while (isOther(first[place])) place = (place + 1) & last;
    return first[place].shown;
  };
  bool areAllKnown = true;
  if (isShort) {
    WithWords([&](auto wordOf) {
      for (std::size_t i = 0; slots.size() > kSlotsAtHand && i < count; ++i) Prefetch(wordOf(valueAt(i)));
      for (std::size_t i = 0; i < count; ++i) {
        const char* const value = valueAt(i);
        numbers[i] = find(wordOf(value), value);
        areAllKnown &= numbers[i] != kNone;
      }
    });
    return areAllKnown;
  }
  std::uint64_t hashes[64];
  for (std::size_t begin = 0, end; begin < count; begin = end) {
    end = std::min(begin + std::size(hashes), count);
    for (std::size_t i = begin; i < end; ++i) Prefetch(hashes[i - begin] = HashOf(valueAt(i)));
    for (std::size_t i = begin; slots.size() > kSlotsAtHand && i < end; ++i) {
      const std::uint32_t likely = first[Mix(hashes[i - begin], by) & last].number;
      __builtin_prefetch(values.data() + (likely == kNone ? 0 : likely) * paddedLength);
    }
    for (std::size_t i = begin; i < end; ++i) {
      numbers[i] = find(hashes[i - begin], valueAt(i));
      areAllKnown &= numbers[i] != kNone;
    }
  }
  return areAllKnown;
}

}  // namespace zolt
