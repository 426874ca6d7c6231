// Link functions of generalized linear models. Undefined results are missing.
#pragma once

#include <cstdint>

namespace zolt {

// A link function.
struct Link {
  enum Kind : std::int32_t {
    kDefault,  // the default of the distribution
    kIdentity,
    kLogit,
    kProbit,
    kLog,
    kCLogLog,
    kLogLog,
    kReciprocal,
    kPowerMinus2,
    kPower
  };

  Kind kind = kIdentity;
  double power = 1;         // for kPower; 0 means the logarithm
  bool isOddPower = false;  // odd integer: the inverse is defined for negative numbers, too
};

double InverseLink(const Link& link, double eta);              // the mean
double DerMuDerLinp(const Link& link, double mu, double eta);  // its derivatives by the predictor
double Der2MuDerLinp2(const Link& link, double mu, double eta);
double LinpFromInverseLink(const Link& link, double mu);  // the predictor

// Exponentials and logarithms that are safe for extreme predictors and means.
inline constexpr double kSmallMean = 1.110223024625157e-12;
double GuardedExp(double x);     // missing if it would be infinite
double GuardedLog(double x);     // continued linearly below kSmallMean
double GuardedLog1m(double mu);  // of 1 - mu

}  // namespace zolt
