/*
 * Sorts groups that are spread over the processes and sends their results to the client in that
 * order, without collecting all results first. The last rank is the coordinator and the others are
 * owners. SortDistributedGroups() gathers the keys and orders them in the coordinator;
 * SendFromOwners() then requests results by group number, in batches. Each nonempty request gets
 * one reply, and an empty request ends an owner's loop, so both sides must keep to this sequence
 * even after failures.
 */
#include "results/groups/distributed_replies.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "groups/serialization.h"
#include "runtime/process/agree.h"
#include "threads/pool.h"

namespace zolt {
namespace {

constexpr int kKeys = 0, kRequests = 1, kResults = 2;  // message tags
constexpr std::size_t kMaxResults = 2048;              // results per message

// Serializes results, each after its length, into reused buffers.
class ResultSerializer {
 public:
  ResultSerializer(ThreadPool& threads, const SerializeGroup& itsSerialize)
      : pool(threads), serialize(itsSerialize) {}

  // Completes the batch even if the request is interrupted. Valid until the next call.
  std::span<const std::byte> Serialize(std::span<const std::uint32_t> groups) {
    constexpr std::size_t kMinResultsPerThread = 32;
    // With 100 groups and at least 3 threads there are 3 jobs, for the groups from 0, 33 and 66
    // on. Fewer than 64 groups make one job.
    const std::size_t jobs = std::clamp(groups.size() / kMinResultsPerThread, std::size_t{1}, pool.Size());
    buffers.resize(jobs);
    const auto make = [&](std::size_t job) {
      const std::size_t begin = job * groups.size() / jobs, end = (job + 1) * groups.size() / jobs;
      buffers[job] = Write(groups.subspan(begin, end - begin), std::move(buffers[job]));
      return Status();
    };
    if (RunJobs(pool, jobs, jobs, make).Failed()) {
      // Repeats all jobs in this thread. Write() clears its buffer first, so partial output of the
      // failed run isn't sent.
      for (std::size_t job = 0; job < jobs; ++job) (void)make(job);
    }
    // Appending the other buffers in job order restores the order of the requested groups, which
    // the coordinator relies on.
    std::vector<std::byte>& all = buffers.front();
    for (const std::vector<std::byte>& more : std::span(buffers).subspan(1)) {
      all.insert(all.end(), more.begin(), more.end());
    }
    return all;
  }

 private:
  std::vector<std::byte> Write(std::span<const std::uint32_t> groups, std::vector<std::byte> bytes) const {
    bytes.clear();
    for (const std::uint32_t group : groups) {
      std::uint64_t length = 0;
      const std::size_t place = bytes.size();
      // Reserves room for the length, which is known only after serializing. The position is kept
      // as an index because growing the vector can move its bytes. The length doesn't include
      // itself.
      Append(bytes, length);
      serialize(group, bytes);
      length = bytes.size() - place - sizeof length;
      std::memcpy(&bytes[place], &length, sizeof length);
    }
    return bytes;
  }

  ThreadPool& pool;
  const SerializeGroup& serialize;
  std::vector<std::vector<std::byte>> buffers;  // by job
};

// Runs in each owner: sends the requested results to the coordinator until that sends an empty request.
Status ServeResults(RequestContext& ccx, const SerializeGroup& serialize) {
  Communicator& grid = ccx.Grid();
  const int coordinator = grid.Size() - 1;
  std::array<std::uint32_t, kMaxResults> numbers;
  ResultSerializer serializer(ccx.Threads(), serialize);
  for (;;) {
    // The size of the waiting message tells the number of groups. It fits into the array because
    // RequestNext() sends at most kMaxResults numbers.
    const auto groups =
        std::span(numbers).first(grid.Probe(coordinator, kRequests).bytes / sizeof numbers[0]);
    grid.Receive(std::as_writable_bytes(groups), coordinator, kRequests);
    if (groups.empty()) return {};
    std::span<const std::byte> results;  // empty after a failure, which the coordinator detects
    (void)Attempt([&] { return results = serializer.Serialize(groups), Status(); });
    SendWhole(grid, results, coordinator, kResults);
  }
}

// Receives the results of one owner. The next batch is requested in advance, so the owner works while this
// process sends.
class ResultStream {
 public:
  // `groups` is owned by the caller.
  void Begin(Communicator& itsGrid, int itsOwner, std::span<const std::uint32_t> groups) {
    grid = &itsGrid;
    owner = itsOwner;
    remaining = groups;
    RequestNext();
  }
  // The result points into `message` and is valid only until a later call receives the next batch.
  Status Next(std::span<const std::byte>& result) {
    if (rest.empty()) {
      RETURN_IF_FAILED(Receive());
      // For 5000 groups, Begin() requests 2048, and the next two receipts request 2048 and 904.
      // The third receipt finds nothing left and sends the empty request.
      RequestNext();
    }
    std::uint64_t length;
    // An empty reply from an owner that failed ends up here too, as there is no length to take.
    if (!TakeValue(rest, length) || length > rest.size()) return ZOLT_E_INVALID_OPTION;
    result = TakeBytes(rest, length);
    return {};
  }
  // Receives outstanding replies and ends the protocol.
  void End() {
    // A reply may still be on its way if the caller stopped early. It has to be received before
    // the owner is told to end.
    if (isRequested) (void)Receive();
    remaining = {};
    if (!hasEnded) RequestNext();
  }

 private:
  void RequestNext() {
    const auto next = remaining.first(std::min(remaining.size(), kMaxResults));
    grid->Send(std::as_bytes(next), owner, kRequests);
    remaining = remaining.subspan(next.size());
    isRequested = !next.empty();
    hasEnded = next.empty();
  }
  Status Receive() {
    // Cleared before receiving, so that End() doesn't wait for the same reply again after a
    // failure.
    isRequested = false;
    const Status status = ReceiveWhole(*grid, message, owner, kResults);
    rest = message;
    return status;
  }

  Communicator* grid = nullptr;
  int owner = 0;
  std::span<const std::uint32_t> remaining;  // not requested yet
  bool isRequested = false, hasEnded = false;
  std::vector<std::byte> message;
  std::span<const std::byte> rest;
};

}  // namespace

Status SortDistributedGroups(RequestContext& ccx, const GroupBy& groupBy, const GroupKeys& mine,
                             std::vector<GroupPlace>& order) {
  Communicator& grid = ccx.Grid();
  const int coordinator = grid.Size() - 1;
  std::vector<std::byte> bytes;
  Status status;
  if (grid.Rank() != coordinator) {
    status = Attempt([&] {
      for (std::uint32_t group = 0; group < mine.Size(); ++group) mine.Save(group, bytes);
      return Status();
    });
    // The message is sent even after a failure, because the coordinator waits for one from each
    // owner. The failure itself is shared by ReconcileStatus().
    if (status.Failed()) bytes.clear();
    SendWhole(grid, bytes, coordinator, kKeys);
    return ReconcileStatus(ccx, status);
  }
  // Indexed by the rank of the owner. The coordinator doesn't read its own `mine`.
  std::vector<GroupKeys> keys(static_cast<std::size_t>(coordinator), GroupKeys(groupBy.keys));
  // Goes on after a failure, so that no owner's message is left behind.
  for (int owner = 0; owner < coordinator; ++owner) {
    KeepFirst(status, ReceiveWhole(grid, bytes, owner, kKeys));
    KeepFirst(status, Attempt([&]() -> Status {
                for (std::span<const std::byte> rest = bytes; !rest.empty();) {
                  if (keys[static_cast<std::size_t>(owner)].Load(rest) == kNoGroup)
                    return ZOLT_E_INVALID_OPTION;
                }
                return {};
              }));
  }
  KeepFirst(status, Attempt([&] {
              std::vector<const GroupKeys*> all;
              for (const GroupKeys& its : keys) all.push_back(&its);
              order = OrderGroups(all, groupBy.orders, &ccx.Threads());
              return Status();
            }));
  return ReconcileStatus(ccx, status);
}

Status SendFromOwners(RequestContext& ccx, std::span<const GroupPlace> order,
                      const SerializeGroup& serialize) {
  Communicator& grid = ccx.Grid();
  std::vector<ResultStream> owners;
  std::vector<std::vector<std::uint32_t>> numbers;
  // Memory for the streams is set up before the first request, so if this fails, all processes
  // return and none waits for a partner.
  RETURN_IF_FAILED(Agreed(grid, [&] {
    if (grid.Rank() != grid.Size() - 1) return Status();
    owners.resize(static_cast<std::size_t>(grid.Size() - 1));
    numbers.resize(owners.size());
    // Keeps the client's order within each owner, so that taking the next result of a stream
    // always gives the wanted group.
    for (const GroupPlace group : order) numbers[group.partition].push_back(group.number);
    return Status();
  }));
  // Only the coordinator has streams, so this is the path of the owners. The grid needs at least
  // one owner beside the coordinator.
  if (owners.empty()) return ServeResults(ccx, serialize);
  // All owners get their first request before any result is awaited, so they work at the same
  // time. The streams refer to `numbers`, which must stay unchanged until they end.
  for (std::size_t i = 0; i < owners.size(); ++i) owners[i].Begin(grid, static_cast<int>(i), numbers[i]);
  Status status;
  for (const GroupPlace group : order) {
    std::span<const std::byte> result;
    status = owners[group.partition].Next(result);
    if (status.Failed() || ccx.client.IsBroken()) break;
    ccx.client.Write(result);
  }
  // Needed after an early break as well: without the empty request the owners would keep waiting
  // in ServeResults().
  for (ResultStream& owner : owners) owner.End();
  return status;
}

}  // namespace zolt
