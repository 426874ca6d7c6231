#include "numeric/linear/class_sweep.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "numeric/linear/sweep.h"
#include "numeric/linear/vectors.h"

namespace zolt {
namespace {

// Eliminates the columns of the levels, then sweeps the remaining matrix.
class ClassSweep {
 public:
  ClassSweep(LinearFit& itsFit, std::span<const ColumnRange> wanted, std::string& itsFlags,
             LevelCoefficients& itsLevels, int itsThreads)
      : fit(itsFit),
        flags(itsFlags),
        ofLevels(itsLevels),
        threads(itsThreads),
        levelCount(fit.shape.apart.count),
        isRetained(static_cast<std::size_t>(levelCount)) {
    for (const ColumnRange& range : wanted) {
      if (fit.shape.LevelOf(range.first) == 0 && range.count == levelCount) {
        firsts.push_back(range.first);
      } else {
        for (std::int32_t i = range.first; i < range.End(); ++i) common.push_back(i);
      }
    }
  }

  // Of linearly dependent columns the first ones get estimates. So a level that earlier columns determine
  // together with others can't be eliminated, such as the last one if there is an intercept; it is retained
  // among the remaining columns. The same applies to the largest level, so that those columns don't vanish.
  bool Run() {
    std::pair<double, std::int32_t> largest, last;
    for (std::int32_t level = 0; level < levelCount && !firsts.empty(); ++level) {
      const std::pair its(Product(firsts[0] + level, firsts[0] + level), level);
      if (its.first > 0) last = its;
      if (its.first > largest.first) largest = its;
    }
    if (last.first > 0) {
      isRetained[static_cast<std::size_t>(last.second)] =
          isRetained[static_cast<std::size_t>(largest.second)] = true;
    }
    do {
      FindRest();
      for (std::int32_t level = 0; level < levelCount && !firsts.empty(); ++level) {
        if (!isRetained[static_cast<std::size_t>(level)]) Eliminate(level);
      }
      if (!firsts.empty() && rest.size() > 2 * eliminated.size()) return false;
      isSwept.assign(rest.size(), '0');
      SweepObject({.n = static_cast<std::int32_t>(rest.size()),
                   .threads = threads,
                   .matrix = left.data(),
                   .eps = kSingular,
                   .flags = isSwept.data(),
                   .epsBase = sizes.data()})
          .Sweep(0, static_cast<std::int32_t>(rest.size()) - 1);
    } while (RetainDependentLevels());
    WriteRest();
    for (std::size_t i = 0; i < eliminated.size(); i = WriteLevel(i)) CheckBetweenSteps(std::ssize(rest));
    for (const DependentLevelColumn& each : dependent) WriteDependent(each);
    return true;
  }

 private:
  static constexpr std::size_t kMost = 1 + PackedShape::kMostSlopes;
  using Weights = std::array<double, kMost>;  // of the columns of a level, by effect

  // The product of a column with one of the remaining columns.
  struct Coefficient {
    std::size_t place;  // index in `rest`
    double product;
  };
  // A column orthogonalized against the preceding columns of its level.
  struct OrthogonalColumn {
    std::int32_t column;
    std::size_t effect;             // index in `firsts`
    Weights weights;                // of the columns in it
    double squares;                 // remaining sum of squares
    std::vector<Coefficient> with;  // products with `rest`; most are 0 if another class has many levels
  };
  // A column that is linearly dependent on the others.
  struct DependentLevelColumn {
    std::int32_t level;
    std::size_t effect;
    Weights coefficients;
  };

  double Product(std::int32_t i, std::int32_t j) const { return std::as_const(fit).Element(i, j); }
  void Write(std::int32_t i, std::int32_t j, double value) { fit.Element(i, j) = value; }
  // Writes an element for two columns of the rest, or for an eliminated column and one of these. Elements of
  // columns that are apart aren't stored, except coefficients for later dependent columns.
  void WriteIfKnown(std::int32_t column, std::int32_t ofRest, bool isDependent, double value) {
    if (!fit.shape.AreApart(column, ofRest)) return Write(column, ofRest, value);
    if (!isDependent || column > ofRest) return;
    std::vector<double>& coefficients = ofLevels[ofRest];
    coefficients.resize(static_cast<std::size_t>(ofRest));
    coefficients[static_cast<std::size_t>(column)] = value;
  }

  // Determines the columns that aren't eliminated, in ascending order, and the response.
  void FindRest() {
    rest = common;
    for (std::int32_t level = 0; level < levelCount && !firsts.empty(); ++level) {
      if (!isRetained[static_cast<std::size_t>(level)]) continue;
      for (const std::int32_t first : firsts) rest.push_back(first + level);
    }
    std::ranges::sort(rest);
    places.clear();
    for (std::size_t i = 0; i < rest.size(); ++i) {
      if (fit.shape.LevelOf(rest[i]) < 0) places.push_back(i);
    }
    places.push_back(rest.size());
    rest.push_back(fit.columns);
    left.clear(), sizes.clear(), eliminated.clear(), dependent.clear();
    const auto size = static_cast<std::size_t>(PackedRow(std::ssize(rest)));
    ReserveMemory(left, size);
    for (std::size_t i = 0; i < rest.size(); ++i) {
      for (std::size_t j = 0; j <= i; ++j) {
        left.push_back(fit.shape.AreApart(rest[i], rest[j]) ? 0 : Product(rest[i], rest[j]));
      }
      sizes.push_back(left.back());
    }
  }

  void Eliminate(std::int32_t level) {
    CheckBetweenSteps(std::ssize(rest));
    const std::size_t first = eliminated.size();
    for (std::size_t effect = 0; effect < firsts.size(); ++effect) {
      const std::int32_t column = firsts[effect] + level;
      OrthogonalColumn orthogonal{column, effect, {}, Product(column, column), {}};
      orthogonal.weights[effect] = 1;
      const double size = orthogonal.squares;
      Weights coefficients{};
      for (const std::size_t place : places) {
        if (const double product = Product(column, rest[place]); product != 0)
          orthogonal.with.push_back({place, product});
      }
      for (std::size_t i = first; i < eliminated.size(); ++i) {
        const OrthogonalColumn& other = eliminated[i];
        double product = 0;
        for (std::size_t k = 0; k <= other.effect; ++k)
          product += other.weights[k] * Product(column, firsts[k] + level);
        const double share = product / other.squares;
        orthogonal.squares -= share * product;
        for (std::size_t k = 0; k <= other.effect; ++k) {
          orthogonal.weights[k] -= share * other.weights[k], coefficients[k] += share * other.weights[k];
        }
        Subtract(share, other.with, orthogonal.with);
      }
      if (orthogonal.squares > kSingular * size) {
        Eliminate(orthogonal);
        eliminated.push_back(std::move(orthogonal));
      } else {
        dependent.push_back({level, effect, coefficients});
      }
    }
  }
  static void Subtract(double factor, const std::vector<Coefficient>& other, std::vector<Coefficient>& from) {
    std::vector<Coefficient> found;
    auto next = from.begin();
    for (const auto& [place, product] : other) {
      while (next != from.end() && next->place < place) found.push_back(*next++);
      const bool isThere = next != from.end() && next->place == place;
      found.push_back({place, (isThere ? next++->product : 0) - factor * product});
    }
    found.insert(found.end(), next, from.end());
    from = std::move(found);
  }
  // Subtracts the contribution of an eliminated column from the cross-products of the rest.
  void Eliminate(const OrthogonalColumn& orthogonal) {
    const std::vector<Coefficient>& with = orthogonal.with;
    if (with.size() * 4 >= rest.size()) {
      denseRow.assign(rest.size(), 0);
      for (const auto& [place, product] : with) denseRow[place] = product;
      (void)zscp(denseRow.data(), static_cast<std::int32_t>(rest.size()), left.data(),
                 -1 / orthogonal.squares);
      return;
    }
    for (std::size_t i = 0; i < with.size(); ++i) {
      double* const row = left.data() + PackedRow(static_cast<std::int64_t>(with[i].place));
      const double factor = -1 / orthogonal.squares * with[i].product;
      for (std::size_t j = 0; j <= i; ++j) row[with[j].place] += factor * with[j].product;
    }
  }

  // Among linearly dependent columns the last one must be unswept. If this is an eliminated level, it is
  // retained instead. Returns whether there were any.
  bool RetainDependentLevels() {
    bool areAny = false;
    for (std::size_t i = 0; i + 1 < rest.size(); ++i) {
      if (isSwept[i] == '1' || !(sizes[i] > 0)) continue;
      double sum = 0, most = 0;
      const OrthogonalColumn *last = nullptr, *largest = nullptr;
      const double least =
          kSingular * sizes[i] / static_cast<double>(std::max<std::size_t>(eliminated.size(), 1));
      for (const OrthogonalColumn& each : eliminated) {
        if (each.column < rest[i] || isRetained[LevelOf(each)]) continue;
        const double product = LeftWith(each, i), squares = product * product / each.squares;
        sum += squares;
        if (squares > most) most = squares, largest = &each;
        if (squares > least && (!last || each.column > last->column)) last = &each;
      }
      if (!last || !(sum > kSingular * sizes[i])) continue;
      isRetained[LevelOf(*last)] = isRetained[LevelOf(*largest)] = areAny = true;
    }
    return areAny;
  }
  std::size_t LevelOf(const OrthogonalColumn& orthogonal) const {
    return static_cast<std::size_t>(orthogonal.column - firsts[orthogonal.effect]);
  }
  // The product of an eliminated column with an unswept one after removing the effect of the swept ones.
  double LeftWith(const OrthogonalColumn& orthogonal, std::size_t unswept) const {
    double sum = 0;
    for (const auto& [place, product] : orthogonal.with) {
      if (place == unswept) sum += product;
      if (isSwept[place] != '1') continue;
      const double share = left[PackedPlace(std::max(place, unswept), std::min(place, unswept))];
      sum -= product * (place < unswept ? share : -share);
    }
    return sum;
  }

  void WriteRest() {
    for (std::size_t i = 0, next = 0; i < rest.size(); ++i) {
      for (std::size_t j = 0; j <= i; ++j) WriteIfKnown(rest[j], rest[i], isSwept[i] != '1', left[next++]);
      if (isSwept[i] == '1') flags[static_cast<std::size_t>(rest[i])] = '1';
    }
  }

  // Writes the rows of a level in the inverse and in the coefficients of unswept columns. `begin` is its
  // first column; returns their end.
  std::size_t WriteLevel(std::size_t begin) {
    std::size_t end = begin;
    for (; end < eliminated.size() && LevelOf(eliminated[end]) == LevelOf(eliminated[begin]); ++end) {
      std::vector<double>& its = withRest[end - begin];
      FindCoefficients(eliminated[end], its);
      for (double& each : its) each /= eliminated[end].squares;
    }
    for (std::size_t i = begin; i < end; ++i) {
      const std::int32_t column = eliminated[i].column;
      const std::size_t effect = eliminated[i].effect;
      flags[static_cast<std::size_t>(column)] = '1';
      denseRow.assign(rest.size(), 0);
      for (std::size_t k = i; k < end; ++k) {
        const double weight = eliminated[k].weights[effect];
        for (std::size_t place = 0; place < denseRow.size(); ++place)
          denseRow[place] += weight * withRest[k - begin][place];
      }
      for (std::size_t k = begin; k <= i; ++k) {
        double sum = 0;
        for (std::size_t m = k; m < end; ++m) {
          const auto& [its, itsEffect, weights, squares, with] = eliminated[m];
          double part = weights[effect];
          for (const auto& [place, product] : with) {
            if (isSwept[place] == '1') part -= denseRow[place] * product;
          }
          sum += weights[eliminated[k].effect] * (part / squares);
        }
        Write(column, eliminated[k].column, sum);
      }
      for (std::size_t place = 0; place < rest.size(); ++place) {
        const bool isDependent = isSwept[place] != '1', isTurned = isDependent && column > rest[place];
        WriteIfKnown(column, rest[place], isDependent, isTurned ? -denseRow[place] : denseRow[place]);
      }
    }
    return end;
  }
  // Computes the coefficients of an eliminated column for the rest, after the sweeps.
  void FindCoefficients(const OrthogonalColumn& orthogonal, std::vector<double>& with) const {
    with.assign(rest.size(), 0);
    for (const auto& [place, product] : orthogonal.with) {
      if (isSwept[place] != '1') with[place] = product;
    }
    for (const auto& [other, product] : orthogonal.with) {
      if (isSwept[other] != '1') continue;
      const double* const row = left.data() + PackedRow(static_cast<std::int64_t>(other));
      for (std::size_t i = 0; i < other; ++i)
        with[i] -= isSwept[i] == '1' ? product * row[i] : -product * row[i];
      const double* value = row + other;
      for (std::size_t i = other; i < with.size(); value += ++i) with[i] -= product * *value;
    }
  }

  // Only its own level has a coefficient.
  void WriteDependent(const DependentLevelColumn& each) {
    const std::int32_t column = firsts[each.effect] + each.level;
    for (const std::size_t place : places) Write(column, rest[place], 0);
    for (std::size_t i = 0; i < each.effect; ++i) Write(column, firsts[i] + each.level, each.coefficients[i]);
  }

  LinearFit& fit;
  std::string& flags;
  LevelCoefficients& ofLevels;
  const int threads;
  const std::int32_t levelCount;
  std::vector<char> isRetained;      // by level
  std::vector<std::int32_t> firsts;  // first column of each wanted effect with these levels
  std::vector<std::int32_t> common;  // other wanted columns
  std::vector<std::int32_t> rest;
  std::vector<std::size_t> places;  // indices in `rest` of the common columns and the response
  std::vector<double> left;         // remaining cross-products of `rest`
  std::vector<double> sizes;        // original sums of squares of `rest`
  std::string isSwept;              // by index in `rest`
  std::vector<OrthogonalColumn> eliminated;
  std::vector<DependentLevelColumn> dependent;
  std::vector<double> denseRow;
  std::array<std::vector<double>, kMost> withRest;
};

}  // namespace

bool SweepAroundClass(LinearFit& fit, std::span<const ColumnRange> wanted, std::string& flags,
                      LevelCoefficients& ofLevels, int threads) {
  return fit.shape.apart.count > 0 && ClassSweep(fit, wanted, flags, ofLevels, threads).Run();
}

}  // namespace zolt
