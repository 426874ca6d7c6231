// Recommendations of items from users' ratings. Errors are thrown as by Connection.
//
//   MakeRecommender(server, "FILMS", {.user = U"viewer", .item = U"film", .rating = U"stars"});
//   AddToRecommender(server, "FILMS", RecommenderSource::Ratings, {"RATINGS"});
//   AskRecommendations(server, "FILMS", parameters, {.users = {"17"}});
#pragma once

#include <string>
#include <vector>

#include "actions/recommender/wire.h"
#include "client/clusters.h"
#include "client/selection.h"
#include "host/api/missing.h"
#include "host/api/results.h"

namespace zolt {

RecommendParms UsualRecommendParms(MethodKind kind);  // without held-out ratings and thresholds

// The columns of the tables of ratings.
struct RecommenderColumns {
  Text user{}, item{}, rating{};
  Text where{};  // condition on the ratings of all tables
};
void MakeRecommender(const ServerAddress& server, std::string_view name, const RecommenderColumns& columns);
// Adds a table of ratings, items or users.
enum class RecommenderSource { Ratings, Items, Users };
void AddToRecommender(const ServerAddress& server, std::string_view name, RecommenderSource content,
                      const Selection& table);
// Reads changed tables again and rebuilds all methods.
void RebuildRecommender(const ServerAddress& server, std::string_view name);
void DropRecommender(const ServerAddress& server, std::string_view name);

// Describes a recommender or its methods with these labels. Without a name, lists all recommenders.
std::vector<QJTable> AskRecommender(const ServerAddress& server, std::string_view name,
                                    const std::vector<std::string>& labels = {});

RecommenderRules UsualRecommenderRules();

// Parameters that only some methods have.
struct MethodOptions {
  std::vector<std::string> members{};  // labels of the methods of an ensemble; empty: all
  ClusterRequest clusters{};           // distances are those of standardized columns
  RecommenderRules rules = UsualRecommenderRules();
};
// Builds a method from all ratings, or from those that match the condition. Replaces an earlier version,
// unless the parameters say that training continues.
std::vector<QJTable> BuildMethod(const ServerAddress& server, std::string_view name,
                                 const RecommendParms& parameters, const Text& where = {},
                                 const MethodOptions& options = {});

// The users for whom items are recommended, and which items.
struct RecommendationRequest {
  std::vector<std::string> users{};
  std::string userTable{};  // alternatively, all users in this table
  Text where{};             // condition on the table of items, or without one on the item column
  bool asTable = false;     // save the result as a temporary table, whose name is in the reply
  bool oneByOne = false;    // send the users after the request
};
QJTable AskRecommendations(const ServerAddress& server, std::string_view name, RecommendParms parameters,
                           const RecommendationRequest& request);

}  // namespace zolt
