/*
 * Accumulates what is needed for statistics of pairs of variables, such as covariances, while
 * leaving out an observation only from those pairs where a value is missing. Add centres a block
 * of observations and separates the incomplete ones. Complete observations share one count and one
 * sum per variable, kept behind the matrices in `sums`, whereas AddIncomplete needs matrices of
 * counts, sums and squares for each pair. Products of both kinds go to the same matrix, and Of
 * combines the parts. Blocks are processed in fours, so FillUp has to pad them before they are
 * summed.
 */
#include "numeric/statistics/pair_sums.h"

#include <cblas.h>

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "host/api/clones.h"
#include "host/api/interruption.h"
#include "host/api/missing.h"
#include "runtime/util/grow.h"

namespace zolt {
namespace {

// Four values are processed at a time; the last ones are padded with zeros.
constexpr std::size_t kTogether = 4;
using ValuesTogether = double __attribute__((vector_size(kTogether * sizeof(double))));

// Writes up to three values past `count`, so the storage must extend to the next multiple of four:
// 5 values are padded to 8.
void FillUp(double* values, std::size_t count) {
  std::fill(values + count, values + (count + kTogether - 1) / kTogether * kTogether, 0.0);
}

// Returns whether no value is missing.
ZOLT_CLONES bool CentreValues(const Centre& centre, double* values, std::size_t count) {
  std::size_t missing = 0;
  // Scaling the middle once gives (value - middle) * scale with a single multiplication and
  // subtraction for each value.
  const double scale = centre.scale, middle = centre.middle * scale;
  for (std::size_t i = 0; i < count; ++i) {
    values[i] = values[i] * scale - middle;
    // Only a NaN differs from itself. The result is tested, so an infinite value that turns into a
    // NaN here counts as missing too.
    missing += values[i] != values[i];
  }
  return missing == 0;
}

// Adds the products of a variable with some adjacent ones; their sums fit the registers.
template <std::size_t kMany>
[[gnu::always_inline]] inline void AddSome(const double* x, const double* neighbours, std::size_t count,
                                           double* products) {
  ValuesTogether sums[kMany]{};
  // The last step may read beyond `count`; the zeros from FillUp add nothing to the sums.
  for (std::size_t i = 0; i < count; i += kTogether) {
    ValuesTogether value;
    std::memcpy(&value, x + i, sizeof value);
    for (std::size_t y = 0; y < kMany; ++y) {
      ValuesTogether other;
      std::memcpy(&other, neighbours + y * ObservedValues::kStride + i, sizeof other);
      sums[y] += value * other;
    }
  }
  for (std::size_t y = 0; y < kMany; ++y) {
    double sum = 0;
    for (std::size_t i = 0; i < kTogether; ++i) sum += sums[y][i];
    products[y] += sum;
  }
}

// Computes the lower triangle, and some elements above it.
ZOLT_CLONES void AddOfFew(const double* values, std::size_t count, std::size_t variables, double* products) {
  for (std::size_t y = 0, many; y < variables; y += many) {
    const std::size_t left = variables - y;
    // Takes columns in groups of 4, then 2, then 1; 7 variables are split into 4, 2 and 1.
    many = left >= 4 ? 4 : left >= 2 ? 2 : 1;
    const double* const neighbours = values + y * ObservedValues::kStride;
    // Begins at the first column of the group, so a group of four also fills the few elements
    // above the diagonal in its own square.
    for (std::size_t x = y; x < variables; ++x) {
      const double* const mine = values + x * ObservedValues::kStride;
      double* const its = products + x * variables + y;
      if (many == 4) {
        AddSome<4>(mine, neighbours, count, its);
      } else if (many == 2) {
        AddSome<2>(mine, neighbours, count, its);
      } else {
        AddSome<1>(mine, neighbours, count, its);
      }
    }
  }
}

// Products of very many variables take seconds. They are computed for some observations at a time, so that
// the work can be interrupted in between.
template <typename Step>
void ForSome(std::size_t count, std::size_t variables, Step step) {
  constexpr std::size_t kMost = std::size_t{1} << 31;  // multiplications
  // With 1000 variables this gives 2147 observations at a time. The minimum keeps a slice from
  // becoming empty when the square of the variables exceeds kMost.
  const std::size_t atOnce = std::max(kMost / (variables * variables), std::size_t{8});
  for (std::size_t begin = 0; begin < count; begin += atOnce) {
    CheckInterruption();
    step(begin, static_cast<std::int32_t>(std::min(atOnce, count - begin)));
  }
}

void AddProducts(const ObservedValues& observed, std::size_t variables, double* products) {
  constexpr std::size_t kFew = 16;  // too few for the overhead of a matrix product
  if (variables <= kFew) return AddOfFew(observed.values.data(), observed.count, variables, products);
  ForSome(observed.count, variables, [&](std::size_t begin, std::int32_t count) {
    const auto order = static_cast<std::int32_t>(variables);
    // Adds to the existing products, as the second factor of 1 keeps them, and touches only the
    // lower triangle. Each row of the input is a variable, and `begin` skips the observations
    // already done.
    cblas_dsyrk(CblasRowMajor, CblasLower, CblasNoTrans, order, count, 1, observed.values.data() + begin,
                static_cast<std::int32_t>(ObservedValues::kStride), 1, products, order);
  });
}

ZOLT_CLONES void AddTotals(const double* values, std::size_t count, double& sum, double& squares) {
  ValuesTogether sums{}, itsSquares{};
  for (std::size_t i = 0; i < count; i += kTogether) {
    ValuesTogether value;
    std::memcpy(&value, values + i, sizeof value);
    sums += value;
    itsSquares += value * value;
  }
  for (std::size_t i = 0; i < kTogether; ++i) {
    sum += sums[i];
    squares += itsSquares[i];
  }
}

// Removes and returns the incomplete observations.
ObservedValues TakeIncomplete(ObservedValues& observed, std::size_t variables) {
  // An observation is incomplete if at least one variable lacks a value, so all variables have to
  // be examined before the first one is split.
  bool lacks[ObservedValues::kMost]{};
  for (std::size_t variable = 0; variable < variables; ++variable) {
    const double* const values = observed.Of(variable);
    for (std::size_t i = 0; i < observed.count; ++i) lacks[i] |= IsMissing(values[i]);
  }
  ObservedValues incomplete(variables);
  for (std::size_t variable = 0; variable < variables; ++variable) {
    double *const from = observed.Of(variable), *complete = from, *others = incomplete.Of(variable);
    // Works in place because `complete` never gets ahead of `i`. The order is kept, and as each
    // variable uses the same flags, the values of an observation stay at a common index.
    for (std::size_t i = 0; i < observed.count; ++i) *(lacks[i] ? others : complete)++ = from[i];
    incomplete.count = static_cast<std::size_t>(others - incomplete.Of(variable));
  }
  // Reduced only now, since the loop above needs the original count for every variable.
  observed.count -= incomplete.count;
  return incomplete;
}

}  // namespace

// `whole` is the number of matrix elements and thus the index where the totals of complete
// observations begin.
PairSums::PairSums(std::size_t variableCount)
    : variables(variableCount), whole(kMatrices * variables * variables) {}

// Behind the matrices follow a sum and a sum of squares for each variable, then the number of
// complete observations: 7 more elements for 3 variables.
void PairSums::Begin() { GrowTo(sums, whole + 2 * variables + 1); }

// Uses up the block: its values are overwritten and its count is 0 at the end. The centres must be
// the same in all calls, since sums about different middles can't be added.
void PairSums::Add(ObservedValues& observed, std::span<const Centre> centres) {
  Begin();
  bool areComplete = true;
  for (std::size_t i = 0; i < variables; ++i) {
    // Not a short-circuit operator: the remaining variables have to be centred even after one with
    // missing values.
    areComplete &= CentreValues(centres[i], observed.Of(i), observed.count);
  }
  if (!areComplete) {
    ObservedValues incomplete = TakeIncomplete(observed, variables);
    AddIncomplete(incomplete);
  }
  double* const totals = sums.data() + whole;
  for (std::size_t i = 0; i < variables; ++i) {
    // Padding has to follow the removal of incomplete observations, which leaves old values behind
    // the new end.
    FillUp(observed.Of(i), observed.count);
    AddTotals(observed.Of(i), observed.count, totals[i], totals[variables + i]);
  }
  totals[2 * variables] += static_cast<double>(observed.count);
  AddProducts(observed, variables, At(kProducts));
  observed.count = 0;
}

// The contribution of a variable to a pair depends on whether the other one is missing: multiplies by 0 or 1.
void PairSums::AddIncomplete(ObservedValues& observed) {
  // `isThere` holds 1 for a present value and 0 for a missing one.
  ObservedValues isThere(variables), squares(variables);
  for (std::size_t variable = 0; variable < variables; ++variable) {
    double* const values = observed.Of(variable);
    for (std::size_t i = 0; i < observed.count; ++i) {
      // Has to be recorded before the missing value is replaced by 0, which could not be told from
      // a real one.
      isThere.Of(variable)[i] = !IsMissing(values[i]);
      if (IsMissing(values[i])) values[i] = 0;
      squares.Of(variable)[i] = values[i] * values[i];
    }
    // Only these values may reach AddOfFew, which reads in fours; the matrix products below get
    // exact counts.
    FillUp(values, observed.count);
  }
  AddProducts(observed, variables, At(kProducts));
  const auto order = static_cast<std::int32_t>(variables);
  constexpr auto kStride = static_cast<std::int32_t>(ObservedValues::kStride);
  // Element (x, y) becomes the sum of the factor of x over the observations where y is present.
  // For the pairs (1, missing) and (2, 5), the sum of x is 2 and the count is 1. Sums and squares
  // are therefore not symmetric.
  const auto add = [&](const ObservedValues& factor, Matrix matrix) {
    ForSome(observed.count, variables, [&](std::size_t begin, std::int32_t count) {
      cblas_dgemm(CblasRowMajor, CblasNoTrans, CblasTrans, order, order, count, 1,
                  factor.values.data() + begin, kStride, isThere.values.data() + begin, kStride, 1,
                  At(matrix), order);
    });
  };
  add(isThere, kCounts);
  add(observed, kSums);
  add(squares, kSquares);
}

// Both objects need the same number of variables and the same centres, as the elements are added
// one by one.
void PairSums::Merge(const PairSums& other) {
  constexpr std::size_t kAtOnce = 4096;
  if (other.sums.empty()) return;
  Begin();
  Effort effort;
  for (std::size_t i = 0; i < sums.size(); ++i) {
    if (i % kAtOnce == 0) effort.Spend(kAtOnce);
    sums[i] += other.sums[i];
  }
}

PairSums::Pair PairSums::Of(std::size_t x, std::size_t y) const {
  if (sums.empty()) return {};
  const double* const totals = sums.data() + whole;
  const double* const squares = totals + variables;
  // The complete observations count for every pair, the incomplete ones only where both values are
  // present: 10 complete ones and 3 of the others give 13. The indexes are swapped for y because
  // its sums depend on the presence of x.
  return {.n = totals[2 * variables] + Of(kCounts, x, y),
          .x = totals[x] + Of(kSums, x, y),
          .y = totals[y] + Of(kSums, y, x),
          .xx = squares[x] + Of(kSquares, x, y),
          .yy = squares[y] + Of(kSquares, y, x),
          .xy = Of(kProducts, x, y)};
}

}  // namespace zolt
