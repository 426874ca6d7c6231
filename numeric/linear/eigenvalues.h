// Eigenvalues of symmetric matrices, the largest singular values of any matrix, and rotation to simple
// structure.
//
// Matrices are row-major. Functions that take a Loop may run parts of the work in parallel; the results don't
// depend on this.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <vector>

#include "host/api/status.h"

namespace zolt {

// Calls job(i) for each i below `count`.
using Loop = std::function<Status(std::size_t count, const std::function<void(std::size_t)>& job)>;
Status RunSequentially(std::size_t count, const std::function<void(std::size_t)>& job);

// Removes all but the first `count` of `of` columns in place and frees the memory of the others.
void KeepColumns(std::size_t count, std::size_t of, std::vector<double>& matrix);

// Computes the eigenvalues of a symmetric matrix in descending order, and replaces its rows by the
// corresponding eigenvectors. Returns false on failure, for example if it contains missing values.
bool FindEigenvalues(std::vector<double>& matrix, std::vector<double>& values);

// Parameters for finding the largest singular values of a matrix X that is only defined by its products.
struct SingularProblem {
  std::size_t rows;  // of X
  std::size_t count;
  double tolerance = 1e-5;  // maximum residual of XX'u relative to its length
  // y = XX'x, where x and y have `width` numbers per row.
  std::function<Status(const double* x, std::size_t width, double* y)> multiply;
  Loop loop = RunSequentially;
  std::size_t most = SIZE_MAX;  // upper bound of the rank, such as the number of columns of X
};
// The largest singular values of a matrix with their left singular vectors.
struct SingularValues {
  std::vector<double> values;   // in descending order
  std::vector<double> vectors;  // by row: one number per value
};
// Fails with ZOLT_E_TEXTPARSE_DECOMPOSITION if it doesn't converge, or with the status of a failed product.
Status FindSingularValues(const SingularProblem& problem, SingularValues& found);

// Varimax rotation of `count` orthogonal columns, so that each has few large numbers. All rows have the same
// weight, regardless of their lengths.
Status RotateByVarimax(std::vector<double>& columns, std::size_t count, const Loop& loop = RunSequentially);

}  // namespace zolt
