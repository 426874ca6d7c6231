/*
 * Combines the contributions of chunks and processes, gathered first if gather is set, into one
 * row of sums or a minimum.
 */
#include "numeric/optimize/variables.h"

#include <cmath>

#include "numeric/linear/vectors.h"

namespace zolt {

std::vector<double> Variables::AddUpRows(std::vector<double> terms, std::size_t width) const {
  if (gather) gather(terms);
  // Folds later rows into the first: with width 2, terms[5] goes to terms[1].
  for (std::size_t i = width; i < terms.size(); ++i) terms[i % width] += terms[i];
  terms.resize(width);
  return terms;
}

double Variables::Dot(const double* a, const double* b) const {
  return AddUp(
      1, [&](Chunk chunk, double* sum) { *sum = hzvdot11(a + chunk.begin, b + chunk.begin, chunk.size); })[0];
}

double Variables::Least(double mine) const {
  if (!gather) return mine;
  std::vector<double> all{mine};
  gather(all);
  for (const double its : all) {
    // A NaN stays, since no comparison with it is true.
    if (its < mine || std::isnan(its)) mine = its;
  }
  return mine;
}

}  // namespace zolt
