// The first half of an iteration: the first local minimiser of the quadratic model along the projected
// steepest-descent path, which bends where a variable reaches its bound and stays there.
#pragma once

#include <cstdint>
#include <vector>

#include "numeric/optimize/box.h"
#include "numeric/optimize/limited_memory.h"

namespace zolt {

struct CauchyPoint {
  std::vector<double> z;
  std::vector<char> isFree;  // the variables that the second half may move
  std::vector<double> c;     // W'(z - x)

  CauchyPoint(std::int64_t variables, std::int64_t pairs);
  void Find(const LimitedMemory& memory, const VariableBounds& box, const double* x, const double* g);

 private:
  struct Breakpoint {
    double time;
    std::int64_t variable;
  };

  bool FindDirection(const VariableBounds& box, const double* x, const double* g);
  Breakpoint NextBreakpoint(std::int64_t passed);

  std::vector<double> d;
  std::vector<double> p, w, v;  // W'd, a row of W, and a product with M
  std::vector<Breakpoint> ahead;
};

}  // namespace zolt
