// Clusters and itemsets, which some methods use in addition to the ratings. All functions are collective.
#pragma once

#include "actions/recommender/find_recommender.h"
#include "engines/clusters/found_cluster.h"

namespace zolt {

struct FoundAlike {
  Likeness alike;
  std::vector<FoundCluster> clusters;
  TemporaryTable members;  // by cluster
};
// Clusters items or users by the table that lists them, or by the table of ratings, of which the first row of
// each is used.
Status FindAlike(RequestContext& ccx, const FoundRecommender& found, const RecommendQuestion& question,
                 FoundAlike& made);

struct MinedItemsets {
  KnownItemsets known;
  TemporaryTable sets, rules;  // that contain them, if the client requests these
};
// Only uses ratings that match the clause, if there is one.
Status MineItemsets(RequestContext& ccx, const FoundRecommender& found, const RecommendQuestion& question,
                    const Text& where, MinedItemsets& made);

// Publishes a table that belongs to a method. Users with access to the recommender can read it.
Status Lend(RequestContext& ccx, const FoundRecommender& found, TextView label, TemporaryTable& made,
            KeptMethod& method);

}  // namespace zolt
