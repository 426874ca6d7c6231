// Networks as a program that predicts the target in the rows of any table with the same columns.
#pragma once

#include "engines/networks/network_columns.h"
#include "results/network_tables.h"
#include "results/program_options.h"

namespace zolt {

struct NetworkProgramOptions : ProgramOptions {
  Replacement replacement = Replacement::None;
  std::vector<std::size_t> listed{};  // nodes whose values become variables, too
};

QJTable CodeGenForANN(const RequestContext& ccx, const std::vector<NetworkSource>& sources,
                      const NetworkReport& report, const NetworkProgramOptions& options);

}  // namespace zolt
