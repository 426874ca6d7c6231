#include "engines/aggregates/aggregators.h"

#include <algorithm>

namespace zolt {

const Aggregator* FindAggregator(std::uint32_t code) {
  using enum Aggregator::Needs;
  namespace a = aggregator;
  using enum ValueRelation;
  static constexpr bool kNumbers = true, kAll = false;
  static constexpr Aggregator kKnown[] = {
      {a::n, Sums, kAll, None, U"N", U"N", U"N", U"_N_"},
      {a::nMiss, Sums, kAll, None, U"NMiss", U"NMISS", U"Number Missing", U"_NMiss_"},
      {a::nDistinct, Values, kAll, None, U"NDis", U"NDISTINCT", U"Number Distinct", U"_NDis_"},
      {a::sum, Sums, kNumbers, None, U"Sum", U"SUM", U"Sum", U"_Sum_"},
      {a::mean, Sums, kNumbers, Between, U"Mean", U"MEAN", U"Mean", U"_Mean_"},
      {a::std, Sums, kNumbers, None, U"Std", U"STD", U"Std Dev.", U"_Std_"},
      {a::stdErr, Sums, kNumbers, None, U"StdErr", U"STDERR", U"Std Error", U"_StdErr_"},
      {a::var, Sums, kNumbers, None, U"Var", U"VAR", U"Variance", U"_Var_"},
      {a::uss, Sums, kNumbers, None, U"USS", U"USS", U"Uncorrected Sum of Squares", U"_USS_"},
      {a::css, Sums, kNumbers, None, U"CSS", U"CSS", U"Corrected Sum of Squares", U"_CSS_"},
      {a::q1, Values, kNumbers, Between, U"Q1", U"Q1", U"Q1", U"_Q1_"},
      {a::q2, Values, kNumbers, Between, U"Q2", U"Q2", U"Q2", U"_Q2_"},
      {a::q3, Values, kNumbers, Between, U"Q3", U"Q3", U"Q3", U"_Q3_"},
      {a::t, Sums, kNumbers, None, U"T", U"TSTAT", U"t Value", U"_T_"},
      {a::prT, Sums, kNumbers, None, U"PRT", U"PROBT", U"Pr > |t|", U"_PRT_"},
      {a::min, Sums, kAll, Value, U"Min", U"MIN", U"Min", U"_Min_"},
      {a::max, Sums, kAll, Value, U"Max", U"MAX", U"Max", U"_Max_"},
      {a::cv, Sums, kNumbers, None, U"CV", U"CV", U"Coefficient of Variation", U"_CV_"},
      {a::last, Edge, kAll, Value, U"Last", U"LAST", U"Last", U"_Last_"},
      {a::lastNotEmpty, Edge, kAll, Value, U"LNE", U"LASTNOTEMPTY", U"Last Not Empty", U"_LNE_"},
      {a::first, Edge, kAll, Value, U"First", U"FIRST", U"First", U"_First_"},
      {a::firstNotEmpty, Edge, kAll, Value, U"FNE", U"FIRSTNOTEMPTY", U"First Not Empty", U"_FNE_"},
      {a::percentile, Values, kNumbers, Between, U"Percentile", U"P", U"Percentile", U"_P_"},
      {a::kurtosis, Moments, kNumbers, None, U"Kurtosis", U"KURTOSIS", U"Kurtosis", U"_Kurt_"},
      {a::skewness, Moments, kNumbers, None, U"Skewness", U"SKEWNESS", U"Skewness", U"_Skew_"},
      {a::mode, Values, kAll, Value, U"Mode", U"MODE", U"Mode", U"_Mode_"},
      {a::above, Share, kAll, None, U"PGT", U"PGT", U"%>", U"_PGT_"},
      {a::below, Share, kAll, None, U"PLT", U"PLT", U"%<", U"_PLT_"},
      {a::inRange, Share, kAll, None, U"PIN", U"PIN", U"%", U"_PIN_"},
  };
  const auto found = std::ranges::find(kKnown, code, &Aggregator::code);
  return found == std::end(kKnown) ? nullptr : found;
}

ValueRelation ValueRelationOf(std::int32_t statistic) {
  const Aggregator* const known = FindAggregator(static_cast<std::uint32_t>(statistic));
  return known ? known->valueRelation : ValueRelation::None;
}

std::span<const std::uint32_t> SumsInOrder() {
  namespace a = aggregator;
  static constexpr std::uint32_t kOrder[] = {a::min, a::max, a::n,   a::sum, a::mean, a::std, a::stdErr,
                                             a::cv,  a::var, a::css, a::uss, a::t,    a::prT, a::nMiss};
  return kOrder;
}

}  // namespace zolt
