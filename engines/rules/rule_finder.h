// Association rules from frequent itemsets, with their confidence and lift.
//
//   RuleFinder finder(frequent, baskets.count, {.leastConfidence = 0.5});
//   for (const Rule& rule : finder.Of(set)) ...
#pragma once

#include <cstdint>
#include <vector>

#include "engines/rules/itemsets.h"

namespace zolt {

struct RuleOptions {
  double leastConfidence = kMissing, confidenceBelow = kMissing;
  // Numbers of items on each side. 0: any number.
  std::int32_t leastLeft = 0, leftBelow = 0, leastRight = 0, rightBelow = 0;
  // Exclude rules for which a subset of the left side has at least the same confidence.
  bool areShortest = false;
};

struct Rule {
  std::vector<std::uint32_t> left, right;  // items in ascending order
  double confidence = 1, expected = kMissing, lift = kMissing;
};

// Finds the rules from frequent itemsets. Not thread-safe.
class RuleFinder {
 public:
  RuleFinder(const Itemsets& itsSets, double baskets, const RuleOptions& itsRequest)
      : sets(itsSets), count(baskets), options(itsRequest) {}

  // Returns the rules from all items of a set, those with few items on the right first. A single item yields
  // a rule with an empty right side. Valid until the next call.
  const std::vector<Rule>& Of(Itemset set);

 private:
  using ItemBits = std::uint64_t;  // bitmap of the items on the right, the first one highest

  bool Try(Itemset set, ItemBits right);
  bool HasWantedSides(std::size_t left, std::size_t right) const;
  bool HasShorter(const Rule& rule) const;

  const Itemsets& sets;
  const double count;
  const RuleOptions options;
  std::vector<std::uint32_t> items;
  std::vector<Rule> rules;
};

}  // namespace zolt
