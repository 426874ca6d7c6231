// What programs use of the numeric library, which stands above this layer and exports these under their C
// names. Generated code must agree with the server's own scoring.
#pragma once

#include <cstdint>

extern "C" {
double zprbnrm(double x);
double zlgamma(double x);
std::int32_t zdigama(double x, double* result);
double ztigama(double x, std::int32_t* status);
}
