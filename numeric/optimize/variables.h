// Distribution of the variables of a minimization. Several processes may have a range of the variables each:
// then all of them take the same steps and exchange their sums. Sums are computed by chunk, so they don't
// depend on the distribution.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

namespace zolt {

struct Variables {
  struct Chunk {
    std::int64_t begin, size;  // within this process
  };

  // Sums up vectors of length `count`, where find(chunk, its) computes the contribution of a chunk.
  template <typename Find>
  std::vector<double> AddUp(std::int64_t count, Find find) const {
    const auto width = static_cast<std::size_t>(count);
    std::vector<double> terms(chunks.size() * width);
    for (std::size_t i = 0; i < chunks.size(); ++i) find(chunks[i], terms.data() + i * width);
    return AddUpRows(std::move(terms), width);
  }
  // Sums up integers, for which the order doesn't matter.
  std::vector<double> Count(const std::vector<double>& mine) const { return AddUpRows(mine, mine.size()); }
  double Dot(const double* a, const double* b) const;
  // The minimum over all processes; NaN if any of them is NaN.
  double Least(double mine) const;
  bool AreAll(bool mine) const { return Least(mine) == 1; }

  std::vector<Chunk> chunks;
  std::int64_t first = 0;  // global number of the first variable of this process
  // Replaces numbers by the concatenated ones of all processes. May throw. Empty for a single process.
  std::function<void(std::vector<double>& numbers)> gather{};

 private:
  std::vector<double> AddUpRows(std::vector<double> terms, std::size_t width) const;
};

}  // namespace zolt
