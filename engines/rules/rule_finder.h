// Finds the rules in a frequent set: which of its items come with the others, and how surely. These are
// association rules.
//
//   RuleFinder finder(frequent, baskets.count, {.leastConfidence = 0.5});
//   for (const Rule& rule : finder.Of(set)) ...
#pragma once

#include <cstdint>
#include <vector>

#include "engines/rules/itemsets.h"

namespace zolt {

struct RuleWish {
  double leastConfidence = kMissing, confidenceBelow = kMissing;
  // How many items each side has. 0: any number.
  std::int32_t leastLeft = 0, leftBelow = 0, leastRight = 0, rightBelow = 0;
  bool areShortest = false;  // none with fewer items on the left is as sure
};

struct Rule {
  std::vector<std::uint32_t> left, right;  // items, in their order
  double confidence = 1, expected = kMissing, lift = kMissing;
};

// Serves one thread.
class RuleFinder {
 public:
  RuleFinder(const Itemsets& itsSets, double baskets, const RuleWish& itsWish)
      : sets(itsSets), count(baskets), wish(itsWish) {}

  // Those with few items on the right come first. A single item is a rule that has none there. Valid until
  // the next call.
  const std::vector<Rule>& Of(Itemset set);

 private:
  using Places = std::uint64_t;  // of the items on the right, the first one highest

  bool Try(Itemset set, Places right);
  bool HasWantedSides(std::size_t left, std::size_t right) const;
  bool HasShorter(const Rule& rule) const;

  const Itemsets& sets;
  const double count;
  const RuleWish wish;
  std::vector<std::uint32_t> items;
  std::vector<Rule> rules;
};

}  // namespace zolt
