// Reads arbitrary table files from a server's folder and blocks from Hadoop.
#include <sys/mman.h>
#include <unistd.h>

#include <cstdlib>

#include "tables/saved/block_file.h"
#include "tables/saved/saved_file.h"

namespace zolt {
namespace {

// The length 3 leaves out the null that ends the literal.
const Secret key(std::as_bytes(std::span("key", 3)));

// Puts the data into a file in memory. The path under /proc names the descriptor, so memory must
// stay open until OpenFile returns.
Descriptor FileOf(std::span<const std::byte> data) {
  Descriptor memory(memfd_create("saved", 0));
  (void)memory.WriteAt(0, data);
  // Reopened read-only, since rows are only mapped if the file has no writers.
  return OpenFile("/proc/self/fd/" + std::to_string(memory.Number()));
}

void ReadFile(std::span<const std::byte> data, bool compress) {
  SavedFile file;
  if (file.Open(FileOf(data)).Failed()) return;
  // The input's size chooses the path: 4 bytes hold the blocks and compress the rows, 6 only
  // compress and 9 do neither.
  if (data.size() % 3 > 0) file.Hold(0, file.BlockCount(), {.percent = 100});
  // The limit bounds the time that one input with a large block count can take.
  for (std::size_t block = 0; block < std::min(file.BlockCount(), std::size_t{100}); ++block) {
    TableFile rows(file.Table().recordLength, {.percent = 100}, compress);
    std::vector<StoredChunk> chunks;
    if (file.FindChunks(block, key, Sums::Ignore, rows.Limit(), chunks).Failed()) return;
    if (ReadChunks(chunks, rows).Failed()) return;
  }
}

void ReadBlock(std::span<const std::byte> data, bool compress) {
  BlockFile block;
  const bool hasHeader = HasHeader(FileOf(data), 1);
  if (block.Open(FileOf(data)).Failed()) return;
  // What opens as a block must also be recognized by its header.
  if (!hasHeader) std::abort();
  TableFile rows(block.RecordLength(), {.percent = 100}, compress);
  std::vector<StoredChunk> chunks;
  if (block.FindChunks(key, Sums::Ignore, rows.Limit(), chunks).Ok()) (void)ReadChunks(chunks, rows);
}

}  // namespace
}  // namespace zolt

extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
  const auto bytes = std::as_bytes(std::span(data, size));
  zolt::ReadFile(bytes, size % 2 == 0);
  zolt::ReadBlock(bytes, size % 2 == 0);
  return 0;
}
