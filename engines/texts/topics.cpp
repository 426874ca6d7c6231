/*
 * Turns the loadings of a text space into named topics. The constructor rounds the loadings if
 * asked to, then finds for each topic a cutoff and the terms with the largest loadings, which form
 * its name. Keys of terms start at 1, and the loadings of a key begin at (key - 1) times the
 * number of topics. AddTo later applies the same cutoffs to the terms of a text.
 */
#include "engines/texts/topics.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "host/api/clones.h"
#include "host/api/interruption.h"
#include "host/api/missing.h"

namespace zolt {
namespace {

// Rounds halves away from zero, alike for both signs: 0.0126 becomes 12.6, then 13.1, truncated to
// 13, and so 0.013; -0.0126 becomes -0.013.
double Rounded(double loading) {
  return std::copysign(std::trunc(std::abs(loading) * 1000 + 0.5) / 1000, loading);
}

// Returns the mean plus the standard deviation.
double FindCutoff(const std::vector<double>& sizes) {
  const auto n = static_cast<double>(sizes.size());
  if (sizes.empty()) return kMissing;
  double sum = 0, squares = 0;
  for (const double size : sizes) sum += size, squares += size * size;
  // Rounding can make the difference slightly negative, which would break the square root. Sizes
  // 1, 1 and 4 give (18 - 12) / 2 = 3, and a cutoff of 2 + 1.73.
  const double variance = n > 1 ? std::max(squares - sum * sum / n, 0.0) / (n - 1) : 0;
  return sum / n + std::sqrt(variance);
}

}  // namespace

Topics::Topics(const Terms& terms, TextSpace space, bool isExact, std::size_t labels)
    : loadings(std::move(space.loadings)), topics(space.dimensions) {
  // Comes before the cutoffs and names, so that these rest on the same values that LoadingOf
  // returns.
  if (!isExact) std::ranges::transform(loadings, loadings.begin(), Rounded);
  std::vector<std::uint32_t> found;  // indices of terms with a weight
  for (std::uint32_t key = 1; key <= terms.RootCount(); ++key) {
    // Terms without a weight affect neither cutoffs nor names, but their loadings remain available
    // by key.
    if (terms.weights[terms.ByKey()[key - 1]] != 0) found.push_back(key - 1);
  }
  std::vector<double> sizes(found.size());
  for (std::size_t topic = 0; topic < topics.size(); ++topic) {
    const auto loading = [&](std::uint32_t place) { return loadings[place * topics.size() + topic]; };
    std::ranges::transform(found, sizes.begin(),
                           [&](std::uint32_t place) { return std::abs(loading(place)); });
    const double cutoff = FindCutoff(sizes);
    topics[topic].cutoff = isExact || IsMissing(cutoff) ? cutoff : Rounded(cutoff);
    cutoffs.push_back(topics[topic].cutoff);

    const std::size_t count = std::min(labels, found.size());
    std::vector<std::uint32_t> best(count);
    std::partial_sort_copy(found.begin(), found.end(), best.begin(), best.end(),
                           [&](std::uint32_t a, std::uint32_t b) {
                             // Compares signed loadings, although the cutoff uses absolute ones: a
                             // strongly negative term belongs to the topic but comes last in its
                             // name. Ties go to the longer text, then to the greater one, which
                             // keeps names reproducible.
                             if (loading(a) != loading(b)) return loading(a) > loading(b);
                             const std::string_view left = terms.TextOf(terms.ByKey()[a]),
                                                    right = terms.TextOf(terms.ByKey()[b]);
                             return left.size() != right.size() ? left.size() > right.size() : left > right;
                           });
    std::string& name = topics[topic].name;
    constexpr std::string_view kBetween = ", ";  // also in place of missing terms
    for (const std::uint32_t place : best) {
      const std::uint32_t term = terms.ByKey()[place];
      // The 3 bytes are for the separator and the plus sign.
      CheckCapacity(name, name.size() + terms.TextOf(term).size() + 3);
      if (!name.empty()) name += kBetween;
      if (terms.HasForms(term)) name += '+';
      name += terms.TextOf(term);
    }
    CheckCapacity(name, name.size() + (labels - count) * kBetween.size());
    // With 5 labels and 3 terms, two more separators follow. An empty name stays empty.
    for (std::size_t missing = name.empty() ? labels : count; missing < labels; ++missing) name += kBetween;
  }
}

// `shares` must not have more elements than there are topics, and `key` must not be 0. With a
// value of 2, a loading of -0.4 and a cutoff of 0.3, the share falls by 0.8.
ZOLT_CLONES void Topics::AddTo(std::span<double> shares, std::uint32_t key, double value) const {
  const double* const its = &loadings[(key - 1) * topics.size()];
  for (std::size_t i = 0; i < shares.size(); ++i) {
    shares[i] += std::abs(its[i]) >= cutoffs[i] ? value * its[i] : 0;
  }
}

}  // namespace zolt
