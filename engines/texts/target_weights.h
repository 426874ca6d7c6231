// Weighs terms by how much they tell of another column: those that stand mostly in texts of one of its levels
// tell most.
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
#include "groups/sparse_matrix.h"

namespace zolt {

// All functions are collective.
class TargetWeights {
 public:
  enum class Counted { Forms, Roots };  // which count as others, and the others

  explicit TargetWeights(RequestContext& request) : ccx(request) {}

  Status FindLevels(const qjVar& target);
  // In how many texts of each level these terms are.
  Status Count(const ParsedTexts& texts, const Terms& terms, Counted which);
  Status Weigh(Terms& terms);

 private:
  using Entry = SparseEntry<std::uint32_t>;  // a term, a level, a number of texts

  RequestContext& ccx;
  std::vector<std::uint32_t> levels;       // of the texts here; kNone where the value is missing
  std::vector<std::uint64_t> levelCounts;  // texts of all processes
  std::vector<std::vector<Entry>> found;   // in all processes
};

}  // namespace zolt
