#include <algorithm>
#include <limits>
#include <numeric>

#include "engines/recommender/recommender_method.h"
#include "host/api/formats.h"

namespace zolt {
namespace {

constexpr std::uint32_t kNone = TextKeys::kNone;

// Scores items by frequent itemsets or association rules.
class ItemRules final : public RecommenderMethod {
 public:
  ItemRules(SharedRatings all, ItemsetList itsSets)
      : RecommenderMethod(std::move(all)),
        leastConfidence(itsSets.leastConfidence),
        shared(std::make_shared<const ItemsetList>(std::move(itsSets))),
        popularity(ratings->ItemCount(), kMissing) {
    ofItems.assign(ratings->ItemCount(), kNone);
    for (std::uint32_t number = 0; number < known.items.size(); ++number) {
      if (known.items[number] == kNone) continue;
      ofItems[known.items[number]] = number;
      popularity[known.items[number]] = SupportOf({&number, 1});
    }
  }

  double leastConfidence;
  bool areByName = false;  // whether the first items of a user count most, or the best rated ones

  void Predict(const Profile& user, std::span<const std::uint32_t> items,
               std::span<double> predicted) const override {
    std::vector<double> scores = popularity;
    const SparseRow<double>& owned = user.row;  // the user's items, rated or not
    if (!owned.columns.empty()) {
      std::isnan(leastConfidence) ? FindSupports(owned, items, scores)
                                  : FindConfidences(owned, user.fallback != Fallback::Means, scores);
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

  // The score of an item is the confidence of the best rule from some of the user's items to it. For our own
  // client, it is at least the item's support, the confidence of a rule with an empty left side, so that
  // lists are full. For other clients, users with an infrequent item get no scores.
  void FindConfidences(const SparseRow<double>& owned, bool isOfOtherClient,
                       std::vector<double>& scores) const {
    constexpr std::ptrdiff_t kMany = 30;  // items for which rules with several on the left take too long
    if (isOfOtherClient) std::ranges::fill(scores, kMissing);
    std::vector<bool> areOwned(known.items.size());
    for (const std::uint32_t item : owned.columns) {
      const std::uint32_t number = ofItems[item];
      const bool isFrequent = number != kNone && !std::isnan(SupportOf({&number, 1}));
      if (!isFrequent && isOfOtherClient) return;
      if (isFrequent) areOwned[number] = true;
    }
    const bool areMany = !isOfOtherClient && std::ranges::count(areOwned, true) > kMany;
    const std::uint32_t largest = std::min(known.sets.LargestSize(), areMany ? 2 : kNone);
    FindConfidences(areOwned, {}, {}, kNone, largest, scores);
  }
  // The same with the sets that extend `set`, which consists of `ofUser`, a set of the user's items, and
  // optionally another item. Sets with two other items would have no higher confidence than without one of
  // these.
  void FindConfidences(const std::vector<bool>& areOwned, Itemset set, Itemset ofUser, std::uint32_t other,
                       std::uint32_t largest, std::vector<double>& scores) const {
    if (set.size == largest) return;
    const auto [begin, end] = known.sets.ChildrenOf(set);
    for (Itemset next{set.size + 1, begin}; next.place < end; ++next.place) {
      const std::uint32_t item = known.sets.ItemAt(next);
      if (!areOwned[item] && other != kNone) continue;
      Itemset before = ofUser;
      if (areOwned[item]) known.sets.Extend(before, item);
      const std::uint32_t predicted = areOwned[item] ? other : item;
      FindConfidences(areOwned, next, before, predicted, largest, scores);
      if (before.size == 0 || predicted == kNone || known.items[predicted] == kNone) continue;
      const double confidence = known.sets.CountOf(next) / known.sets.CountOf(before);
      double& score = scores[known.items[predicted]];
      if (confidence > leastConfidence && !(score >= confidence)) score = confidence;
    }
  }

  const std::shared_ptr<const ItemsetList> shared;
  const ItemsetList& known = *shared;
  std::vector<double> popularity;      // by item
  std::vector<std::uint32_t> ofItems;  // number of each item in the sets
};

}  // namespace

SharedMethod RuleMethod(SharedRatings ratings, ItemsetList known) {
  return std::make_shared<ItemRules>(std::move(ratings), std::move(known));
}

SharedMethod WithConfidence(const SharedMethod& rules, double least) {
  auto made = std::make_shared<ItemRules>(dynamic_cast<const ItemRules&>(*rules));
  made->leastConfidence = least;
  return made;
}

SharedMethod ByNamesOfItems(const SharedMethod& rules) {
  auto made = std::make_shared<ItemRules>(dynamic_cast<const ItemRules&>(*rules));
  made->areByName = true;
  return made;
}

}  // namespace zolt
