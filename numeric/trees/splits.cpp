#include "numeric/trees/splits.h"

#include <numeric>
#include <utility>

#include "host/api/interruption.h"
#include "numeric/distributions/beta_distribution.h"
#include "numeric/distributions/chi_square.h"
#include "numeric/statistics/entropy.h"

namespace zolt {
namespace {

double Total(std::span<const double> numbers) { return std::accumulate(numbers.begin(), numbers.end(), 0.0); }

// The entropy of some rows in bits, multiplied by their number.
double Entropy(std::span<const double> classes, double rows) {
  double entropy = 0;
  for (const double count : classes) {
    if (count > 0) entropy -= count * std::log2(count / rows);
  }
  return entropy;
}

// Split criterion for classes: information gain, or gain ratio.
class ClassSplitScorer {
 public:
  ClassSplitScorer(const LevelSums& levels, const SplitRules& itsRules, bool itCachesLogs = false)
      : rules(itsRules), classes(levels.width), cachesLogs(itCachesLogs) {
    std::vector<double> target(classes);
    for (std::size_t level = 0; level < levels.Size(); ++level) {
      std::ranges::transform(target, levels.Of(level), target.begin(), std::plus());
    }
    rows = Total(target);
    entropy = Entropy(target, rows) / rows;
  }

  // Terms of the criterion, summed over branches.
  struct SplitTerms {
    double inBranches = 0, ofSplit = 0, tie = 0;
    std::size_t branches = 0, large = 0;

    void operator+=(const SplitTerms& other) {
      inBranches += other.inBranches;
      ofSplit += other.ofSplit;
      tie += other.tie;
      branches += other.branches;
      large += other.large;
    }
  };

  SplitTerms Of(std::span<const double> branch) const {
    const double count = Total(branch);
    const std::size_t isLarge = count >= rules.leastRows;
    if (count == 0) return {.branches = 1, .large = isLarge};
    if (cachesLogs && rules.byGainAlone) {
      double inBranch = TimesLog(count);
      for (const double ofClass : branch) inBranch -= TimesLog(ofClass);
      return {inBranch, 0, branch.back() / count, 1, isLarge};
    }
    return {Entropy(branch, count), -count * std::log2(count / rows), branch.back() / count, 1, isLarge};
  }
  std::optional<Merit> operator()(const SplitTerms& all) const {
    const std::size_t needed = rules.isStrict ? all.branches : rules.byGainAlone ? 0 : 2;
    if (all.large < needed) return {};
    const double gain = entropy - all.inBranches / rows, ofSplit = all.ofSplit / rows;
    constexpr double kLeastSplit = 1.110223024625157e-12;
    return Merit{rules.byGainAlone ? gain : ofSplit > kLeastSplit ? gain / ofSplit : 0, all.tie};
  }

 private:
  const SplitRules& rules;
  const std::size_t classes;
  const bool cachesLogs;  // faster, but rounds differently
  double rows;
  double entropy;  // of the target in all rows
};

// Split criterion for numbers: the reduction of the sum of squared errors.
struct MeanSplitScorer {
  // Terms of the criterion, summed over branches.
  struct SplitTerms {
    double rows = 0, sum = 0, squares = 0;
    bool isPossible = true;

    void operator+=(const SplitTerms& other) {
      rows += other.rows;
      sum += other.sum;
      squares += other.squares;
      isPossible &= other.isPossible;
    }
  };

  const SplitRules& rules;

  SplitTerms Of(std::span<const double> branch) const {
    if (branch[0] < rules.leastRows || branch[0] == 0) return {.isPossible = false};
    return {branch[0], branch[1], branch[1] * branch[1] / branch[0]};
  }
  std::optional<Merit> operator()(const SplitTerms& all) const {
    if (!all.isPossible) return {};
    return Merit{.gain = all.squares - all.sum * all.sum / all.rows,
                 .noise = RoundingOf(all.rows, all.squares)};
  }
};

// Split criterion for smoothed sums, which follow the plain ones of each level. The minimum number of rows
// refers to the latter.
template <typename SplitScorer>
struct SmoothedSplitScorer {
  struct SplitTerms {
    typename SplitScorer::SplitTerms plain{}, smoothed{};

    void operator+=(const SplitTerms& other) {
      plain += other.plain;
      smoothed += other.smoothed;
    }
  };

  const SplitScorer plain, smoothed;

  SplitTerms Of(std::span<const double> branch) const {
    const std::size_t width = branch.size() / 2;
    return {plain.Of(branch.first(width)), smoothed.Of(branch.subspan(width))};
  }
  // A division that loses most of its gain separates texts that have few rows each.
  std::optional<Merit> operator()(const SplitTerms& all) const {
    constexpr double kLeastShare = 0.25;
    const std::optional<Merit> known = plain(all.plain), merit = smoothed(all.smoothed);
    if (!known || !merit) return {};
    const bool isReliable = static_cast<float>(merit->gain) >= static_cast<float>(kLeastShare * known->gain);
    return isReliable ? merit : std::nullopt;
  }
};

double RowsOf(const SplitColumn& column, bool hasClasses, std::size_t level) {
  const std::span<const double> numbers = column.rows.Of(level);
  return hasClasses ? Total(numbers) : numbers[0];
}

std::vector<std::int32_t> FindPresent(const SplitColumn& column, bool hasClasses, bool keepsEmpty) {
  std::vector<std::int32_t> present;
  for (std::size_t level = 0; level < column.rows.Size(); ++level) {
    if (keepsEmpty || RowsOf(column, hasClasses, level) != 0) {
      present.push_back(static_cast<std::int32_t>(level));
    }
  }
  return present;
}

// Standard heap sort. The order in which it leaves equal elements determines the appearance of trees.
template <typename IsLess>
void HeapSort(std::span<std::int32_t> elements, IsLess isLess) {
  const auto sift = [&](std::size_t at, std::size_t size) {
    const std::int32_t element = elements[at];
    for (std::size_t child; (child = 2 * at + 1) < size; at = child) {
      if (child + 1 < size && isLess(elements[child], elements[child + 1])) ++child;
      if (!isLess(element, elements[child])) break;
      elements[at] = elements[child];
    }
    elements[at] = element;
  };
  for (std::size_t i = elements.size() / 2; i-- > 0;) sift(i, elements.size());
  for (std::size_t last = elements.size(); last-- > 1;) {
    std::swap(elements[0], elements[last]);
    sift(0, last);
  }
}

// The levels with rows: in random order, or sorted by their number of rows, then by their texts in descending
// order.
std::vector<std::int32_t> OrderByRows(const SplitColumn& column, bool hasClasses) {
  std::vector<double> rows(column.rows.Size());
  for (std::size_t i = 0; i < rows.size(); ++i) rows[i] = RowsOf(column, hasClasses, i);
  std::vector<double> places = rows;
  if (column.random) std::ranges::generate(places, column.random);
  std::vector<std::int32_t> levels(rows.size());
  std::iota(levels.begin(), levels.end(), 0);
  const auto dropEmpty = [&] {
    std::erase_if(levels, [&](std::int32_t level) { return rows[static_cast<std::size_t>(level)] == 0; });
  };
  // If there are many texts, most occur only in other nodes. Empty intervals must take part in the heap sort,
  // which doesn't preserve the order of equal elements.
  if (column.text) dropEmpty();
  HeapSort(levels, [&](std::int32_t a, std::int32_t b) {
    const auto i = static_cast<std::size_t>(a), j = static_cast<std::size_t>(b);
    return places[i] != places[j] ? places[i] < places[j] : column.text && column.text(i) > column.text(j);
  });
  dropEmpty();
  return levels;
}

// The sums over the rows of a node.
struct NodeSums {
  NodeSums(const SplitColumn& column, bool hasClasses, std::span<const std::int32_t> levels)
      : sums(column.rows.width) {
    for (const std::int32_t level : levels) {
      const std::span<const double> its = column.rows.Of(static_cast<std::size_t>(level));
      std::ranges::transform(sums, its, sums.begin(), std::plus());
    }
    rows = hasClasses ? Total(sums) : sums[0];
    if (hasClasses) place = static_cast<std::size_t>(std::ranges::max_element(sums) - sums.begin());
  }

  std::vector<double> sums;
  double rows;
  std::size_t place = 1;  // of the sum of the target, or of its most frequent class
};

// Sorts levels by the mean of the target, or by the share of its most frequent class. `added` rows with the
// mean of the node are added to each level.
void SortByTarget(const SplitColumn& column, bool hasClasses, const NodeSums& node, double added,
                  std::span<std::int32_t> levels) {
  const double sum = added * node.sums[node.place] / node.rows;
  // In single precision, because the rounding of the sums depends on the number of processes.
  std::vector<std::pair<float, std::int32_t>> order;
  order.reserve(levels.size());
  for (const std::int32_t level : levels) {
    const auto i = static_cast<std::size_t>(level);
    const double mean = (column.rows.Of(i)[node.place] + sum) / (RowsOf(column, hasClasses, i) + added);
    order.emplace_back(static_cast<float>(mean), level);
  }
  std::ranges::sort(order);
  std::ranges::transform(order, levels.begin(), &std::pair<float, std::int32_t>::second);
}

// Returns how many rows with the mean of the node must be added to each text, so that its mean target is the
// best prediction for new rows: the variance within texts relative to that between them, and some more. Both
// are estimated by an analysis of variance. Returns nothing if texts differ only by chance.
std::optional<double> FindSmoothing(const SplitColumn& column, bool hasClasses, const NodeSums& node,
                                    std::span<const std::int32_t> texts) {
  constexpr double kMost = 1e6, kMore = 2;
  const auto squareOf = [&](std::span<const double> sums, double rows) {
    if (!hasClasses) return sums[1] * sums[1] / rows;
    return std::inner_product(sums.begin(), sums.end(), sums.begin(), 0.0) / rows;
  };
  double within = 0, between = -squareOf(node.sums, node.rows), squaredRows = 0;
  for (const std::int32_t text : texts) {
    const std::span<const double> sums = column.rows.Of(static_cast<std::size_t>(text));
    const double rows = hasClasses ? Total(sums) : sums[0], square = squareOf(sums, rows);
    within += (hasClasses ? rows : sums[2]) - square;
    between += square;
    squaredRows += rows * rows;
  }
  const auto count = static_cast<double>(texts.size());
  if (node.rows <= count) return {};
  const double ofRows = within / (node.rows - count), byChance = (count - 1) * ofRows;
  if (static_cast<float>(between) <= static_cast<float>(byChance)) return {};
  const double ofTexts = (between - byChance) / (node.rows - squaredRows / node.rows);
  if (ofRows > kMost * ofTexts) return {};
  return ofRows / ofTexts + kMore;
}

// Divides texts in two along the order of their smoothed mean target. Returns a single branch if there is no
// reliable division.
template <typename SplitScorer, typename ScorerFor>
Branching DivideSmoothed(const SplitColumn& column, const SplitRules& rules, bool hasClasses,
                         std::vector<std::int32_t> texts, const SplitScorer& plain,
                         const ScorerFor& scorerFor) {
  const NodeSums node(column, hasClasses, texts);
  const std::optional<double> added = FindSmoothing(column, hasClasses, node, texts);
  if (!added) return {};
  SortByTarget(column, hasClasses, node, *added, texts);
  const std::size_t width = column.rows.width;
  std::vector<double> means = node.sums, all(width), sums;
  for (double& mean : means) mean *= *added / node.rows;
  ReserveMemory(sums, 2 * width * texts.size());
  for (const std::int32_t text : texts) {
    const auto i = static_cast<std::size_t>(text);
    const std::span<const double> its = column.rows.Of(i);
    const double rows = RowsOf(column, hasClasses, i), share = rows / (rows + *added);
    sums.insert(sums.end(), its.begin(), its.end());
    for (std::size_t k = 0; k < width; ++k) all[k] += sums.emplace_back(share * (its[k] + means[k]));
  }
  SplitRules anyRows = rules;
  anyRows.leastRows = 0;
  const SmoothedSplitScorer<SplitScorer> scorer{plain, scorerFor(LevelSums{width, all}, anyRows)};
  std::vector<std::int32_t> order(texts.size());
  std::iota(order.begin(), order.end(), 0);
  Branching found = GroupingSearch(LevelSums{2 * width, sums}, order, scorer).FindRanges(2);
  const std::vector<std::int32_t> branchOf =
      std::exchange(found.branchOf, std::vector<std::int32_t>(column.rows.Size(), -1));
  for (std::size_t i = 0; i < texts.size(); ++i) {
    found.branchOf[static_cast<std::size_t>(texts[i])] = branchOf[i];
  }
  return found;
}

template <typename ScorerFor>
Branching TryGroupings(const SplitColumn& column, const SplitRules& rules, bool hasClasses,
                       const ScorerFor& scorerFor) {
  const auto scorer = scorerFor(column.rows, rules);
  using Search = GroupingSearch<std::remove_const_t<decltype(scorer)>>;
  std::vector<std::int32_t> present = FindPresent(column, hasClasses, column.isOrdered);
  const bool areFew = Search::TriesAll(present.size(), rules.mostBranches);
  if (rules.smoothsTexts && !column.isOrdered && !areFew) {
    const Branching found = DivideSmoothed(column, rules, hasClasses, present, scorer, scorerFor);
    if (found.branches > 1) return found;
  }
  const bool isSorted = rules.sortsTexts && !column.isOrdered && areFew;
  if (isSorted) SortByTarget(column, hasClasses, {column, hasClasses, present}, 0, present);
  Search search(column.rows, present, scorer);
  if (column.hasRanges || isSorted) return search.FindRanges(rules.mostBranches);
  return search.Find(rules.mostBranches,
                     [&] { return column.isOrdered ? present : OrderByRows(column, hasClasses); });
}

// Clusters levels with a similar distribution of classes by k-means.
class ClassClusters {
 public:
  ClassClusters(const SplitColumn& itsColumn, const SplitRules& itsRules)
      : column(itsColumn), rules(itsRules), classes(column.rows.width), scorer(column.rows, rules) {
    present = FindPresent(column, true, false);
    order = OrderByRows(column, true);
    CheckCapacity(shares, column.rows.numbers.size());
    shares.resize(column.rows.numbers.size());
    for (const std::int32_t level : present) {
      const std::span<const double> rows = column.rows.Of(static_cast<std::size_t>(level));
      const double total = Total(rows);
      std::ranges::transform(rows, ShareOf(level).begin(), [=](double count) { return count / total; });
    }
  }

  Branching Find() {
    Branching best;
    best.branchOf.assign(column.rows.Size(), -1);
    const std::size_t most = std::min(rules.mostBranches, present.size());
    for (std::size_t count = 2; count <= most; ++count) {
      if (!Seed(count)) {
        Distribute(count);
      } else if (count < present.size()) {
        Refine(count);
      }
      std::vector<double> branches(count * classes);
      for (const std::int32_t level : present) {
        const std::span<const double> rows = column.rows.Of(static_cast<std::size_t>(level));
        double* const target = &branches[static_cast<std::size_t>(Of(level)) * classes];
        std::transform(rows.begin(), rows.end(), target, target, std::plus());
      }
      ClassSplitScorer::SplitTerms all;
      for (std::size_t i = 0; i < count; ++i)
        all += scorer.Of(std::span(branches).subspan(i * classes, classes));
      best.Offer(scorer(all).value_or(Merit()), count, clusterOf);
    }
    return best;
  }

 private:
  std::span<double> ShareOf(std::int32_t level) {
    return std::span(shares).subspan(static_cast<std::size_t>(level) * classes, classes);
  }
  std::int32_t& Of(std::int32_t level) { return clusterOf[static_cast<std::size_t>(level)]; }
  double Distance(std::span<const double> a, std::span<const double> b) {
    effort.Spend(a.size());
    double sum = 0;
    for (std::size_t i = 0; i < a.size(); ++i) sum += (a[i] - b[i]) * (a[i] - b[i]);
    return sum;
  }

  // Initializes each cluster with one of the levels with the most rows. Returns false if all have the same
  // distribution.
  bool Seed(std::size_t count) {
    clusterOf.assign(column.rows.Size(), -1);
    std::vector<std::int32_t> first;  // of each cluster
    for (std::size_t i = order.size(); i-- > 0 && first.size() < count;) {
      const auto known = std::ranges::find_if(
          first, [&](std::int32_t other) { return Distance(ShareOf(other), ShareOf(order[i])) < kRounding; });
      Of(order[i]) = static_cast<std::int32_t>(known - first.begin());
      if (known == first.end()) first.push_back(order[i]);
    }
    return first.size() > 1;
  }
  void Distribute(std::size_t count) {
    for (std::size_t i = 0; i < order.size(); ++i) {
      Of(order[order.size() - 1 - i]) = static_cast<std::int32_t>(std::min(i, count - 1));
    }
  }

  void Refine(std::size_t count) {
    constexpr int kMostSteps = 100;
    constexpr double kSettled = 1e-5;
    double before = 0;
    for (int step = 0; step < kMostSteps; ++step) {
      FindCenters(count);
      double sum = 0;
      for (const std::int32_t level : present) {
        if (Of(level) >= 0) sum += Distance(ShareOf(level), Center(Of(level)));
      }
      if (step > 0 && before > kRounding && std::abs(sum - before) <= kSettled * before) return;
      before = sum;
      for (const std::int32_t level : present) Of(level) = Nearest(ShareOf(level), count);
    }
  }
  std::span<const double> Center(std::int32_t cluster) const {
    return std::span(centers).subspan(static_cast<std::size_t>(cluster) * classes, classes);
  }
  void FindCenters(std::size_t count) {
    centers.assign(count * classes, 0);
    std::vector<double> sizes(count);
    for (const std::int32_t level : present) {
      if (Of(level) < 0) continue;
      const auto cluster = static_cast<std::size_t>(Of(level));
      double* const center = &centers[cluster * classes];
      for (std::size_t i = 0; i < classes; ++i) center[i] += ShareOf(level)[i];
      ++sizes[cluster];
    }
    for (std::size_t i = 0; i < centers.size(); ++i) centers[i] /= std::max(sizes[i / classes], 1.0);
  }
  std::int32_t Nearest(std::span<const double> share, std::size_t count) {
    std::int32_t nearest = 0;
    double least = Distance(share, Center(0));
    for (std::int32_t i = 1; std::cmp_less(i, count); ++i) {
      const double distance = Distance(share, Center(i));
      if (distance < least - kRounding) least = distance, nearest = i;
    }
    return nearest;
  }

  const SplitColumn& column;
  const SplitRules& rules;
  const std::size_t classes;
  const ClassSplitScorer scorer;
  std::vector<std::int32_t> present, order, clusterOf;
  std::vector<double> shares, centers;
  Effort effort;
};

double LogWorth(double pValue) {
  constexpr double kLeast = 2.225073858507202e-308, kMost = 307.6526555685888;
  if (IsMissing(pValue)) return 0;
  return pValue > kLeast ? -std::log10(pValue) : kMost;
}

}  // namespace

Branching FindClassSplit(const SplitColumn& column, const SplitRules& rules) {
  const bool isSmoothed = rules.smoothsTexts && !column.isOrdered;
  if (column.hasRanges || (rules.triesAll && (isSmoothed || column.rows.Size() < kManyLevels))) {
    const bool cachesLogs = column.hasRanges || rules.sortsTexts;
    return TryGroupings(column, rules, true, [=](const LevelSums& levels, const SplitRules& its) {
      return ClassSplitScorer(levels, its, cachesLogs);
    });
  }
  return ClassClusters(column, rules).Find();
}

Branching FindMeanSplit(const SplitColumn& column, const SplitRules& rules) {
  return TryGroupings(column, rules, false,
                      [](const LevelSums&, const SplitRules& its) { return MeanSplitScorer{its}; });
}

SplitStats TestClassSplit(const SplitColumn& column, const Branching& split) {
  const std::size_t classes = column.rows.width, count = static_cast<std::size_t>(split.branches);
  if (count < 2) return {kMissing, kMissing, kMissing, kMissing, kMissing, kMissing};
  std::vector<double> branches(count * classes), ofClass(classes), ofBranch(count);
  for (std::size_t level = 0; level < column.rows.Size(); ++level) {
    if (split.branchOf[level] < 0) continue;
    const auto branch = static_cast<std::size_t>(split.branchOf[level]);
    for (std::size_t i = 0; i < classes; ++i) {
      const double rows = column.rows.Of(level)[i];
      branches[branch * classes + i] += rows;
      ofClass[i] += rows;
      ofBranch[branch] += rows;
    }
  }
  const double all = Total(ofBranch);
  SplitStats stats;
  for (std::size_t i = 0; i < branches.size(); ++i) {
    const double expected = ofClass[i % classes] * ofBranch[i / classes] / all, found = branches[i];
    if (expected == 0) continue;
    stats.chiSq += (expected - found) * (expected - found) / expected;
    if (found > 0) stats.g2 += 2 * found * std::log(found / expected);
  }
  const auto present = [](const std::vector<double>& sums) {
    return static_cast<double>(std::ranges::count_if(sums, [](double rows) { return rows != 0; }));
  };
  const double freedom = (present(ofBranch) - 1) * (present(ofClass) - 1);
  stats.pValueG2 = zpgx2f(std::max(stats.g2, 0.0), freedom);
  stats.pValueChiSq = zpgx2f(stats.chiSq, freedom);
  stats.logWorthG2 = LogWorth(stats.pValueG2);
  stats.logWorthChiSq = LogWorth(stats.pValueChiSq);
  return stats;
}

double PredictedErrors(double rows, double errors, double confidence) {
  BetaDistRecord beta{};
  beta.flags = 8;
  beta.a = errors + 1;
  beta.b = rows - errors;
  beta.tol = 1e-12;
  beta.upperProb = confidence;
  return beta.b > 0 && zlogbet(&beta) == 0 ? beta.x * rows : errors;
}

}  // namespace zolt
