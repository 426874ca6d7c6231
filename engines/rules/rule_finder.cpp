#include "engines/rules/rule_finder.h"

#include <algorithm>
#include <iterator>

namespace zolt {

bool RuleFinder::HasWantedSides(std::size_t left, std::size_t right) const {
  const auto isWanted = [](std::size_t size, std::int32_t least, std::int32_t below) {
    return (least <= 0 || std::cmp_greater_equal(size, least)) && (below <= 0 || std::cmp_less(size, below));
  };
  return isWanted(left, options.leastLeft, options.leftBelow) &&
         isWanted(right, options.leastRight, options.rightBelow);
}

// Returns whether a subset of the left side has at least the same confidence.
bool RuleFinder::HasShorter(const Rule& rule) const {
  Effort effort;
  std::vector<std::uint32_t> some, all;
  const ItemBits whole = (ItemBits{1} << rule.left.size()) - 1;
  for (ItemBits part = 1; part < whole; ++part) {
    effort.Spend(10 * items.size());
    some.clear();
    for (std::size_t i = 0; i < rule.left.size(); ++i) {
      if (part >> i & 1) some.push_back(rule.left[i]);
    }
    all.clear();
    std::ranges::merge(some, rule.right, std::back_inserter(all));
    Itemset left, together;  // subsets of a frequent set
    if (!sets.Find(some, left) || !sets.Find(all, together)) continue;
    if (!IsBelow(sets.CountOf(together) / sets.CountOf(left), rule.confidence)) return true;
  }
  return false;
}

// Returns false if the confidence is too low. It would be even lower with more items on the right.
bool RuleFinder::Try(Itemset set, ItemBits right) {
  Rule rule;
  for (std::size_t i = 0; i < items.size(); ++i) {
    (right >> (items.size() - 1 - i) & 1 ? rule.right : rule.left).push_back(items[i]);
  }
  Itemset left, other;
  if (!sets.Find(rule.left, left) || !sets.Find(rule.right, other)) return false;  // both are frequent
  rule.confidence = sets.CountOf(set) / sets.CountOf(left);
  if (!IsMissing(options.leastConfidence) && IsBelow(rule.confidence, options.leastConfidence)) return false;
  if (!IsWithin(rule.confidence, kMissing, options.confidenceBelow)) return true;
  if (!HasWantedSides(rule.left.size(), rule.right.size())) return true;
  if (options.areShortest && HasShorter(rule)) return true;
  rule.expected = sets.CountOf(other) * (1 / count);
  rule.lift = rule.confidence / rule.expected;
  CheckCapacity(rules, rules.size() + 1);
  rules.push_back(std::move(rule));
  return true;
}

const std::vector<Rule>& RuleFinder::Of(Itemset set) {
  rules.clear();
  sets.ItemsOf(set, items);
  if (set.size == 1) {
    if (HasWantedSides(1, 0)) rules.push_back({items, {}});
    return rules;
  }
  // All subsets of a frequent set are frequent, too, and in memory: so it can't have 64 items.
  Effort effort;
  std::vector<ItemBits> accepted{0};
  const std::size_t below = options.rightBelow > 0
                                ? std::min(items.size(), static_cast<std::size_t>(options.rightBelow))
                                : items.size();
  for (std::size_t size = 1; size < below && !accepted.empty(); ++size) {
    std::vector<ItemBits> next;
    for (const ItemBits right : accepted) {
      const int last = right == 0 ? static_cast<int>(items.size()) : std::countr_zero(right);
      for (int place = last - 1; place >= 0; --place) {
        effort.Spend(10 * items.size());
        const ItemBits more = right | ItemBits{1} << place;
        if (Try(set, more)) next.push_back(more);
      }
    }
    accepted = std::move(next);
  }
  return rules;
}

}  // namespace zolt
