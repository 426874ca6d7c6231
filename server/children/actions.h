// What the servers of a family ask each other, and nobody else.
#pragma once

#include "request/request.h"

namespace zolt {

// To the grid.
Status AskIfChild(RequestContext& ccx);
Status AddRankTempTable(RequestContext& ccx);

// To a child.
Status PullTable(RequestContext& ccx);
Status TableSize(RequestContext& ccx);

}  // namespace zolt
