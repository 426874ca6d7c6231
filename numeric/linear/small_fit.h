// Fast least squares with few unknowns, for solving many problems per second, such as one for each user of a
// shop.
//
//   SmallFit fit(factors);
//   for (...) fit.Add(x, y);
//   fit.Solve(0.05, solution);
#pragma once

#include <cstddef>
#include <vector>

namespace zolt {

// Solves one least-squares problem after the other. For use by one thread.
class SmallFit {
 public:
  explicit SmallFit(std::size_t unknowns);

  // Adds an observation with the predictors x and the response y.
  void Add(const double* x, double y);
  // Solves the problem with an L2 penalty per observation, and begins the next one. If there are several
  // equally good solutions, returns the one of minimum length.
  void Solve(double penalty, double* solution);

 private:
  bool Factor(double ridge);

  const std::size_t width, stride;
  std::size_t count = 0;
  std::vector<double> waiting, sums, packed;
};

}  // namespace zolt
