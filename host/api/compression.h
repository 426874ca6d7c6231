// Compression in the zlib format, for blocks of rows and for files.
#pragma once

#include <cstddef>
#include <span>
#include <vector>

namespace zolt {

// Maximum compressed size of `bytes` bytes of data.
std::size_t CompressBound(std::size_t bytes);

// Returns the compressed size, or 0 if the target was too small.
std::size_t Compress(std::span<const std::byte> source, std::span<std::byte> target);

// Returns whether the source was complete and valid and had exactly the size of the target after
// decompression.
bool Uncompress(std::span<const std::byte> source, std::span<std::byte> target);

// Decompresses one stream after the other into the same memory. If a long text column makes the rows long,
// the blanks from the previous stream are still there and needn't be written again.
class Uncompressor {
 public:
  struct Run {  // a run of equal bytes
    std::size_t begin, end;
    std::byte byte;
  };

  bool Uncompress(std::span<const std::byte> source, std::span<std::byte> target);
  void Forget() { runs.clear(); }  // call this if the memory has been changed or replaced

 private:
  std::vector<Run> runs;  // in the target
};

}  // namespace zolt
