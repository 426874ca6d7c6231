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
      std::isnan(leastConfidence) ? FindSupports(owned, items, scores) : FindConfidences(owned, scores);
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
  // Converts items to their numbers in the itemsets.
  std::vector<std::uint32_t> NumbersOf(std::span<const std::uint32_t> items) const {
    std::vector<std::uint32_t> numbers;
    for (const std::uint32_t item : items) numbers.push_back(ofItems[item]);
    return numbers;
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

  // The score of an item is the confidence of the best rule from some of the user's items to it. Users with
  // an infrequent item get no scores.
  void FindConfidences(const SparseRow<double>& owned, std::vector<double>& scores) const {
    std::ranges::fill(scores, kMissing);
    const std::vector<std::uint32_t> numbers = NumbersOf(owned.columns);
    for (const std::uint32_t& number : numbers) {
      if (number == kNone || std::isnan(SupportOf({&number, 1}))) return;
    }
    const auto isOwned = [&](std::uint32_t number) {
      const std::uint32_t item = known.items[number];
      return item != kNone && std::ranges::binary_search(owned.columns, item);
    };
    std::vector<std::uint32_t> set, ofUser, others;
    for (std::uint32_t size = 2; size <= known.sets.LargestSize(); ++size) {
      for (Itemset each{size, 0}; each.place < known.sets.Count(size); ++each.place) {
        known.sets.ItemsOf(each, set);
        ofUser.clear();
        others.clear();
        for (const std::uint32_t number : set) (isOwned(number) ? ofUser : others).push_back(number);
        Itemset before;
        if (ofUser.empty() || others.empty() || !known.sets.Find(ofUser, before)) continue;
        const double confidence = known.sets.CountOf(each) / known.sets.CountOf(before);
        if (!(confidence > leastConfidence)) continue;
        // A rule predicts the last item of a set, or all others if the last one is the user's.
        if (!isOwned(set.back())) others.assign(1, set.back());
        for (const std::uint32_t number : others) {
          if (known.items[number] == kNone) continue;
          double& score = scores[known.items[number]];
          if (!(score >= confidence)) score = confidence;
        }
      }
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
