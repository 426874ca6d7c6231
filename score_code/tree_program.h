// Generates programs that determine the leaf of each row in decision trees, for any table with the same
// columns.
#pragma once

#include "engines/trees/tree_model.h"
#include "host/api/results.h"
#include "score_code/program_options.h"

namespace zolt {

QJTable CodeGenForDTree(const RequestContext& ccx, const TreeDesign& design, const Forest& tree,
                        const ProgramOptions& options);
QJTable CodeGenForRandomForest(const RequestContext& ccx, const TreeDesign& design, const Forest& forest,
                               const ProgramOptions& options);

}  // namespace zolt
