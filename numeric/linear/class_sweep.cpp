#include "numeric/linear/class_sweep.h"

#include <algorithm>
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
  // Of several columns that explain each other the first ones are kept.
  Remainder(std::vector<double>& matrix, std::span<const std::int32_t> columns) {
    std::vector<double> products;
    for (std::size_t i = 0; i < columns.size(); ++i) {
      for (std::size_t j = 0; j <= i; ++j) products.push_back(ElementOf(matrix, columns[i], columns[j]));
    }
    std::vector<double> swept = products;
    const auto count = static_cast<std::int32_t>(columns.size());
    std::string flags(columns.size(), '0');
    SweepObject({.n = count, .matrix = swept.data(), .eps = kSingular, .flags = flags.data()})
        .Sweep(0, count);
    std::vector<std::int32_t> places;
    for (std::int32_t i = 0; i < count; ++i) {
      if (flags[static_cast<std::size_t>(i)] == '1')
        places.push_back(i), kept.push_back(columns[static_cast<std::size_t>(i)]);
    }
    for (const std::int32_t i : places) {
      for (const std::int32_t j : places) {
        inverse.push_back(ElementOf(swept, i, j));
        whole.push_back(ElementOf(products, i, j));
      }
    }
    shares.resize(kept.size());
  }

  const std::vector<std::int32_t>& Columns() const { return kept; }

  // Eliminates a level unless the columns explain it: nothing would be left of them.
  bool Eliminate(double rows, std::span<const double> with) {
    constexpr double kOfProducts = 1e-14;  // what rounding may leave of a sum of many
    const std::size_t n = kept.size();
    const auto size = static_cast<std::int64_t>(n);
    AskBetweenSteps(size);
    double explained = 0, rounding = 0;
    for (std::size_t i = 0; i < n; ++i) {
      shares[i] = hzvdot11(&inverse[i * n], with.data(), size);
      explained += shares[i] * with[i];
    }
    for (std::size_t i = 0; i < n; ++i) {
      rounding += shares[i] * (hzvdot11(&whole[i * n], shares.data(), size) + whole[i * n + i] * shares[i]);
    }
    const double remaining = rows - explained;
    if (!(remaining > std::max(kSingular * rows, kOfProducts * (rounding - explained)))) return false;
    for (std::size_t i = 0; i < n; ++i) hzvxay11(shares[i] / remaining, &inverse[i * n], shares.data(), size);
    return true;
  }

 private:
  std::vector<std::int32_t> kept;
  std::vector<double> whole, inverse;  // of their cross-products: at first, and of what is left
  std::vector<double> shares;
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
    Remainder remainder(fit.matrix, before);
    explaining = remainder.Columns();
    std::vector<double> with(explaining.size());
    for (std::int32_t level = levels.first; level < levels.End(); ++level) {
      std::ranges::transform(explaining, with.begin(),
                             [&](std::int32_t column) { return Product(level, column); });
      const double rows = Product(level, level);
      if (remainder.Eliminate(rows, with)) {
        eliminated.push_back({level, rows, {}});
      } else {
        rest.push_back(level);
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
    const auto placeOf = [&](std::int32_t column) {
      return static_cast<std::int32_t>(std::ranges::lower_bound(rest, column) - rest.begin());
    };
    const auto sweep = [&](std::int32_t column) {
      const std::int32_t place = placeOf(column);
      object.Sweep(place, place + 1);
      return isSwept[static_cast<std::size_t>(place)] == '1';
    };
    // A class that nearly all rows of such a column belong to leaves too little of it.
    if (!std::ranges::all_of(explaining, sweep)) return false;
    for (std::size_t first = 0, end; first < after.size(); first = end) {
      for (end = first + 1; end < after.size() && after[end] == after[end - 1] + 1;) ++end;
      const std::int32_t place = placeOf(after[first]);
      object.Sweep(place, place + static_cast<std::int32_t>(end - first));
    }
    return true;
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
