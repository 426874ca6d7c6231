// The first half of an L-BFGS-B iteration: the first local minimizer of the quadratic model along the
// projected steepest-descent path, which bends where a variable reaches a bound.
#pragma once

#include <cstdint>
#include <vector>

#include "numeric/optimize/box.h"
#include "numeric/optimize/limited_memory.h"

namespace zolt {

// The Cauchy point z and what the second half of the iteration needs of it.
struct CauchyPoint {
  std::vector<double> z;
  std::vector<char> isFree;  // variables that the second half may change
  std::vector<double> c;     // W'(z - x)

  CauchyPoint(const Variables& itsVariables, std::int64_t count, std::int64_t pairs);
  void Find(const LimitedMemory& memory, const VariableBounds& box, const double* x, const double* g);

 private:
  // The time at which a variable reaches its bound on the path.
  struct Breakpoint {
    double time;
    std::int64_t variable;
  };
  // Layout of a broadcast breakpoint: these numbers, then its row of W.
  enum BroadcastLayout { kTime, kNumber, kStep, kDistance, kHasMore, kRow };

  struct IsLater {
    bool operator()(const Breakpoint& a, const Breakpoint& b) const {
      return a.time != b.time ? a.time > b.time : a.variable > b.variable;
    }
  };

  bool FindDirection(const VariableBounds& box, const double* x, const double* g);
  Breakpoint TakeFirst();
  void BroadcastNext(const LimitedMemory& memory, const VariableBounds& box, const double* x,
                     std::int64_t passed);

  const Variables& variables;
  std::vector<double> d;
  std::vector<double> p, v;  // W'd, and a product with M
  std::vector<Breakpoint> breakpoints;
  bool isHeap = false;
  std::vector<double> broadcast;
  std::vector<const double*> next;  // received breakpoints, in reverse order
};

}  // namespace zolt
