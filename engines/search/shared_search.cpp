#include "engines/search/shared_search.h"

#include <algorithm>
#include <array>

#include "request/apart.h"

namespace zolt {

Status SharedSearch::Run(const std::function<Status()>& search) {
  isOver = false;
  if (!IsLast(ccx)) return Serve();
  const Status status = Supervise(ccx, search);
  return isOver ? status : PassQuestion(status, true);
}

Status SharedSearch::Ask(std::span<const double> question) {
  return AttemptTogether(ccx.Grid(), [&]() -> Status {
    if (ccx.Grid().Size() == 1) return addUp(question);  // no other process needs a copy
    asked.assign(question.begin(), question.end());
    RETURN_IF_FAILED(PassQuestion({}, false));
    return addUp(asked);
  });
}

Status SharedSearch::Serve() {
  for (;;) {
    RETURN_IF_FAILED(PassQuestion({}, false));
    if (isOver) return {};
    (void)addUp(asked);  // `search` gets the status
  }
}

// Sends a query, or the end of the search, to all processes. Short queries take a single message. A failure
// ends the search in all processes.
Status SharedSearch::PassQuestion(Status status, bool isLast) {
  constexpr std::size_t kShort = 126;
  struct {
    std::uint64_t isLast, count;
    std::array<double, kShort> first;
  } message{isLast, asked.size(), {}};
  std::copy_n(asked.begin(), std::min(asked.size(), kShort), message.first.begin());

  Communicator& grid = ccx.Grid();
  const int searcher = grid.Size() - 1;
  status = PassOn(grid, searcher, status, std::as_writable_bytes(std::span(&message, 1)));
  isOver = status.Failed() || message.isLast;
  if (isOver || searcher == 0) return status;
  if (message.count > std::max(most, kShort)) {
    status = Agreed(grid, [&] {
      AskForRoom(asked, message.count);
      asked.reserve(message.count);
      return Status();
    });
    isOver = status.Failed();
    if (isOver) return status;
    most = message.count;
  }
  asked.resize(message.count);
  std::copy_n(message.first.begin(), std::min(asked.size(), kShort), asked.begin());
  if (asked.size() > kShort)
    grid.Broadcast(std::as_writable_bytes(std::span(asked).subspan(kShort)), searcher);
  return {};
}

}  // namespace zolt
