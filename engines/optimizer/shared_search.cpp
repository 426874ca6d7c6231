/*
 * Lets one process, the last, drive a search while the others wait in a loop for its queries and
 * add up their rows for each. Queries and the end of the search travel in the same kind of
 * message, so that each broadcast by the searcher is met by one in Serve. `isOver` tells both
 * sides that no further message will follow.
 */
#include "engines/optimizer/shared_search.h"

#include <algorithm>
#include <array>

#include "request/single_process_context.h"

namespace zolt {

Status SharedSearch::Run(const std::function<Status()>& search) {
  isOver = false;
  if (!IsLast(ccx)) return Serve();
  const Status status = Supervise(ccx, search);
  // Once a broadcast has failed, the other processes have left Serve, and another one here would
  // have no partner.
  return isOver ? status : BroadcastQuery(status, true);
}

Status SharedSearch::Evaluate(std::span<const double> query) {
  return AttemptCollective(ccx.Grid(), [&]() -> Status {
    if (ccx.Grid().Size() == 1) return addUp(query);  // no other process needs a copy
    requested.assign(query.begin(), query.end());
    RETURN_IF_FAILED(BroadcastQuery({}, false));
    return addUp(requested);
  });
}

Status SharedSearch::Serve() {
  for (;;) {
    RETURN_IF_FAILED(BroadcastQuery({}, false));
    if (isOver) return {};
    (void)addUp(requested);  // `search` gets the status
  }
}

// Sends a query, or the end of the search, to all processes. Short queries take a single message. A failure
// ends the search in all processes.
Status SharedSearch::BroadcastQuery(Status status, bool isLast) {
  constexpr std::size_t kShort = 126;
  struct {
    std::uint64_t isLast, count;
    std::array<double, kShort> first;
  } message{isLast, requested.size(), {}};
  std::copy_n(requested.begin(), std::min(requested.size(), kShort), message.first.begin());

  Communicator& grid = ccx.Grid();
  const int searcher = grid.Size() - 1;
  status = BroadcastResult(grid, searcher, status, std::as_writable_bytes(std::span(&message, 1)));
  isOver = status.Failed() || message.isLast;
  if (isOver || searcher == 0) return status;
  // All processes keep the same `most`, so they enter the agreement together or not at all. A
  // first query of 200 numbers needs it; a later one of 150 fits already.
  if (message.count > std::max(most, kShort)) {
    status = Agreed(grid, [&] {
      ReserveMemory(requested, message.count);
      return Status();
    });
    isOver = status.Failed();
    if (isOver) return status;
    most = message.count;
  }
  requested.resize(message.count);
  std::copy_n(message.first.begin(), std::min(requested.size(), kShort), requested.begin());
  if (requested.size() > kShort)
    grid.Broadcast(std::as_writable_bytes(std::span(requested).subspan(kShort)), searcher);
  return {};
}

}  // namespace zolt
