// What methods learn from tables beside the ratings themselves. All of it is collective.
#pragma once

#include "actions/recommender/find_recommender.h"
#include "engines/clusters/found_cluster.h"

namespace zolt {

struct FoundAlike {
  Likeness alike;
  std::vector<FoundCluster> clusters;
  TemporaryTable members;  // by cluster
};
// By the table of the items or of the users, or by those of the ratings, where the first row of each counts.
Status FindAlike(RequestContext& ccx, const FoundRecommender& found, const RecommendQuestion& question,
                 FoundAlike& made);

struct MinedItemsets {
  KnownItemsets known;
  TemporaryTable sets, rules;  // that list them, if the client wants them
};
// From the ratings for which the clause holds, too.
Status MineItemsets(RequestContext& ccx, const FoundRecommender& found, const RecommendQuestion& question,
                    const Text& where, MinedItemsets& made);

// Lets those read a table that goes with the method who may use the recommender.
Status Lend(RequestContext& ccx, const FoundRecommender& found, TextView label, TemporaryTable& made,
            KeptMethod& method);

}  // namespace zolt
