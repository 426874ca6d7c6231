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

  // Of several columns that explain each other the first ones are kept. What is left of a column counts
  // beside its size.
  Remainder(std::vector<double>& matrix, std::span<const std::int32_t> columns,
            std::span<const double> sizesOfAll, int threads) {
    std::vector<double> swept;
    AskForRoom(swept, columns.size() * columns.size());  // for the inverse, too
    for (std::size_t i = 0; i < columns.size(); ++i) {
      for (std::size_t j = 0; j <= i; ++j) swept.push_back(ElementOf(matrix, columns[i], columns[j]));
    }
    const auto count = static_cast<std::int32_t>(columns.size());
    std::string flags(columns.size(), '0');
    std::vector<double> base;
    for (const std::int32_t column : columns) base.push_back(sizesOfAll[static_cast<std::size_t>(column)]);
    SweepObject({.n = count,
                 .threads = threads,
                 .matrix = swept.data(),
                 .eps = kSingular,
                 .flags = flags.data(),
                 .epsBase = base.data()})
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
  // `itsSizes` are the sums of squares of the columns, before others were eliminated.
  ClassSweep(LinearFit& itsFit, std::string& itsFlags, LevelShares& itsShares, const ColumnRange& itsLevels,
             std::span<const ColumnRange> wanted, std::vector<double> itsSizes, int itsThreads)
      : fit(itsFit),
        flags(itsFlags),
        ofLevels(itsShares),
        levels(itsLevels),
        sizes(std::move(itsSizes)),
        threads(itsThreads) {
    for (const ColumnRange& range : wanted) {
      if (range.first == levels.first && range.count == levels.count) {
        areWanted = true;
        continue;
      }
      std::vector<std::int32_t>& its = range.first < levels.first ? before : after;
      if (range.first > levels.first) behind.push_back(range);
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
    if (!areWanted) return rest.size();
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
    Remainder remainder(fit.matrix, before, sizes, threads);
    explaining = remainder.Columns();
    std::vector<double> rows, with;
    for (std::int32_t first = levels.first; areWanted && first < levels.End();
         first += Remainder::kTogether) {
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
        } else if (rows[i] < kSingular * SizeOf(level)) {
          Clear(level);  // others have explained it before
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

  double SizeOf(std::int32_t column) const { return sizes[static_cast<std::size_t>(column)]; }
  void Clear(std::int32_t column) {
    for (std::int32_t other = 0; std::cmp_less(other, flags.size()); ++other) Write(column, other, 0);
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
    std::vector<double> sizesOfRest;
    const auto size = static_cast<std::size_t>(PackedRow(count));
    AskForRoom(left, size);
    left.reserve(size);
    for (std::size_t i = 0; i < rest.size(); ++i) {
      for (std::size_t j = 0; j <= i; ++j) left.push_back(Product(rest[i], rest[j]));
      sizesOfRest.push_back(SizeOf(rest[i]));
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
    if (SweepSlopes(sizesOfRest)) return AreSwept(explaining);
    SweepObject object({.n = count,
                        .threads = threads,
                        .matrix = left.data(),
                        .eps = kSingular,
                        .flags = isSwept.data(),
                        .epsBase = sizesOfRest.data()});
    // A class that nearly all rows of such a column belong to leaves too little of it.
    if (!SweepColumns(object, explaining)) return false;
    (void)SweepColumns(object, after);
    return true;
  }
  // Whether all of them could be.
  bool SweepColumns(SweepObject& object, std::span<const std::int32_t> columns) const {
    for (const ColumnRange& range : PlacesOf(columns)) object.Sweep(range.first, range.End());
    return AreSwept(columns);
  }
  bool AreSwept(std::span<const std::int32_t> columns) const {
    return std::ranges::all_of(PlacesOf(columns), [this](const ColumnRange& range) {
      return std::all_of(isSwept.begin() + range.first, isSwept.begin() + range.End(),
                         [](char flag) { return flag == '1'; });
    });
  }
  // Where columns stand in the rest.
  std::vector<ColumnRange> PlacesOf(std::span<const std::int32_t> columns) const {
    std::vector<ColumnRange> places;
    for (std::size_t first = 0, end; first < columns.size(); first = end) {
      for (end = first + 1; end < columns.size() && columns[end] == columns[end - 1] + 1;) ++end;
      const auto place = std::ranges::lower_bound(rest, columns[first]) - rest.begin();
      places.push_back({static_cast<std::int32_t>(place), static_cast<std::int32_t>(end - first)});
    }
    return places;
  }
  // Slopes of the eliminated levels still don't meet each other. False, with nothing changed, without any.
  bool SweepSlopes(const std::vector<double>& sizesOfRest) {
    std::vector<ColumnRange> wanted = PlacesOf(explaining);
    const auto first = std::ssize(wanted);
    for (const ColumnRange& range : behind) {
      const auto place = std::ranges::lower_bound(rest, range.first) - rest.begin();
      wanted.push_back({static_cast<std::int32_t>(place), range.count});
    }
    const auto slopes =
        std::ranges::max_element(wanted.begin() + first, wanted.end(), {}, &ColumnRange::count);
    if (slopes == wanted.end() || slopes->count < kManyLevels || !IsClass(left, *slopes)) return false;
    LinearFit ofRest;
    ofRest.columns = static_cast<std::int32_t>(rest.size()) - 1;
    ofRest.matrix = std::move(left);
    LevelShares none;
    const bool areSwept = ClassSweep(ofRest, isSwept, none, *slopes, wanted, sizesOfRest, threads).Run();
    left = std::move(ofRest.matrix);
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
  bool areWanted = false;
  const std::vector<double> sizes;
  const int threads;
  std::vector<std::int32_t> before, after;  // wanted columns beside the class
  std::vector<ColumnRange> behind;          // the latter by their effects
  std::vector<std::int32_t> explaining;     // those before it that aren't explained themselves
  std::vector<Level> eliminated;
  std::vector<std::int32_t> rest;  // all other columns, ascending, and the response
  std::vector<double> left;        // of their cross-products
  std::string isSwept;             // by place in `rest`
};

}  // namespace

bool SweepAroundClass(LinearFit& fit, std::span<const ColumnRange> wanted, std::string& flags,
                      LevelShares& ofLevels, int threads) {
  const auto sweep = [&](const ColumnRange& levels) {
    std::vector<double> sizes;
    for (std::int32_t i = 0; i <= fit.columns; ++i) sizes.push_back(std::as_const(fit).Element(i, i));
    return ClassSweep(fit, flags, ofLevels, levels, wanted, std::move(sizes), threads).Run();
  };
  if (fit.shape.apart.count > 0) return sweep(fit.shape.apart);
  const auto largest = std::ranges::max_element(wanted, {}, &ColumnRange::count);
  return largest != wanted.end() && largest->count >= kManyLevels && IsClass(fit.matrix, *largest) &&
         sweep(*largest);
}

}  // namespace zolt
