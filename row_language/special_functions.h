// Functions of the numeric library that programs use. That library is in a layer above this one and exports
// them with C linkage. Generated code must give the same results as the server's own scoring.
#pragma once

#include <cstdint>

extern "C" {
double zprbnrm(double x);
double zlgamma(double x);
std::int32_t zdigama(double x, double* result);
double ztigama(double x, std::int32_t* status);
}
