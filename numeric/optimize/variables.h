// Where the variables of a minimisation lie. Several processes may have some each, which follow each other:
// all of them take the same steps then, and tell each other their sums. These are made piece by piece, so
// they don't depend on who has the pieces.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

namespace zolt {

struct Variables {
  struct Piece {
    std::int64_t begin, size;  // among those of this process
  };

  // `find(piece, its)` tells what a piece adds to each of so many sums.
  template <typename Find>
  std::vector<double> AddUp(std::int64_t count, Find find) const {
    const auto width = static_cast<std::size_t>(count);
    std::vector<double> terms(pieces.size() * width);
    for (std::size_t i = 0; i < pieces.size(); ++i) find(pieces[i], terms.data() + i * width);
    return AddUpRows(std::move(terms), width);
  }
  // Of whole numbers, whose order doesn't matter.
  std::vector<double> Count(const std::vector<double>& mine) const { return AddUpRows(mine, mine.size()); }
  double Dot(const double* a, const double* b) const;
  // NaN where one of them is.
  double Least(double mine) const;
  bool AreAll(bool mine) const { return Least(mine) == 1; }

  std::vector<Piece> pieces;
  std::int64_t first = 0;  // the number of the first one here, among all
  // Replaces numbers by those of all processes, one after the other. It may throw. Empty for one that is
  // alone.
  std::function<void(std::vector<double>& numbers)> gather{};

 private:
  std::vector<double> AddUpRows(std::vector<double> terms, std::size_t width) const;
};

}  // namespace zolt
