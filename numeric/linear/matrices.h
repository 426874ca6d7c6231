// Products, quadratic forms and congruence transformations of small matrices, in the formats of vectors.h.
//
// Letters in function names: r is a row-major matrix, s a packed symmetric one, l a packed lower-triangular
// one and u its transpose, t a transpose, v a vector, q a quadratic form, in an inner product, bi a bilinear
// form, tr a trace, out an outer product and sc a cross-product. Packed matrices are read in place and never
// unpacked.
//
// Other modules call these functions by name. They don't check arguments or allocate memory. Outputs must not
// overlap inputs or the work area, whose content is undefined afterwards unless documented; "replaced"
// matrices are both input and output. The flag `f` determines whether the result is stored (0) or multiplied
// by f and added.
#pragma once

#include <cstdint>

#include "host/api/export.h"

ZOLT_EXPORT double zmxtr(const double* s, std::int32_t n);                    // trace S
ZOLT_EXPORT double zmxins(const double* a, const double* b, std::int32_t n);  // trace AB, both packed
ZOLT_EXPORT double zmxin1(const double* a, const double* b, std::int32_t n, std::int32_t stride);
ZOLT_EXPORT double zmxin2(const double* a, const double* b, std::int32_t n, std::int32_t strideA,
                          std::int32_t strideB);
ZOLT_EXPORT double zmxq1(const double* x, const double* s, std::int32_t n, std::int32_t stride);  // x'Sx
ZOLT_EXPORT double zmxq2(const double* x, const double* r, std::int32_t n, std::int32_t stride);  // x'Rx
ZOLT_EXPORT double zmxtq(const double* r, const double* s, std::int32_t n, std::int32_t m);   // trace R'SR
ZOLT_EXPORT double zmxbi(const double* x, const double* y, const double* s, std::int32_t n);  // x'Sy

// C = AB, where A is m x k and B is k x n. Functions with a single size take square matrices.
ZOLT_EXPORT void zmxrr(const double* a, const double* b, double* c, std::int32_t m, std::int32_t k,
                       std::int32_t n);
ZOLT_EXPORT void zmxrl(const double* r, const double* l, double* c, std::int32_t m, std::int32_t n);
ZOLT_EXPORT void zmxlr(const double* l, const double* r, double* c, std::int32_t m, std::int32_t n);
ZOLT_EXPORT void zmxsl(const double* s, const double* l, double* c, std::int32_t n);
ZOLT_EXPORT void zmxss(const double* a, const double* b, double* c, std::int32_t n);
ZOLT_EXPORT void zmxvs(const double* v, const double* s, double* out, std::int32_t stride, std::int32_t n);

// These results are packed: SS, and AB + BA.
ZOLT_EXPORT void zmxs2(const double* s, double* c, std::int32_t n);
ZOLT_EXPORT void zmxss1(const double* a, const double* b, double* c, std::int32_t n);
// The packed lower triangle of A'B, for n rows with p columns. Missing values propagate.
ZOLT_EXPORT void zmpscr(double* c, const double* a, const double* b, std::int64_t p, std::int64_t n);

// These add to a matrix: RR' with R m x k, R'R with R k x m, w xx', xx' and xy'. Rows whose own x is 0 aren't
// changed. `zmxscp` returns 0 if w is 0, else 1.
ZOLT_EXPORT void zmxrrt(const double* r, std::int32_t m, std::int32_t k, double* s);
ZOLT_EXPORT void zmxrtr(const double* r, std::int32_t k, std::int32_t m, double* s);
ZOLT_EXPORT std::int32_t zmxscp(const double* x, std::int32_t n, double* c, double w);
ZOLT_EXPORT std::int32_t zmxsc1(const double* x, std::int32_t n, double* c);
ZOLT_EXPORT void zmxout(const double* x, const double* y, double* c, std::int32_t m, std::int32_t n);

// C = RSR' with R m x n, and R'SR with R n x m and a work area of n doubles.
ZOLT_EXPORT void zmxrsr(const double* r, const double* s, double* c, std::int32_t m, std::int32_t n,
                        std::int32_t f);
ZOLT_EXPORT void zmxrts(const double* r, const double* s, double* c, std::int32_t n, std::int32_t m,
                        double* work, std::int32_t f);
// Q = XSX' with X k x n, packed. A nonzero flag adds the result once.
ZOLT_EXPORT void zqform(const double* s, std::int32_t n, const double* x, std::int32_t k, double* q,
                        double* work, std::int32_t f);

// L is replaced by the packed LL' or L'L.
ZOLT_EXPORT void zmxllt(double* l, std::int32_t n);
ZOLT_EXPORT void zmxltl(double* l, std::int32_t n);

// Replace S by ASA, LSL' or L'SL; the work area has n x n doubles. `zmxsss` returns AS there. A profile
// contains, for each row of L, the number of elements up to the diagonal that may differ from 0; for L'SL the
// first column of these must not decrease from row to row.
ZOLT_EXPORT void zmxsss(const double* a, double* s, std::int32_t n, double* work);
ZOLT_EXPORT void zmxlsu(const double* l, double* s, std::int32_t n, double* work);
ZOLT_EXPORT void zmxls1(const double* l, double* s, std::int32_t n, double* work,
                        const std::int32_t* profile);
ZOLT_EXPORT void zmxusl(const double* l, double* s, std::int32_t n, double* work);
ZOLT_EXPORT void zmxus1(const double* l, double* s, std::int32_t n, double* work,
                        const std::int32_t* profile);
