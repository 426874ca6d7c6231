// What people would like, by what they and others have rated. Failures are thrown, as by a connection.
//
//   MakeRecommender(server, "FILMS", {.user = U"viewer", .item = U"film", .rating = U"stars"});
//   TeachRecommender(server, "FILMS", TaughtBy::Ratings, {"RATINGS"});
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

RecommendParms UsualRecommendParms(MethodKind kind);  // nothing is held out, no threshold is set

struct RecommenderColumns {
  Text user{}, item{}, rating{};
  Text where{};  // which ratings it is to take of all tables
};
void MakeRecommender(const ServerAddress& server, std::string_view name, const RecommenderColumns& columns);
// Adds what a table tells: who has rated what, or which items or users there are.
enum class TaughtBy { Ratings, Items, Users };
void TeachRecommender(const ServerAddress& server, std::string_view name, TaughtBy content,
                      const Selection& table);
// Makes it anew when its tables have changed, with all of its methods.
void RenewRecommender(const ServerAddress& server, std::string_view name);
void DropRecommender(const ServerAddress& server, std::string_view name);

// With labels what is known of these methods; without a name all recommenders.
std::vector<QJTable> AskRecommender(const ServerAddress& server, std::string_view name,
                                    const std::vector<std::string>& labels = {});

RecommenderRules UsualRecommenderRules();

// What some methods need beside their parameters.
struct MethodParts {
  std::vector<std::string> members{};  // labels of the methods of an ensemble; none: all that can be
  ClusterWish clusters{};
  RecommenderRules rules = UsualRecommenderRules();
};
// Builds a method from all ratings or those for which the clause holds. Whatever it was before is forgotten,
// unless the parameters say that it goes on from there.
std::vector<QJTable> BuildMethod(const ServerAddress& server, std::string_view name,
                                 const RecommendParms& parameters, const Text& where = {},
                                 const MethodParts& parts = {});

struct RecommendationWish {
  std::vector<std::string> users{};
  std::string userTable{};  // in place of them: all users that it names
  Text where{};             // of the items; without a table of them it names their column alone
  bool asTable = false;     // the answer tells the name of a temporary one
  bool oneByOne = false;    // the users follow the request
};
QJTable AskRecommendations(const ServerAddress& server, std::string_view name, RecommendParms parameters,
                           const RecommendationWish& wish);

}  // namespace zolt
