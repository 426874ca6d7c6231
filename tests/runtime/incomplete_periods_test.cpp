#include "runtime/time/incomplete_periods.h"

#include <gtest/gtest.h>

namespace zolt {
namespace {

// Months of 30 days, of which a table may only have one to three others.
TEST(IncompletePeriodsTest, AreSeenBesideFewOthers) {
  using enum OuterPeriod;
  const struct {
    OuterPeriod which;
    PeriodCoverage period;
    std::vector<PeriodCoverage> others;
    bool isIncomplete;
  } kCases[] = {
      {Last, {38, 20}, {{94, 1}, {84, 1}, {90, 2}}, true},
      {Last, {38, 20}, {{90, 1}}, true},
      {First, {38, 19}, {{90, 0}, {84, 0}}, true},
      {Last, {38, 20}, {}, false},
      {Last, {60, 7}, {{80, 1}}, false},            // each Monday
      {Last, {1, 20}, {{3, 2}, {2, 9}}, false},     // rare events
      {Last, {50, 20}, {{50, 3}}, false},           // all at once, on any day
      {Last, {72, 17}, {{75, 3}, {74, 9}}, false},  // most on the first day
      {Last, {48, 18}, {{52, 3}}, false},           // on two days
      {Last, {38, 4}, {{94, 1}, {84, 1}, {90, 1}, {92, 1}}, true},
  };
  for (const auto& [which, period, others, isIncomplete] : kCases)
    EXPECT_EQ(SeemsIncomplete(which, period, others, 30), isIncomplete) << period.rows << ' ' << period.rest;
}

}  // namespace
}  // namespace zolt
