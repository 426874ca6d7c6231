// Points, of which the nearest one is wanted for many others.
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

// Which centre each row is nearest to, by Euclidean distance, and the squares of these distances. Of several
// that are equally near it is the first.
class NearestCentre {
 public:
  explicit NearestCentre(const Centres& itsCentres) : centres(itsCentres) {}
  void PrepareForSparseRows();

  void Find(const DenseRows& rows, std::uint32_t* nearest, double* squares) const {
    Find(rows.Column(0), rows.Stride(), rows.Size(), nearest, squares);
  }
  // Up to DenseRows::kMost rows, whose coordinates stand `stride` apart.
  void Find(const double* points, std::size_t stride, std::size_t rows, std::uint32_t* nearest,
            double* squares) const;
  void Find(const SparseRows& rows, std::uint32_t* nearest, double* squares) const;

 private:
  const Centres& centres;
  // For sparse rows, of which only coordinates other than 0 are looked at.
  std::vector<double> byColumn, lengths;
};

// The squares of the distances that rows have from centres, one for each.
void FindSquares(const Centres& centres, const DenseRows& rows, const std::uint32_t* ofRows, double* squares);
void FindSquares(const Centres& centres, const SparseRows& rows, const std::uint32_t* ofRows,
                 double* squares);

}  // namespace zolt
