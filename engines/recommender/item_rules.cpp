#include <algorithm>
#include <array>
#include <limits>
#include <numeric>

#include "engines/recommender/recommender_method.h"
#include "host/api/formats.h"
#include "host/api/interruption.h"

namespace zolt {
namespace {

constexpr std::uint32_t kNone = TextKeys::kNone;

// Scores items by frequent itemsets or association rules.
class ItemRules final : public RecommenderMethod {
 public:
  ItemRules(SharedRatings all, ItemsetList itsSets)
      : RecommenderMethod(std::move(all)),
        shared(std::make_shared<const ItemsetList>(std::move(itsSets))),
        popularity(ratings->ItemCount(), kMissing),
        supports(popularity) {
    ofItems.assign(ratings->ItemCount(), kNone);
    for (std::uint32_t number = 0; number < known.items.size(); ++number) {
      const std::uint32_t item = known.items[number];
      if (item == kNone) continue;
      ofItems[item] = number;
      popularity[item] = SupportOf({&number, 1});
      supports[item] = known.countsWith[number] / known.baskets;
    }
    UseRulesAbove(known.leastConfidence);
  }

  // Chooses the rules by their confidence.
  void UseRulesAbove(double least) {
    leastConfidence = least;
    pairs = std::make_shared<const Pairs>(FindPairs());
  }

  bool areByName = false;  // whether the first items of a user count most, or the best rated ones

  void Predict(const Profile& user, std::span<const std::uint32_t> items,
               std::span<double> predicted) const override {
    const bool isOfOtherClient = user.fallback != Fallback::Means;
    std::vector<double> scores = isOfOtherClient ? popularity : supports;
    const SparseRow<double>& owned = user.row;  // the user's items, rated or not
    if (!owned.columns.empty()) {
      std::isnan(leastConfidence) ? FindSupports(owned, items, scores)
      : isOfOtherClient           ? FindConfidences(owned, scores)
                                  : ApplyPairs(owned, scores);
    }
    std::ranges::transform(items, predicted.begin(), [&](std::uint32_t item) { return scores[item]; });
  }
  std::size_t FewestRatings() const override { return 0; }
  std::span<const double> Popularity() const override { return popularity; }
  bool KnowsAllItems() const override { return true; }

  void Describe(const ReportProperty& report) const override {
    const auto add = [&](TextView label, double number) {
      report(label, FromAscii(NumberToText(number, 12)));
    };
    add(U"Number Of Transactions", known.baskets);
    add(U"Number Of Frequent Itemsets", known.itemsets);
    if (known.rules != 0 && !std::isnan(leastConfidence)) add(U"Number Of Rules", known.rules);
  }

 private:
  // The right side of a rule.
  struct Conclusion {
    std::uint32_t item;
    double confidence;
  };
  using Pairs = std::vector<std::vector<Conclusion>>;  // by the item on the left

  // Returns missing if the set isn't frequent.
  double SupportOf(std::span<const std::uint32_t> set) const {
    Itemset found;
    return known.sets.Find(set, found) ? known.sets.CountOf(found) / known.baskets : kMissing;
  }

  // The score of an item is the support of its set with the user's best items: as many of these as sets can
  // have, or fewer if that set isn't frequent.
  void FindSupports(const SparseRow<double>& owned, std::span<const std::uint32_t> items,
                    std::vector<double>& scores) const {
    std::vector<std::size_t> order(owned.columns.size());
    std::iota(order.begin(), order.end(), 0);
    const auto rating = [&](std::size_t i) {
      return std::isnan(owned.values[i]) ? -std::numeric_limits<double>::infinity() : owned.values[i];
    };
    if (!areByName) std::ranges::stable_sort(order, std::greater(), rating);
    std::vector<std::uint32_t> best;
    for (const std::size_t i : order) {
      const std::uint32_t item = ofItems[owned.columns[i]];
      if (std::ranges::find(best, item) == best.end()) best.push_back(item);
      if (best.size() + 1 >= known.sets.LargestSize()) break;
    }
    best.resize(
        std::min(best.size(), std::size_t{known.sets.LargestSize()} - (known.sets.LargestSize() > 0)));
    for (const std::uint32_t item : items) {
      for (std::size_t some = best.size(); some > 0; --some) {
        std::vector<std::uint32_t> set(best.begin(), best.begin() + static_cast<std::ptrdiff_t>(some));
        set.push_back(ofItems[item]);
        std::ranges::sort(set);
        const double support = SupportOf(set);
        if (std::isnan(support)) continue;
        scores[item] = support;
        break;
      }
    }
  }

  // Finds the rules from one item to another whose confidence is higher than the other item's support.
  Pairs FindPairs() const {
    CheckInterruption(2 * known.sets.Count(2) * sizeof(Conclusion));
    Pairs found(ratings->ItemCount());
    const auto add = [&](std::uint32_t left, std::uint32_t right, double count) {
      const std::uint32_t item = known.items[right];
      if (known.items[left] == kNone || item == kNone) return;
      const double confidence = count / known.countsWith[left];
      if (confidence > leastConfidence && confidence > supports[item]) {
        found[known.items[left]].push_back({item, confidence});
      }
    };
    for (Itemset one{1, 0}; one.place < known.sets.Count(1); ++one.place) {
      const auto [begin, end] = known.sets.ChildrenOf(one);
      for (Itemset both{2, begin}; both.place < end; ++both.place) {
        const std::uint32_t a = known.sets.ItemAt(one), b = known.sets.ItemAt(both);
        add(a, b, known.sets.CountOf(both));
        add(b, a, known.sets.CountOf(both));
      }
    }
    return found;
  }
  // For our own client: the score of an item is the mean confidence of the three best rules from one of the
  // user's items to it, since a single rule may be good by chance. The item's support replaces lower
  // confidences, so that lists are full. Users with fewer items that have rules get the mean of fewer ones.
  void ApplyPairs(const SparseRow<double>& owned, std::vector<double>& scores) const {
    constexpr std::ptrdiff_t kMost = 3;
    std::vector<std::array<double, kMost>> best(scores.size());  // descending
    for (std::size_t item = 0; item < scores.size(); ++item) best[item].fill(scores[item]);
    std::ptrdiff_t count = 0;
    for (std::size_t i = 0; i < owned.columns.size(); ++i) {
      const std::vector<Conclusion>& rules = (*pairs)[owned.columns[i]];
      if (rules.empty() || (i > 0 && owned.columns[i] == owned.columns[i - 1])) continue;
      ++count;
      for (auto [item, confidence] : rules) {
        for (double& each : best[item]) {
          if (confidence > each) std::swap(confidence, each);
        }
      }
    }
    if (count == 0) return;
    count = std::min(count, kMost);
    std::ranges::transform(best, scores.begin(), [=](const auto& its) {
      return std::accumulate(its.begin(), its.begin() + count, 0.0) / static_cast<double>(count);
    });
  }

  // For other clients: the score of an item is the confidence of the best rule from some of the user's items
  // to it. Users with an infrequent item get no scores.
  void FindConfidences(const SparseRow<double>& owned, std::vector<double>& scores) const {
    std::ranges::fill(scores, kMissing);
    std::vector<bool> areOwned(known.items.size());
    for (const std::uint32_t item : owned.columns) {
      const std::uint32_t number = ofItems[item];
      if (number == kNone || std::isnan(SupportOf({&number, 1}))) return;
      areOwned[number] = true;
    }
    FindConfidences(areOwned, {}, {}, kNone, scores);
  }
  // The same with the sets that extend `set`, which consists of `ofUser`, a set of the user's items, and
  // optionally another item. Sets with two other items would have no higher confidence than without one of
  // these.
  void FindConfidences(const std::vector<bool>& areOwned, Itemset set, Itemset ofUser, std::uint32_t other,
                       std::vector<double>& scores) const {
    if (set.size == known.sets.LargestSize()) return;
    const auto [begin, end] = known.sets.ChildrenOf(set);
    for (Itemset next{set.size + 1, begin}; next.place < end; ++next.place) {
      const std::uint32_t item = known.sets.ItemAt(next);
      if (!areOwned[item] && other != kNone) continue;
      Itemset before = ofUser;
      if (areOwned[item]) known.sets.Extend(before, item);
      const std::uint32_t predicted = areOwned[item] ? other : item;
      FindConfidences(areOwned, next, before, predicted, scores);
      if (before.size == 0 || predicted == kNone || known.items[predicted] == kNone) continue;
      const double confidence = known.sets.CountOf(next) / known.sets.CountOf(before);
      double& score = scores[known.items[predicted]];
      if (confidence > leastConfidence && !(score >= confidence)) score = confidence;
    }
  }

  const std::shared_ptr<const ItemsetList> shared;
  const ItemsetList& known = *shared;
  std::vector<double> popularity;      // by item; missing if it isn't frequent
  std::vector<double> supports;        // by item
  std::vector<std::uint32_t> ofItems;  // number of each item in the sets
  double leastConfidence = kMissing;
  std::shared_ptr<const Pairs> pairs;
};

}  // namespace

SharedMethod RuleMethod(SharedRatings ratings, ItemsetList known) {
  return std::make_shared<ItemRules>(std::move(ratings), std::move(known));
}

SharedMethod WithConfidence(const SharedMethod& rules, double least) {
  auto made = std::make_shared<ItemRules>(dynamic_cast<const ItemRules&>(*rules));
  made->UseRulesAbove(least);
  return made;
}

SharedMethod ByNamesOfItems(const SharedMethod& rules) {
  auto made = std::make_shared<ItemRules>(dynamic_cast<const ItemRules&>(*rules));
  made->areByName = true;
  return made;
}

}  // namespace zolt
