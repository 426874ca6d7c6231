// Curves through pairs of columns, over the rows that have both.
#pragma once

#include <utility>
#include <vector>

#include "numeric/statistics/polynomial_fit.h"
#include "request/request.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

struct ColumnPair {
  std::size_t y, x;  // among the columns
};

// One for each pair; all processes get them.
Status FitCurves(RequestContext& ccx, const std::vector<const qjVar*>& columns,
                 const std::vector<ColumnPair>& pairs, int order, const OrderSelection* selection,
                 std::vector<PolynomialFit>& fits);

}  // namespace zolt
