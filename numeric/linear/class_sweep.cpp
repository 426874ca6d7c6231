#include "numeric/linear/class_sweep.h"

#include <cblas.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "numeric/linear/sweep.h"
#include "numeric/linear/vectors.h"

namespace zolt {
namespace {

constexpr std::int32_t kManyLevels = 200;  // sooner it isn't faster

bool IsClass(const std::vector<double>& matrix, const ColumnRange& range) {
  for (std::int32_t i = range.first; i < range.End(); ++i) {
    const auto row = matrix.begin() + PackedRow(i);
    if (std::any_of(row + range.first, row + i, [](double product) { return product != 0; })) return false;
  }
  return true;
}

// What is left of some columns beside the levels of a class that have been eliminated. Others than these
// levels are known by their cross-products with the columns.
class Remainder {
 public:
  static constexpr std::int32_t kTogether = 64;  // levels, for which the matrix is read once

  // Of several columns that explain each other the first ones are kept.
  Remainder(std::vector<double>& matrix, std::span<const std::int32_t> columns, int threads) {
    std::vector<double> swept;
    AskForRoom(swept, columns.size() * columns.size());  // for the inverse, too
    for (std::size_t i = 0; i < columns.size(); ++i) {
      for (std::size_t j = 0; j <= i; ++j) swept.push_back(ElementOf(matrix, columns[i], columns[j]));
    }
    const auto count = static_cast<std::int32_t>(columns.size());
    std::string flags(columns.size(), '0');
    SweepObject(
        {.n = count, .threads = threads, .matrix = swept.data(), .eps = kSingular, .flags = flags.data()})
        .Sweep(0, count);
    std::vector<std::int32_t> places;
    for (std::int32_t i = 0; i < count; ++i) {
      if (flags[static_cast<std::size_t>(i)] == '1')
        places.push_back(i), kept.push_back(columns[static_cast<std::size_t>(i)]);
    }
    inverse.resize(kept.size() * kept.size());
    for (std::size_t i = 0; i < kept.size(); ++i) {
      for (std::size_t j = 0; j <= i; ++j) {
        inverse[i * kept.size() + j] = ElementOf(swept, places[i], places[j]);
        products.push_back(ElementOf(matrix, kept[i], kept[j]));
      }
      sizes.push_back(std::sqrt(products.back()));
    }
  }

  const std::vector<std::int32_t>& Columns() const { return kept; }

  // Eliminates levels, one after the other, unless the columns explain them: nothing would be left of those.
  // Tells which have been. `with` has a row for each of them.
  std::vector<bool> Eliminate(std::span<const double> rows, std::span<const double> with) {
    const auto n = static_cast<std::int32_t>(kept.size()), count = static_cast<std::int32_t>(rows.size());
    const std::int32_t stride = std::max(n, 1);
    std::vector<double> shares(with.size());
    cblas_dsymm(CblasRowMajor, CblasRight, CblasLower, count, n, 1, inverse.data(), stride, with.data(),
                stride, 0, shares.data(), stride);
    std::vector<bool> isEliminated;
    std::int32_t found = 0;  // their shares come first, scaled as the inverse takes them
    for (std::size_t level = 0; level < rows.size(); ++level) {
      AskBetweenSteps(n);
      const double* const its = with.data() + level * kept.size();
      double* const share = shares.data() + level * kept.size();
      for (std::int32_t i = 0; i < found; ++i) {
        const double* const earlier = shares.data() + std::ptrdiff_t{i} * n;
        hzvxay11(hzvdot11(earlier, its, n), share, earlier, n);
      }
      const double explained = hzvdot11(share, its, n);
      isEliminated.push_back(IsLeft(rows[level], explained, share));
      if (!isEliminated.back()) continue;
      zvscl11(1 / std::sqrt(rows[level] - explained), shares.data() + std::ptrdiff_t{found++} * n, share, n);
    }
    cblas_dsyrk(CblasRowMajor, CblasLower, CblasTrans, n, found, 1, shares.data(), stride, 1, inverse.data(),
                stride);
    return isEliminated;
  }

 private:
  bool IsLeft(double rows, double explained, const double* shares) const {
    constexpr double kOfProducts = 1e-14;  // what rounding may leave of a sum of many
    const double remaining = rows - explained;
    if (!(remaining > kSingular * rows)) return false;
    double most = 0;
    for (std::size_t i = 0; i < sizes.size(); ++i) most += std::abs(shares[i]) * sizes[i];
    if (remaining > kOfProducts * 2 * most * most) return true;  // nearly always
    double rounding = 0;
    for (std::size_t i = 0; i < sizes.size(); ++i) {
      const auto row = static_cast<std::int64_t>(i);
      rounding += 2 * shares[i] * hzvdot11(products.data() + PackedRow(row), shares, row + 1);
    }
    return remaining > kOfProducts * (rounding - explained);
  }

  std::vector<std::int32_t> kept;
  std::vector<double> products;  // of them, packed
  std::vector<double> sizes;     // their lengths
  std::vector<double> inverse;   // of the products of what is left, whose lower triangle is kept
};

class ClassSweep {
 public:
  ClassSweep(LinearFit& itsFit, std::string& itsFlags, LevelShares& itsShares, const ColumnRange& itsLevels,
             std::span<const ColumnRange> wanted, int itsThreads)
      : fit(itsFit), flags(itsFlags), ofLevels(itsShares), levels(itsLevels), threads(itsThreads) {
    for (const ColumnRange& range : wanted) {
      if (range.first == levels.first) continue;
      std::vector<std::int32_t>& its = range.first < levels.first ? before : after;
      for (std::int32_t i = range.first; i < range.End(); ++i) its.push_back(i);
    }
  }

  bool Run() {
    DivideLevels();
    if (rest.size() > MostWorthIt()) return false;
    ReadShares();
    if (!SweepRest()) return false;
    WriteRest();
    WriteEliminated();
    return true;
  }

 private:
  struct Share {
    std::size_t place;  // in the rest
    double product;
  };
  struct Level {
    std::int32_t column;
    double rows;              // its own cross-product
    std::vector<Share> with;  // those with the rest, of which most are 0 where another class has many levels
  };

  // How many columns may be left. Those that are apart would take room for each other otherwise.
  std::size_t MostWorthIt() const {
    return fit.shape.apart.count > 0 ? 2 * eliminated.size() : eliminated.size() / 2;
  }

  double Product(std::int32_t i, std::int32_t j) const { return std::as_const(fit).Element(i, j); }
  void Write(std::int32_t i, std::int32_t j, double value) {
    if (!fit.shape.AreApart(i, j)) {
      fit.Element(i, j) = value;
      return;
    }
    std::vector<double>& shares = ofLevels[std::max(i, j)];
    shares.resize(static_cast<std::size_t>(std::max(i, j)));
    shares[static_cast<std::size_t>(std::min(i, j))] = value;
  }

  // The columns before the class and the levels before them may explain some, as they do the last one beside
  // an intercept.
  void DivideLevels() {
    Remainder remainder(fit.matrix, before, threads);
    explaining = remainder.Columns();
    std::vector<double> rows, with;
    for (std::int32_t first = levels.first; first < levels.End(); first += Remainder::kTogether) {
      const std::int32_t end = std::min(first + Remainder::kTogether, levels.End());
      rows.clear(), with.clear();
      for (std::int32_t level = first; level < end; ++level) {
        rows.push_back(Product(level, level));
        for (const std::int32_t column : explaining) with.push_back(Product(level, column));
      }
      const std::vector<bool> isEliminated = remainder.Eliminate(rows, with);
      for (std::size_t i = 0; i < rows.size(); ++i) {
        const std::int32_t level = first + static_cast<std::int32_t>(i);
        if (isEliminated[i]) {
          eliminated.push_back({level, rows[i], {}});
        } else {
          rest.push_back(level);
        }
      }
    }
    rest.insert(rest.end(), before.begin(), before.end());
    rest.insert(rest.end(), after.begin(), after.end());
    std::ranges::sort(rest);
    rest.push_back(static_cast<std::int32_t>(flags.size()) - 1);  // the response
  }

  void ReadShares() {
    for (Level& level : eliminated) {
      for (std::size_t i = 0; i < rest.size(); ++i) {
        if (const double product = Product(level.column, rest[i]); product != 0) {
          level.with.push_back({i, product});
        }
      }
    }
  }

  bool SweepRest() {
    const auto count = static_cast<std::int32_t>(rest.size());
    std::vector<double> sizes;
    const auto size = static_cast<std::size_t>(PackedRow(count));
    AskForRoom(left, size);
    left.reserve(size);
    for (std::size_t i = 0; i < rest.size(); ++i) {
      for (std::size_t j = 0; j <= i; ++j) left.push_back(Product(rest[i], rest[j]));
      sizes.push_back(left.back());
    }
    std::vector<double> with(rest.size());
    for (const Level& level : eliminated) {
      AskBetweenSteps(count);
      if (level.with.size() * 4 < with.size()) {
        TakeFew(level);
        continue;
      }
      std::ranges::fill(with, 0.0);
      for (const auto& [place, product] : level.with) with[place] = product;
      (void)zscp(with.data(), count, left.data(), -1 / level.rows);
    }
    isSwept.assign(rest.size(), '0');
    SweepObject object({.n = count,
                        .threads = threads,
                        .matrix = left.data(),
                        .eps = kSingular,
                        .flags = isSwept.data(),
                        .epsBase = sizes.data()});
    // A class that nearly all rows of such a column belong to leaves too little of it.
    if (!SweepColumns(object, explaining)) return false;
    (void)SweepColumns(object, after);
    return true;
  }
  // Whether all of them could be.
  bool SweepColumns(SweepObject& object, std::span<const std::int32_t> columns) const {
    bool areSwept = true;
    for (std::size_t first = 0, end; first < columns.size(); first = end) {
      for (end = first + 1; end < columns.size() && columns[end] == columns[end - 1] + 1;) ++end;
      const auto place = std::ranges::lower_bound(rest, columns[first]) - rest.begin();
      const auto next = place + static_cast<std::ptrdiff_t>(end - first);
      object.Sweep(static_cast<std::int32_t>(place), static_cast<std::int32_t>(next));
      areSwept &=
          std::all_of(isSwept.begin() + place, isSwept.begin() + next, [](char c) { return c == '1'; });
    }
    return areSwept;
  }
  // What a level explains of the few columns that it meets.
  void TakeFew(const Level& level) {
    for (std::size_t i = 0; i < level.with.size(); ++i) {
      double* const row = left.data() + PackedRow(static_cast<std::int64_t>(level.with[i].place));
      const double factor = -1 / level.rows * level.with[i].product;
      for (std::size_t j = 0; j <= i; ++j) row[level.with[j].place] += factor * level.with[j].product;
    }
  }

  void WriteRest() {
    for (std::size_t i = 0, next = 0; i < rest.size(); ++i) {
      for (std::size_t j = 0; j <= i; ++j) Write(rest[i], rest[j], left[next++]);
      if (isSwept[i] == '1') flags[static_cast<std::size_t>(rest[i])] = '1';
    }
  }

  // What the inverse and the shares of unswept columns have in the rows of the levels.
  void WriteEliminated() {
    std::vector<double> with(rest.size());
    for (std::size_t k = 0; k < eliminated.size(); ++k) {
      AskBetweenSteps(std::ssize(eliminated));
      const auto& [column, rows, shares] = eliminated[k];
      flags[static_cast<std::size_t>(column)] = '1';
      FindShares(eliminated[k], with);
      for (std::size_t i = 0; i < rest.size(); ++i) {
        with[i] = (isSwept[i] == '1' || column < rest[i] ? with[i] : -with[i]) / rows;
        Write(column, rest[i], with[i]);
      }
      // Those that are apart have no elements but their own.
      for (std::size_t other = fit.shape.apart.Has(column) ? k : 0; other <= k; ++other) {
        const Level& its = eliminated[other];
        double sum = other == k ? 1 / rows : 0;
        for (const auto& [place, product] : its.with) {
          if (isSwept[place] == '1') sum -= with[place] * (product / its.rows);
        }
        Write(column, its.column, sum);
      }
    }
  }
  // Of what a level has with the rest, after the sweeps.
  void FindShares(const Level& level, std::vector<double>& with) const {
    std::ranges::fill(with, 0.0);
    for (const auto& [place, product] : level.with) {
      if (isSwept[place] != '1') with[place] = product;
    }
    for (const auto& [other, product] : level.with) {
      if (isSwept[other] != '1') continue;
      const double* const row = left.data() + PackedRow(static_cast<std::int64_t>(other));
      for (std::size_t i = 0; i < other; ++i)
        with[i] -= isSwept[i] == '1' ? product * row[i] : -product * row[i];
      const double* value = row + other;
      for (std::size_t i = other; i < with.size(); value += ++i) with[i] -= product * *value;
    }
  }

  LinearFit& fit;
  std::string& flags;
  LevelShares& ofLevels;
  const ColumnRange levels;
  const int threads;
  std::vector<std::int32_t> before, after;  // wanted columns beside the class
  std::vector<std::int32_t> explaining;     // those before it that aren't explained themselves
  std::vector<Level> eliminated;
  std::vector<std::int32_t> rest;  // all other columns, ascending, and the response
  std::vector<double> left;        // of their cross-products
  std::string isSwept;             // by place in `rest`
};

}  // namespace

bool SweepAroundClass(LinearFit& fit, std::span<const ColumnRange> wanted, std::string& flags,
                      LevelShares& ofLevels, int threads) {
  if (fit.shape.apart.count > 0)
    return ClassSweep(fit, flags, ofLevels, fit.shape.apart, wanted, threads).Run();
  const auto largest = std::ranges::max_element(wanted, {}, &ColumnRange::count);
  if (largest == wanted.end() || largest->count < kManyLevels || !IsClass(fit.matrix, *largest)) return false;
  return ClassSweep(fit, flags, ofLevels, *largest, wanted, threads).Run();
}

}  // namespace zolt
