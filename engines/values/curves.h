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

// Each two of some columns, or only the first one with each of the others. Later a pair takes so many bytes.
Status PairsOfColumns(RequestContext& ccx, std::size_t columns, bool onlyFirst, double bytesOfPair,
                      std::vector<ColumnPair>& pairs);

// Which rows count beside having both columns of a pair.
struct CurveRows {
  struct Range {
    double lowest, highest;
  };
  std::vector<Range> ranges{};    // of the columns; values beyond them count as missing
  const qjVar* weight = nullptr;  // must have a value, if there is one
};

// One for each pair; all processes get them.
Status FitCurves(RequestContext& ccx, const Work& work, const std::vector<const qjVar*>& columns,
                 const std::vector<ColumnPair>& pairs, int order, const OrderSelection* selection,
                 std::vector<PolynomialFit>& fits, const CurveRows& rows = {});

}  // namespace zolt
