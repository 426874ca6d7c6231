// Weights terms by their mutual information with a target column: terms that occur mostly in texts of one
// level have the largest weights.
//
//   TargetWeights weights(ccx);
//   RETURN_IF_FAILED(weights.FindLevels(target));
//   RETURN_IF_FAILED(weights.Count(texts, terms, TargetWeights::Counted::Forms));
//   RETURN_IF_FAILED(texts.CountTotals(terms));
//   RETURN_IF_FAILED(weights.Count(texts, terms, TargetWeights::Counted::Roots));
//   RETURN_IF_FAILED(weights.Weigh(terms));
#pragma once

#include <cstdint>
#include <vector>

#include "engines/texts/parsed_texts.h"
#include "sparse/sparse_matrix.h"

namespace zolt {

// All functions are collective.
class TargetWeights {
 public:
  enum class Counted { Forms, Roots };  // terms that have a root other than themselves, and roots

  explicit TargetWeights(RequestContext& request) : ccx(request) {}

  Status FindLevels(const qjVar& target);
  // Counts the texts of each level that contain these terms.
  Status Count(const ParsedTexts& texts, const Terms& terms, Counted which);
  Status Weigh(Terms& terms);

 private:
  using Entry = SparseEntry<std::uint32_t>;  // term, level and number of texts

  RequestContext& ccx;
  std::vector<std::uint32_t> levels;       // of the texts of this process; kNone for missing values
  std::vector<std::uint64_t> levelCounts;  // texts of all processes
  std::vector<std::vector<Entry>> found;   // by process
};

}  // namespace zolt
