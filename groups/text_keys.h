// Numbers keys of variable length in the order of their first occurrence: words with their role, vertices
// with their namespace, items, documents.
//
//   TextKeys words;
//   const std::uint32_t cat = words.FindOrAdd({"cat", kNoun});
//   words[cat].text;
//
// Finding a known key doesn't allocate memory.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "host/api/status.h"
#include "runtime/util/numbering.h"

namespace zolt {

// A key: a text of one of several kinds.
struct TextKey {
  std::string_view text;
  std::uint32_t kind = 0;  // distinguishes keys with the same text
  friend bool operator==(const TextKey&, const TextKey&) = default;
  // Compares texts like CompareBytes, then kinds.
  friend bool operator<(const TextKey& a, const TextKey& b);
};

// The numbered keys.
class TextKeys {
 public:
  static constexpr std::uint32_t kNone = Numbering::kNone;

  std::uint32_t Size() const { return static_cast<std::uint32_t>(words.Size()); }
  std::size_t Bytes() const {
    return words.Bytes() + texts.capacity() + ends.capacity() * sizeof ends[0] +
           kinds.capacity() * sizeof kinds[0];
  }
  TextKey operator[](std::uint32_t number) const {
    const std::uint64_t begin = number == 0 ? 0 : ends[number - 1];
    return {{texts.data() + begin, ends[number] - begin}, kinds[number]};
  }

  std::uint32_t Find(const TextKey& key) const { return Find(WordOf(key), key).number; }
  std::uint32_t FindOrAdd(const TextKey& key) { return FindOrAdd(WordOf(key), key); }

  // The same for many keys: kNone for unknown ones.
  void FindMany(std::span<const TextKey> some, std::uint32_t* numbers) const;

  // For many lookups, compute the hashes first and prefetch some keys ahead.
  static std::uint64_t WordOf(const TextKey& key) {
    return HashOfKey(key.text, Numbering::Mix(std::uint64_t{key.kind} + 1));
  }
  void Prefetch(std::uint64_t word) const { words.Prefetch(word); }
  std::uint32_t FindOrAdd(std::uint64_t word, const TextKey& key) {
    const Place place = Find(word, key);
    return place.number != kNone ? place.number : Add(place.word, key);
  }

  void FreeIndex() { words.FreeIndex(); }  // see Numbering

  // For MergeObjects.
  void Save(std::vector<std::byte>& bytes) const;
  Status Merge(std::span<const std::byte> bytes);

 private:
  // The hash under which a key is stored, or the free one that it would get.
  struct Place {
    std::uint64_t word;
    std::uint32_t number;
  };
  Place Find(std::uint64_t word, const TextKey& key) const {
    for (;; ++word) {
      const std::uint32_t number = words.Find(word, reinterpret_cast<const char*>(&word));
      if (number == kNone || (*this)[number] == key) return {word, number};
    }
  }
  std::uint32_t Add(std::uint64_t word, const TextKey& key);

  // Maps hashes to key numbers. If two keys have the same hash, the second one gets the next free hash.
  Numbering words{sizeof(std::uint64_t)};
  AreaVector<char> texts;  // concatenated
  AreaVector<std::uint64_t> ends;
  AreaVector<std::uint32_t> kinds;
};

}  // namespace zolt
