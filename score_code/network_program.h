// Generates a program that predicts the target with trained neural networks, for any table with the same
// columns.
#pragma once

#include "engines/networks/network_columns.h"
#include "results/network_tables.h"
#include "score_code/program_options.h"

namespace zolt {

struct NetworkProgramOptions : ProgramOptions {
  Replacement replacement = Replacement::None;
  std::vector<std::size_t> listed{};  // nodes whose values are also output as variables
};

QJTable CodeGenForANN(const RequestContext& ccx, const std::vector<NetworkSource>& sources,
                      const NetworkReport& report, const NetworkProgramOptions& options);

}  // namespace zolt
