// Search for the best grouping of the levels of a column into the branches of a tree node.
//
// Levels are represented by sums over their rows. The split criterion, a SplitScorer, evaluates a branch by
// the sums of its levels. The terms that it returns for each branch are added up to the merit of the
// grouping, so that unchanged branches needn't be evaluated again:
//
//   struct SplitTerms { void operator+=(const SplitTerms& other); };
//   SplitTerms Of(std::span<const double> branch) const;
//   std::optional<Merit> operator()(const SplitTerms& all) const;  // empty for an invalid grouping
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "host/api/interruption.h"
#include "numeric/precision.h"
#include "runtime/util/banker.h"

namespace zolt {

// Sums over the rows of each level, such as the number of rows of each class.
struct LevelSums {
  std::size_t width;  // numbers per level
  std::span<const double> numbers;

  std::size_t Size() const { return numbers.size() / width; }
  std::span<const double> Of(std::size_t level) const { return numbers.subspan(level * width, width); }
};

// How well a grouping separates the rows.
struct Merit {
  double gain = 0;
  double tie = 1;            // tie-breaker for equal gains: smaller is better
  double noise = kRounding;  // gains that differ by at most this are equal

  bool IsBetterThan(const Merit& other) const {
    if (std::abs(gain - other.gain) <= noise) return tie < other.tie;
    return gain > other.gain;
  }
};

// The best grouping so far: the branch of each level.
struct Branching {
  Merit merit;
  std::int32_t branches = 1;
  std::vector<std::int32_t> branchOf;  // of each level; -1: none

  void Offer(const Merit& other, std::size_t count, std::span<const std::int32_t> branch) {
    if (!other.IsBetterThan(merit)) return;
    merit = other;
    branches = static_cast<std::int32_t>(count);
    branchOf.assign(branch.begin(), branch.end());
  }
};

// For so many levels, all divisions into two branches are tried.
constexpr std::size_t kMostForPairs = 15;

// Searches for the grouping with the best merit.
template <typename SplitScorer>
class GroupingSearch {
 public:
  // Whether Find tries all groupings of so many levels.
  static bool TriesAll(std::size_t levels, std::size_t mostBranches) {
    constexpr std::size_t kMostForAll = 12;
    return levels <= (mostBranches == 2 ? kMostForPairs : kMostForAll);
  }

  // `present` are the levels to be grouped; other levels belong to no branch.
  GroupingSearch(const LevelSums& itsSums, std::span<const std::int32_t> itsPresent,
                 const SplitScorer& itsScorer)
      : sums(itsSums), present(itsPresent), scorer(itsScorer), branchOf(sums.Size(), -1) {}

  // Tries all groupings if there are few levels; otherwise splits one branch after the other, considering
  // only splits along the order of levels that `orderLevels` returns.
  template <typename Order>
  Branching Find(std::size_t mostBranches, Order orderLevels) {
    if (!Begin(mostBranches)) return best;
    branches.assign(most * sums.width, 0);
    if (!TriesAll(present.size(), most)) {
      most == 2 ? SplitInTwo(orderLevels()) : SplitGreedily(orderLevels());
    } else if (most == 2) {
      TryPairs();
    } else {
      saved.resize(present.size() * sums.width);
      TryAll(0, 0);
    }
    return best;
  }

  // Considers only branches of levels that are adjacent in `present`.
  Branching FindRanges(std::size_t mostBranches) {
    if (!Begin(mostBranches)) return best;
    most == 2 ? SplitInTwo(present) : SplitGreedily(present);
    return best;
  }

 private:
  bool Begin(std::size_t mostBranches) {
    best = {};
    best.branchOf.assign(sums.Size(), 0);
    most = std::min(mostBranches, present.size());
    return most > 1;
  }
  std::span<double> Branch(std::size_t i) { return std::span(branches).subspan(i * sums.width, sums.width); }
  void Add(std::int32_t level, std::size_t branch) {
    branchOf[static_cast<std::size_t>(level)] = static_cast<std::int32_t>(branch);
    const std::span<double> target = Branch(branch);
    const std::span<const double> source = sums.Of(static_cast<std::size_t>(level));
    for (std::size_t i = 0; i < target.size(); ++i) target[i] += source[i];
  }
  // The merit of the current grouping; 0 if it is invalid.
  Merit Try(std::size_t count) {
    typename SplitScorer::SplitTerms all;
    for (std::size_t i = 0; i < count; ++i) all += scorer.Of(Branch(i));
    effort.Spend(count * sums.width);
    return Try(count, all);
  }
  Merit Try(std::size_t count, const typename SplitScorer::SplitTerms& all) {
    const std::optional<Merit> merit = scorer(all);
    if (!merit || std::abs(merit->gain) <= merit->noise) return {};
    best.Offer(*merit, count, branchOf);
    return *merit;
  }

  // Tries each division into two branches once, those with a smaller second branch first.
  void TryPairs() {
    std::uint8_t subset[kMostForMask / 8] = {0x80};
    for (std::size_t left = (std::size_t{1} << (present.size() - 1)) - 1; left > 0; --left) {
      std::ranges::fill(branches, 0);
      for (std::size_t i = 0; i < present.size(); ++i) {
        Add(present[i], (subset[i / 8] >> (7 - i % 8)) & 1);
      }
      Try(2);
      NextBanker(subset, present.size());
    }
  }

  // Recursively assigns the levels from `next` on to the branches in use or to a new one.
  void TryAll(std::size_t next, std::size_t used) {
    if (next == present.size()) {
      if (used > 1) Try(used);
      return;
    }
    const std::span<double> before = std::span(saved).subspan(next * sums.width, sums.width);
    for (std::size_t i = 0; i < std::min(used + 1, most); ++i) {
      std::ranges::copy(Branch(i), before.begin());
      Add(present[next], i);
      TryAll(next + 1, std::max(used, i + 1));
      std::ranges::copy(before, Branch(i).begin());
    }
  }

  // Finds the best split into two branches. Deep trees need millions of these.
  void SplitInTwo(std::span<const std::int32_t> order) {
    const std::vector<double> rests = Rests(order);
    std::vector<double> first(sums.width);
    std::size_t bestCount = 0;
    for (std::size_t count = 1; count < order.size(); ++count) {
      const std::span<const double> level = sums.Of(static_cast<std::size_t>(order[count - 1]));
      for (std::size_t i = 0; i < first.size(); ++i) first[i] += level[i];
      typename SplitScorer::SplitTerms all =
          scorer.Of(std::span(rests).subspan(count * sums.width, sums.width));
      all += scorer.Of(first);
      effort.Spend(2 * sums.width);
      const std::optional<Merit> merit = scorer(all);
      if (!merit || std::abs(merit->gain) <= merit->noise || !merit->IsBetterThan(best.merit)) continue;
      best.merit = *merit;
      bestCount = count;
    }
    if (bestCount == 0) return;
    best.branches = 2;
    best.branchOf.assign(sums.Size(), -1);
    for (std::size_t i = 0; i < order.size(); ++i) {
      best.branchOf[static_cast<std::size_t>(order[i])] = i < bestCount;
    }
  }

  void SplitGreedily(std::span<const std::int32_t> order) {
    std::vector<std::vector<std::int32_t>> groups{{order.begin(), order.end()}};
    const auto put = [&](std::int32_t level, std::size_t group) {
      branchOf[static_cast<std::size_t>(level)] = static_cast<std::int32_t>(group);
    };
    for (const std::int32_t level : order) put(level, 0);
    while (groups.size() < most) {
      double bestGain = 0;
      std::size_t bestGroup = 0, bestCount = 0;
      std::vector<std::vector<double>> rests;  // sums of each group without its first levels
      for (const std::vector<std::int32_t>& group : groups) rests.push_back(Rests(group));
      const auto restOf = [&](std::size_t group, std::size_t count) {
        return std::span<const double>(rests[group]).subspan(count * sums.width, sums.width);
      };
      for (std::size_t group = 0; group < groups.size(); ++group) {
        typename SplitScorer::SplitTerms others;
        for (std::size_t i = 0; i < groups.size(); ++i) {
          if (i != group) others += scorer.Of(restOf(i, 0));
        }
        std::vector<double> first(sums.width);
        for (std::size_t count = 1; count < groups[group].size(); ++count) {
          const std::int32_t level = groups[group][count - 1];
          put(level, groups.size());
          std::ranges::transform(first, sums.Of(static_cast<std::size_t>(level)), first.begin(), std::plus());
          typename SplitScorer::SplitTerms all = others;
          all += scorer.Of(restOf(group, count));
          all += scorer.Of(first);
          effort.Spend(2 * sums.width);
          const Merit merit = Try(groups.size() + 1, all);
          if (merit.gain <= bestGain + merit.noise) continue;
          bestGain = merit.gain;
          bestGroup = group;
          bestCount = count;
        }
        for (const std::int32_t level : groups[group]) put(level, group);
      }
      if (bestCount == 0) return;
      std::vector<std::int32_t>& from = groups[bestGroup];
      const auto end = from.begin() + static_cast<std::ptrdiff_t>(bestCount);
      std::vector<std::int32_t> split(from.begin(), end);
      from.erase(from.begin(), end);
      for (const std::int32_t level : split) put(level, groups.size());
      groups.push_back(std::move(split));
    }
  }
  // The sums of a group without its first 0, 1, … levels. Computed from the end, because subtraction would
  // lose precision.
  std::vector<double> Rests(std::span<const std::int32_t> group) const {
    std::vector<double> rests((group.size() + 1) * sums.width);
    for (std::size_t i = group.size(); i-- > 0;) {
      const std::span<const double> level = sums.Of(static_cast<std::size_t>(group[i]));
      double* const rest = &rests[i * sums.width];
      for (std::size_t k = 0; k < sums.width; ++k) rest[k] = rest[k + sums.width] + level[k];
    }
    return rests;
  }

  static constexpr std::size_t kMostForMask = 16;

  const LevelSums sums;
  const std::span<const std::int32_t> present;
  const SplitScorer& scorer;
  std::vector<std::int32_t> branchOf;
  std::vector<double> branches, saved;
  std::size_t most = 0;
  Effort effort;
  Branching best;
};

}  // namespace zolt
