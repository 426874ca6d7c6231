#include "runtime/time/incomplete_periods.h"

#include <algorithm>
#include <cmath>

namespace zolt {

bool SeemsIncomplete(OuterPeriod which, const PeriodCoverage& period,
                     const std::vector<PeriodCoverage>& others, double length) {
  constexpr std::size_t kMany = 4;
  constexpr double kLittle = 0.05, kMuch = 0.25;  // of a period
  constexpr double kChance = 0.01;
  if (others.empty()) return false;
  const auto sorted = [&](double PeriodCoverage::*number) {
    std::vector<double> all;
    for (const PeriodCoverage& each : others) all.push_back(each.*number);
    std::ranges::sort(all);
    return all;
  };
  const std::vector<double> rows = sorted(&PeriodCoverage::rows), rests = sorted(&PeriodCoverage::rest);
  // Up to three others hardly show when rows usually begin and end, but how many are missing.
  const bool areFew = others.size() < kMany;
  const double usual = areFew ? rows.back() : rows[rows.size() / 2];
  if (areFew && std::pow(1 - period.rest / length, usual) > kChance) return false;
  // A single row, such as the first monthly payment, may stand for the whole period.
  if ((areFew || which == OuterPeriod::First) && period.rows >= usual) return false;
  // A week without rows may be an exception, but not the end of the only other December.
  const std::size_t exceptions = rests.size() / 40;
  const double low = rests[exceptions], high = rests[rests.size() - 1 - exceptions];
  return period.rest > high + std::max((high - low) / 2, (areFew ? kMuch : kLittle) * length);
}

}  // namespace zolt
