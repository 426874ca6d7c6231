/*
 * Lends communicators to requests and tells the Captains, by messages over the world communicator,
 * what to do with theirs. Open picks a free index, growing the pool when there is none, and
 * returns a pointer whose last release runs ~Place and frees the index. Except in the destructor,
 * messages to the Captains are sent under the lock, so that they follow the order of the changes
 * here.
 */
#include "server/communicator_pool.h"

#include <algorithm>
#include <utility>

#include "server/captain_command.h"
#include "server/compatibility.h"

namespace zolt {

Status CompleteStart(InstanceState& instance, Status mine) {
  Communicator& world = instance.grid.World();
  RETURN_IF_FAILED(ReconcileStatus(world, mine));
  const std::vector<Machine> machines = GatherOverGrid(world, DescribeMachine(instance));
  instance.hosts.clear();
  for (const Machine& machine : machines) instance.hosts.emplace_back(FieldText(machine.name));
  const std::string difference = FindDifference(machines);
  // All processes compare the same gathered list, so they agree on the result without another
  // round.
  if (difference.empty()) return {};
  if (instance.TalksToClients()) {
    instance.host.Journal().Message(StatusLevel::Error, FromUtf8(difference));
  }
  return QJ_E_OTHER_PROCESS_FAILED;
}

CommunicatorPool::~CommunicatorPool() { Tell({.order = CaptainCommand::kEnd}); }

Status CommunicatorPool::Open(CaptainCommand call, std::span<const std::byte> clientData,
                              std::function<bool()> isWanted, std::shared_ptr<Communicator>& members) {
  // Declared before the guard and so destroyed after it: ~Place may take the lock, which would
  // block if this function still held it.
  const auto place = std::make_shared<Place>(*this);
  const std::lock_guard guard(lock);
  if (free.empty()) RETURN_IF_FAILED(AddCommunicator());
  const std::int32_t index = *free.begin();
  Communicator& communicator = *communicators[static_cast<std::size_t>(index)];
  // `isOver` makes sure that a request is cancelled once, however often the wait calls back.
  communicator.onLongWait = [this, index, isWanted = std::move(isWanted), isOver = false]() mutable {
    if (isOver || isWanted()) return;
    isOver = true;
    Abandon(index);
  };
  // The node itself moves out of the set and later back, so that returning it in a destructor
  // needs no memory.
  place->index = free.extract(free.begin());
  mostUsed = std::max(mostUsed, communicators.size() - free.size());
  members = std::shared_ptr<Communicator>(place, &communicator);
  call.communicator = index;
  Tell(call, clientData);
  return {};
}

CommunicatorPool::Place::~Place() {
  if (index.empty()) return;
  const std::lock_guard guard(pool.lock);
  pool.communicators[static_cast<std::size_t>(index.value())]->onLongWait = nullptr;
  pool.free.insert(std::move(index));
}

// Releases communicators that only a burst of requests has needed, even if no request follows. One always
// stays.
void CommunicatorPool::Housekeep() {
  constexpr int kMostQuiet = 2;  // after so many quiet intervals nothing is left to release
  const std::lock_guard guard(lock);
  // A request that is still running keeps `mostUsed` above 0, as the exchange below starts the
  // next interval with those in use.
  quiet = mostUsed > 0 ? 0 : quiet + 1;
  if (quiet > kMostQuiet) return;
  const std::size_t needed =
      std::max(std::exchange(mostUsed, communicators.size() - free.size()), std::size_t{1});
  // Only the end of the list can go, as the indices are positions. With 8 communicators, all free,
  // and 3 needed, 7 down to 3 are dropped; one in use stops the loop.
  while (communicators.size() > needed && free.erase(static_cast<std::int32_t>(communicators.size()) - 1)) {
    Tell({.order = CaptainCommand::kDropCommunicator});
    communicators.pop_back();
  }
  if (quiet > 0) Tell({.order = CaptainCommand::kRelease});
}

Status CommunicatorPool::AddCommunicator() {
  // After the message to the Captains nothing may fail in this process.
  std::set<std::int32_t> added{static_cast<std::int32_t>(communicators.size())};
  // With this room reserved, and `added` made beforehand, the merge and the push_back below can't
  // run out of memory.
  communicators.reserve(communicators.size() + 1);
  Tell({.order = CaptainCommand::kAddCommunicator});
  auto communicator = grid.World().Duplicate();
  RETURN_IF_FAILED(ReconcileStatus(grid.World(), {}));  // a Captain may be unable to start a thread
  free.merge(added);
  communicators.push_back(std::move(communicator));
  return {};
}

// Takes the lock itself, so nobody who holds it may call this.
void CommunicatorPool::Abandon(std::int32_t index) {
  const std::lock_guard guard(lock);
  Tell({.order = CaptainCommand::kCancel, .communicator = index});
}

void CommunicatorPool::Tell(const CaptainCommand& call, std::span<const std::byte> clientData) {
  Communicator& world = grid.World();
  const auto* const record = reinterpret_cast<const std::byte*>(&call);
  std::vector<std::byte> message(record, record + sizeof call);
  message.insert(message.end(), clientData.begin(), clientData.end());
  for (int captain = 0; captain < world.Size() - 1; ++captain)
    world.Send(message, captain, CaptainCommand::kTag);
}

}  // namespace zolt
