// Error handling in collective operations. First run the steps that may fail in a single process, then agree
// on the status, then act: no process acts on a result that others may not share, and none returns between
// two collective calls.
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

// The status of the exception being handled.
Status CaughtStatus();

// Thrown by all processes at the same place, so that a process that catches it doesn't leave the others
// waiting.
struct CollectiveFailure {
  Status status;
};

// Must be called while handling an exception. Ends the grid if other processes have continued.
void EndGridIfDiverged(Communicator& grid);

// Runs a step and converts its exceptions, including processor faults, to a status.
template <typename Step>
Status Attempt(Step&& step) {
  try {
    return CallStep(step);
  } catch (...) {
    return CaughtStatus();
  }
}

// The same for a step that may contain collective agreements. After the first one it mustn't throw, because
// the other processes would wait forever for the next one; so an exception then ends the grid.
template <typename Step>
Status AttemptCollective(Communicator& grid, Step&& step) {
  const std::uint64_t before = grid.agreements;
  return Attempt([&]() -> Status {
    try {
      return CallStep(step);
    } catch (...) {
      if (grid.agreements != before) EndGridIfDiverged(grid);
      throw;
    }
  });
}

// Runs the step in every process. All processes return the same status.
template <typename Step>
Status Agreed(Communicator& grid, Step&& step) {
  return ReconcileStatus(grid, AttemptCollective(grid, std::forward<Step>(step)));
}

// Broadcasts the status of one process and, unless that is a failure, its data. As the receivers can't fail
// here, a single message suffices.
Status BroadcastResult(Communicator& grid, int from, Status status, std::span<std::byte> data);

// Sends a message to another process. If the receiver lacks the memory for it, the receiver fails and the
// sender continues.
void SendWhole(Communicator& grid, std::span<const std::byte> data, int to, int tag);
Status ReceiveWhole(Communicator& grid, std::vector<std::byte>& data, int from, int tag);

// Broadcasts the text or vector of one process. If any process lacks the memory for a large one, all of them
// throw.
template <typename Container>
void BroadcastWhole(Communicator& grid, int from, Container& values) {
  constexpr std::size_t kMuch = 4096;  // in bytes; if a process lacks memory for even less, the grid ends
  std::uint64_t count = values.size();
  grid.Broadcast(count, from);
  const auto makeRoom = [&] {
    CheckCapacity(values, count);
    values.resize(count);
    return Status();
  };
  ++grid.agreements;
  const bool isMuch = count * sizeof(*values.data()) > kMuch;
  const Status status = isMuch ? Agreed(grid, makeRoom) : makeRoom();
  if (status.Failed()) throw CollectiveFailure{status};
  grid.Broadcast(std::as_writable_bytes(std::span(values)), from);
}

// All-gather: a record of each process, in rank order.
template <typename Record>
std::vector<Record> GatherOverGrid(Communicator& grid, const Record& mine) {
  static_assert(std::is_trivially_copyable_v<Record>);
  std::vector<Record> all(static_cast<std::size_t>(grid.Size()));
  grid.AllGather(std::as_bytes(std::span(&mine, 1)), std::as_writable_bytes(std::span(all)));
  return all;
}

// The same for lists of any length. If any process lacks the memory for large ones, all of them throw.
template <typename Record>
std::vector<std::vector<Record>> GatherLists(Communicator& grid, const std::vector<Record>& mine) {
  static_assert(std::is_trivially_copyable_v<Record>);
  constexpr std::uint64_t kMuch = 4096;  // in bytes, as above
  if (grid.Size() == 1) return {mine};
  const std::vector<std::uint64_t> sizes = GatherOverGrid(grid, std::uint64_t{mine.size()});
  std::vector<std::vector<Record>> all(sizes.size());
  std::uint64_t count = 0;
  for (const std::uint64_t size : sizes) count += size;
  const auto makeRoom = [&] {
    for (std::size_t i = 0; i < sizes.size(); ++i) {
      CheckCapacity(all[i], sizes[i]);
      all[i].resize(sizes[i]);
    }
    return Status();
  };
  ++grid.agreements;
  const Status status = count * sizeof(Record) > kMuch ? Agreed(grid, makeRoom) : makeRoom();
  if (status.Failed()) throw CollectiveFailure{status};
  const std::vector<Communicator::Bytes> out(sizes.size(), std::as_bytes(std::span(mine)));
  std::vector<Communicator::Room> in;
  for (std::vector<Record>& list : all) in.push_back(std::as_writable_bytes(std::span(list)));
  grid.AllToAll(out, in);
  return all;
}

// Agrees on the status of the step that has computed the records, and reduces them if it has succeeded in all
// processes. After a failure the number of records must be the same. Small data is sent together with the
// status.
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

// All-reduce: merges the records of all processes element by element. Records are trivially copyable and have
// a Merge function. If the status of the step that computed them is passed, all processes also agree on that.
template <typename Record>
void MergeOverGrid(Communicator& grid, std::span<Record> records) {
  grid.Reduce(std::as_writable_bytes(records), sizeof(Record), MergeRecords<Record>);
}
template <typename Record>
Status MergeOverGrid(Communicator& grid, Status mine, std::span<Record> records) {
  return ReduceAgreed(grid, mine, std::as_writable_bytes(records), sizeof(Record), MergeRecords<Record>);
}

// All-reduce that sums up numbers element by element.
void AddOverGrid(Communicator& grid, std::span<double> numbers);
Status AddOverGrid(Communicator& grid, Status mine, std::span<double> numbers);

// Combines bytes that are 0 in all processes except one.
void CombineOverGrid(Communicator& grid, std::span<std::byte> bytes);

}  // namespace zolt
