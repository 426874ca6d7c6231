/*
 * Serves small blocks from the free list of their size class or else cuts them from the current
 * chunk, and gives large blocks their own memory. Deallocation finds the class from the size, so
 * callers must pass the size they requested. Reset invalidates all blocks but keeps the chunks for
 * reuse. There is no lock, so threads must not use a pool at the same time.
 */
#include "host/kernel/pool.h"

#include <sanitizer/asan_interface.h>

#include <algorithm>
#include <bit>
#include <new>

namespace zolt {
namespace {

constexpr std::size_t kGrain = alignof(std::max_align_t);
constexpr std::size_t kFirstChunk = 4096;
constexpr std::size_t kLargestChunk = std::size_t{1} << 20;

struct SizeClass {
  std::size_t index;
  std::size_t bytes;  // size of all blocks in the class
};

// Sizes are multiples of 16 up to 128 bytes, then four sizes for each power of two.
SizeClass ClassOf(std::size_t bytes) {
  if (bytes <= 8 * kGrain) {
    // Even a request for zero bytes takes one grain, which has room for the link of the free list.
    const std::size_t grains = std::max<std::size_t>((bytes + kGrain - 1) / kGrain, 1);
    return {grains - 1, grains * kGrain};
  }
  const int power = std::bit_width(bytes - 1) - 1;
  const std::size_t quarters = (bytes - 1) >> (power - 2);  // 4 to 7
  // For 200 bytes, power is 7 and quarters is 199 >> 5 = 6, which gives index 10 and blocks of 224
  // bytes. The largest size below kLargeBlock gets index 59, the last of kSizes.
  return {8 + 4 * static_cast<std::size_t>(power - 7) + quarters - 4, (quarters + 1) << (power - 2)};
}

std::byte* AlignUp(std::byte* address, std::size_t alignment) {
  // Adds the distance to the next multiple, which requires a power of two: an address ending in
  // 0x28 moves by 8 for alignment 16.
  return address + (-reinterpret_cast<std::uintptr_t>(address) & (alignment - 1));
}

}  // namespace

void* Pool::do_allocate(std::size_t bytes, std::size_t alignment) {
  if (bytes >= kLargeBlock) return AllocateLarge(bytes, alignment);
  const SizeClass size = ClassOf(bytes);
  FreeBlock*& list = freeBlocks[size.index];
  void* block = list;
  // Blocks in the list are only sure to be aligned to kGrain, so stricter requests are cut anew.
  if (block != nullptr && alignment <= kGrain) {
    ASAN_UNPOISON_MEMORY_REGION(block, std::max(bytes, sizeof(FreeBlock)));
    list = list->next;
  } else {
    block = Cut(size.bytes, std::max(alignment, kGrain));
  }
  ASAN_POISON_MEMORY_REGION(block, size.bytes);
  // Only the requested bytes become accessible. With 200 bytes in a block of 224, the sanitizer
  // reports use of the last 24.
  ASAN_UNPOISON_MEMORY_REGION(block, bytes);
  bytesInUse += bytes;
  return block;
}

void Pool::do_deallocate(void* block, std::size_t bytes, std::size_t) {
  bytesInUse -= bytes;
  if (bytes >= kLargeBlock) {
    largeBlocks.erase(block);
    return;
  }
  const SizeClass size = ClassOf(bytes);
  ASAN_UNPOISON_MEMORY_REGION(block, sizeof(FreeBlock));
  freeBlocks[size.index] = ::new (block) FreeBlock{freeBlocks[size.index]};
  ASAN_POISON_MEMORY_REGION(block, size.bytes);
}

void* Pool::AllocateLarge(std::size_t bytes, std::size_t alignment) {
  if (bytes > PTRDIFF_MAX - alignment) throw std::bad_alloc();
  Memory memory = std::make_unique_for_overwrite<std::byte[]>(bytes + alignment);
  void* const block = AlignUp(memory.get(), alignment);
  // The key is the aligned address, which deallocation receives; the value owns the memory, which
  // may begin earlier.
  largeBlocks.emplace(block, std::move(memory));
  bytesInUse += bytes;
  return block;
}

void* Pool::Cut(std::size_t size, std::size_t alignment) {
  std::byte* block = AlignUp(begin, alignment);
  // Aligning can move the block past the end, and the negative difference would then turn into a
  // huge size.
  if (begin == nullptr || block > end || static_cast<std::size_t>(end - block) < size) {
    // The added alignment leaves enough room wherever the new chunk begins.
    NextChunk(size + alignment);
    block = AlignUp(begin, alignment);
  }
  begin = block + size;
  return block;
}

void Pool::NextChunk(std::size_t needed) {
  while (used < chunks.size() && chunks[used].size < needed) ++used;
  if (used == chunks.size()) {
    const std::size_t grown = chunks.empty() ? kFirstChunk : std::min(2 * chunks.back().size, kLargestChunk);
    // A first block of 6000 bytes needs 6144 + 16, so the chunk gets 8192 bytes instead of 4096.
    const std::size_t size = std::max(grown, std::bit_ceil(needed));
    chunks.push_back({std::make_unique_for_overwrite<std::byte[]>(size), size});
  }
  const Chunk& chunk = chunks[used++];
  begin = chunk.memory.get();
  end = begin + chunk.size;
  ASAN_POISON_MEMORY_REGION(begin, chunk.size);
}

void Pool::Reset() {
  // Only affects the address sanitizer, which then detects the use of freed blocks.
  for ([[maybe_unused]] const Chunk& chunk : chunks)
    ASAN_POISON_MEMORY_REGION(chunk.memory.get(), chunk.size);
  freeBlocks.fill(nullptr);
  largeBlocks.clear();
  // Makes the next Cut call NextChunk, which starts again with the first chunk.
  begin = end = nullptr;
  used = 0;
  bytesInUse = 0;
}

}  // namespace zolt
