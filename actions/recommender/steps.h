// The requests to recommenders, by subAction of their headers. All functions are collective.
#pragma once

#include "request/request.h"

namespace zolt {

Status CreateRecommender(RequestContext& ccx);
Status AddToRecommender(RequestContext& ccx);    // from a further table
Status RebuildRecommender(RequestContext& ccx);  // after changes of its tables
Status DropRecommender(RequestContext& ccx);
Status DescribeRecommender(RequestContext& ccx);  // or all of them

enum class Reply { WithTables, Status };
Status BuildMethod(RequestContext& ccx, Reply reply);
Status DropRequestedMethod(RequestContext& ccx);
Status RecommendItems(RequestContext& ccx);

}  // namespace zolt
