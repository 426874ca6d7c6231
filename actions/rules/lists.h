// Steps that only the rules action uses. All functions are collective.
#pragma once

#include "engines/rules/found_itemsets.h"

namespace zolt {

Status ListSequences(RequestContext& ccx, const ArmQuestion& question, const Baskets& baskets,
                     const FoundItemsets& frequent, ArmAnswer& answer);

// Finds the rules or sequences from another table that each basket matches.
Status ScoreBaskets(RequestContext& ccx, const ArmQuestion& question, const Baskets& baskets,
                    ArmAnswer& answer);

}  // namespace zolt
