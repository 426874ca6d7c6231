// What large tables of numbers have in common: eigenvalues of symmetric matrices, the largest singular values
// of any, and axes that are easy to name.
//
// Matrices stand row after row. Where a Loop is taken, parts of the work may be done at the same time, but
// their results don't depend on that.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <vector>

#include "host/api/status.h"

namespace zolt {

// Calls job(i) for each i below `count`.
using Loop = std::function<Status(std::size_t count, const std::function<void(std::size_t)>& job)>;
Status RunInTurn(std::size_t count, const std::function<void(std::size_t)>& job);

// Leaves the first `count` of so many columns, where they stand. The memory of the others goes.
void KeepColumns(std::size_t count, std::size_t of, std::vector<double>& matrix);

// The eigenvalues of a symmetric matrix from the largest on. Its rows become the vectors, in the same order.
// False when they can't be found, as those of missing values.
bool FindEigenvalues(std::vector<double>& matrix, std::vector<double>& values);

// For a matrix X that is only known by its products.
struct SingularQuestion {
  std::size_t rows;  // of X
  std::size_t count;
  double tolerance = 1e-5;  // how far XX'u may be from its multiple of u, as a part of that
  // y = XX'x, where x and y have `width` numbers in each of those rows.
  std::function<Status(const double* x, std::size_t width, double* y)> multiply;
  Loop loop = RunInTurn;
  std::size_t most = SIZE_MAX;  // singular values that aren't 0, as X has no more columns
};
struct SingularValues {
  std::vector<double> values;   // from the largest on
  std::vector<double> vectors;  // of the rows: as many numbers in each as there are values
};
// Fails with ZOLT_E_TEXTPARSE_DECOMPOSITION when they can't be found, or as a product does.
Status FindSingularValues(const SingularQuestion& question, SingularValues& found);

// Turns `count` orthogonal columns so that each has few large numbers. Rows count alike, whatever their
// lengths.
Status RotateByVarimax(std::vector<double>& columns, std::size_t count, const Loop& loop = RunInTurn);

}  // namespace zolt
