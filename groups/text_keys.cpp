/*
 * Stores texts back to back in one array, with an end and a kind for each number, and finds them
 * through an index of 64-bit hashes. The index only proposes a number, so the stored key is
 * compared before it counts as found. Merging adds saved keys one by one, so they get new numbers
 * here.
 */
#include "groups/text_keys.h"

#include <algorithm>
#include <iterator>

#include "groups/serialization.h"
#include "host/api/interruption.h"
#include "host/api/language.h"

namespace zolt {

bool operator<(const TextKey& a, const TextKey& b) {
  const int difference = CompareBytes(a.text, b.text);
  if (difference != 0) return difference < 0;
  // Length decides where CompareBytes returns 0 for texts of different size, so that these still
  // have an order.
  return a.text.size() != b.text.size() ? a.text.size() < b.text.size() : a.kind < b.kind;
}

std::uint32_t TextKeys::Add(std::uint64_t word, const TextKey& key) {
  const std::size_t number = Size(), begin = number == 0 ? 0 : ends[number - 1];
  CheckCapacity(texts, begin + key.text.size());
  CheckCapacity(ends, number + 1);
  // Size() counts the index, which is filled last. Leftovers of a call that was interrupted by an
  // exception are cut off here and below, before its number is given again.
  texts.resize(begin);
  texts.insert(texts.end(), key.text.begin(), key.text.end());
  ends.resize(number);
  ends.push_back(texts.size());
  kinds.resize(number);
  kinds.push_back(key.kind);
  return words.Add(word, reinterpret_cast<const char*>(&word));  // from now on Size() includes the key
}

void TextKeys::FindMany(std::span<const TextKey> some, std::uint32_t* numbers) const {
  // Each step prefetches what the next one needs, for many keys at once.
  std::uint64_t hashes[64];
  for (std::size_t count; !some.empty(); some = some.subspan(count), numbers += count) {
    count = std::min(some.size(), std::size(hashes));
    for (std::size_t i = 0; i < count; ++i) Prefetch(hashes[i] = WordOf(some[i]));
    for (std::size_t i = 0; i < count; ++i) {
      numbers[i] = words.Find(hashes[i], reinterpret_cast<const char*>(&hashes[i]));
      if (numbers[i] == kNone) continue;
      __builtin_prefetch(&ends[numbers[i]]);
      __builtin_prefetch(&kinds[numbers[i]]);
    }
    for (std::size_t i = 0; i < count; ++i) {
      if (numbers[i] != kNone) __builtin_prefetch((*this)[numbers[i]].text.data());
    }
    for (std::size_t i = 0; i < count; ++i) {
      // A free hash has ended the search already, but one that holds another key hasn't: Find()
      // goes on with the hashes that follow.
      if (numbers[i] != kNone && (*this)[numbers[i]] != some[i]) numbers[i] = Find(hashes[i], some[i]).number;
    }
  }
}

void TextKeys::Save(std::vector<std::byte>& bytes) const {
  Append(bytes, kinds);
  Append(bytes, ends);
  Append(bytes, texts);
}

Status TextKeys::Merge(std::span<const std::byte> bytes) {
  std::vector<std::uint32_t> itsKinds;
  std::vector<std::uint64_t> itsEnds;
  // Checked before the first key is added, so malformed bytes change nothing. The 8 bytes before
  // the texts are skipped; the last end must match what remains.
  const bool isWhole = TakeValue(bytes, itsKinds) && TakeValue(bytes, itsEnds) &&
                       TakeBytes(bytes, 8).size() && itsEnds.size() == itsKinds.size() &&
                       std::ranges::is_sorted(itsEnds) &&
                       (itsEnds.empty() ? 0 : itsEnds.back()) == bytes.size();
  if (!isWhole) return ZOLT_E_INVALID_OPTION;
  const std::string_view all(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  std::uint64_t begin = 0;
  Effort effort;
  for (std::size_t i = 0; i < itsEnds.size(); begin = itsEnds[i++]) {
    effort.Spend(10);
    (void)FindOrAdd({all.substr(begin, itsEnds[i] - begin), itsKinds[i]});
  }
  return {};
}

}  // namespace zolt
