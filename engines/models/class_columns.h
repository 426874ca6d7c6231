// The columns that effects with class variables have in the design of a model: in each group one for each
// combination of levels that its rows have. They stand in the order of the levels.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <unordered_map>
#include <vector>

#include "engines/models/cell_origins.h"
#include "numeric/linear/least_squares.h"

namespace zolt {

// What tells groups apart, as clients get it: the texts of a group's first keys, each ended by a NUL.
std::string GroupText(const GroupKeys& keys, std::uint32_t group, std::size_t columns);

class ClassColumns {
 public:
  struct Effect {
    std::size_t number;  // in the model
    // By the groups of the request, then by the class variables of the effect.
    std::vector<KeyColumn> keys;
    std::vector<LevelOrder> orders;
    GroupKeys cells;
    CellRanges ranges;                    // until the origins are known
    std::vector<std::uint32_t> order{};   // of the cells
    std::vector<std::int32_t> columns{};  // of the cells, from the first one of their group on
  };
  struct Cells {
    std::size_t first = 0;  // in the order
    ColumnRange columns{};
  };

  // Reads the rows that a request sees, if there are class variables. Collective.
  Status Find(RequestContext& ccx, const ModelDesign& design, bool wantsOrigins);

  const std::vector<Effect>& Effects() const { return effects; }
  const std::vector<CellOrigins>& Origins() const { return origins; }
  // Whether an effect is known to have one value in each cell of a class.
  bool IsFixedByLevels(std::size_t effect) const { return std::ranges::count(fixed, effect) > 0; }
  // Whether there is an intercept from which nothing is taken off.
  bool HasOnes(const ModelDesign& design) const;
  // Of the response and the effects without class variables: whether the intercept can make up for a value
  // that is taken off them, beside these.
  std::vector<bool> MayShift(const ModelDesign& design) const;
  std::int32_t MostColumns() const { return most; }  // that a group has
  // Of each effect in one group, by its GroupText. Null for a group without rows in the fit.
  const std::vector<Cells>* Of(const std::string& group) const;
  // Of a class variable of the design, in their order. All effects with the variable know the same ones.
  std::vector<std::string_view> LevelsOf(const ModelDesign& design, std::int32_t classVariable) const;

  // For MergeObjects and ShareObject.
  void Save(std::vector<std::byte>& bytes) const;
  Status Merge(std::span<const std::byte> bytes);

 private:
  Status FindHere(RequestContext& ccx, const ModelDesign& design);
  void Arrange(const ModelDesign& design);

  std::vector<Effect> effects;
  std::vector<CellOrigins> origins;
  std::vector<std::size_t> fixed;  // effects
  std::int32_t most = 0;
  std::unordered_map<std::string, std::vector<Cells>> groups;
};

}  // namespace zolt
