// The design columns of effects with class variables: in each group, one for each combination of levels that
// occurs in its rows, ordered by level.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <unordered_map>
#include <vector>

#include "engines/models/cell_origins.h"
#include "numeric/linear/least_squares.h"

namespace zolt {

// The group's keys as clients get them: the texts of its first `columns` keys, each terminated by a NUL.
std::string GroupText(const GroupKeys& keys, std::uint32_t group, std::size_t columns);

class ClassColumns {
 public:
  // An effect with class variables, and its cells: the combinations of levels that occur.
  struct Effect {
    std::size_t number;  // number in the model
    // The keys of the request's groups, followed by the class variables of the effect.
    std::vector<KeyColumn> keys;
    std::vector<LevelOrder> orders;
    GroupKeys cells;
    CellRanges ranges;                    // cleared once the origins are known
    std::vector<std::uint32_t> order{};   // of the cells
    std::vector<std::int32_t> columns{};  // of the cells, counted from the first column of their group
  };
  // The cells of an effect in one group.
  struct Cells {
    std::size_t first = 0;  // position in `order`
    ColumnRange columns{};
  };

  // Reads the rows that a request sees, if there are class variables. Collective.
  Status Find(RequestContext& ccx, const ModelDesign& design, bool wantsOrigins);

  const std::vector<Effect>& Effects() const { return effects; }
  const std::vector<CellOrigins>& Origins() const { return origins; }
  // Whether the effect is known to be constant within each cell of a class.
  bool IsFixedByLevels(std::size_t effect) const { return std::ranges::count(fixed, effect) > 0; }
  // Whether the model has an intercept column without origins.
  bool HasOnes(const ModelDesign& design) const;
  // For the response and the effects without class variables: whether the intercept can compensate for a
  // constant that is subtracted from them.
  std::vector<bool> MayShift(const ModelDesign& design) const;
  std::int32_t MostColumns() const { return most; }  // of any group
  // Returns the cells of each effect in a group, given its GroupText, or null for a group without rows in the
  // fit.
  const std::vector<Cells>* Of(const std::string& group) const;
  // The sorted levels of a class variable of the design. All effects with the variable have the same ones.
  std::vector<std::string_view> LevelsOf(const ModelDesign& design, std::int32_t classVariable) const;

  // Serialization for MergeObjects and BroadcastObject.
  void Save(std::vector<std::byte>& bytes) const;
  Status Merge(std::span<const std::byte> bytes);

 private:
  Status FindHere(RequestContext& ccx, const ModelDesign& design);
  void Arrange(const ModelDesign& design);

  std::vector<Effect> effects;
  std::vector<CellOrigins> origins;
  std::vector<std::size_t> fixed;  // effects that are constant within cells
  std::int32_t most = 0;
  std::unordered_map<std::string, std::vector<Cells>> groups;
};

}  // namespace zolt
