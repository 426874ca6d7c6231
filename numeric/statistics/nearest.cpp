/*
 * Updates the nearest centre of each point, eight points at a time, given the best results of
 * earlier calls. FindNearest loads a group's squares and centre numbers into PointsInRegisters,
 * which Compare updates for four, two or one centres at once, and stores them after the last
 * centre. Both arrays are read before they are written, so the caller has to fill them before the
 * first call.
 */
#include "numeric/statistics/nearest.h"

#include <algorithm>
#include <cstring>

#include "host/api/clones.h"

namespace zolt {
namespace {

constexpr std::size_t kPoints = PointColumnsView::kTogether, kHalf = kPoints / 2;
using Lanes = double __attribute__((vector_size(kHalf * sizeof(double))));

// A number for each of eight points.
struct EightNumbers {
  Lanes low{}, high{};
};

// Eight points with their nearest centres so far, kept in registers.
struct PointsInRegisters {
  // The numbers of the centres are kept as doubles, which represent 32-bit integers exactly, so
  // that the same comparison masks select squares and numbers.
  EightNumbers squares, nearest;

  // Compares the points with several centres.
  template <std::size_t kCentres>
  [[gnu::always_inline]] void Compare(const double* points, std::size_t stride, const double* centres,
                                      std::size_t dimension, double number) {
    EightNumbers sums[kCentres];
    for (std::size_t i = 0; i < dimension; ++i) {
      Lanes low, high;
      // Reads all eight points even if fewer are left, hence the requirement on memory after the
      // last point.
      std::memcpy(&low, points + i * stride, sizeof low);
      std::memcpy(&high, points + i * stride + kHalf, sizeof high);
#pragma GCC unroll 4
      for (std::size_t k = 0; k < kCentres; ++k) {
        const double centre = centres[k * dimension + i];
        sums[k].low += (low - centre) * (low - centre);
        sums[k].high += (high - centre) * (high - centre);
      }
    }
#pragma GCC unroll 4
    for (std::size_t k = 0; k < kCentres; ++k) {
      const Lanes its = Lanes{} + (number + static_cast<double>(k));
      // The numbers are chosen before the squares are updated; afterwards the comparison would no
      // longer tell which centre won. As it is strict, a tie keeps the earlier centre, and a sum
      // that is not a number never wins.
      nearest.low = sums[k].low < squares.low ? its : nearest.low;
      nearest.high = sums[k].high < squares.high ? its : nearest.high;
      squares.low = sums[k].low < squares.low ? sums[k].low : squares.low;
      squares.high = sums[k].high < squares.high ? sums[k].high : squares.high;
    }
  }
};

}  // namespace

ZOLT_CLONES void FindNearest(const PointColumnsView& points, const double* centres, std::uint32_t first,
                             std::size_t count, std::uint32_t* nearest, double* squares) {
  for (std::size_t begin = 0; begin < points.count; begin += kPoints) {
    const std::size_t size = std::min(points.count - begin, kPoints);
    // Unlike the coordinates, the caller's results may end with the last point, so they pass
    // through buffers. Unused places stay 0, and only `size` results are copied back.
    double best[kPoints]{}, which[kPoints]{};
    std::copy_n(squares + begin, size, best);
    std::copy_n(nearest + begin, size, which);
    PointsInRegisters seekers;
    std::memcpy(&seekers.squares, best, sizeof best);
    std::memcpy(&seekers.nearest, which, sizeof which);
    const double* const its = points.first + begin;
    std::size_t centre = 0;
    const auto compare = [&]<std::size_t kCentres>() __attribute__((always_inline)) {
      for (; centre + kCentres <= count; centre += kCentres) {
        seekers.Compare<kCentres>(its, points.stride, centres + centre * points.dimension, points.dimension,
                                  static_cast<double>(first + centre));
      }
    };
    // `centre` carries on from one call to the next: 11 centres are compared as 4, 4, 2 and 1.
    compare.template operator()<4>();
    compare.template operator()<2>();
    compare.template operator()<1>();
    std::memcpy(best, &seekers.squares, sizeof best);
    std::memcpy(which, &seekers.nearest, sizeof which);
    std::copy_n(best, size, squares + begin);
    std::transform(which, which + size, nearest + begin,
                   [](double number) { return static_cast<std::uint32_t>(number); });
  }
}

}  // namespace zolt
