// Least squares with few unknowns, one fit after the other: so that many can be solved each second, such as
// one for each user of a shop.
//
//   SmallFit fit(factors);
//   for (...) fit.Add(x, y);
//   fit.Solve(0.05, solution);
#pragma once

#include <cstddef>
#include <vector>

namespace zolt {

// Serves one thread.
class SmallFit {
 public:
  explicit SmallFit(std::size_t unknowns);

  // An observation: what the unknowns are to be multiplied by, and what is to come out.
  void Add(const double* x, double y);
  // With a penalty on the squares of the solution, once for each observation. If several solutions fit
  // equally well, it is the smallest one. The next fit begins.
  void Solve(double penalty, double* solution);

 private:
  bool Factor(double ridge);

  const std::size_t width, stride;
  std::size_t count = 0;
  std::vector<double> waiting, sums, packed;
};

}  // namespace zolt
