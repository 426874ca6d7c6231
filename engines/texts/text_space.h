// A space of few dimensions in which terms lie close to those that stand in the same texts: the largest
// singular values of the table of terms and texts. This is latent semantic analysis (Deerwester and others,
// Journal of the American Society for Information Science 41, 1990), by a truncated singular value
// decomposition.
#pragma once

#include <cstdint>
#include <vector>

#include "engines/texts/text_cells.h"
#include "request/request.h"

namespace zolt {

struct SpaceRules {
  std::int32_t dimensions = 10;  // 0: as many as tell a part of what all of them do
  std::int32_t mostDimensions = 0;
  std::int32_t resolution = 0;  // which part: 0.67, 0.83, all
  double tolerance = 1e-5;
  bool isRotated = true;
};

struct TextSpace {
  std::size_t dimensions = 0;
  std::vector<double> values;    // of the dimensions
  std::vector<double> loadings;  // of terms on them, term by term

  const double* Of(std::uint32_t term) const { return &loadings[term * dimensions]; }
};

// All processes get the same space. Collective.
Status FindTextSpace(RequestContext& ccx, const TextCells& cells, const SpaceRules& rules, TextSpace& space);

}  // namespace zolt
