// Clusters and itemsets, which some methods use in addition to the ratings. All functions are collective.
#pragma once

#include "actions/recommender/find_recommender.h"
#include "engines/clusters/cluster_description.h"

namespace zolt {

// Clusters of similar items or users.
struct FoundClusters {
  SimilarityClusters alike;
  std::vector<ClusterDescription> clusters;
  TemporaryTable members;  // by cluster
};
// Clusters items or users by the table that lists them, or by the table of ratings, of which the first row of
// each is used. Only rows that match the clause count.
Status ClusterSimilar(RequestContext& ccx, const RecommenderHandle& found, const RecommendQuery& query,
                      const Text& where, FoundClusters& made);

// Itemsets that are frequent in the ratings of the users, and the association rules between them.
struct MinedItemsets {
  ItemsetList known;
  TemporaryTable sets, rules;  // that contain them, if the client requests these
};
// Only uses ratings that match the clause, if there is one.
Status MineItemsets(RequestContext& ccx, const RecommenderHandle& found, const RecommendQuery& query,
                    const Text& where, MinedItemsets& made);

// Publishes a table that belongs to a method. Users with access to the recommender can read it.
Status PublishTable(RequestContext& ccx, const RecommenderHandle& found, TextView label, TemporaryTable& made,
                    StoredMethod& method);

}  // namespace zolt
