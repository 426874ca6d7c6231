// Replaces the groups of numeric columns by bins if they have more levels than the request allows.
#pragma once

#include <span>
#include <vector>

#include "groups/group_by.h"
#include "scan/row_reader.h"

namespace zolt {

// Marks the columns that have too many levels in `keys`. Returns whether no column can be binned, so that the
// groups are final.
bool MarkTooManyLevels(const GroupBy& groupBy, const GroupKeys& keys, std::vector<bool>& tooManyLevels);

// The same for a sample of the first rows. It usually suffices, so that a full scan is avoided.
Status SampleTooManyLevels(const RowSource& rows, const GroupBy& groupBy, std::vector<bool>& tooManyLevels);

// Determines the columns that reach the limit of levels in a process or in the whole grid. `seen` initially
// marks those that this process has found during its scan, which may have skipped rows since. Collective.
Status FindTooManyLevels(RequestContext& ccx, const GroupBy& groupBy,
                         std::span<const GroupKeys* const> partitions, std::vector<bool>& seen);

// Defines equal-width bins over the range of the rows of `visible`. Collective.
Status DivideIntoBins(RequestContext& ccx, const VisibleTable& visible,
                      const std::vector<bool>& tooManyLevels, GroupBy& groupBy);

}  // namespace zolt
