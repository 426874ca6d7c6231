// Compresses rows that consist mostly of padding several times as fast as a general algorithm.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace zolt {

// Looks only for repeated words of eight bytes, since all values in rows start at a multiple of eight. The
// stream consists of a single block with Huffman codes.
class WordPacker {
 public:
  explicit WordPacker(std::span<const std::byte> itsSource);

  std::size_t Bound() const;  // maximum size of the stream
  std::size_t Write(std::byte* target) const;

 private:
  struct Match {
    std::uint32_t before;  // bytes since the last match, which aren't repeated
    std::uint32_t length, distance;
  };

  std::uint64_t WordAt(std::size_t place) const;
  template <typename UseByte, typename UseMatch>
  void ForEach(UseByte useByte, UseMatch useMatch) const;

  const std::span<const std::byte> source;
  std::vector<Match> matches;
};

}  // namespace zolt
