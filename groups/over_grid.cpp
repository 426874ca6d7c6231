/*
 * Spreads partitions of groups over the processes of a grid and carries their bytes there.
 * PartitionCount picks a number that the workers can share evenly. Exchange packs the letters for
 * each process into one message, tells everyone the sizes, moves the messages and sorts what has
 * come by partition.
 */
#include "groups/over_grid.h"

#include <algorithm>
#include "runtime/util/free_room.h"

namespace zolt {

std::size_t PartitionCount(Communicator& grid, std::size_t groupings) {
  constexpr std::size_t kUsual = 64, kFewest = 8;
  const auto workers = static_cast<std::size_t>(std::max(grid.Size() - 1, 1));
  const std::size_t least = groupings > kFewest ? kFewest : kUsual;
  // Rounds up to a multiple of the workers: 6 processes count as 5 workers, so 64 becomes 65, and
  // 8 becomes 10.
  return (least + workers - 1) / workers * workers;
}

namespace {

// One after the other, each behind its partition and its length.
std::vector<std::byte> Pack(std::vector<PartitionMail::Letter>& letters) {
  std::size_t size = 0;
  for (const auto& letter : letters) size += 2 * sizeof(std::uint64_t) + letter.bytes.size();
  std::vector<std::byte> message;
  message.reserve(size);
  for (auto& [partition, bytes] : letters) {
    Append(message, partition);
    Append(message, std::uint64_t{bytes.size()});
    message.insert(message.end(), bytes.begin(), bytes.end());
    // Each letter is freed once copied, so that letters and message don't both stay in memory.
    FreeRoom(bytes);
  }
  return message;
}

}  // namespace

Status PartitionMail::Exchange(Communicator& grid, std::size_t partitions) {
  const auto members = static_cast<std::size_t>(grid.Size());
  std::vector<std::vector<std::byte>> packed;
  std::vector<std::uint64_t> sent, received(members);
  std::vector<Communicator::Bytes> from(members);
  std::vector<Communicator::Room> to(members);
  RETURN_IF_FAILED(Agreed(grid, [&] {
    for (auto& letters : out) sent.push_back(packed.emplace_back(Pack(letters)).size());
    return Status();
  }));
  for (std::size_t i = 0; i < members; ++i) {
    from[i] = std::as_bytes(std::span(sent).subspan(i, 1));
    to[i] = std::as_writable_bytes(std::span(received).subspan(i, 1));
  }
  grid.AllToAll(from, to);
  RETURN_IF_FAILED(Agreed(grid, [&] {
    // Room can only be made once the sizes are known. `messages` must be empty before, as message
    // i is expected from process i.
    for (const std::uint64_t bytes : received) messages.emplace_back(bytes);
    return Status();
  }));
  for (std::size_t i = 0; i < members; ++i) {
    from[i] = packed[i];
    to[i] = messages[i];
  }
  grid.AllToAll(from, to);
  return Agreed(grid, [&]() -> Status {
    in.resize(partitions);
    for (std::span<const std::byte> rest : messages) {
      while (!rest.empty()) {
        std::uint64_t partition, length;
        // The partition is checked before it serves as an index, and the length before that many
        // bytes are taken.
        const bool isWhole = TakeValue(rest, partition) && TakeValue(rest, length) &&
                             partition < partitions && length <= rest.size();
        if (!isWhole) return ZOLT_E_INVALID_OPTION;
        in[partition].push_back(TakeBytes(rest, length));
      }
    }
    return {};
  });
}

}  // namespace zolt
