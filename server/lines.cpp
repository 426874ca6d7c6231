#include "server/lines.h"

#include <utility>

namespace zolt {

Status Assemble(InstanceState& instance, Status mine) {
  Communicator& world = instance.grid.World();
  RETURN_IF_FAILED(ReconcileStatus(world, mine));
  struct Host {
    char name[128];
  };
  Host own{};
  FillField(own.name, instance.grid.ProcessorName());
  std::vector<Host> all(static_cast<std::size_t>(world.Size()));
  world.AllGather(std::as_bytes(std::span(&own, 1)), std::as_writable_bytes(std::span(all)));
  instance.hosts.clear();
  for (const Host& host : all) instance.hosts.emplace_back(FieldText(host.name));
  return {};
}

Status Lines::Open(const QJPLIM_ACTION& header, std::function<bool()> isWanted,
                   std::shared_ptr<Communicator>& members) {
  const auto place = std::make_shared<Place>(*this);
  const std::lock_guard guard(lock);
  if (free.empty()) RETURN_IF_FAILED(AddLine());
  const std::int32_t line = free.back();
  Communicator& communicator = *communicators[static_cast<std::size_t>(line)];
  communicator.onLongWait = [this, line, isWanted = std::move(isWanted), isOver = false]() mutable {
    if (isOver || isWanted()) return;
    isOver = true;
    Abandon(line);
  };
  free.pop_back();
  place->line = line;
  members = std::shared_ptr<Communicator>(place, &communicator);
  Tell({.order = Call::kServe, .line = line, .header = header});
  return {};
}

Lines::Place::~Place() {
  if (line == kNone) return;
  const std::lock_guard guard(lines.lock);
  lines.communicators[static_cast<std::size_t>(line)]->onLongWait = nullptr;
  lines.free.push_back(line);
}

Status Lines::AddLine() {
  free.reserve(communicators.size() + 1);  // nothing may fail here once the others have begun
  communicators.reserve(communicators.size() + 1);
  Tell({.order = Call::kAddLine});
  auto added = grid.World().Duplicate();
  RETURN_IF_FAILED(ReconcileStatus(grid.World(), {}));  // a Captain may get no thread for it
  free.push_back(static_cast<std::int32_t>(communicators.size()));
  communicators.push_back(std::move(added));
  return {};
}

void Lines::Abandon(std::int32_t line) {
  const std::lock_guard guard(lock);
  Tell({.order = Call::kAbandon, .line = line});
}

void Lines::Tell(const Call& call) {
  Communicator& world = grid.World();
  for (int captain = 0; captain < world.Size() - 1; ++captain) {
    world.Send(std::as_bytes(std::span(&call, 1)), captain, Call::kTag);
  }
}

}  // namespace zolt
