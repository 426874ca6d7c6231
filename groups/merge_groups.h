// Merging of the groups of all processes: each partition is sent to one process, which merges it.
#pragma once

#include <algorithm>
#include <utility>

#include "groups/buffered_rows.h"
#include "groups/grouped_states.h"
#include "request/request.h"
#include "tables/memory.h"
#include "threads/pool.h"

namespace zolt {

// Partitions are distributed round-robin over the worker processes of a grid, so their number is a multiple
// of the number of these. If there are many groupings, each has fewer partitions.
std::size_t PartitionCount(Communicator& grid, std::size_t groupings = 1);

// The process that merges a partition.
inline int OwnerOf(Communicator& grid, std::size_t partition) {
  return static_cast<int>(partition % static_cast<std::size_t>(std::max(grid.Size() - 1, 1)));
}

// An exchange of serialized partitions between processes. Messages are sent from their original location and
// read in the receive buffer; messages of a process to itself aren't copied.
class PartitionExchange {
 public:
  using Bytes = std::span<const std::byte>;
  // Serialized data of one partition.
  struct PartitionMessage {
    std::uint64_t partition;
    std::vector<std::byte> bytes;
    Bytes lent{};  // used instead of `bytes`; must remain valid until `in` has been read
  };
  std::vector<std::vector<PartitionMessage>> out;  // by receiver
  std::vector<std::vector<Bytes>> in;              // by partition, in the order of the senders

  // Adds messages that refer to these rows of a partition.
  void Lend(std::size_t owner, std::size_t partition, const BufferedRows& rows);
  // Exchanges all messages; frees those sent to other processes. Collective.
  Status Exchange(Communicator& grid, std::size_t partitions);

 private:
  RowMemory received;
};

// The final location of the merged groups.
enum class GroupsAt {
  General,  // all in the coordinator
  Owners,   // each in the worker process determined by its key
};

// Moves partition i to process `owner(i)`, where it is merged. A process that fails takes part until the end;
// all processes return the same status.
template <typename States, typename Owner>
Status MovePartitions(Communicator& grid, ThreadPool& pool,
                      std::span<GroupedStates<States>* const> partitions, Owner owner) {
  constexpr std::size_t kMostAtOnce = std::size_t{128} << 20;  // approximate, in bytes
  constexpr std::size_t kBytesPerThread = std::size_t{256} << 10;
  const std::size_t count = partitions.size();
  std::size_t bytes = 0;
  for (const GroupedStates<States>* const each : partitions) {
    bytes += each->keys.Size() * (each->states.BytesPerGroup() + 64);
  }
  const auto most = static_cast<std::size_t>(grid.Maximum(static_cast<std::int64_t>(bytes)));
  const std::size_t step = std::max(count / (most / kMostAtOnce + 1), std::size_t{1});
  Status status;
  for (std::size_t begin = 0; begin < count; begin += step) {
    const std::size_t size = std::min(step, count - begin);
    PartitionExchange exchange;
    KeepFirst(status, Attempt([&] {
                std::vector<std::vector<std::byte>> saved(size);
                exchange.out.resize(static_cast<std::size_t>(grid.Size()));
                RETURN_IF_FAILED(RunJobs(pool, size, bytes / kBytesPerThread, [&](std::size_t i) {
                  GroupedStates<States>& partition = *partitions[begin + i];
                  if (owner(begin + i) == grid.Rank() || partition.keys.Size() == 0) return Status();
                  partition.Save(saved[i]);
                  partition = partition.Fresh();
                  return Status();
                }));
                for (std::size_t i = 0; i < size; ++i) {
                  if (saved[i].empty()) continue;
                  exchange.out[static_cast<std::size_t>(owner(begin + i))].push_back(
                      {begin + i, std::move(saved[i])});
                }
                return Status();
              }));
    RETURN_IF_FAILED(ReconcileStatus(grid, status));
    RETURN_IF_FAILED(exchange.Exchange(grid, count));
    status = Attempt([&] {
      return RunJobs(pool, size, most / kBytesPerThread, [&](std::size_t i) -> Status {
        for (const auto message : exchange.in[begin + i])
          RETURN_IF_FAILED(partitions[begin + i]->Merge(message));
        return {};
      });
    });
  }
  return ReconcileStatus(grid, status);
}

// Sends all partitions to the last process, for few groups: one message per process.
template <typename States>
Status GatherPartitions(Communicator& grid, std::span<GroupedStates<States>* const> partitions) {
  constexpr int kTag = 0;
  const int last = grid.Size() - 1;
  Status status;
  std::vector<std::byte> message;
  if (grid.Rank() != last) {
    status = Attempt([&] {
      for (std::size_t i = 0; i < partitions.size(); ++i) {
        if (partitions[i]->keys.Size() == 0) continue;
        std::vector<std::byte> saved;
        partitions[i]->Save(saved);
        *partitions[i] = partitions[i]->Fresh();
        Append(message, std::uint64_t{i});
        Append(message, std::uint64_t{saved.size()});
        message.insert(message.end(), saved.begin(), saved.end());
      }
      return Status();
    });
    if (status.Failed()) message.clear();
    SendWhole(grid, message, last, kTag);
    return ReconcileStatus(grid, status);
  }
  for (int from = 0; from < last; ++from) {
    KeepFirst(status, ReceiveWhole(grid, message, from, kTag));
    KeepFirst(status, Attempt([&]() -> Status {
                for (std::span<const std::byte> rest = message; !rest.empty();) {
                  std::uint64_t partition, length;
                  const bool isWhole = TakeValue(rest, partition) && TakeValue(rest, length) &&
                                       partition < partitions.size() && length <= rest.size();
                  if (!isWhole) return ZOLT_E_INVALID_OPTION;
                  RETURN_IF_FAILED(partitions[partition]->Merge(TakeBytes(rest, length)));
                }
                return {};
              }));
    message.clear();
  }
  return ReconcileStatus(grid, status);
}

// If there are many groups, all worker processes merge them before the coordinator receives them. `all` may
// contain several groupings with the same number of partitions.
template <typename States>
Status MergeOverGrid(RequestContext& ccx, std::span<Groups<States>* const> all, GroupsAt place) {
  constexpr std::int64_t kFew = 1'000, kMany = 10'000;
  Communicator& grid = ccx.Grid();
  if (grid.Size() == 1) return {};
  const int coordinator = grid.Size() - 1;
  std::vector<GroupedStates<States>*> partitions;
  std::int64_t count = 0;
  for (Groups<States>* const groups : all) {
    for (GroupedStates<States>& partition : groups->partitions) partitions.push_back(&partition);
    count += static_cast<std::int64_t>(groups->Size());
  }
  const std::span<GroupedStates<States>* const> each = partitions;
  const std::int64_t most = place == GroupsAt::Owners ? kMany : grid.Maximum(count);
  if (most <= kFew) return GatherPartitions(grid, each);
  if (most >= kMany) {
    const auto owner = [&](std::size_t partition) { return OwnerOf(grid, partition); };
    RETURN_IF_FAILED(MovePartitions(grid, ccx.Threads(), each, owner));
  }
  if (place == GroupsAt::Owners) return {};
  return MovePartitions(grid, ccx.Threads(), each, [=](std::size_t) { return coordinator; });
}
template <typename States>
Status MergeOverGrid(RequestContext& ccx, Groups<States>& groups, GroupsAt place) {
  Groups<States>* const one = &groups;
  return MergeOverGrid(ccx, std::span(&one, 1), place);
}

}  // namespace zolt
