// Merging and broadcasting of objects that aren't plain records, such as trees, over the processes of a grid.
// They have
//
//   void Save(std::vector<std::byte>& bytes) const;    // appends all that Merge needs
//   Status Merge(std::span<const std::byte> bytes);    // adds a saved object
//
// A process without results takes part with an empty object.
#pragma once

#include <vector>

#include "host/api/interruption.h"
#include "runtime/process/agree.h"

namespace zolt {

// Merges the objects of all processes into that of the last one, in a binary tree. The other objects are
// unusable afterwards. A process that fails continues to take part; all processes return the same status.
template <typename Object>
Status MergeObjects(Communicator& grid, Object& mine) {
  constexpr int kTag = 0;
  const int last = grid.Size() - 1, place = last - grid.Rank();
  Status status;
  std::vector<std::byte> bytes;
  for (int distance = 1; distance <= last; distance *= 2) {
    if (place & distance) {
      KeepFirst(status, Attempt([&] { return mine.Save(bytes), Status(); }));
      if (status.Failed()) bytes.clear();
      SendWhole(grid, bytes, grid.Rank() + distance, kTag);
      break;
    }
    if (place + distance > last) continue;
    KeepFirst(status, ReceiveWhole(grid, bytes, grid.Rank() - distance, kTag));
    if (!bytes.empty()) KeepFirst(status, Attempt([&] { return mine.Merge(bytes); }));
    bytes.clear();
  }
  return ReconcileStatus(grid, status);
}

// Copies the object of the last process to the other processes, whose objects must be empty.
template <typename Object>
Status BroadcastObject(Communicator& grid, Object& object) {
  const int last = grid.Size() - 1;
  if (last == 0) return {};
  std::vector<std::byte> bytes;
  Status status;
  if (grid.Rank() == last) status = Attempt([&] { return object.Save(bytes), Status(); });
  std::uint64_t size = bytes.size();
  RETURN_IF_FAILED(BroadcastResult(grid, last, status, std::as_writable_bytes(std::span(&size, 1))));
  RETURN_IF_FAILED(Agreed(grid, [&] {
    CheckCapacity(bytes, size);
    bytes.resize(size);
    return Status();
  }));
  grid.Broadcast(bytes, last);
  return Agreed(grid, [&] { return grid.Rank() == last ? Status() : object.Merge(bytes); });
}

}  // namespace zolt
