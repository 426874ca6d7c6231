#include "actions/files/block_offsets.h"

namespace zolt {
namespace {

constexpr int kTag = 1;
enum Word : std::int32_t { kDone = 1, kNext = 2 };

void Say(Communicator& grid, Word word) {
  grid.Send(std::as_bytes(std::span(&word, 1)), grid.Size() - 1, kTag);
}

}  // namespace

std::int64_t DistributeOffsets(Communicator& grid, std::int64_t blockSize) {
  std::int64_t blocks = 0;
  for (int working = grid.Size() - 1; working > 0;) {
    Word word;
    const auto requested =
        grid.Receive(std::as_writable_bytes(std::span(&word, 1)), Communicator::kAnySource, kTag);
    if (word == kDone) {
      --working;
    } else {
      const std::int64_t place = blocks++ * blockSize;
      grid.Send(std::as_bytes(std::span(&place, 1)), requested.source, kTag);
    }
  }
  return blocks;
}

BlockOffsets::~BlockOffsets() { Say(grid, kDone); }

std::int64_t BlockOffsets::Next() {
  Say(grid, kNext);
  std::int64_t place;
  grid.Receive(std::as_writable_bytes(std::span(&place, 1)), grid.Size() - 1, kTag);
  return place;
}

}  // namespace zolt
