// Generates a program that assigns rows to their nearest cluster centre.
#pragma once

#include "engines/clusters/find_clusters.h"
#include "host/api/results.h"
#include "score_code/program_options.h"

namespace zolt {

QJTable CodeGenForClust(const RequestContext& ccx, const ClusterResult& found, double tolerance,
                        const ProgramOptions& options);

}  // namespace zolt
