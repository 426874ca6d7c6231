// Cholesky factorization of packed symmetric matrices, inverses of triangular matrices, and LU solutions of
// full linear systems.
//
// A factor L replaces its matrix in the packed format of vectors.h. A pivot that is too small isn't an error:
// it is set to 0, like every component of a solution that depends on it. Other modules call these functions
// by name, on any thread; the caller provides all memory.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "host/api/export.h"
#include "numeric/linear/packed_shape.h"

// Replaces row j of a matrix by that of its factor, after all previous rows. Returns the remaining diagonal
// element; the pivot is its square root, or 0 if it isn't above the tolerance.
ZOLT_EXPORT double zchol(std::int32_t j, double* packed, double tolerance);
// Factorizes all rows, with the tolerance `eps` times the diagonal element. Returns 1 at the first row below
// it.
ZOLT_EXPORT std::int32_t CholDec(double* packed, std::int64_t n, double eps);

// Replace b by the solution of L y = b, and of L'x = b.
ZOLT_EXPORT void zchol2(std::int32_t n, const double* l, double* b);
ZOLT_EXPORT void zbaksub(std::int32_t n, const double* l, double* b);
// Applies the first for bit 1 of `mode`, then the second for bit 2: mode 3 solves LL'x = b. Returns 0.
ZOLT_EXPORT std::int32_t CholSol(const double* l, std::int32_t n, double* b, std::int32_t mode);

// Replaces L by its inverse. Returns 1 at the first pivot that doesn't exceed the tolerance; the rows before
// it are inverted. `work` has n doubles.
ZOLT_EXPORT std::int32_t zinvlo(double* l, std::int32_t n, double* work, double tolerance);

// Solves AX = B for an n x n matrix and m right-hand sides, the columns of B, with scaled partial pivoting.
// Mode 0 factorizes and solves; mode 2 factorizes and stores the determinant in b; any other mode solves with
// the factors of a previous call in `a` and `work`, which has space for 3n doubles and n int32.
//
// Returns 1 to 3 if the matrix is singular; then B isn't changed, or the determinant is 0. Returns 100 if the
// determinant is too large.
ZOLT_EXPORT std::int32_t zrecsol(double* a, double* b, std::int32_t n, std::int32_t m, double* work,
                                 std::int32_t mode);
// The sign of the determinant and the logarithm of its absolute value; 0 and .M for a singular matrix. Return
// values and work area as for zrecsol.
ZOLT_EXPORT std::int32_t getLogDeterminant(double* a, double* signAndLog, std::int32_t n, double* work);

namespace zolt {

// Cholesky factorization of a packed matrix in place. Returns false with undefined content if the matrix
// isn't positive definite, or nearly so. Columns that are apart must come first.
bool FactorDefinite(std::vector<double>& packed, std::size_t n, const PackedShape& shape = {});
// Solves LL'x = b in place.
void SolveFactored(const std::vector<double>& factor, std::vector<double>& b, const PackedShape& shape);

}  // namespace zolt
