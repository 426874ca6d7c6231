#include "runtime/time/incomplete_periods.h"

#include <algorithm>

namespace zolt {

bool SeemsIncomplete(OuterPeriod which, const PeriodCoverage& period,
                     const std::vector<PeriodCoverage>& others, double length) {
  constexpr std::size_t kMany = 4;
  constexpr double kLittle = 0.05, kMuch = 0.25;  // of a period
  constexpr double kFewestRows = 5;
  if (others.empty()) return false;
  const auto sorted = [&](double PeriodCoverage::*number) {
    std::vector<double> all;
    for (const PeriodCoverage& each : others) all.push_back(each.*number);
    std::ranges::sort(all);
    return all;
  };
  const double usual = sorted(&PeriodCoverage::rows)[others.size() / 2], missing = usual - period.rows;
  // A single row, such as the first monthly payment, may stand for the whole period.
  if (which == OuterPeriod::First && missing <= 0) return false;
  // Up to three others hardly show when rows usually begin and end, but whether some are missing.
  const bool areFew = others.size() < kMany;
  const double expected = usual * period.rest / length;
  if (areFew && missing < std::max(kFewestRows, expected / 3)) return false;
  // A week without rows may be an exception, but not the end of the only other December.
  const std::vector<double> rests = sorted(&PeriodCoverage::rest);
  const std::size_t exceptions = rests.size() / 40;
  const double low = rests[exceptions], high = rests[rests.size() - 1 - exceptions];
  return period.rest > high + std::max((high - low) / 2, (areFew ? kMuch : kLittle) * length);
}

}  // namespace zolt
