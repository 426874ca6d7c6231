// Vectors and packed matrices: the lowest layer of the numerical routines.
//
// A symmetric n x n matrix is held as its lower triangle, row after row: element (i, j) with j <= i stands at
// i(i+1)/2 + j, which passes 2^31 at i = 65536. A lower-triangular matrix has the same layout. Other matrices
// stand row after row.
//
// Everything here is called by other modules too, by name and on any thread; nothing allocates or keeps
// state. Lengths below 1 are empty vectors. Sums add their terms in any order. An output may be one of the
// inputs but not overlap it otherwise. Long vectors go to BLAS, whose lengths end at 2^31.
//
// The last letters of a name tell how its vectors are read: 1 in order, p through indices, j with a stride,
// s along a row of a packed symmetric matrix, t down a column of a packed lower-triangular one.
#pragma once

#include <cstdint>

#include "host/api/export.h"

// The position of an element in packed storage, and back.
ZOLT_EXPORT std::int64_t zisub(std::int32_t i, std::int32_t j);
ZOLT_EXPORT void zmxun(std::int32_t position, std::int32_t* column, std::int32_t* row);

// x'y
ZOLT_EXPORT double hzinner(const double* x, const double* y, std::int32_t n);
ZOLT_EXPORT double hzvdot11(const double* x, const double* y, std::int64_t n);
ZOLT_EXPORT double zvdotj1(const double* x, std::int64_t stride, const double* y, std::int64_t n);
ZOLT_EXPORT double zvdotp1(const double* x, const std::int64_t* indices, const double* y, std::int64_t n);
ZOLT_EXPORT double zvdotpp(const double* x, const std::int64_t* xIndices, const double* y,
                           const std::int64_t* yIndices, std::int64_t n);

// z = x + a y; the others add to x, and leave it alone when a is 0, whatever y holds.
ZOLT_EXPORT void hzvaxpy(double a, double* z, const double* x, const double* y, std::int32_t n);
ZOLT_EXPORT void hzvxay11(double a, double* x, const double* y, std::int64_t n);
ZOLT_EXPORT void zvxay1p(double a, double* x, const double* y, const std::int64_t* yIndices, std::int64_t n);
ZOLT_EXPORT void zvxayp1(double a, double* x, const std::int64_t* xIndices, const double* y, std::int64_t n);

ZOLT_EXPORT double zvsum(const double* x, std::int64_t n);
// The largest absolute value of those after the last NaN; a NaN when it stands last.
ZOLT_EXPORT double zvamx(const double* x, std::int64_t n);
ZOLT_EXPORT void zvscl11(double a, double* z, const double* x, std::int64_t n);
ZOLT_EXPORT void zvxy111(double* z, const double* x, const double* y, std::int64_t n);  // z = x + y
ZOLT_EXPORT void zvxmy11(double* z, const double* x, const double* y, std::int64_t n);  // z = x - y

// Row i of a packed symmetric matrix, from `row` on, times a vector; the rest of the row is found down its
// column. `zvdotss` takes a second such row in place of the vector.
ZOLT_EXPORT double zvdots1(const double* row, std::int64_t i, const double* y, std::int64_t n);
ZOLT_EXPORT double zvdotsj(const double* row, std::int64_t i, const double* y, std::int64_t stride,
                           std::int64_t n);
ZOLT_EXPORT double zvdotss(const double* rowA, std::int64_t i, const double* rowB, std::int64_t k,
                           std::int64_t n);
// Column i of a packed lower-triangular matrix, from its diagonal element on, times y from y[i] on.
ZOLT_EXPORT double zvdott1(const double* diagonal, std::int64_t i, const double* y, std::int64_t n);

// Adds w x x' to a packed matrix and returns 1. An observation with a missing value or weight, or of weight
// 0, adds nothing and gives 0. A row of the matrix whose own x is 0 stays as it is, even when another is
// infinite.
ZOLT_EXPORT std::int32_t zscp(const double* x, std::int32_t n, double* packed, double w);

// y = alpha A x + beta y, or alpha A'x + beta y with `transpose`, for an m x n matrix. Returns 0, or the
// negative place of a bad argument.
ZOLT_EXPORT std::int32_t hzdgemv(std::int32_t transpose, std::int64_t m, std::int64_t n, double alpha,
                                 const double* a, std::int64_t lda, const double* x, std::int64_t incx,
                                 double beta, double* y, std::int64_t incy);
