// The actions that give rows of tables to clients.
#pragma once

#include "request/request.h"

namespace zolt {

Status AddSortOrder(RequestContext& ccx);
Status FetchRows(RequestContext& ccx);
Status FetchRowsOBY(RequestContext& ccx);
Status ScoreTable(RequestContext& ccx);
Status SortOrderInfo(RequestContext& ccx);
Status StreamScore(RequestContext& ccx);

}  // namespace zolt
