/*
 * Collects the combinations of class levels that occur in the rows and numbers them as design
 * columns. Find sets up a key table for each effect with class variables, scans the rows into one
 * CellSearch per thread, and merges these by key, first here and then across processes through
 * Save and Merge. After the broadcast, Arrange sorts the cells, assigns columns within each group
 * and derives the origins. The accessors read these results, so they need a finished Find.
 */
#include "engines/models/class_columns.h"

#include <algorithm>
#include <functional>
#include <map>
#include <utility>

#include "engines/models/row_values.h"
#include "groups/serialization.h"
#include "scan/merge_objects.h"
#include "scan/scan.h"

namespace zolt {
namespace {

// The cells that one thread has found.
class CellSearch {
 public:
  CellSearch(const ModelDesign& design, const std::vector<ClassColumns::Effect>& effects) : values(design) {
    for (const ClassColumns::Effect& effect : effects) {
      cells.emplace_back(effect.keys);
      ranges.push_back(effect.ranges);
    }
  }

  // Validation rows get cells, too, so their levels have columns, but CellRanges::Add leaves them
  // out of the ranges. `values` holds the whole batch, while `found` follows the positions in
  // `chosen`.
  Status Add(const SelectedRows& rows) {
    values.Read(rows);
    values.CheckClasses(rows);
    std::uint16_t chosen[SelectedRows::kMost], room[SelectedRows::kMost];
    std::size_t count = 0;
    for (std::uint16_t i = 0; i < rows.Size(); ++i) {
      // A dropped row's entry is overwritten by the next one: if row 0 is dropped and row 1 kept,
      // chosen[0] ends as 1.
      chosen[count] = i;
      count += (values.flags[i] & ~row_flag::validation) == 0;
    }
    const SelectedRows taken = count < rows.Size() ? rows.Choose({chosen, count}, room) : rows;
    std::uint32_t found[SelectedRows::kMost];
    for (std::size_t i = 0; i < cells.size(); ++i) {
      cells[i].Find(taken, found);
      // Find may have added cells, and Add takes pointers to their ranges, so these must exist
      // first.
      ranges[i].Grow(cells[i].Size());
      ranges[i].Add(values, {chosen, count}, found);
    }
    return {};
  }

  // By effect.
  std::vector<GroupKeys> cells;
  std::vector<CellRanges> ranges;

 private:
  RowValues values;
};

// Cells are merged by key afterwards, so each thread has a single search for all its rows.
struct CellPass {
  std::function<CellSearch&(const PoolThread&)> searchOf;
  CellSearch* search = nullptr;

  void Begin(const PoolThread& thread) { search = &searchOf(thread); }
  Status Add(const SelectedRows& rows) { return search->Add(rows); }
  void Merge(const CellPass&) {}
};

}  // namespace

std::string GroupText(const GroupKeys& keys, std::uint32_t group, std::size_t columns) {
  std::string text;
  // Without the terminators, the keys "a", "bc" and "ab", "c" would give the same text. Without
  // group keys the text is empty and all cells belong to one group.
  for (std::size_t i = 0; i < columns; ++i) (text += keys.Text(group, i)) += '\0';
  return text;
}

Status ClassColumns::Find(RequestContext& ccx, const ModelDesign& design, bool wantsOrigins) {
  const auto& all = design.effects.Effects();
  for (std::size_t i = 0; i < all.size(); ++i) {
    if (all[i]->classIndex.empty()) continue;
    // Group keys come first, so that sorting puts the cells of a group next to each other, as
    // Arrange requires.
    std::vector<KeyColumn> keys = design.groups.keys;
    std::vector<LevelOrder> orders = design.groups.orders;
    for (const std::int32_t index : all[i]->classIndex) {
      keys.push_back(design.classes.keys[static_cast<std::size_t>(index)]);
      orders.push_back(design.classes.orders[static_cast<std::size_t>(index)]);
    }
    // Effects are appended by ascending number, which the binary search in DesignRows::NumbersOf
    // needs.
    effects.push_back(
        {i, keys, orders, GroupKeys(keys), wantsOrigins ? CellRanges(design, i) : CellRanges()});
  }
  if (effects.empty()) return {};

  RETURN_IF_FAILED(Agreed(ccx, [&] { return FindHere(ccx, design); }));
  RETURN_IF_FAILED(MergeObjects(ccx.Grid(), *this));
  // The last rank holds the merged cells. The others drop theirs before the broadcast, since
  // leftover cells would keep their old numbers instead of following the saved order.
  if (ccx.Grid().Rank() + 1 < ccx.Grid().Size()) {
    for (Effect& effect : effects) effect.cells = GroupKeys(effect.keys), effect.ranges.Grow(0);
  }
  RETURN_IF_FAILED(BroadcastObject(ccx.Grid(), *this));
  return Agreed(ccx, [&] { return Arrange(design), Status(); });
}

Status ClassColumns::FindHere(RequestContext& ccx, const ModelDesign& design) {
  RowSource rows;
  RETURN_IF_FAILED(OpenVisibleRows(ccx, design.rows, rows));
  PerThread<CellSearch> searches(ccx.Threads());
  CellPass pass{
      [&](const PoolThread& thread) -> CellSearch& { return searches.Of(thread, design, effects); }};
  RETURN_IF_FAILED(ScanRows(ccx.Threads(), rows, pass));
  searches.ForEach([&](const CellSearch& search) {
    for (std::size_t i = 0; i < effects.size(); ++i) {
      const GroupKeys& found = search.cells[i];
      for (std::uint32_t cell = 0; cell < found.Size(); ++cell) {
        const bool isWanted = !design.groups.chosen || design.groups.chosen->Have(found, cell);
        // Threads number their cells independently. Take gives the cell's number in the merged
        // table, and the ranges are united under that.
        if (isWanted) effects[i].ranges.Merge(effects[i].cells.Take(found, cell), search.ranges[i].Of(cell));
      }
    }
  });
  return {};
}

// The number of ranges isn't written: Merge takes it from Variables(), so both sides need effects
// set up from the same design.
void ClassColumns::Save(std::vector<std::byte>& bytes) const {
  for (const Effect& effect : effects) {
    Append(bytes, std::uint64_t{effect.cells.Size()});
    for (std::uint32_t cell = 0; cell < effect.cells.Size(); ++cell) {
      effect.cells.Save(cell, bytes);
      for (const NumberRange& range : effect.ranges.Of(cell)) Append(bytes, range);
    }
  }
}

Status ClassColumns::Merge(std::span<const std::byte> bytes) {
  for (Effect& effect : effects) {
    std::uint64_t count;
    if (!TakeValue(bytes, count)) return ZOLT_E_INVALID_OPTION;
    std::vector<NumberRange> ranges(effect.ranges.Variables().size());
    const auto take = [&](NumberRange& range) { return TakeValue(bytes, range); };
    for (; count > 0; --count) {
      const std::uint32_t cell = effect.cells.Load(bytes);
      if (cell == kNoGroup || !std::ranges::all_of(ranges, take)) return ZOLT_E_INVALID_OPTION;
      effect.ranges.Merge(cell, ranges);
    }
  }
  return {};
}

// Starts a new entry whenever the group keys change along the sorted cells. Within a group, the
// columns of an effect follow those of the previous effect: 3 cells of the first and 2 of the
// second get columns 0 to 2 and 3 to 4, so `most` is at least 5.
void ClassColumns::Arrange(const ModelDesign& design) {
  const std::size_t by = design.groups.keys.size();
  std::vector<RangesOfEffect> ranges;
  for (std::size_t e = 0; e < effects.size(); ++e) {
    Effect& effect = effects[e];
    const GroupKeys* const partition = &effect.cells;
    for (const GroupPlace place : OrderGroups({&partition, 1}, effect.orders))
      effect.order.push_back(place.number);
    effect.columns.resize(effect.order.size());
    const auto isSameGroup = [&](std::uint32_t a, std::uint32_t b) {
      for (std::size_t i = 0; i < by; ++i) {
        if (effect.cells.Level(a, i) != effect.cells.Level(b, i)) return false;
      }
      return true;
    };
    std::vector<Cells>* group = nullptr;
    auto& ofGroups = ranges.emplace_back(RangesOfEffect{effect.number, &effect.ranges, {}}).groups;
    for (std::size_t i = 0; i < effect.order.size(); ++i) {
      const std::uint32_t cell = effect.order[i];
      if (!group || !isSameGroup(effect.order[i - 1], cell)) {
        group = &groups[GroupText(effect.cells, cell, by)];
        group->resize(effects.size());
        const ColumnRange before = e > 0 ? (*group)[e - 1].columns : ColumnRange();
        (*group)[e] = {i, {before.End(), 0}};
        ofGroups.emplace_back(&effect.order[i], 0);
      }
      ofGroups.back() = {ofGroups.back().data(), ofGroups.back().size() + 1};
      effect.columns[cell] = (*group)[e].columns.End();
      ++(*group)[e].columns.count;
      most = std::max(most, (*group)[e].columns.End());
    }
  }
  origins = FindOrigins(design, ranges);
  // FindOrigins reads the ranges through pointers, so they are released only after it. ListFixed
  // runs on the old value that exchange returns.
  for (Effect& effect : effects) std::exchange(effect.ranges, {}).ListFixed(fixed);
}

// Effect 0 is the intercept if the model has one. Once origins are subtracted from it, its column
// no longer consists of ones.
bool ClassColumns::HasOnes(const ModelDesign& design) const {
  const auto isIntercept = [](const CellOrigins& each) { return each.variable == 0; };
  return design.hasIntercept && std::ranges::none_of(origins, isIntercept);
}

// The response comes first, then the effects without class variables in model order. For an
// intercept, x, a class effect and z, the result is true, false, true, true, provided that HasOnes
// holds. Indicators of missing numbers get false.
std::vector<bool> ClassColumns::MayShift(const ModelDesign& design) const {
  const bool hasBase = HasOnes(design);
  std::vector<bool> may{hasBase};
  const auto& all = design.effects.Effects();
  for (std::size_t i = 0; i < all.size(); ++i) {
    if (all[i]->classVars.empty())
      may.push_back(hasBase && !all[i]->contVars.empty() && i < design.indicators);
  }
  return may;
}

const std::vector<ClassColumns::Cells>* ClassColumns::Of(const std::string& group) const {
  const auto found = groups.find(group);
  return found == groups.end() ? nullptr : &found->second;
}

std::vector<std::string_view> ClassColumns::LevelsOf(const ModelDesign& design,
                                                     std::int32_t classVariable) const {
  std::map<double, std::string_view> sorted;
  for (const Effect& effect : effects) {
    const std::vector<std::int32_t>& members = design.effects.Effects()[effect.number]->classIndex;
    const auto member = std::ranges::find(members, classVariable);
    if (member == members.end()) continue;
    const std::size_t column = design.groups.keys.size() + static_cast<std::size_t>(member - members.begin());
    const GroupKeys* const cells = &effect.cells;
    std::vector<GroupPlace> places;
    for (std::uint32_t cell = 0; cell < cells->Size(); ++cell) places.push_back({0, cell});
    // Cells that share a level share its rank, so the map keeps one text per level: two levels
    // crossed with two others have four cells, but two entries here.
    const std::vector<double> ranks = RankGroups({&cells, 1}, places, column, effect.orders[column]);
    for (std::uint32_t cell = 0; cell < cells->Size(); ++cell) {
      sorted.try_emplace(ranks[cell], cells->Text(cell, column));
    }
    break;
  }
  std::vector<std::string_view> texts;
  for (const auto& [rank, text] : sorted) texts.push_back(text);
  return texts;
}

}  // namespace zolt
