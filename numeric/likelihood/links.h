// How the mean of a response follows from a linear predictor. Where there is no value the result is missing.
#pragma once

#include <cstdint>

namespace zolt {

struct Link {
  enum Kind : std::int32_t {
    kDefault,  // that of the distribution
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
  double power = 1;         // of kPower; 0 stands for the logarithm
  bool isOddPower = false;  // whole and odd: numbers below 0 have one, too
};

double InverseLink(const Link& link, double eta);              // the mean
double DerMuDerLinp(const Link& link, double mu, double eta);  // its derivatives by the predictor
double Der2MuDerLinp2(const Link& link, double mu, double eta);
double LinpFromInverseLink(const Link& link, double mu);  // the predictor

// Exponentials and logarithms of predictors and means, which may lie anywhere.
inline constexpr double kSmallMean = 1.110223024625157e-12;
double GuardedExp(double x);     // missing where it would be infinite
double GuardedLog(double x);     // goes on as a line below kSmallMean
double GuardedLog1m(double mu);  // of 1 - mu

}  // namespace zolt
