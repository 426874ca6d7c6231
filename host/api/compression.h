// Blocks of rows and files in the zlib format.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

namespace zolt {

// The room that data of so many bytes may need, whatever they are.
std::size_t CompressBound(std::size_t bytes);

// The bytes written, or 0 when the target was too small.
std::size_t Compress(std::span<const std::byte> source, std::span<std::byte> target);

// Whether the source was whole and sound and gave exactly as many bytes as the target has.
bool Uncompress(std::span<const std::byte> source, std::span<std::byte> target);

// The same for one stream after the other, into memory that nobody else writes. Where one long text makes all
// rows long, their blanks are still there from the stream before: that takes no more time than the rest.
class Uncompressor {
 public:
  struct Run {  // of one byte
    std::size_t begin, end;
    std::byte byte;
  };

  bool Uncompress(std::span<const std::byte> source, std::span<std::byte> target);
  void Forget() { runs.clear(); }  // when it is other memory, or has been written

 private:
  std::vector<Run> runs;  // that it holds
};

}  // namespace zolt
