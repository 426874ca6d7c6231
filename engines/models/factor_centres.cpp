/*
 * Finds centres for the factors of products and works out which other columns make up for them.
 * FindCentres scans the rows, collects RunningMoments by group and variable, rounds the means to
 * centres and broadcasts them; the design gets a FactorCentres only if some variable is far from
 * 0. The constructor chooses the factors to centre in each effect by looking for the effects that
 * remain without them. Shifts later combines these choices with the centres from InGroup, and both
 * must agree on the layout: one block of all continuous variables for each level.
 */
#include "engines/models/factor_centres.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <optional>

#include "engines/models/class_columns.h"
#include "engines/models/reader_pool.h"
#include "engines/models/row_values.h"
#include "groups/scan_groups.h"
#include "groups/serialization.h"
#include "scan/merge_objects.h"

namespace zolt {
namespace {

// Mean and variance by Welford's method, which is precise far from 0.
struct RunningMoments {
  double count = 0, mean = 0, squares = 0;  // about the mean

  // The second difference uses the new mean, so the order of the lines matters. After 2, the value
  // 4 moves the mean to 3 and adds 2 * (4 - 3) = 2 to the squares.
  void Add(double value) {
    const double difference = value - mean;
    mean += difference / ++count;
    squares += difference * (value - mean);
  }
  void Merge(const RunningMoments& other) {
    // Without this, merging two empty states would divide 0 by 0 and make the mean NaN.
    if (other.count == 0) return;
    const double all = count + other.count, difference = other.mean - mean;
    // Uses the old count and mean, so it must precede their updates. Count 2, mean 3, squares 2
    // merged with the single value 6 gives squares 2 + 9 * 2 / 3 = 8 and mean 4, as for 2, 4 and 6
    // together.
    squares += other.squares + difference * difference * (count * other.count / all);
    mean += difference * (other.count / all);
    count = all;
  }

  // NaN if there were no values; the callers compare so that NaN counts as no spread.
  double Deviation() const { return std::sqrt(squares / count); }
  // The mean, rounded so that typical program constants are exact.
  double Centre() const {
    constexpr double kMostDigits = 10;
    const double deviation = Deviation();
    // Without a usable spread there is nothing to round to, so the mean itself is taken, or 0 if
    // it isn't finite.
    if (!(deviation > 0) || !std::isfinite(deviation)) return std::isfinite(mean) ? mean : 0;
    // Rounds to the leading digit of the deviation, but keeps at most 10 digits of the mean. Mean
    // 2003.7 with deviation 5.8 gives 2004; mean 5.1234 with deviation 0.03 gives 5.12.
    const double place = std::floor(std::log10(deviation)),
                 last = std::floor(std::log10(std::abs(mean))) + 1 - kMostDigits;
    const double digits = -std::max(place, last), unit = std::pow(10, std::abs(digits));
    // For decimals this divides by a whole power of ten, because a factor such as 0.01 has no
    // exact binary value and would add an error.
    return digits > 0 ? std::round(mean * unit) / unit : std::round(mean / unit) * unit;
  }
  // Whether powers up to this one are nearly collinear with lower ones.
  bool IsFar(std::size_t power) const {
    constexpr double kManyDigits = 100, kOfRounding = 1e-14;
    const double deviation = Deviation(), distance = std::abs(mean);
    // With mean 2000 and deviation 10, a square gives 200 > 100 and is far. With deviation 30 it
    // gives about 67 and isn't, but a cube gives about 4444 and is. The first condition excludes
    // constants, whose deviation is 0 or only rounding error, and so also a division by 0.
    return deviation > kOfRounding * distance &&
           std::pow(distance / deviation, static_cast<double>(power) - 1) > kManyDigits;
  }
};

// For the continuous variables of a design in one group.
struct GroupMoments {
  // By index of the continuous variable. Empty until the group has a usable value.
  std::vector<RunningMoments> variables;

  void Merge(const GroupMoments& other) {
    variables.resize(std::max(variables.size(), other.variables.size()));
    for (std::size_t i = 0; i < other.variables.size(); ++i) variables[i].Merge(other.variables[i]);
  }
  void Save(std::vector<std::byte>& bytes) const { Append(bytes, variables); }
  Status Merge(std::span<const std::byte> bytes) {
    GroupMoments other;
    if (!TakeValue(bytes, other.variables)) return ZOLT_E_INVALID_OPTION;
    Merge(other);
    return {};
  }
};

// For each variable, the number of factors of the largest product with it.
std::vector<std::size_t> PowersOf(const ModelDesign& design) {
  // A variable that is in no product keeps 1. For x * x * z both x and z get 3, as all factors
  // count and not just the repeated ones.
  std::vector<std::size_t> powers(design.effects.ContVars().size(), 1);
  for (const auto& effect : design.effects.Effects()) {
    for (const std::int32_t variable : effect->contIndex) {
      std::size_t& power = powers[static_cast<std::size_t>(variable)];
      power = std::max(power, effect->contIndex.size());
    }
  }
  return powers;
}

class MomentsPerGroup : public StatePerGroup<GroupMoments> {
 public:
  using Readers = std::shared_ptr<ReaderPool<RowValues>>;

  explicit MomentsPerGroup(Readers itsReaders = {}, std::vector<std::size_t> itsPowers = {})
      : readers(std::move(itsReaders)), powers(std::move(itsPowers)) {}

  // Shares the pool of readers but starts without any moments.
  MomentsPerGroup Fresh() const { return MomentsPerGroup(readers, powers); }
  void Add(const SelectedRows& rows, const std::uint32_t* groups) {
    readers->WithReader([&](RowValues& values) {
      values.Read(rows);
      for (std::size_t variable = 0; variable < powers.size(); ++variable) {
        // Variables outside products are never centred, so their moments stay empty, which later
        // gives centre 0 and not far.
        if (powers[variable] > 1) AddVariable(values, variable, groups);
      }
    });
  }

 private:
  void AddVariable(const RowValues& values, std::size_t variable, const std::uint32_t* groups) {
    const RowValues::Numbers& numbers = values.Continuous(variable);
    for (std::size_t row = 0; row < values.Size(); ++row) {
      // A missing value leaves out the row for this variable only. Rows count once here, whatever
      // their weight or frequency.
      if (groups[row] == kNoGroup || values.flags[row] != 0 || IsMissing(numbers[row])) continue;
      std::vector<RunningMoments>& spreads = (*this)[groups[row]].variables;
      if (spreads.empty()) spreads.resize(powers.size());
      spreads[variable].Add(numbers[row]);
    }
  }

  Readers readers;
  std::vector<std::size_t> powers;
};

// Finds the effect with these classes and the factors of `effect` except those in `without`.
std::optional<std::size_t> FindEffectWithout(const ModelDesign& design,
                                             const std::vector<std::int32_t>& classes,
                                             const ModelEffect& effect, std::uint32_t without) {
  // Bit i of `without` drops the factor at position i: for x * x * z, binary 011 leaves z. If all
  // are dropped, the effect sought has only the classes, or nothing at all.
  std::vector<std::int32_t> factors;
  for (std::size_t i = 0; i < effect.contIndex.size(); ++i) {
    if (!(without >> i & 1)) factors.push_back(effect.contIndex[i]);
  }
  const auto& all = design.effects.Effects();
  for (std::size_t i = 0; i < design.indicators; ++i) {
    // The factors can be in another order, so x * z also matches z * x, but the classes must have
    // the same order.
    if (all[i]->classIndex == classes && std::ranges::is_permutation(all[i]->contIndex, factors)) return i;
  }
  return std::nullopt;
}

// Finds a class for whose levels the model has all parts of its products. Returns nothing if there is none.
std::vector<std::int32_t> ClassesOfProducts(const ModelDesign& design) {
  constexpr std::size_t kMostFactors = 8;
  const auto& all = design.effects.Effects();
  for (const auto& each : all) {
    const std::vector<std::int32_t>& classes = each->classIndex;
    const auto fits = [&](const auto& effect) {
      const std::size_t count = effect->contIndex.size();
      if (count < 2) return true;
      bool hasAll = count <= kMostFactors && (effect->classIndex.empty() || effect->classIndex == classes);
      // Tries each nonempty set of factors to drop. For x * x and a class c, the model needs c * x
      // and c itself. The limit on factors bounds this at 255 searches for an effect.
      for (std::uint32_t without = 1; hasAll && without < 1u << count; ++without) {
        hasAll = FindEffectWithout(design, classes, *effect, without).has_value();
      }
      return hasAll;
    };
    // One list of classes must fit all effects, since the scan can group the rows by only one list
    // of levels.
    if (!classes.empty() && !design.usesMissing && std::ranges::all_of(all, fits)) return classes;
  }
  return {};
}

}  // namespace

// Keys and centres of a group alternate, in the order of the group numbers. Merge reads them in
// the same order, so that the index in ofGroups remains the number of the group.
void FactorCentres::Found::Save(std::vector<std::byte>& bytes) const {
  Append(bytes, isFar);
  for (std::uint32_t group = 0; group < ofGroups.size(); ++group) {
    groups.Save(group, bytes);
    Append(bytes, ofGroups[group]);
  }
}

Status FactorCentres::Found::Merge(std::span<const std::byte> bytes) {
  if (!TakeValue(bytes, isFar)) return ZOLT_E_INVALID_OPTION;
  while (!bytes.empty()) {
    if (groups.Load(bytes) == kNoGroup || !TakeValue(bytes, ofGroups.emplace_back()))
      return ZOLT_E_INVALID_OPTION;
  }
  return {};
}

// `found` must be set first, as FindProduct reads its classes and flags. Effects from
// design.indicators on get an empty product, so their factors aren't centred.
FactorCentres::FactorCentres(const ModelDesign& design, Found itsCentres) : found(std::move(itsCentres)) {
  for (std::uint32_t group = 0; group < found.ofGroups.size(); ++group) {
    places.emplace(GroupText(found.groups, group, found.groups.ColumnCount()), group);
  }
  const auto& all = design.effects.Effects();
  const auto isOfLevels = [this](const auto& effect) {
    return effect->classIndex == found.along && effect->contIndex.empty();
  };
  levels = static_cast<std::size_t>(std::ranges::find_if(all, isOfLevels) - all.begin());
  for (std::size_t i = 0; i < all.size(); ++i) {
    products.push_back(i < design.indicators ? FindProduct(design, i) : Product());
  }
}

// Empty if the group has no centres. With centres by level, the result has the blocks of the
// levels one after another, in the order of their columns.
std::vector<double> FactorCentres::InGroup(const ClassColumns& classes, const std::string& group) const {
  std::vector<double> centres;
  const auto add = [&](const std::string& text) {
    const auto place = places.find(text);
    if (place == places.end()) return;
    const std::vector<double>& its = found.ofGroups[place->second];
    centres.insert(centres.end(), its.begin(), its.end());
  };
  if (found.along.empty()) return add(group), centres;
  const std::vector<ClassColumns::Cells>* const cells = classes.Of(group);
  for (std::size_t i = 0; cells && i < classes.Effects().size() && centres.empty(); ++i) {
    const ClassColumns::Effect& effect = classes.Effects()[i];
    if (effect.number != levels) continue;
    for (std::int32_t k = 0; k < (*cells)[i].columns.count; ++k) {
      // The order maps a column to its cell, whose text has the keys of the group and of the
      // level, like the keys in `places`.
      const std::uint32_t cell = effect.order[(*cells)[i].first + static_cast<std::size_t>(k)];
      add(GroupText(effect.cells, cell, effect.keys.size()));
    }
  }
  return centres;
}

FactorCentres::Product FactorCentres::FindProduct(const ModelDesign& design, std::size_t number) const {
  constexpr std::size_t kMostFactors = 12;
  const ModelEffect& effect = *design.effects.Effects()[number];
  const std::vector<std::int32_t>& factors = effect.contIndex;
  Product product{.isCentred = std::vector<char>(factors.size())};
  const auto isFar = [this](std::int32_t factor) { return found.isFar[static_cast<std::size_t>(factor)]; };
  // With several variables each can be missing by itself, and the mean of the product is imputed.
  const bool areOne = std::ranges::count(factors, factors.empty() ? 0 : factors[0]) == std::ssize(factors);
  if (factors.size() > kMostFactors || std::ranges::none_of(factors, isFar)) return product;
  const bool isOfLevels = effect.classIndex.empty() || effect.classIndex == found.along;
  if (!found.along.empty() && !isOfLevels) return product;
  // If levels have centres, even an effect without classes needs bases by level, because what it
  // lost differs between levels.
  const std::vector<std::int32_t>& classes = found.along.empty() ? effect.classIndex : found.along;
  std::uint32_t centred = 0;
  for (std::size_t i = 0; i < factors.size() && (areOne || !design.usesMissing); ++i) {
    if (!isFar(factors[i])) continue;
    // The effects without this factor and without any of the factors centred before.
    std::vector<Product::Base> bases;
    bool hasAll = true;
    // Runs through all subsets of the factors centred so far, down to the empty one; going on
    // after 0 would start again. For x * x, the first factor needs x. The second needs the effect
    // without both factors and again x, since (x - a) * (x - a) also contains a * a.
    for (std::uint32_t others = centred; hasAll; others = (others - 1) & centred) {
      const std::uint32_t without = others | 1u << i;
      const std::optional<std::size_t> base = FindEffectWithout(design, classes, effect, without);
      hasAll = base.has_value();
      if (base) bases.push_back({*base, without});
      if (others == 0) break;
    }
    // A factor that lacks a base stays as it is, and the others can still be centred: without an
    // intercept, x * x becomes (x - a) * x.
    if (!hasAll) continue;
    centred |= 1u << i;
    product.isCentred[i] = true;
    product.bases.insert(product.bases.end(), bases.begin(), bases.end());
  }
  // Subtracting the product of the centres is the last resort. It needs just one base, the effect
  // without any of the factors.
  if (centred != 0 || factors.size() < 2) return product;
  const std::uint32_t all = (1u << factors.size()) - 1;
  if (const std::optional<std::size_t> base = FindEffectWithout(design, classes, effect, all)) {
    product.isWhole = true;
    product.bases.push_back({*base, all});
  }
  return product;
}

// Both arguments are numbers of effects in the design.
bool FactorCentres::Supports(std::size_t effect, std::size_t other) const {
  return std::ranges::count(products[other].bases, effect, &Product::Base::effect) > 0;
}

// (x - a) * (y - b) lacks a * y and b * x, and has a * b in addition.
std::vector<ColumnShift> FactorCentres::Shifts(const ModelDesign& design,
                                               std::span<const ColumnRange> effects,
                                               std::span<const double> centres) const {
  // `effects` has the columns of each effect by its number, and `centres` comes from InGroup; if
  // that is empty, nothing was shifted.
  std::vector<ColumnShift> shifts;
  const std::size_t variables = design.effects.ContVars().size();
  for (std::size_t i = 0; i < products.size() && !centres.empty(); ++i) {
    const std::vector<std::int32_t>& factors = design.effects.Effects()[i]->contIndex;
    for (const auto& [base, without] : products[i].bases) {
      for (std::int32_t level = 0; level < effects[base].count; ++level) {
        // Centres by group serve all levels of the base. Centres by level have a block for each,
        // found by the position of the level.
        const std::size_t first = found.along.empty() ? 0 : static_cast<std::size_t>(level) * variables;
        // The sign follows from multiplying out: x * y - (x - 3) * (y - 4) is 3 * y + 4 * x - 12,
        // so one factor left out gives plus and two give minus. A whole product lost just a * b,
        // so it is always plus.
        double size = products[i].isWhole || std::popcount(without) % 2 == 1 ? 1 : -1;
        for (std::size_t k = 0; k < factors.size(); ++k) {
          if (without >> k & 1) size *= centres[first + static_cast<std::size_t>(factors[k])];
        }
        // An effect with a single column meets the base of every level, each with the size from
        // the centres of that level.
        const std::int32_t column = effects[i].first + (effects[i].count > 1 ? level : 0);
        if (size != 0) shifts.push_back({column, effects[base].first + level, size});
      }
    }
  }
  return shifts;
}

Status FindCentres(RequestContext& ccx, ModelDesign& design) {
  const std::vector<std::size_t> powers = PowersOf(design);
  // Without products the rows needn't be scanned.
  if (std::ranges::all_of(powers, [](std::size_t power) { return power < 2; })) return {};
  const std::vector<std::int32_t> along = ClassesOfProducts(design);
  const auto readers =
      std::make_shared<ReaderPool<RowValues>>([&] { return std::make_unique<RowValues>(design); });
  GroupBy& groups = design.groups;
  // The levels become further group columns for this scan only.
  for (const std::int32_t index : along) {
    const auto place = static_cast<std::size_t>(index);
    groups.columns.push_back(design.classes.columns[place]);
    groups.keys.push_back(design.classes.keys[place]);
    groups.orders.push_back(design.classes.orders[place]);
  }
  Groups<MomentsPerGroup> spreads;
  const Status status =
      ScanGroups(ccx, design.rows, groups, MomentsPerGroup(readers, powers), spreads, GroupsAt::General);
  FactorCentres::Found found{
      .groups = GroupKeys(groups.keys), .along = along, .isFar = std::vector<char>(powers.size())};
  // Copied while the levels are still included, because sorting the groups below needs their
  // orders too.
  const std::vector<LevelOrder> orders = groups.orders;
  // Comes before the status is checked, so that the design gets its own groups back even if the
  // scan fails.
  for (std::size_t i = 0; i < along.size(); ++i) groups.RemoveLast();
  RETURN_IF_FAILED(status);
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    for (const GroupPlace group : OrderGroups(spreads, orders)) {
      (void)found.groups.Take(spreads.Keys(group), group.number);
      // Added in the same order as the keys above, which ties each index to its group. Variables
      // without moments keep 0.
      std::vector<double>& centres = found.ofGroups.emplace_back(powers.size());
      const std::vector<RunningMoments>& its = spreads[group].variables;
      for (std::size_t i = 0; i < its.size(); ++i) {
        centres[i] = its[i].Centre();
        // One group in which a variable is far is enough to centre it in all groups, so that the
        // effects have the same form everywhere.
        found.isFar[i] |= its[i].IsFar(powers[i]);
      }
    }
    return Status();
  }));
  // Comes before the decision below, so that all processes take it from the same flags and
  // centres.
  RETURN_IF_FAILED(BroadcastObject(ccx.Grid(), found));
  if (std::ranges::any_of(found.isFar, [](char isFar) { return isFar; }))
    design.centres = std::make_shared<FactorCentres>(design, std::move(found));
  return {};
}

}  // namespace zolt
