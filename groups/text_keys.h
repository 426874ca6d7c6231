// Numbers keys that have no length of their own, in the order in which they first come: words with their
// role, vertices with their namespace, items, documents.
//
//   TextKeys words;
//   const std::uint32_t cat = words.FindOrAdd({"cat", kNoun});
//   words[cat].text;
//
// Nothing is allocated to find a key that is known.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "host/api/status.h"
#include "runtime/util/number_slots.h"
#include "runtime/util/numbering.h"

namespace zolt {

struct TextKey {
  std::string_view text;
  std::uint32_t kind = 0;  // tells keys with the same text apart
  friend bool operator==(const TextKey&, const TextKey&) = default;
  // By their texts, as CompareBytes has them, then by their kinds.
  friend bool operator<(const TextKey& a, const TextKey& b);
};

class TextKeys {
 public:
  static constexpr std::uint32_t kNone = NumberSlots::kNone;

  std::uint32_t Size() const { return static_cast<std::uint32_t>(kinds.size()); }
  std::size_t Bytes() const {
    return slots.Bytes() + texts.capacity() + ends.capacity() * sizeof ends[0] +
           kinds.capacity() * sizeof kinds[0];
  }
  TextKey operator[](std::uint32_t number) const {
    const std::uint64_t begin = number == 0 ? 0 : ends[number - 1];
    return {{texts.data() + begin, ends[number] - begin}, kinds[number]};
  }

  // The same for all TextKeys of this process, and for no other one.
  static std::uint64_t Word(const TextKey& key) {
    return HashOfKey(key.text, NumberSlots::Mix(std::uint64_t{key.kind} + 1));
  }
  void Fetch(std::uint64_t word) const { slots.Fetch(word); }

  std::uint32_t Find(std::uint64_t word, const TextKey& key) const {
    return slots.Find(word, [&](std::uint32_t number) { return (*this)[number] == key; });
  }
  std::uint32_t Find(const TextKey& key) const { return Find(Word(key), key); }
  std::uint32_t FindOrAdd(std::uint64_t word, const TextKey& key) {
    const std::uint32_t known = Find(word, key);
    return known != kNone ? known : Add(word, key);
  }
  std::uint32_t FindOrAdd(const TextKey& key) { return FindOrAdd(Word(key), key); }
  std::uint32_t Add(std::uint64_t word, const TextKey& key);  // that isn't known yet

  // As for MergeObjects.
  void Save(std::vector<std::byte>& bytes) const;
  Status Merge(std::span<const std::byte> bytes);

 private:
  NumberSlots slots;
  std::vector<char> texts;  // one behind the other
  std::vector<std::uint64_t> ends;
  std::vector<std::uint32_t> kinds;
};

}  // namespace zolt
