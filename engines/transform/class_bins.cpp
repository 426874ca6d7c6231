#include "engines/transform/class_bins.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <utility>

#include "engines/transform/tolerances.h"
#include "host/api/interruption.h"
#include "host/api/missing.h"
#include "numeric/distributions/chi_square.h"
#include "numeric/distributions/gamma_distribution.h"
#include "numeric/statistics/entropy.h"

namespace zolt {
namespace {

// A range of adjacent small bins.
struct Run {
  std::size_t begin, end;
};

// Counts of classes in the small bins, and in any range of them by prefix sums. Excludes small bins without
// rows unless `withEmpty`.
class RunCounts {
 public:
  RunCounts(std::span<const double> itsCounts, std::size_t classCount, bool withEmpty)
      : counts(itsCounts), classes(classCount) {
    for (std::size_t bin = 0; bin * classes < counts.size(); ++bin) {
      const std::span<const double> row = counts.subspan(bin * classes, classes);
      if (withEmpty || std::accumulate(row.begin(), row.end(), 0.0) > 0) places.push_back(bin);
    }
  }
  // Computes the prefix sums, which Count and Total need.
  void AddUp() {
    sums.reserve(classes * (Size() + 1));
    sums.resize(classes);
    for (std::size_t bin = 0; bin < Size(); ++bin) {
      for (const double count : InBin(bin)) sums.push_back(sums[sums.size() - classes] + count);
    }
  }

  std::size_t Classes() const { return classes; }
  std::size_t Size() const { return places.size(); }
  std::size_t PlaceOf(std::size_t bin) const { return places[bin]; }
  std::span<const double> InBin(std::size_t bin) const {
    return counts.subspan(places[bin] * classes, classes);
  }

  double Count(Run run, std::size_t i) const {
    return sums[run.end * classes + i] - sums[run.begin * classes + i];
  }
  double Total(Run run) const {
    double total = 0;
    for (std::size_t i = 0; i < classes; ++i) total += Count(run, i);
    return total;
  }

 private:
  const std::span<const double> counts;  // the caller's
  const std::size_t classes;
  std::vector<double> sums{};
  std::vector<std::size_t> places{};  // index of each in `counts`
};

struct ClassEntropy {
  double total = 0, entropy = 0, present = 0;  // `present`: number of classes
};

ClassEntropy EntropyOf(const RunCounts& counts, Run run) {
  ClassEntropy found{counts.Total(run)};
  for (std::size_t i = 0; i < counts.Classes(); ++i) {
    const double share = counts.Count(run, i) / found.total;
    if (!(share > 0)) continue;
    ++found.present;
    found.entropy -= share * SafeLog(share);
  }
  return found;
}

double ChiSquare(const RunCounts& counts, Run left, Run right) {
  const double ofLeft = counts.Total(left), ofRight = counts.Total(right), all = ofLeft + ofRight;
  double sum = 0;
  for (std::size_t i = 0; i < counts.Classes(); ++i) {
    const double a = counts.Count(left, i), b = counts.Count(right, i);
    const double expectedA = std::max((a + b) * ofLeft / all, kLeastExpected);
    const double expectedB = std::max((a + b) * ofRight / all, kLeastExpected);
    sum += (a - expectedA) * (a - expectedA) / expectedA + (b - expectedB) * (b - expectedB) / expectedB;
  }
  return sum;
}

// Chi-square quantile. Infinite if it doesn't exist, so that no difference is significant.
double Quantile(double probability, double degrees) {
  double quantile = std::numeric_limits<double>::infinity();
  (void)zqc(&quantile, probability, degrees);
  return quantile;
}

// Chi-square test of two neighbours, with a threshold for insignificant differences.
class PairTest {
 public:
  PairTest(const RunCounts& itsCounts, double significance)
      : threshold(Quantile(1 - significance, EntropyOf(itsCounts, {0, itsCounts.Size()}).present - 1)),
        counts(itsCounts) {}

  double operator()(Run left, Run right) const { return ChiSquare(counts, left, right); }
  bool Joins(double difference, std::size_t, bool mustJoin) const {
    return mustJoin || difference <= threshold;
  }

  const double threshold;

 private:
  const RunCounts& counts;
};

// The test of Su and Hsu, which takes into account that pairs with few of the classes vary less.
class ExtendedTest {
 public:
  ExtendedTest(const RunCounts& itsCounts, double significance) : counts(itsCounts) {
    for (std::size_t degrees = 0; degrees < counts.Classes(); ++degrees) {
      thresholds.push_back(Quantile(1 - significance, static_cast<double>(degrees)));
    }
  }

  double operator()(Run left, Run right) const {
    std::size_t present = 0;
    for (std::size_t i = 0; i < counts.Classes(); ++i) {
      present += counts.Count(left, i) + counts.Count(right, i) > 0;
    }
    if (present < 2) return -std::numeric_limits<double>::infinity();
    const std::size_t degrees = present - 1;
    return (ChiSquare(counts, left, right) - thresholds[degrees]) /
           std::sqrt(2.0 * static_cast<double>(degrees));
  }
  bool Joins(double difference, std::size_t, bool mustJoin) const { return mustJoin || difference <= 0; }

 private:
  const RunCounts& counts;
  std::vector<double> thresholds;  // by degrees of freedom
};

// Khiops (Boullé): merges neighbours as long as the significance of the whole table rises, or the loss is at
// most what the best of as many cuts through noise would gain.
class TableTest {
 public:
  TableTest(const RunCounts& itsCounts, double significance) : counts(itsCounts) {
    const Run whole{0, counts.Size()};
    const double all = counts.Total(whole);
    for (std::size_t i = 0; i < counts.Classes(); ++i) shares.push_back(counts.Count(whole, i) / all);
    degrees = EntropyOf(counts, whole).present - 1;
    noise = Quantile(std::pow(1 - significance, 1 / static_cast<double>(counts.Size() - 1)), degrees);
    for (std::size_t i = 0; i < counts.Size(); ++i) ofTable += DistanceFromWhole({i, i + 1});
  }

  double operator()(Run left, Run right) const {
    const double a = counts.Total(left), b = counts.Total(right);
    double sum = 0;
    for (std::size_t i = 0; i < shares.size(); ++i) {
      const double distance = counts.Count(left, i) / a - counts.Count(right, i) / b;
      if (shares[i] > 0) sum += distance * distance / shares[i];
    }
    return sum * a * b / (a + b);
  }

  // `runs` is the current number of ranges.
  bool Joins(double loss, std::size_t runs, bool mustJoin) {
    const double next = ofTable - loss;
    const bool isWorth =
        mustJoin || loss <= noise || LogProbability(next, runs - 1) <= LogProbability(ofTable, runs);
    if (isWorth) ofTable = next;
    return isWorth;
  }

 private:
  double DistanceFromWhole(Run run) const {
    const double total = counts.Total(run);
    double sum = 0;
    for (std::size_t i = 0; i < shares.size(); ++i) {
      const double distance = counts.Count(run, i) / total - shares[i];
      if (shares[i] > 0) sum += distance * distance / shares[i];
    }
    return sum * total;
  }
  // In logarithms, because the probabilities of large tables underflow.
  double LogProbability(double chiSquare, std::size_t bins) const {
    if (bins < 2) return 0;
    GammaDistRecord tail{};
    tail.flags = 1;
    tail.x = std::max(chiSquare, 0.0) / 2;
    tail.shape = degrees * static_cast<double>(bins - 1) / 2;
    return zloggam(&tail) == 0 ? tail.logSdf : 0;
  }

  const RunCounts& counts;
  std::vector<double> shares;  // of the classes
  double degrees, noise;
  double ofTable = 0;  // chi-square of the whole table
};

std::vector<Run> SmallBins(const RunCounts& counts) {
  std::vector<Run> runs;
  for (std::size_t i = 0; i < counts.Size(); ++i) runs.push_back({i, i + 1});
  return runs;
}

template <typename Test>
std::vector<Run> MergeNeighbours(const ClassBinning& rules, Test test, std::vector<Run> runs) {
  std::vector<double> differences;  // between each range and the next one
  for (std::size_t i = 0; i + 1 < runs.size(); ++i) differences.push_back(test(runs[i], runs[i + 1]));
  while (runs.size() > std::max<std::size_t>(rules.least, 1)) {
    const auto best = std::ranges::min_element(differences);
    if (!test.Joins(*best, runs.size(), runs.size() > rules.most)) break;
    const auto i = static_cast<std::size_t>(best - differences.begin());
    runs[i].end = runs[i + 1].end;
    runs.erase(runs.begin() + static_cast<std::ptrdiff_t>(i) + 1);
    differences.erase(best);
    if (i > 0) differences[i - 1] = test(runs[i - 1], runs[i]);
    if (i < differences.size()) differences[i] = test(runs[i], runs[i + 1]);
  }
  return runs;
}

// Merges neighbours that violate the order, so that the share of the first class is monotone. Returns the
// rising or the falling sequence, whichever explains more.
std::vector<Run> MonotoneRuns(const RunCounts& counts) {
  const auto shareOf = [&](Run run) { return counts.Count(run, 0) / counts.Total(run); };
  std::vector<Run> best;
  double bestSum = -1;
  for (const double sign : {1.0, -1.0}) {
    std::vector<Run> runs;
    for (Run run : SmallBins(counts)) {
      while (!runs.empty() && sign * shareOf(runs.back()) >= sign * shareOf(run)) {
        run.begin = runs.back().begin;
        runs.pop_back();
      }
      runs.push_back(run);
    }
    double sum = 0;
    for (const Run& run : runs) sum += counts.Count(run, 0) * shareOf(run);
    if (sum > bestSum) bestSum = sum, best = std::move(runs);
  }
  return best;
}

// Splits ranges recursively as long as the gain suffices. If the number of bins is limited, the half with the
// larger gain is split first.
class Splitter {
 public:
  Splitter(const RunCounts& itsCounts, const ClassBinning& itsRules)
      : counts(itsCounts), rules(itsRules), threshold(PairTest(counts, rules.significance).threshold) {}

  std::vector<Run> Split() {
    // An explicit stack, because the depth can reach the number of small bins.
    std::vector<Cut> pending{FindBest({0, counts.Size()})};
    while (!pending.empty()) {
      const Cut cut = pending.back();
      pending.pop_back();
      const std::size_t known = done.size() + pending.size() + 1;
      const bool isWanted = cut.at > 0 && known < rules.most && (known < rules.least || cut.isEnough);
      if (!isWanted) {
        done.push_back(cut.run);
        continue;
      }
      const Cut left = FindBest({cut.run.begin, cut.at}), right = FindBest({cut.at, cut.run.end});
      const bool isRightFirst = right.at > 0 && (left.at == 0 || right.gain > left.gain);
      pending.push_back(isRightFirst ? left : right);
      pending.push_back(isRightFirst ? right : left);
    }
    std::ranges::sort(done, {}, &Run::begin);
    return std::move(done);
  }

 private:
  struct Cut {
    Run run;
    std::size_t at = 0;  // 0: none
    double gain = 0;
    bool isEnough = false;
  };

  Cut FindBest(Run run) {
    Cut best{run};
    const ClassEntropy whole = EntropyOf(counts, run);
    for (std::size_t at = run.begin + 1; at < run.end; ++at) {
      effort.Spend(counts.Classes() * 10);
      const Cut cut = rules.method == ClassBinning::Mdlp ? ByEntropy(run, whole, at) : ByChiSquare(run, at);
      if (best.at == 0 || cut.gain > best.gain || std::isnan(best.gain)) best = cut;
    }
    return best;
  }

  Cut ByChiSquare(Run run, std::size_t at) const {
    const double difference = ChiSquare(counts, {run.begin, at}, {at, run.end});
    return {run, at, difference, difference > threshold};
  }

  // The criterion of minimum description length: a cut must save more than it takes to describe it.
  Cut ByEntropy(Run run, const ClassEntropy& whole, std::size_t at) const {
    constexpr double kLog3 = 1.0986122886681098, kManyClasses = 600;
    const ClassEntropy left = EntropyOf(counts, {run.begin, at}), right = EntropyOf(counts, {at, run.end});
    const double n = whole.total, k = whole.present;
    const double gain = whole.entropy - (left.total * left.entropy + right.total * right.entropy) / n;
    const double splits = k < kManyClasses ? std::log(std::exp(k * kLog3) - 2) : k * kLog3;
    const double saved = k * whole.entropy - left.present * left.entropy - right.present * right.entropy;
    const double cost = (splits - saved + SafeLog(n - 1)) / n;
    const bool hasRows = n >= 2 && left.total >= 1 && right.total >= 1 && k >= 2;
    return {run, at, gain, hasRows && cost < gain};
  }

  const RunCounts& counts;
  const ClassBinning& rules;
  const double threshold;
  std::vector<Run> done;
  Effort effort;
};

// Greedy tree search: each stage makes the best cut of all ranges. Returns the best result over all stages.
class TreeSearch {
 public:
  // With many classes, the search visits only those that each small bin contains, and needs no prefix sums.
  static bool NeedsSums(std::size_t classes) { return classes <= 64; }

  TreeSearch(const RunCounts& itsCounts, const ClassBinning& itsRules) : counts(itsCounts), rules(itsRules) {
    if (NeedsSums(counts.Classes())) {
      all = counts.Total({0, counts.Size()});
    } else {
      ListPresent();
    }
  }

  std::vector<Run> Search() {
    std::vector<Run> runs{{0, counts.Size()}}, best = runs;
    const double whole = CutsOf(runs.front()).whole.uncertainty;
    const std::size_t most =
        std::min(rules.mostOfTree < 2 ? counts.Classes() : rules.mostOfTree, counts.Size());
    double bestGain = 0, bestShare = 1;
    while (runs.size() < most) {
      Sums now;
      for (const Run& run : runs) now.Add(CutsOf(run).whole, 1);
      double stageGain = 0;
      std::vector<Run> next = runs;
      for (std::size_t i = 0; i < runs.size(); ++i) {
        const Cuts& cuts = CutsOf(runs[i]);
        for (std::size_t at = runs[i].begin + 1; at < runs[i].end; ++at) {
          effort.Spend(10);
          const Run lower{runs[i].begin, at}, upper{at, runs[i].end};
          const auto& [ofLower, ofUpper] = cuts.sides[at - runs[i].begin - 1];
          Sums cut = now;
          cut.Add(cuts.whole, -1), cut.Add(ofLower, 1), cut.Add(ofUpper, 1);
          const double gain = GainOf(whole - cut.uncertainty, cut.information);
          if (std::abs(gain) < kNegligible) continue;
          const bool isStageBest = gain > stageGain;
          const bool isBest =
              gain > bestGain + kSame || (std::abs(gain - bestGain) < kSame && cut.share < bestShare - kSame);
          if (!isStageBest && !isBest) continue;
          std::vector<Run> made = runs;
          made[i] = upper;
          made.push_back(lower);
          if (isBest) best = made, bestGain = gain, bestShare = cut.share;
          if (isStageBest) next = std::move(made), stageGain = gain;
        }
      }
      if (next.size() == runs.size()) break;
      runs = std::move(next);
    }
    std::ranges::sort(best, {}, &Run::begin);
    return best;
  }

 private:
  static constexpr double kSame = 1e-13;  // rounding error of the running sums of a stage

  // Per row, in bits: the remaining uncertainty about the class and the information of the range itself (the
  // split information).
  struct Sums {
    double uncertainty = 0, information = 0, share = 0;  // of the last class

    void Add(const Sums& other, double sign) {
      uncertainty += sign * other.uncertainty;
      information += sign * other.information;
      share += sign * other.share;
    }
  };

  // Sums for the whole range and for both sides of each possible cut.
  struct Cuts {
    Sums whole;
    std::vector<std::pair<Sums, Sums>> sides{};
  };

  // Cached, because most ranges don't change between stages.
  const Cuts& CutsOf(Run run) {
    const auto [found, isNew] = known.try_emplace({run.begin, run.end});
    if (!isNew) return found->second;
    Cuts& cuts = found->second;
    if (!present.empty()) return CompareSides(run, cuts), cuts;
    cuts.whole = SumsOf(run);
    for (std::size_t at = run.begin + 1; at < run.end; ++at) {
      effort.Spend(counts.Classes() * 10);
      cuts.sides.emplace_back(SumsOf({run.begin, at}), SumsOf({at, run.end}));
    }
    return cuts;
  }

  // Lists the classes that each small bin contains, for targets with many classes.
  void ListPresent() {
    for (std::size_t bin = 0; bin < counts.Size(); ++bin) {
      effort.Spend(counts.Classes());
      auto& its = present.emplace_back();
      const std::span<const double> row = counts.InBin(bin);
      for (std::size_t i = 0; i < row.size(); ++i) {
        if (row[i] > 0) its.emplace_back(i, row[i]), all += row[i];
      }
    }
  }

  // Counts by class, with an entropy that is updated incrementally.
  struct Side {
    explicit Side(std::size_t classes) : counts(classes) {}

    static double Term(double count) { return count > 0 ? TimesLog(count) : 0; }
    void Add(std::size_t classNumber, double count) {
      double& its = counts[classNumber];
      const double before = Term(its);
      terms += Term(its += count) - before;
      total += count;
    }

    std::vector<double> counts;
    double total = 0, terms = 0;
  };
  Sums SumsOf(const Side& side) const {
    return {(Side::Term(side.total) - side.terms) / all, -side.total / all * std::log2(side.total / all),
            side.counts.back() / side.total};
  }

  // Computes the sums of all cuts in one pass over the small bins of a range.
  void CompareSides(Run run, Cuts& cuts) {
    Side lower(counts.Classes()), upper(counts.Classes());
    for (std::size_t bin = run.begin; bin < run.end; ++bin) {
      for (const auto& [classNumber, count] : present[bin]) upper.Add(classNumber, count);
    }
    cuts.whole = SumsOf(upper);
    for (std::size_t bin = run.begin; bin + 1 < run.end; ++bin) {
      effort.Spend(present[bin].size() * 40);
      for (const auto& [classNumber, count] : present[bin]) {
        lower.Add(classNumber, count);
        upper.Add(classNumber, -count);
      }
      cuts.sides.emplace_back(SumsOf(lower), SumsOf(upper));
    }
  }

  Sums SumsOf(Run run) const {
    const double total = counts.Total(run);
    Sums facts{0, -total / all * std::log2(total / all), counts.Count(run, counts.Classes() - 1) / total};
    for (std::size_t i = 0; i < counts.Classes(); ++i) {
      const double count = counts.Count(run, i);
      if (count > 0) facts.uncertainty -= count / all * std::log2(count / total);
    }
    return facts;
  }
  double GainOf(double gain, double information) const {
    if (!rules.byRatio) return gain;
    return information > kNegligible ? gain / information : 0;
  }

  const RunCounts& counts;
  const ClassBinning& rules;
  double all = 0;                                                    // rows
  std::vector<std::vector<std::pair<std::size_t, double>>> present;  // by small bin; empty for few classes
  std::map<std::pair<std::size_t, std::size_t>, Cuts> known;
  Effort effort;
};

std::vector<Run> RunsOf(const RunCounts& counts, const ClassBinning& rules) {
  const double significance = rules.significance;
  switch (rules.method) {
    case ClassBinning::Tree: return TreeSearch(counts, rules).Search();
    case ClassBinning::ChiMerge:
      return MergeNeighbours(rules, PairTest(counts, significance), SmallBins(counts));
    case ClassBinning::EChi2:
      return MergeNeighbours(rules, ExtendedTest(counts, significance), SmallBins(counts));
    case ClassBinning::Khiops:
      return MergeNeighbours(rules, TableTest(counts, significance), SmallBins(counts));
    case ClassBinning::Monotone:  // decides which ranges remain when neighbours are merged
      return MergeNeighbours(rules, PairTest(counts, significance), MonotoneRuns(counts));
    default: return Splitter(counts, rules).Split();
  }
}

// Reduces the counts to one class and all others.
std::vector<double> WithEvent(std::span<const double> counts, std::size_t classes, std::size_t event) {
  std::vector<double> pairs;
  for (std::size_t i = 0; i < counts.size(); i += classes) {
    const std::span<const double> row = counts.subspan(i, classes);
    const double events = event < classes ? row[event] : 0;
    pairs.insert(pairs.end(), {events, std::accumulate(row.begin(), row.end(), 0.0) - events});
  }
  return pairs;
}

}  // namespace

std::vector<std::size_t> BinByClass(std::span<const double> counts, std::size_t classes,
                                    const ClassBinning& rules) {
  std::vector<double> pairs;
  if (rules.method == ClassBinning::Monotone) {
    pairs = WithEvent(counts, classes, rules.event);
    counts = pairs, classes = 2;
  }
  const bool isCut = rules.method == ClassBinning::Mdlp || rules.method == ClassBinning::ChiSplit;
  RunCounts known(counts, classes, isCut && rules.keepsEmpty);
  if (known.Size() < 2) return {0};
  if (rules.method != ClassBinning::Tree || TreeSearch::NeedsSums(classes)) known.AddUp();
  const std::vector<Run> runs = RunsOf(known, rules);
  std::vector<std::size_t> begins{0};
  for (std::size_t i = 1; i < runs.size(); ++i) {
    // Trees merge small bins without rows into the bin below, other methods into the one above.
    const bool toBelow = rules.method == ClassBinning::Tree;
    begins.push_back(toBelow ? known.PlaceOf(runs[i].begin) : known.PlaceOf(runs[i].begin - 1) + 1);
  }
  return begins;
}

}  // namespace zolt
