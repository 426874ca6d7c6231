// One process searches for the best point of a function of all rows, and every process adds up its own:
//
//   SharedSearch rows(ccx, [&](std::span<const double> point) { return AddUp(point, sums); });
//   return rows.Run([&]() -> Status {
//     NewtonSearch search(start, limits);
//     while (search.IsRunning()) {
//       RETURN_IF_FAILED(rows.Ask(search.Point()));
//       search.Tell(sums.value, sums.slopes, sums.curvatures);
//     }
//     return {};
//   });
//
// What is asked is any list of numbers: the points of several searches as well, so that they share a pass.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "request/request.h"

namespace zolt {

class SharedSearch {
 public:
  // `addUp` is called with the same numbers in all processes, and may be collective.
  using AddUp = std::function<Status(std::span<const double> asked)>;
  SharedSearch(RequestContext& request, AddUp itsAddUp) : ccx(request), addUp(std::move(itsAddUp)) {}

  // Calls `search` where the client is talked to, which may leave it at any time. Meanwhile the others add up
  // what it asks for. Collective; all get the same status.
  Status Run(const std::function<Status()>& search);

  // For the search alone.
  Status Ask(std::span<const double> question);

 private:
  Status PassQuestion(Status status, bool isLast);
  Status Serve();

  RequestContext& ccx;
  const AddUp addUp;
  std::vector<double> asked;
  std::size_t most = 0;  // numbers so far, for which all processes have room
  bool isOver = false;   // for the other processes, too
};

}  // namespace zolt
