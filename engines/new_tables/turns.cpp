#include "engines/new_tables/turns.h"

#include <span>
#include <vector>

#include "runtime/process/agree.h"
#include "tables/stretches.h"

namespace zolt {
namespace {

// Rows that this process takes when another one has done with those before them.
struct Leg {
  std::int64_t rows;
  int before = -1, next = -1;  // processes, where it is another one
};

// Collective.
std::vector<Leg> FindLegs(Communicator& grid, const TableFile& file) {
  std::vector<Leg> legs;
  const std::vector<PlacedStretch> order = PutInOrder(grid, StretchesOf(file, CountedRows::All));
  for (std::size_t i = 0; i < order.size(); ++i) {
    if (order[i].owner != grid.Rank()) continue;
    Leg& leg = legs.emplace_back(Leg{order[i].rows});
    if (i > 0 && order[i - 1].owner != grid.Rank()) leg.before = order[i - 1].owner;
    if (i + 1 < order.size() && order[i + 1].owner != grid.Rank()) leg.next = order[i + 1].owner;
  }
  return legs;
}

// Whoever has failed hands on that, so that nobody waits. All agree later on how he has failed: who only
// hears of it has no failure of his own.
Status TakeTurns(Communicator& grid, const TableFile& file, std::span<const Leg> legs, Status status,
                 BlockWalker* walker) {
  constexpr int kTag = 0;
  std::vector<std::byte> message;
  std::size_t next = 0;  // block
  bool goesOn = true;
  for (const Leg& leg : legs) {
    if (leg.before >= 0) {
      KeepFirst(status, ReceiveWhole(grid, message, leg.before, kTag));
      goesOn &= !message.empty();
    }
    std::string kept;  // behind a mark: nothing is a failure
    const auto go = [&]() -> Status {
      if (leg.before >= 0) {
        walker->GoOn({reinterpret_cast<const char*>(message.data()) + 1, message.size() - 1});
      }
      for (std::int64_t rows = leg.rows; rows > 0; ++next) {
        rows -= file.Blocks()[next].block->rows;
        RETURN_IF_FAILED(walker->Take(next));
      }
      kept = '+' + walker->Kept();
      return {};
    };
    if (status.Ok() && goesOn) status = Attempt(go);
    if (leg.next >= 0) SendWhole(grid, std::as_bytes(std::span(kept)), leg.next, kTag);
  }
  return status;
}

}  // namespace

Status WalkInTurns(RequestContext& ccx, const TableFile& file,
                   const std::function<Status(Worker& worker, std::unique_ptr<BlockWalker>& walker)>& begin) {
  const std::vector<Leg> legs = FindLegs(ccx.Grid(), file);
  bool hasBegun = false;
  const Status status = Attempt([&] {
    return ccx.Workers().Run(1, [&](Worker& worker) {
      std::unique_ptr<BlockWalker> walker;
      const Status begun = Attempt([&] { return begin(worker, walker); });
      hasBegun = true;
      return TakeTurns(ccx.Grid(), file, legs, begun, walker.get());
    });
  });
  return hasBegun ? status : TakeTurns(ccx.Grid(), file, legs, status, nullptr);
}

}  // namespace zolt
