// What recommenders know from tables.
#pragma once

#include "actions/recommender/find_recommender.h"

namespace zolt {

// Adds a table to what a recommender knows, in the place of what it has learned from one of the same name
// before. All items and users with ratings must be in the tables that list them. Collective.
Status LearnTable(RequestContext& ccx, const KeptRecommender& recommender, KeptTable table,
                  KeptRecommender::Knowledge& known);

// Of the rows that a recommender knows those that the request may and wants to see. The clause may name the
// columns that it may see, or only those given. Collective.
Status ChooseKnownRows(RequestContext& ccx, const Text& where, const NameSet& columns, Work& work);

// What a request may know of ratings. With no more than a grant to ask the recommender these are the columns
// that this one tells of anyway; otherwise none stands for all.
NameSet SeenOfRatings(const RequestContext& ccx, const RatingColumns& columns);

// Only those ratings for which a clause holds, too. Another column may stand for that of the users.
// Collective.
Status ReadAnew(RequestContext& ccx, const FoundRecommender& found, const Text& where,
                const RatingColumns& columns, SharedRatings& some);
// The same among all ratings.
Status ChooseRatings(RequestContext& ccx, const FoundRecommender& found, const Text& where,
                     RatingRows& chosen);

// The names of the items for which the clause of the request holds: it may name the columns of their table,
// or without one that of the ratings alone. Collective, as before.
Status ChooseItems(RequestContext& ccx, const FoundRecommender& found, TextKeys& chosen);

}  // namespace zolt
