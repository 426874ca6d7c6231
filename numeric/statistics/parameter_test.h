// Whether an estimated parameter may be 0, and the limits between which it probably lies.
#pragma once

namespace zolt {

struct ParameterTest {
  double statistic, probability;  // of t, or of z
  double lower, upper;
};

// Missing degrees of freedom stand for a normal distribution, a missing alpha for no limits. An estimate that
// is surely not 0 has a statistic of .I.
ParameterTest TestParameter(double estimate, double standardError, double df, double alpha);

}  // namespace zolt
