// Latent semantic analysis (Deerwester and others, Journal of the American Society for Information Science
// 41, 1990) by truncated singular value decomposition: maps terms to a space of few dimensions in which those
// that occur in the same texts are close.
#pragma once

#include <cstdint>
#include <vector>

#include "engines/texts/term_matrix.h"
#include "request/request.h"

namespace zolt {

struct TextSpaceOptions {
  std::int32_t dimensions = 10;  // 0: as many as explain the share that `resolution` selects
  std::int32_t mostDimensions = 0;
  std::int32_t resolution = 0;  // 0: 0.67, 1: 0.83, 2: all
  double tolerance = 1e-5;
  bool isRotated = true;
};

// The dimensions of a text collection.
struct TextSpace {
  std::size_t dimensions = 0;
  std::vector<double> values;    // singular values
  std::vector<double> loadings;  // of terms on the dimensions, term by term

  const double* Of(std::uint32_t term) const { return &loadings[term * dimensions]; }
};

// All processes get the same space. Collective.
Status FindTextSpace(RequestContext& ccx, const TermMatrix& cells, const TextSpaceOptions& rules,
                     TextSpace& space);

}  // namespace zolt
