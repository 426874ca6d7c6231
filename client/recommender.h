// What people would like, by what they and others have rated. Failures are thrown, as by a connection.
//
//   MakeRecommender(server, "FILMS", {.user = U"viewer", .item = U"film", .rating = U"stars"});
//   AddRatings(server, "FILMS", {"RATINGS"});
//   AskRecommendations(server, "FILMS", parameters, {.users = {"17"}});
#pragma once

#include <string>
#include <vector>

#include "actions/recommender/wire.h"
#include "client/selection.h"
#include "host/api/results.h"

namespace zolt {

RecommendParms UsualRecommendParms(MethodKind kind);  // nothing is held out, no threshold is set

struct RecommenderColumns {
  Text user, item, rating;
};
void MakeRecommender(const ServerAddress& server, std::string_view name, const RecommenderColumns& columns);
void AddRatings(const ServerAddress& server, std::string_view name, const Selection& ratings);
void DropRecommender(const ServerAddress& server, std::string_view name);

// With labels what is known of these methods; without a name all recommenders.
std::vector<QJTable> AskRecommender(const ServerAddress& server, std::string_view name,
                                    const std::vector<std::string>& labels = {});

// Builds a method anew, whatever it was before.
std::vector<QJTable> BuildMethod(const ServerAddress& server, std::string_view name,
                                 const RecommendParms& parameters);

struct RecommendationWish {
  std::vector<std::string> users{};
  std::string userTable{};  // in place of them: all users that it names
  bool asTable = false;     // the answer tells the name of a temporary one
};
QJTable AskRecommendations(const ServerAddress& server, std::string_view name, RecommendParms parameters,
                           const RecommendationWish& wish);

}  // namespace zolt
