// The tables that tell where a function is as large as it can be.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "numeric/optimize/newton.h"
#include "results/convergence.h"
#include "results/layout.h"

namespace zolt {

struct Optimum {
  struct Start {
    std::vector<double> x;
    double value;
  };

  std::vector<Start> starts;
  std::vector<double> estimates;
  std::vector<double> covariance;  // packed; empty when nobody knows it
  std::vector<NewtonSearch::Step> steps;
  NewtonSearch::End end = NewtonSearch::kRunning;
  double value = 0;  // the negative sum over all rows
  std::int64_t rows = 0;
  std::vector<bool> isActive;  // by constraint
};

// What all of them have in common.
struct OptimumReport {
  std::vector<Text> parameters;
  std::vector<std::string> constraints;
  std::int32_t technique;
  SearchLimits limits;
  double alpha;
  bool hasHistory;
};

// In the order in which clients expect them.
std::vector<QJTable> MakeTables(const RequestContext& ccx, std::string_view partitionKey,
                                const OptimumReport& report, const Optimum& found);

}  // namespace zolt
