// Significance test and confidence limits of an estimated parameter.
#pragma once

namespace zolt {

struct ParameterTest {
  double statistic, probability;  // of t or z
  double lower, upper;
};

// Missing degrees of freedom mean a normal distribution, a missing alpha no limits. An estimate without error
// that isn't 0 has the statistic .I.
ParameterTest TestParameter(double estimate, double standardError, double df, double alpha);

}  // namespace zolt
