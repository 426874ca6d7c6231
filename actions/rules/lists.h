// What only clients of the rules action want of baskets. All of it is collective.
#pragma once

#include "engines/rules/found_itemsets.h"

namespace zolt {

Status ListSequences(RequestContext& ccx, const ArmQuestion& question, const Baskets& baskets,
                     const FoundItemsets& frequent, ArmAnswer& answer);

// Finds which rules or sequences of another table the baskets have.
Status ScoreBaskets(RequestContext& ccx, const ArmQuestion& question, const Baskets& baskets,
                    ArmAnswer& answer);

}  // namespace zolt
