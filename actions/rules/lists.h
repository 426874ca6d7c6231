// Steps that only the rules action uses. All functions are collective.
#pragma once

#include "engines/rules/frequent_itemsets.h"

namespace zolt {

Status ListSequences(RequestContext& ccx, const RuleQuery& query, const Baskets& baskets,
                     const FrequentItemsets& frequent, ResultLimit& limit, RuleResult& result);

// Finds the rules or sequences from another table that each basket matches.
Status ScoreBaskets(RequestContext& ccx, const RuleQuery& query, const Baskets& baskets, RuleResult& result);

}  // namespace zolt
