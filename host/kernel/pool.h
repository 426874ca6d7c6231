// Allocates blocks from large chunks. Deallocated blocks are kept in a free list for their size; Reset
// empties the lists and starts again with the first chunk.
#pragma once

#include <array>
#include <cstddef>
#include <memory>
#include <unordered_map>
#include <vector>

#include "host/api/kernel.h"

namespace zolt {

class Pool final : public QJPool {
 public:
  void Reset() override;
  std::size_t BytesInUse() const override { return bytesInUse; }

 private:
  static constexpr std::size_t kLargeBlock = std::size_t{1} << 20;  // larger blocks are allocated separately
  static constexpr std::size_t kSizes = 60;

  using Memory = std::unique_ptr<std::byte[]>;
  struct Chunk {
    Memory memory;
    std::size_t size;
  };
  struct FreeBlock {
    FreeBlock* next;
  };

  void* do_allocate(std::size_t bytes, std::size_t alignment) override;
  void do_deallocate(void* block, std::size_t bytes, std::size_t alignment) override;
  bool do_is_equal(const memory_resource& other) const noexcept override { return this == &other; }

  void* AllocateLarge(std::size_t bytes, std::size_t alignment);
  void* Cut(std::size_t size, std::size_t alignment);
  void NextChunk(std::size_t needed);

  std::byte* begin = nullptr;  // free part of the current chunk
  std::byte* end = nullptr;
  std::size_t bytesInUse = 0;
  std::array<FreeBlock*, kSizes> freeBlocks{};

  std::vector<Chunk> chunks;
  std::size_t used = 0;  // number of chunks that contain blocks
  std::unordered_map<void*, Memory> largeBlocks;
};

}  // namespace zolt
