#include "engines/models/cell_origins.h"

#include <algorithm>
#include <cmath>
#include <map>

namespace zolt {
namespace {

// Relative to the range within cells; sums of squares lose twice as many digits.
constexpr double kFarApart = 1e3;
constexpr double kSimilarToLevels = 4e3;  // hard to distinguish from levels for a sweep without origins
constexpr double kMereRounding = 1e-14;

const ModelEffect& EffectOf(const ModelDesign& design, std::size_t effect) {
  return *design.effects.Effects()[effect];
}

// Prefers an effect with indicator columns. Otherwise an effect of other numbers far from 0 is nearly
// equivalent, unless the design must distinguish it from the levels of another class.
bool IsBase(const ModelDesign& design, std::size_t effect) {
  const auto& all = design.effects.Effects();
  const auto hasItsClasses = [&](const auto& other) { return other->classIndex == all[effect]->classIndex; };
  const auto isLevels = [&](const auto& other) { return hasItsClasses(other) && other->contIndex.empty(); };
  const auto isNoOther = [&](const auto& other) { return hasItsClasses(other) || other->classIndex.empty(); };
  auto base = std::ranges::find_if(all, isLevels);
  if (base == all.end() && !design.usesMissing && std::ranges::all_of(all, isNoOther)) {
    base = std::ranges::find_if(all, hasItsClasses);
  }
  return base - all.begin() == static_cast<std::ptrdiff_t>(effect);
}

// Whether the variation exceeds rounding errors.
bool Vary(const NumberRange& range) {
  return range.IsKnown() && range.Width() > kMereRounding * std::abs(range.low);
}
bool IsFar(const NumberRange& range, double times) {
  return range.IsKnown() && std::abs(range.low) > times * range.Width();
}

// The ranges of a variable in the cells of one group.
struct RangesInGroup {
  const CellRanges& ranges;
  std::span<const std::uint32_t> cells;
  std::size_t place;

  const NumberRange& In(std::uint32_t cell) const { return ranges.Of(cell)[place]; }

  // The smallest value by magnitude: subtracting it doesn't increase rounding errors.
  double NearestToZero() const {
    double nearest = std::numeric_limits<double>::infinity();
    for (const std::uint32_t cell : cells) {
      if (In(cell).IsKnown() && std::abs(In(cell).low) < std::abs(nearest)) nearest = In(cell).low;
    }
    return std::isfinite(nearest) ? nearest : 0;
  }
  // The distance of the farthest cell from `origin`, relative to the widest cell. 0 if the variable is
  // constant in each cell.
  double DistanceFrom(double origin) const {
    double distance = 0, width = 0;
    for (const std::uint32_t cell : cells) {
      if (In(cell).IsKnown()) distance = std::max(distance, std::abs(In(cell).low - origin));
      if (Vary(In(cell))) width = std::max(width, In(cell).Width());
    }
    return width > 0 ? distance / width : 0;
  }
};

// Finds the origins along one class effect: the values to subtract from the variables in each of its cells,
// so that sums of squares don't lose the variation within cells.
class OriginFinder {
 public:
  OriginFinder(const ModelDesign& itsDesign, const RangesOfEffect& itsBase, std::size_t itsAlong)
      : design(itsDesign), base(itsBase), along(itsAlong), variables(base.ranges->Variables()) {
    for (const auto& group : base.groups) cellCount += group.size();
  }

  // Origins with the relative distance of their cells. Variables that need no origins are omitted.
  using Found = std::vector<std::pair<CellOrigins, double>>;
  Found Run() const {
    return EffectOf(design, base.effect).contIndex.empty() ? AlongLevels() : AlongSlopes();
  }

 private:
  CellOrigins NoOrigins(std::int32_t its) const { return {its, along, std::vector<CellOrigin>(cellCount)}; }
  bool IsPlain(std::int32_t its) const {
    return its == kResponse || EffectOf(design, static_cast<std::size_t>(its)).classIndex.empty();
  }

  // The distance up to which a variable needs no origins. If the model has slopes of the variable by class,
  // their sum equals the variable.
  double NearFor(std::int32_t its) const {
    if (its == kResponse) return kFarApart;
    double near = kFarApart;
    for (std::size_t i = 0; i < design.indicators; ++i) {
      const ModelEffect& slopes = EffectOf(design, i);
      if (slopes.classIndex.empty() ||
          slopes.contIndex != EffectOf(design, static_cast<std::size_t>(its)).contIndex)
        continue;
      const bool areOfBase = slopes.classIndex == EffectOf(design, base.effect).classIndex;
      // Unless the variable loses the same origins as these slopes, rounding gives levels a share in that
      // sum, and tests of the levels would consider them not estimable.
      if (areOfBase && i > base.effect) return 1;
      // These slopes keep the origins and would explain a level before its turn.
      if (!areOfBase && i < base.effect) near = kSimilarToLevels;
    }
    return near;
  }

  Found AlongLevels() const {
    Found found;
    for (std::size_t place = 0; place < variables.size(); ++place) {
      if (!IsPlain(variables[place])) {
        found.emplace_back(OfOwnCells(place), 0);
        continue;
      }
      CellOrigins origins{variables[place], along, {}};
      const double near = NearFor(variables[place]);
      double farthest = 0;
      for (const auto& cells : base.groups) {
        const RangesInGroup its{*base.ranges, cells, place};
        const double flat = design.hasIntercept ? its.NearestToZero() : 0, distance = its.DistanceFrom(flat);
        if (!(distance > near)) continue;
        farthest = std::max(farthest, distance);
        origins.ofCells.resize(cellCount);
        for (const std::uint32_t cell : cells) {
          origins.ofCells[cell] = {flat, its.In(cell).IsKnown() ? its.In(cell).low - flat : 0};
        }
      }
      if (farthest > 0) found.emplace_back(std::move(origins), farthest);
    }
    return found;
  }

  // For variables with a column for each cell. If these come before the levels and a variable is constant
  // within a cell, its slope is to be estimated instead of the level.
  CellOrigins OfOwnCells(std::size_t place) const {
    CellOrigins origins = NoOrigins(variables[place]);
    const bool isBehind = static_cast<std::size_t>(variables[place]) > base.effect;
    for (std::uint32_t cell = 0; cell < cellCount; ++cell) {
      const NumberRange& its = base.ranges->Of(cell)[place];
      // Means have rounding errors.
      const bool isConstant = isBehind && its.Width() == 0 && !design.usesMissing;
      const bool isWorthIt = Vary(its) && (isBehind || IsFar(its, kFarApart));
      if (isConstant || isWorthIt) origins.ofCells[cell].share = its.low;
    }
    return origins;
  }

  // The intercept is shifted along the slopes, too, so nothing else can be shifted along the intercept.
  Found AlongSlopes() const {
    const auto own = static_cast<std::size_t>(std::ranges::find(variables, base.effect) - variables.begin());
    Found found;
    bool isAnyFar = false;
    for (std::size_t place = 0; place < variables.size(); ++place) {
      if (place != own) found.emplace_back(NoOrigins(variables[place]), 0);
    }
    if (design.hasIntercept) found.emplace_back(NoOrigins(0), 0);
    for (const auto& cells : base.groups) {
      const RangesInGroup slopes{*base.ranges, cells, own};
      const bool isFar = std::ranges::any_of(
          cells, [&](std::uint32_t cell) { return Vary(slopes.In(cell)) && IsFar(slopes.In(cell), 1e4); });
      isAnyFar |= isFar;
      for (auto& [origins, distance] : found) FindAlongSlopes(slopes, isFar, origins);
    }
    return isAnyFar ? found : Found();
  }

  // Cells near 0 can't compensate for anything: they determine the value for the intercept.
  void FindAlongSlopes(const RangesInGroup& slopes, bool isFar, CellOrigins& origins) const {
    const auto place = std::ranges::find(variables, origins.variable) - variables.begin();
    const RangesInGroup its{slopes.ranges, slopes.cells, static_cast<std::size_t>(place)};
    const bool isIntercept = place == std::ssize(variables);
    const bool areTheSame = origins.variable != kResponse &&
                            EffectOf(design, static_cast<std::size_t>(origins.variable)).contIndex ==
                                EffectOf(design, base.effect).contIndex;
    const auto isLevel = [&](std::uint32_t cell) { return isFar && IsFar(slopes.In(cell), 100); };
    const auto lowIn = [&](std::uint32_t cell) {
      return isIntercept ? 1 : its.In(cell).IsKnown() ? its.In(cell).low : 0;
    };
    const auto near = std::ranges::find_if_not(its.cells, isLevel);
    const bool hasFlat = design.hasIntercept && !isIntercept && IsPlain(origins.variable);
    const double flat = hasFlat && near != its.cells.end() ? lowIn(*near) : 0;
    for (const std::uint32_t cell : its.cells) {
      const double share = isLevel(cell) ? (lowIn(cell) - flat) / slopes.In(cell).low : 0;
      origins.ofCells[cell] = isFar && areTheSame ? CellOrigin{0, 1} : CellOrigin{flat, share};
    }
  }

  const ModelDesign& design;
  const RangesOfEffect& base;
  const std::size_t along;
  const std::span<const std::int32_t> variables;
  std::size_t cellCount = 0;
};

}  // namespace

CellRanges::CellRanges(const ModelDesign& design, std::size_t effect) {
  if (!IsBase(design, effect)) return;
  if (design.IsLinear()) variables.push_back(kResponse);
  for (std::size_t i = 0; i < design.indicators; ++i) {
    const ModelEffect& its = EffectOf(design, i);
    const bool fits = its.classIndex.empty() || its.classIndex == EffectOf(design, effect).classIndex;
    if (fits && !its.contIndex.empty()) variables.push_back(static_cast<std::int32_t>(i));
  }
}

void CellRanges::Add(const RowValues& values, std::span<const std::uint16_t> rows,
                     const std::uint32_t* cells) {
  if (variables.empty()) return;
  std::array<std::uint16_t, SelectedRows::kMost> fitted;  // excludes validation rows
  std::array<NumberRange*, SelectedRows::kMost> ofRows;
  std::size_t count = 0;
  for (std::size_t i = 0; i < rows.size(); ++i) {
    if (cells[i] == kNoGroup || values.flags[rows[i]] != 0) continue;
    fitted[count] = rows[i];
    ofRows[count++] = &ranges[cells[i] * variables.size()];
  }
  RowValues::Numbers room;
  for (std::size_t place = 0; place < variables.size(); ++place) {
    const bool isResponse = variables[place] == kResponse;
    for (std::size_t i = 0; isResponse && i < values.Size(); ++i)
      room[i] = values.response[i] - values.offset[i];
    const auto& its = isResponse ? room : values.Product(static_cast<std::size_t>(variables[place]), room);
    for (std::size_t i = 0; i < count; ++i) {
      // Rarely true, and never for missing values.
      const double value = its[fitted[i]];
      NumberRange& range = ofRows[i][place];
      if (value < range.low || value > range.high) [[unlikely]]
        range.Merge({value, value});
    }
  }
}

void CellRanges::Merge(std::uint32_t cell, std::span<const NumberRange> other) {
  if (const std::size_t cells = cell + std::size_t{1}; cells * variables.size() > ranges.size()) Grow(cells);
  for (std::size_t i = 0; i < other.size(); ++i) ranges[cell * variables.size() + i].Merge(other[i]);
}

void CellRanges::ListFixed(std::vector<std::size_t>& effects) const {
  for (std::size_t place = 0; place < variables.size(); ++place) {
    bool isFixed = variables[place] != kResponse;
    for (std::size_t i = place; isFixed && i < ranges.size(); i += variables.size())
      isFixed = !(ranges[i].Width() > 0);
    if (isFixed) effects.push_back(static_cast<std::size_t>(variables[place]));
  }
}

std::vector<CellOrigins> FindOrigins(const ModelDesign& design,
                                     std::span<const RangesOfEffect> classEffects) {
  std::map<std::int32_t, std::pair<CellOrigins, double>> farthest;
  for (std::size_t i = 0; i < classEffects.size(); ++i) {
    if (classEffects[i].ranges->Variables().empty()) continue;
    for (auto& found : OriginFinder(design, classEffects[i], i).Run()) {
      const auto [its, isNew] = farthest.try_emplace(found.first.variable);
      if (isNew || found.second > its->second.second) its->second = std::move(found);
    }
  }
  std::vector<CellOrigins> all;
  for (auto& [variables, found] : farthest) all.push_back(std::move(found.first));
  return all;
}

}  // namespace zolt
