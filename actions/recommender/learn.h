// Learning from source tables.
#pragma once

#include "actions/recommender/find_recommender.h"

namespace zolt {

// Adds a table to the knowledge of a recommender, replacing one with the same name. For other
// clients, all items and users with ratings must be in the tables that list them. Collective.
Status LearnTable(RequestContext& ccx, const StoredRecommender& recommender, SourceTable table,
                  StoredRecommender::Knowledge& known);

// Restricts known rows to those that the request may and wants to see. The clause can use the columns that
// the request may see, or only `columns` if given. Collective.
Status FilterKnownRows(RequestContext& ccx, const Text& where, const NameSet& columns, VisibleTable& visible);

// Columns of a source table that a request can use. With a grant for the recommender only, these are the
// columns that recommendations contain anyway. Empty: all.
NameSet VisibleSourceColumns(const RequestContext& ccx, const RatingColumns& columns,
                             SourceTable::Content content = SourceTable::Ratings);

// Reads the ratings again that also match a clause. Another column can be used as the user column.
// Collective.
Status ReadRatingsAgain(RequestContext& ccx, const RecommenderHandle& found, const Text& where,
                        const RatingColumns& columns, SharedRatings& some);
// Selects the ratings that match a clause.
Status ChooseRatings(RequestContext& ccx, const RecommenderHandle& found, const Text& where,
                     RatingRows& chosen);

// Returns the names of the items that match the request's clause. It can use the columns of the table of
// items or, without one, only the item column of the ratings. Collective, like the functions above.
Status ChooseItems(RequestContext& ccx, const RecommenderHandle& found, TextKeys& chosen);

}  // namespace zolt
