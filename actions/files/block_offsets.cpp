#include "actions/files/block_offsets.h"

namespace zolt {
namespace {

constexpr int kTag = 1;
enum Request : std::int32_t { kDone = 1, kNext = 2 };

void SendToCoordinator(Communicator& grid, Request request) {
  grid.Send(std::as_bytes(std::span(&request, 1)), grid.Size() - 1, kTag);
}

}  // namespace

std::int64_t DistributeOffsets(Communicator& grid, std::int64_t blockSize) {
  std::int64_t blocks = 0;
  for (int unfinished = grid.Size() - 1; unfinished > 0;) {
    Request request;
    const auto received =
        grid.Receive(std::as_writable_bytes(std::span(&request, 1)), Communicator::kAnySource, kTag);
    if (request == kDone) {
      --unfinished;
    } else {
      const std::int64_t place = blocks++ * blockSize;
      grid.Send(std::as_bytes(std::span(&place, 1)), received.source, kTag);
    }
  }
  return blocks;
}

BlockOffsets::~BlockOffsets() { SendToCoordinator(grid, kDone); }

std::int64_t BlockOffsets::Next() {
  SendToCoordinator(grid, kNext);
  std::int64_t place;
  grid.Receive(std::as_writable_bytes(std::span(&place, 1)), grid.Size() - 1, kTag);
  return place;
}

}  // namespace zolt
