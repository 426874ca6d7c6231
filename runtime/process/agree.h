// Steps that may fail in one process only. Do, agree, then act: no process acts on an outcome that another
// one may not share, and none leaves between two collectives.
#pragma once

#include <cstddef>
#include <cstring>
#include <span>
#include <type_traits>
#include <utility>
#include <vector>

#include "host/api/grid.h"
#include "host/api/interruption.h"
#include "host/api/status.h"

namespace zolt {

// The status of the exception that is being handled.
Status CaughtStatus();

// Thrown by all members at the same place: nobody waits for one that catches it.
struct FailedTogether {
  Status status;
};

// For whoever is handling an exception. Ends the grid if others have gone on.
void LeaveOthersBehind(Communicator& grid);

// Runs a step and turns what it throws, faults included, into a status.
template <typename Step>
Status Attempt(Step&& step) {
  try {
    return std::forward<Step>(step)();
  } catch (...) {
    return CaughtStatus();
  }
}

// The same for a step that may have agreements of its own. After one of them nothing may be thrown: the
// others would wait for the next one for ever, so that ends the grid.
template <typename Step>
Status AttemptTogether(Communicator& grid, Step&& step) {
  const std::uint64_t before = grid.agreements;
  return Attempt([&]() -> Status {
    try {
      return std::forward<Step>(step)();
    } catch (...) {
      if (grid.agreements != before) LeaveOthersBehind(grid);
      throw;
    }
  });
}

// Runs the step in every process and gives all of them the same outcome.
template <typename Step>
Status Agreed(Communicator& grid, Step&& step) {
  return ReconcileStatus(grid, AttemptTogether(grid, std::forward<Step>(step)));
}

// What one member has received, for all: the status and, unless that is a failure, the data. The others can't
// fail here, so there is one message and no agreement.
Status PassOn(Communicator& grid, int from, Status status, std::span<std::byte> data);

// A message from one member to another one, who may have no room for it: then it fails there, and the sender
// goes on.
void SendWhole(Communicator& grid, std::span<const std::byte> data, int to, int tag);
Status ReceiveWhole(Communicator& grid, std::vector<std::byte>& data, int from, int tag);

// Gives all members the text or vector of one of them. Where one has no room for much, all throw.
template <typename Container>
void BroadcastWhole(Communicator& grid, int from, Container& values) {
  constexpr std::size_t kMuch = 4096;  // bytes; for less there is room, or else the grid ends
  std::uint64_t count = values.size();
  grid.Broadcast(count, from);
  const auto makeRoom = [&] {
    AskForRoom(values, count);
    values.resize(count);
    return Status();
  };
  ++grid.agreements;
  const bool isMuch = count * sizeof(*values.data()) > kMuch;
  const Status status = isMuch ? Agreed(grid, makeRoom) : makeRoom();
  if (status.Failed()) throw FailedTogether{status};
  grid.Broadcast(std::as_writable_bytes(std::span(values)), from);
}

// What each member has, in the order of the members; all get the same.
template <typename Record>
std::vector<Record> GatherOverGrid(Communicator& grid, const Record& mine) {
  static_assert(std::is_trivially_copyable_v<Record>);
  std::vector<Record> all(static_cast<std::size_t>(grid.Size()));
  grid.AllGather(std::as_bytes(std::span(&mine, 1)), std::as_writable_bytes(std::span(all)));
  return all;
}

// The same for lists of any length. Where one has no room for much, all throw.
template <typename Record>
std::vector<std::vector<Record>> GatherLists(Communicator& grid, const std::vector<Record>& mine) {
  static_assert(std::is_trivially_copyable_v<Record>);
  constexpr std::uint64_t kMuch = 4096;  // bytes, as above
  if (grid.Size() == 1) return {mine};
  const std::vector<std::uint64_t> sizes = GatherOverGrid(grid, std::uint64_t{mine.size()});
  std::vector<std::vector<Record>> all(sizes.size());
  std::uint64_t count = 0;
  for (const std::uint64_t size : sizes) count += size;
  const auto makeRoom = [&] {
    for (std::size_t i = 0; i < sizes.size(); ++i) {
      AskForRoom(all[i], sizes[i]);
      all[i].resize(sizes[i]);
    }
    return Status();
  };
  ++grid.agreements;
  const Status status = count * sizeof(Record) > kMuch ? Agreed(grid, makeRoom) : makeRoom();
  if (status.Failed()) throw FailedTogether{status};
  const std::vector<Communicator::Bytes> out(sizes.size(), std::as_bytes(std::span(mine)));
  std::vector<Communicator::Room> in;
  for (std::vector<Record>& list : all) in.push_back(std::as_writable_bytes(std::span(list)));
  grid.AllToAll(out, in);
  return all;
}

// Agrees on the status of a step that should have made these records, and merges them if it has succeeded
// everywhere. There are as many of them where it has failed: what is little travels with the status.
Status ReduceAgreed(Communicator& grid, Status mine, std::span<std::byte> records, std::size_t recordSize,
                    const Communicator::Merge& merge);

template <typename Record>
void MergeRecords(const std::byte* from, std::byte* into, std::size_t count) {
  static_assert(std::is_trivially_copyable_v<Record>);
  for (; count > 0; --count, from += sizeof(Record), into += sizeof(Record)) {
    Record mine, other;
    std::memcpy(&mine, into, sizeof mine);
    std::memcpy(&other, from, sizeof other);
    mine.Merge(other);
    std::memcpy(into, &mine, sizeof mine);
  }
}

// Merges what the processes have found, record by record; all get the result. Records are plain bytes with a
// Merge of their own. With the status of the step that has found them all agree on that, too.
template <typename Record>
void MergeOverGrid(Communicator& grid, std::span<Record> records) {
  grid.Reduce(std::as_writable_bytes(records), sizeof(Record), MergeRecords<Record>);
}
template <typename Record>
Status MergeOverGrid(Communicator& grid, Status mine, std::span<Record> records) {
  return ReduceAgreed(grid, mine, std::as_writable_bytes(records), sizeof(Record), MergeRecords<Record>);
}

// Adds numbers up, each with those in the same place of the other processes; all get the same sums.
void AddOverGrid(Communicator& grid, std::span<double> numbers);
Status AddOverGrid(Communicator& grid, Status mine, std::span<double> numbers);

// The same for bytes that are 0 but in one of the processes.
void UniteOverGrid(Communicator& grid, std::span<std::byte> bytes);

}  // namespace zolt
