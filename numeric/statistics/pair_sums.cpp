#include "numeric/statistics/pair_sums.h"

#include <cblas.h>

#include <cstdint>

#include "host/api/clones.h"
#include "host/api/missing.h"
#include "numeric/linear/sums.h"

namespace zolt {
namespace {

ZOLT_CLONES void MarkMissing(const double* values, std::size_t count, std::uint8_t* isMissing) {
  for (std::size_t i = 0; i < count; ++i) isMissing[i] |= values[i] != values[i];
}

ZOLT_CLONES double SumOf(const double* values, std::size_t count) {
  return SumOver(0, static_cast<std::int64_t>(count), [=](std::int64_t i) { return values[i]; });
}

// What one observation adds to the pairs of variable x with those before it.
ZOLT_CLONES void AddPairs(const double* values, const double* isThere, std::size_t x,
                          double* const (&sums)[6]) {
  const double value = values[x];
  for (std::size_t y = 0; y <= x; ++y) {
    sums[0][y] += isThere[y];
    sums[1][y] += value * isThere[y];
    sums[2][y] += values[y];
    sums[3][y] += value * value * isThere[y];
    sums[4][y] += values[y] * values[y];
    sums[5][y] += value * values[y];
  }
}

}  // namespace

PairSums::PairSums(std::size_t variableCount)
    : variables(variableCount),
      pairs(variables * (variables + 1) / 2),
      whole(variables * variables + variables + 1),
      sums(whole + kSums * pairs) {}

// Most observations have all values and go through a matrix product.
void PairSums::Add(double* values, std::size_t stride, std::size_t count) {
  std::vector<std::uint8_t> isMissing(count);
  for (std::size_t i = 0; i < variables; ++i) MarkMissing(values + i * stride, count, isMissing.data());
  std::vector<double> row(variables), isThere(variables);
  std::size_t complete = 0;
  for (std::size_t i = 0; i < count; ++i) {
    if (isMissing[i]) {
      for (std::size_t variable = 0; variable < variables; ++variable) {
        const double value = values[variable * stride + i];
        isThere[variable] = !IsMissing(value);
        row[variable] = IsMissing(value) ? 0 : value;
      }
      AddIncomplete(row.data(), isThere.data());
    } else if (complete++ != i) {
      for (std::size_t variable = 0; variable < variables; ++variable) {
        values[variable * stride + complete - 1] = values[variable * stride + i];
      }
    }
  }
  if (complete > 0) AddComplete(values, stride, complete);
}

void PairSums::AddComplete(const double* values, std::size_t stride, std::size_t count) {
  const auto order = static_cast<std::int32_t>(variables);
  cblas_dsyrk(CblasRowMajor, CblasLower, CblasNoTrans, order, static_cast<std::int32_t>(count), 1, values,
              static_cast<std::int32_t>(stride), 1, sums.data(), order);
  double* const totals = sums.data() + variables * variables;
  for (std::size_t i = 0; i < variables; ++i) totals[i] += SumOf(values + i * stride, count);
  totals[variables] += static_cast<double>(count);
}

void PairSums::AddIncomplete(const double* values, const double* isThere) {
  for (std::size_t x = 0; x < variables; ++x) {
    if (!isThere[x]) continue;
    const std::size_t first = x * (x + 1) / 2;
    double* const rows[] = {At(kN) + first,  At(kX) + first,  At(kY) + first,
                            At(kXx) + first, At(kYy) + first, At(kXy) + first};
    AddPairs(values, isThere, x, rows);
  }
}

void PairSums::Merge(const PairSums& other) {
  for (std::size_t i = 0; i < sums.size(); ++i) sums[i] += other.sums[i];
}

PairSums::Pair PairSums::Of(std::size_t x, std::size_t y) const {
  const double* const products = sums.data();
  const double* const totals = products + variables * variables;
  const auto rest = [&](Sum sum) { return sums[whole + sum * pairs + x * (x + 1) / 2 + y]; };
  return {.n = totals[variables] + rest(kN),
          .x = totals[x] + rest(kX),
          .y = totals[y] + rest(kY),
          .xx = products[x * variables + x] + rest(kXx),
          .yy = products[y * variables + y] + rest(kYy),
          .xy = products[x * variables + y] + rest(kXy)};
}

}  // namespace zolt
