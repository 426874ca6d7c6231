// Polynomial fits between pairs of columns, over the rows that have both values.
#pragma once

#include <utility>
#include <vector>

#include "numeric/statistics/polynomial_fit.h"
#include "request/request.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

// A response y and its predictor x.
struct ColumnPair {
  std::size_t y, x;  // column indices
};

// Lists all pairs of columns, or only those with the first column. `bytesOfPair` is the memory that will be
// needed for each pair.
Status PairsOfColumns(RequestContext& ccx, std::size_t columns, bool onlyFirst, double bytesOfPair,
                      std::vector<ColumnPair>& pairs);

// Conditions that the rows of a fit must fulfil.
struct CurveRows {
  struct Range {
    double lowest, highest;
  };
  std::vector<Range> ranges{};    // by column; values outside count as missing
  const qjVar* weight = nullptr;  // must have a value, if there is a weight
};

// Returns a fit for each pair, in all processes.
Status FitCurves(RequestContext& ccx, const VisibleTable& visible, const std::vector<const qjVar*>& columns,
                 const std::vector<ColumnPair>& pairs, int order, const OrderSelection* selection,
                 std::vector<PolynomialFit>& fits, const CurveRows& rows = {});

}  // namespace zolt
