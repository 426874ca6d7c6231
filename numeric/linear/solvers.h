// Cholesky factors of packed symmetric matrices, inverses of triangular ones, and LU solutions of full
// systems.
//
// A factor L stands in the place of its matrix, in the packed layout of vectors.h. A pivot that is too small
// is no error: it becomes 0, and so does every component of a solution that depends on it. Other modules call
// these routines by name, on any thread; all memory is the caller's.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "host/api/export.h"
#include "numeric/linear/packed_shape.h"

// Turns row j of a matrix into row j of its factor, when the rows before it are done. Returns what is left of
// the diagonal element; the pivot is its root, or 0 when it isn't above the tolerance.
ZOLT_EXPORT double zchol(std::int32_t j, double* packed, double tolerance);
// All rows, with `eps` times the diagonal element as tolerance. Returns 1 at the first row that falls below
// it.
ZOLT_EXPORT std::int32_t CholDec(double* packed, std::int64_t n, double eps);

// b becomes the solution of L y = b, and of L'x = b.
ZOLT_EXPORT void zchol2(std::int32_t n, const double* l, double* b);
ZOLT_EXPORT void zbaksub(std::int32_t n, const double* l, double* b);
// The first for bit 1 of `mode`, then the second for bit 2: mode 3 solves LL'x = b. Returns 0.
ZOLT_EXPORT std::int32_t CholSol(const double* l, std::int32_t n, double* b, std::int32_t mode);

// L becomes its inverse. Returns 1 at the first pivot not larger than the tolerance; the rows before it are
// inverted. `work` takes n doubles.
ZOLT_EXPORT std::int32_t zinvlo(double* l, std::int32_t n, double* work, double tolerance);

// Solves AX = B for an n x n matrix and m right-hand sides, the columns of B, with partial pivoting on scaled
// rows. Mode 0 factorises and solves; mode 2 factorises and stores the determinant at b; any other mode
// solves with the factors that an earlier call left in `a` and `work`, which takes 3n doubles and n int32.
//
// 1 to 3 mean that the matrix is singular: B is untouched then, or the determinant 0. 100 means that the
// determinant is too large to be told.
ZOLT_EXPORT std::int32_t zrecsol(double* a, double* b, std::int32_t n, std::int32_t m, double* work,
                                 std::int32_t mode);
// The sign of the determinant and the logarithm of its size; 0 and .M for a singular matrix. Statuses and
// work area are those of zrecsol.
ZOLT_EXPORT std::int32_t getLogDeterminant(double* a, double* signAndLog, std::int32_t n, double* work);

namespace zolt {

// Turns a packed matrix into its factor. False for one that isn't positive definite, or hardly so: nothing
// useful is left of it. Columns that are apart come first.
bool FactorDefinite(std::vector<double>& packed, std::size_t n, const PackedShape& shape = {});
// Solves LL'x = b in the place of b.
void SolveFactored(const std::vector<double>& factor, std::vector<double>& b, const PackedShape& shape);

}  // namespace zolt
