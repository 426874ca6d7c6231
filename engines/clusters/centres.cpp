/*
 * Finds the nearest centre of each row with the squared distance, and measures that square for
 * rows whose centre is already chosen. Dense points are compared with one block of centres after
 * another, sparse rows by an expanded formula in which only their stored values cost time. The
 * formula needs the tables of PrepareForSparseRows, which must be filled before the sparse Find
 * and again whenever the centres change.
 */
#include "engines/clusters/centres.h"

#include <algorithm>
#include <limits>

#include "host/api/clones.h"
#include "host/api/interruption.h"
#include "numeric/statistics/nearest.h"

namespace zolt {
namespace {

constexpr std::size_t kBetweenQueries = 64;  // centres

ZOLT_CLONES void AddTimes(double factor, const double* from, std::size_t count, double* sums) {
  for (std::size_t i = 0; i < count; ++i) sums[i] += factor * from[i];
}

}  // namespace

void NearestCentre::Find(const double* points, std::size_t stride, std::size_t rows, std::uint32_t* nearest,
                         double* squares) const {
  std::fill_n(nearest, rows, 0U);
  std::fill_n(squares, rows, std::numeric_limits<double>::infinity());
  // nearest and squares carry the best result from block to block. 150 centres are taken as 64, 64
  // and 22, with a chance to interrupt before each block.
  for (std::size_t first = 0; first < centres.Count(); first += kBetweenQueries) {
    CheckInterruption();
    FindNearest({points, stride, rows, centres.Dimension()}, centres[first].data(),
                static_cast<std::uint32_t>(first), std::min(centres.Count() - first, kBetweenQueries),
                nearest, squares);
  }
}

void NearestCentre::PrepareForSparseRows() {
  const std::size_t count = centres.Count();
  lengths.assign(count, 0);
  byColumn.resize(centres.Numbers().size());
  for (std::size_t centre = 0; centre < count; ++centre) {
    for (std::size_t i = 0; i < centres.Dimension(); ++i) {
      const double value = centres[centre][i];
      lengths[centre] += value * value;
      // Stored by column, so that all centres' factors for one column lie side by side and
      // AddTimes can run through them in one go.
      byColumn[i * count + centre] = -2 * value;
    }
  }
}

void NearestCentre::Find(const SparseRows& rows, std::uint32_t* nearest, double* squares) const {
  const std::size_t count = centres.Count();
  std::vector<double> sums;
  for (std::size_t row = 0; row < rows.Size(); ++row) {
    CheckInterruption();
    // Uses |p - c|² = |p|² + |c|² - 2pc. For p = (0, 3) and c = (1, 2) the sum starts at 5, the
    // value 3 adds 3 * -4 = -12, and own = 9 brings it to 2. own is the same for all centres, so
    // it can wait until the least is found.
    sums = lengths;
    double own = 0;
    const std::span<const double> values = rows.Values(row);
    for (std::size_t i = 0; i < values.size(); ++i) {
      own += values[i] * values[i];
      AddTimes(values[i], &byColumn[rows.Columns(row)[i] * count], count, sums.data());
    }
    const auto least = std::ranges::min_element(sums);
    nearest[row] = static_cast<std::uint32_t>(least - sums.begin());
    // Rounding can push a square that should be 0 slightly below it, which would make a later
    // square root NaN.
    squares[row] = std::max(own + *least, 0.0);
  }
}

void FindSquares(const Centres& centres, const DenseRows& rows, const std::uint32_t* ofRows,
                 double* squares) {
  std::fill_n(squares, rows.Size(), 0.0);
  // Goes column by column, as the rows are stored, and adds each coordinate's part to all rows.
  for (std::size_t i = 0; i < centres.Dimension(); ++i) {
    const double* const column = rows.Column(i);
    for (std::size_t row = 0; row < rows.Size(); ++row) {
      const double distance = column[row] - centres[ofRows[row]][i];
      squares[row] += distance * distance;
    }
  }
}

void FindSquares(const Centres& centres, const SparseRows& rows, const std::uint32_t* ofRows,
                 double* squares) {
  std::vector<double> point(centres.Dimension());
  for (std::size_t row = 0; row < rows.Size(); ++row) {
    // Columns that a row doesn't store count as 0, so nothing may remain from the row before.
    std::ranges::fill(point, 0.0);
    for (std::size_t i = 0; i < rows.Values(row).size(); ++i)
      point[rows.Columns(row)[i]] = rows.Values(row)[i];
    squares[row] = 0;
    for (std::size_t i = 0; i < point.size(); ++i) {
      const double distance = point[i] - centres[ofRows[row]][i];
      squares[row] += distance * distance;
    }
  }
}

}  // namespace zolt
