// A list of points, such as cluster centres, for nearest-neighbour searches.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "engines/clusters/sparse_points.h"
#include "scan/dense_scan.h"

namespace zolt {

class Centres {
 public:
  Centres(std::size_t itsCount, std::size_t itsDimension)
      : count(itsCount), dimension(itsDimension), numbers(count * dimension) {}

  std::size_t Count() const { return count; }
  std::size_t Dimension() const { return dimension; }
  std::span<double> operator[](std::size_t centre) { return {&numbers[centre * dimension], dimension}; }
  std::span<const double> operator[](std::size_t centre) const {
    return {&numbers[centre * dimension], dimension};
  }
  std::span<double> Numbers() { return numbers; }
  std::span<const double> Numbers() const { return numbers; }

 private:
  std::size_t count, dimension;
  std::vector<double> numbers;
};

// Finds the nearest centre of each row and the squared Euclidean distance to it. Of equally near centres the
// first one is taken.
class NearestCentre {
 public:
  explicit NearestCentre(const Centres& itsCentres) : centres(itsCentres) {}
  void PrepareForSparseRows();

  void Find(const DenseRows& rows, std::uint32_t* nearest, double* squares) const {
    Find(rows.Column(0), rows.Stride(), rows.Size(), nearest, squares);
  }
  // For up to DenseRows::kMost rows, with `stride` numbers between coordinates.
  void Find(const double* points, std::size_t stride, std::size_t rows, std::uint32_t* nearest,
            double* squares) const;
  void Find(const SparseRows& rows, std::uint32_t* nearest, double* squares) const;

 private:
  const Centres& centres;
  // For sparse rows: -2 times the centres' coordinates by column, and their squared norms, so that only
  // nonzero coordinates are read.
  std::vector<double> byColumn, lengths;
};

// Computes the squared distance between each row and its centre `ofRows[row]`.
void FindSquares(const Centres& centres, const DenseRows& rows, const std::uint32_t* ofRows, double* squares);
void FindSquares(const Centres& centres, const SparseRows& rows, const std::uint32_t* ofRows,
                 double* squares);

}  // namespace zolt
