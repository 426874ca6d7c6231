// Actions that make, describe and drop tables.
#pragma once

#include "request/request.h"

namespace zolt {

Status AddTable(RequestContext& ccx);
Status AskToPurge(RequestContext& ccx);
Status CompressUncompress(RequestContext& ccx);
Status ComputedColumn(RequestContext& ccx);
Status CreateTable(RequestContext& ccx);
Status DistributionInfo(RequestContext& ccx);
Status DropTable(RequestContext& ccx);
Status PartitionInfo(RequestContext& ccx);
Status Promote(RequestContext& ccx);
Status PurgeTemptables(RequestContext& ccx);
Status RemoveComputedColumn(RequestContext& ccx);
Status Settablelifetime(RequestContext& ccx);
Status TableInfo(RequestContext& ccx);
Status removeTable(RequestContext& ccx);

}  // namespace zolt
