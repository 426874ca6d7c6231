// A search that runs in one process and evaluates a function over the rows of all processes:
//
//   SharedSearch rows(ccx, [&](std::span<const double> point) { return AddUp(point, sums); });
//   return rows.Run([&]() -> Status {
//     NewtonSearch search(start, limits);
//     while (search.IsRunning()) {
//       RETURN_IF_FAILED(rows.Evaluate(search.Point()));
//       search.Tell(sums.value, sums.slopes, sums.curvatures);
//     }
//     return {};
//   });
//
// A query is any list of numbers. It may contain the points of several searches, which then share a pass.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "request/request.h"

namespace zolt {

class SharedSearch {
 public:
  // Called with the same numbers in all processes; may be collective.
  using AddUp = std::function<Status(std::span<const double> requested)>;
  SharedSearch(RequestContext& request, AddUp itsAddUp) : ccx(request), addUp(std::move(itsAddUp)) {}

  // Calls `search` on the coordinator; it may return or throw at any time. Meanwhile the other processes
  // evaluate its queries. Collective; all processes get the same status.
  Status Run(const std::function<Status()>& search);

  // To be called by `search` only.
  Status Evaluate(std::span<const double> query);

 private:
  Status BroadcastQuery(Status status, bool isLast);
  Status Serve();

  RequestContext& ccx;
  const AddUp addUp;
  std::vector<double> requested;
  std::size_t most = 0;  // largest number of values so far, for which all processes have allocated memory
  bool isOver = false;   // in all processes
};

}  // namespace zolt
