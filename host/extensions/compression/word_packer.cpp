/*
 * Turns the source into a zlib stream made of one deflate block. The constructor scans the words
 * once and records where they repeat earlier ones; the other methods work from that list. ForEach
 * replays it as deflate symbols, and Write does so twice: first to count the symbols, from which
 * two Huffman codes are built, then to put out the bits. Both passes must yield the same symbols,
 * or one could turn up that has no code. Write isn't told the size of its target, so callers have
 * to compare it with Bound beforehand.
 */
#include "host/extensions/compression/word_packer.h"

#include <libdeflate.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <functional>
#include <queue>
#include <utility>

#include "host/extensions/compression/bit_writer.h"

namespace zolt {
namespace {

constexpr std::size_t kWord = 8;

// Symbols of the deflate format: bytes, the end of a block, lengths of matches, and their distances.
constexpr std::size_t kEnd = 256, kFirstLength = 257, kLengths = 286, kDistances = 30;
constexpr std::size_t kLeastMatch = 3, kMostMatch = 258, kFarthest = 32768;

// A symbol for a range of numbers, and the position in this range.
struct RangeSymbol {
  std::size_t symbol;
  std::uint64_t rest;
  int bits;  // of `rest`
};

// Each power of two is divided into 2^`parts` ranges.
RangeSymbol FindRange(std::size_t number, int parts) {
  // Example for distance 8 with `parts` 1: the number 7 has three bits, so `bits` is 1, the symbol
  // (1 << 1) + (7 >> 1) = 5 and the rest 1. Small numbers, including 0, get no further bits and
  // are their own symbols.
  const int bits = std::max(static_cast<int>(std::bit_width(number)) - 1 - parts, 0);
  return {(static_cast<std::size_t>(bits) << parts) + (number >> bits),
          number & ((std::uint64_t{1} << bits) - 1), bits};
}
RangeSymbol SymbolOfLength(std::size_t length) {
  // The maximum has a symbol of its own without further bits, where FindRange would lead to 284
  // with a rest of 31.
  if (length == kMostMatch) return {kLengths - 1, 0, 0};
  RangeSymbol found = FindRange(length - kLeastMatch, 2);
  found.symbol += kFirstLength;
  return found;
}
RangeSymbol SymbolOfDistance(std::size_t distance) { return FindRange(distance - 1, 1); }

// A Huffman code for symbols with these counts.
class HuffmanCode {
 public:
  explicit HuffmanCode(std::vector<std::uint32_t> counts) : codes(counts.size()) {
    while (!FindLengths(counts)) {
      // Rounding up keeps the counts of used symbols above 0, so they don't lose their codes.
      // Halving also evens the counts out, which flattens the tree until 15 bits are enough.
      for (std::uint32_t& count : counts) count = (count + 1) / 2;  // makes the longest codes shorter
    }
    std::uint32_t next = 0;
    // Codes are consecutive numbers, ordered by length and then by symbol, so a reader can rebuild
    // them from the lengths alone.
    for (int length = 1; length <= kLongest; ++length, next <<= 1) {
      for (Code& code : codes) {
        if (code.length != length) continue;
        // Deflate sends a code from its highest bit on, but the lowest bit is written first, so
        // 110 is stored as 011.
        for (int bit = 0; bit < length; ++bit) code.bits |= (next >> bit & 1) << (length - 1 - bit);
        ++next;
      }
    }
  }

  void Put(BitWriter& writer, std::size_t symbol) const {
    writer.Put(codes[symbol].bits, codes[symbol].length);
  }
  void Put(BitWriter& writer, const RangeSymbol& range) const {
    const Code& code = codes[range.symbol];
    // The rest follows directly after its code, at most 15 + 13 bits together.
    writer.Put(code.bits | range.rest << code.length, code.length + range.bits);
  }
  // Writes the lengths of the codes, with four bits for each.
  void PutLengths(BitWriter& writer) const {
    for (const Code& code : codes) {
      // Highest bit first, because each length is itself sent as a Huffman code: with the header
      // from Write, the codes of 0 to 15 are these numbers in four bits.
      for (int bit = 3; bit >= 0; --bit) writer.Put(static_cast<std::uint64_t>(code.length >> bit & 1), 1);
    }
  }

 private:
  static constexpr int kLongest = 15;
  struct Code {
    std::uint32_t bits = 0;
    int length = 0;
  };

  // Returns false if a code would be too long.
  bool FindLengths(const std::vector<std::uint32_t>& counts) {
    using Tree = std::pair<std::uint64_t, std::size_t>;  // count and root
    std::priority_queue<Tree, std::vector<Tree>, std::greater<>> trees;
    for (std::size_t i = 0; i < counts.size(); ++i) {
      if (counts[i] > 0) trees.emplace(counts[i], i);
    }
    // A single symbol would be the root at depth 0, with a code of no bits.
    if (trees.size() == 1) return codes[trees.top().second].length = 1, true;
    std::vector<std::size_t> parents(counts.size());
    while (trees.size() > 1) {
      const Tree first = trees.top();
      trees.pop();
      const Tree second = trees.top();
      trees.pop();
      // Joins the two rarest trees. The new node comes after its children, so the descending loop
      // below knows the depth of a parent first. Parent 0 marks the root and unused symbols, as
      // index 0 is a symbol and can't be a parent.
      trees.emplace(first.first + second.first, parents.size());
      parents[first.second] = parents[second.second] = parents.size();
      parents.push_back(0);
    }
    std::vector<int> depths(parents.size());
    for (std::size_t i = parents.size(); i-- > 0;) {
      if (parents[i] > 0) depths[i] = depths[parents[i]] + 1;
    }
    for (std::size_t i = 0; i < codes.size(); ++i) codes[i].length = depths[i];
    return std::ranges::max(depths) <= kLongest;
  }

  std::vector<Code> codes;
};

}  // namespace

std::uint64_t WordPacker::WordAt(std::size_t place) const {
  std::uint64_t word;
  // Copied, since `source` may start at any address. Eight bytes must follow `place`.
  std::memcpy(&word, &source[place], sizeof word);
  return word;
}

WordPacker::WordPacker(std::span<const std::byte> itsSource) : source(itsSource) {
  constexpr int kHashBits = 12;
  std::vector<std::size_t> known(std::size_t{1} << kHashBits);  // end of the last word with each hash, or 0
  const std::size_t size = source.size() / kWord * kWord;
  std::size_t done = 0;
  for (std::size_t at = 0; at < size;) {
    const std::uint64_t word = WordAt(at);
    // Stores ends, not beginnings, because the first word begins at 0, which means an unused slot.
    const std::size_t end = std::exchange(known[word * 0x9E3779B97F4A7C15 >> (64 - kHashBits)], at + kWord);
    const std::size_t distance = at + kWord - end;
    at += kWord;
    // Different words can share a slot, so the words themselves are compared too.
    if (end == 0 || distance > kFarthest || WordAt(end - kWord) != word) continue;
    const std::size_t begin = at - kWord;
    // For 24 zero bytes, the second word repeats the first at distance 8 and the match grows to
    // the end: 8 bytes before it, length 16. Both compared ranges may overlap, as deflate allows
    // for matches.
    constexpr std::size_t kSome = 8 * kWord;
    while (at + kSome <= size && std::memcmp(&source[at], &source[at - distance], kSome) == 0) at += kSome;
    while (at < size && WordAt(at) == WordAt(at - distance)) at += kWord;
    matches.push_back({static_cast<std::uint32_t>(begin - done), static_cast<std::uint32_t>(at - begin),
                       static_cast<std::uint32_t>(distance)});
    done = at;
  }
  // Covers what follows the last match, including a tail shorter than a word. Length 0 yields no
  // match, and distance 1 merely has a valid symbol.
  matches.push_back({static_cast<std::uint32_t>(source.size() - done), 0, 1});
}

// Calls useByte(byte) and useMatch(length, distance) in the order of the stream.
template <typename UseByte, typename UseMatch>
void WordPacker::ForEach(UseByte useByte, UseMatch useMatch) const {
  const std::byte* at = source.data();
  for (const Match& match : matches) {
    for (const std::byte* const end = at + match.before; at < end; ++at) {
      useByte(std::to_integer<std::size_t>(*at));
    }
    at += match.length;
    const RangeSymbol distance = SymbolOfDistance(match.distance);
    for (std::size_t left = match.length; left > 0;) {
      // Taking 258 of 259 or 260 bytes would leave less than the shortest match, so 260 becomes
      // 257 and 3.
      const bool isRestTooShort = left > kMostMatch && left < kMostMatch + kLeastMatch;
      const std::size_t length = isRestTooShort ? left - kLeastMatch : std::min(left, kMostMatch);
      useMatch(SymbolOfLength(length), distance);
      left -= length;
    }
  }
}

std::size_t WordPacker::Bound() const {
  // A code has at most 15 bits, so a byte fits in two bytes, and a match in 15 + 5 + 15 + 13 = 48
  // bits. Most of the header is 316 code lengths of four bits, 158 bytes.
  constexpr std::size_t kHeader = 256, kLongestByte = 2, kLongestMatch = 6;
  std::size_t bound = kHeader + BitWriter::kReserve;
  for (const Match& match : matches) {
    // The 2 allows for the remainder and for one split of a rest that is too short.
    bound += match.before * kLongestByte + (match.length / kMostMatch + 2) * kLongestMatch;
  }
  return bound;
}

std::size_t WordPacker::Write(std::byte* target) const {
  std::vector<std::uint32_t> lengths(kLengths), distances(kDistances);
  ForEach([&](std::size_t byte) { ++lengths[byte]; },
          [&](const RangeSymbol& length, const RangeSymbol& distance) {
            ++lengths[length.symbol];
            ++distances[distance.symbol];
          });
  // ForEach doesn't report the end of the block, which needs a code even for an empty source.
  lengths[kEnd] = 1;
  const HuffmanCode ofLengths(std::move(lengths)), ofDistances(std::move(distances));
  BitWriter writer(target);
  writer.Put(0x0178, 16);
  writer.Put(0b101, 3);  // the last block, with its own codes
  // The format stores the numbers of codes less their minimum: 257 here, then 1 and 4.
  writer.Put(kLengths - kFirstLength, 5);
  writer.Put(kDistances - 1, 5);
  // The code for the lengths of codes: no repetitions, otherwise four bits.
  constexpr int kRepetitions = 3, kOthers = 16;
  writer.Put(kRepetitions + kOthers - 4, 4);
  // The format lists the three symbols for repetitions first; length 0 leaves them without a code.
  for (int i = 0; i < kRepetitions + kOthers; ++i) writer.Put(i < kRepetitions ? 0 : 4, 3);
  ofLengths.PutLengths(writer);
  ofDistances.PutLengths(writer);
  ForEach([&](std::size_t byte) { ofLengths.Put(writer, byte); },
          [&](const RangeSymbol& length, const RangeSymbol& distance) {
            ofLengths.Put(writer, length);
            ofDistances.Put(writer, distance);
          });
  ofLengths.Put(writer, kEnd);
  // The checksum has to start at a whole byte. It covers the uncompressed source and is stored
  // with its highest byte first.
  writer.PutBytes({});
  const std::uint32_t sum = libdeflate_adler32(1, source.data(), source.size());
  for (int shift = 24; shift >= 0; shift -= 8) writer.Put(sum >> shift & 0xFF, 8);
  return writer.Size();
}

}  // namespace zolt
