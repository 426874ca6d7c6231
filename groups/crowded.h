// Numeric columns with more levels than a request takes, whose groups are those of bins instead.
#pragma once

#include <span>
#include <vector>

#include "groups/group_by.h"
#include "scan/row_reader.h"

namespace zolt {

// Marks the columns that have as many levels there. Tells whether the groups are final: no column can still
// be divided.
bool MarkCrowded(const GroupBy& groupBy, const GroupKeys& keys, std::vector<bool>& crowded);

// The same by the first rows, which are enough as a rule: nobody reads the others then.
Status LookForCrowded(const RowSource& rows, const GroupBy& groupBy, std::vector<bool>& crowded);

// Which columns have reached the limit of levels in any process, or in all of them together. `seen` are those
// that this process has noticed on its way, which may have left out rows since. Collective.
Status FindCrowded(RequestContext& ccx, const GroupBy& groupBy, std::span<const GroupKeys* const> partitions,
                   std::vector<bool>& seen);

// Chooses bins over the range of the rows of `work`. Collective.
Status DivideIntoBins(RequestContext& ccx, const Work& work, const std::vector<bool>& crowded,
                      GroupBy& groupBy);

}  // namespace zolt
