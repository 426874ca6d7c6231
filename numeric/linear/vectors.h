// Vectors and packed matrices: the lowest layer of the numerical functions.
//
// A symmetric n x n matrix is stored as its lower triangle, row by row: element (i, j) with j <= i has the
// index i(i+1)/2 + j, which exceeds 2^31 from i = 65536. Lower-triangular matrices have the same format;
// other matrices are row-major.
//
// Other modules also call these functions, by name and on any thread; they don't allocate memory or keep
// state. Lengths below 1 mean empty vectors. The order of summation is unspecified. An output may be
// identical to an input but must not overlap it otherwise. Long vectors are processed by BLAS, whose lengths
// are limited to 2^31.
//
// The last letters of a name indicate how its vectors are accessed: 1 contiguously, p by indices, j with a
// stride, s along a row of a packed symmetric matrix, t along a column of a packed lower-triangular one.
#pragma once

#include <cstdint>

#include "host/api/export.h"

// The index of an element in packed storage, and the inverse.
ZOLT_EXPORT std::int64_t zisub(std::int32_t i, std::int32_t j);
ZOLT_EXPORT void zmxun(std::int32_t position, std::int32_t* column, std::int32_t* row);

// x'y
ZOLT_EXPORT double hzinner(const double* x, const double* y, std::int32_t n);
ZOLT_EXPORT double hzvdot11(const double* x, const double* y, std::int64_t n);
ZOLT_EXPORT double zvdotj1(const double* x, std::int64_t stride, const double* y, std::int64_t n);
ZOLT_EXPORT double zvdotp1(const double* x, const std::int64_t* indices, const double* y, std::int64_t n);
ZOLT_EXPORT double zvdotpp(const double* x, const std::int64_t* xIndices, const double* y,
                           const std::int64_t* yIndices, std::int64_t n);

// z = x + a y; the other functions add to x, and don't change it if a is 0, whatever y contains.
ZOLT_EXPORT void hzvaxpy(double a, double* z, const double* x, const double* y, std::int32_t n);
ZOLT_EXPORT void hzvxay11(double a, double* x, const double* y, std::int64_t n);
ZOLT_EXPORT void zvxay1p(double a, double* x, const double* y, const std::int64_t* yIndices, std::int64_t n);
ZOLT_EXPORT void zvxayp1(double a, double* x, const std::int64_t* xIndices, const double* y, std::int64_t n);

ZOLT_EXPORT double zvsum(const double* x, std::int64_t n);
// The largest absolute value after the last NaN; NaN if that is the last element.
ZOLT_EXPORT double zvamx(const double* x, std::int64_t n);
ZOLT_EXPORT void zvscl11(double a, double* z, const double* x, std::int64_t n);
ZOLT_EXPORT void zvxy111(double* z, const double* x, const double* y, std::int64_t n);  // z = x + y
ZOLT_EXPORT void zvxmy11(double* z, const double* x, const double* y, std::int64_t n);  // z = x - y

// Dot product of a vector with row i of a packed symmetric matrix, which begins at `row` and continues in its
// column. `zvdotss` takes a second such row instead of the vector.
ZOLT_EXPORT double zvdots1(const double* row, std::int64_t i, const double* y, std::int64_t n);
ZOLT_EXPORT double zvdotsj(const double* row, std::int64_t i, const double* y, std::int64_t stride,
                           std::int64_t n);
ZOLT_EXPORT double zvdotss(const double* rowA, std::int64_t i, const double* rowB, std::int64_t k,
                           std::int64_t n);
// Dot product of column i of a packed lower-triangular matrix, beginning with its diagonal element, and y,
// beginning with y[i].
ZOLT_EXPORT double zvdott1(const double* diagonal, std::int64_t i, const double* y, std::int64_t n);

// Adds w x x' to a packed matrix and returns 1. An observation with a missing value, or with a missing or
// zero weight, is ignored; then it returns 0. Rows of the matrix whose own x is 0 aren't changed, even if
// another x is infinite.
ZOLT_EXPORT std::int32_t zscp(const double* x, std::int32_t n, double* packed, double w);

// y = alpha A x + beta y, or alpha A'x + beta y if `transpose` is set, for an m x n matrix. Returns 0, or the
// negative position of an invalid argument.
ZOLT_EXPORT std::int32_t hzdgemv(std::int32_t transpose, std::int64_t m, std::int64_t n, double alpha,
                                 const double* a, std::int64_t lda, const double* x, std::int64_t incx,
                                 double beta, double* y, std::int64_t incy);
