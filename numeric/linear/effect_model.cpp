/*
 * Builds the effects of a linear model and, in a final step, numbers their variables and
 * classifies the model. Effects hold plain pointers to variables, so these must outlive them.
 * Adding, extending and dropping come first; Finalize then settles the variable list, writes each
 * effect's indices into the shared lists and sets the type. AddToEffect and DropEffect do nothing
 * from then on.
 */
#include "numeric/linear/effect_model.h"

#include <algorithm>
#include <utility>

namespace zolt {
namespace {

bool IsClass(const qjVar* var) { return var->measure == 1; }

bool Has(const EffectVars& vars, const qjVar* var) { return std::ranges::find(vars, var) != vars.end(); }

bool HasAll(const EffectVars& vars, const EffectVars& others) {
  return std::ranges::all_of(others, [&](const qjVar* var) { return Has(vars, var); });
}

void AppendNew(EffectVars& vars, const qjVar* var) {
  if (!Has(vars, var)) vars.push_back(var);
}

// Splits the variables by measure but keeps their order within both lists, so the leading class
// variables stay in front.
void Place(ModelEffect& effect, std::span<const qjVar* const> vars, std::int32_t leadClassCount) {
  for (const qjVar* var : vars) {
    if (var->role == 0 || var->role == 11) (IsClass(var) ? effect.classVars : effect.contVars).push_back(var);
  }
  // The limit keeps RestClassCount from going negative: a count of 2 with one class variable and
  // one continuous variable becomes 1.
  effect.leadClassCount = std::min(leadClassCount, static_cast<std::int32_t>(effect.classVars.size()));
}

// Lists the distinct variables of the effects, and sets their indices for each effect.
EffectVars Collect(const std::vector<std::unique_ptr<ModelEffect>>& effects, EffectVars ModelEffect::*group,
                   std::vector<std::int32_t> ModelEffect::*index) {
  EffectVars all;
  for (const auto& effect : effects) {
    const EffectVars& vars = (*effect).*group;
    all.insert(all.end(), vars.begin(), vars.end());
  }
  // Equal tags must be neighbours for `unique`, and the binary search below relies on the same
  // order.
  std::ranges::stable_sort(all, {}, &qjVar::tag);
  const auto isSame = [](const qjVar* a, const qjVar* b) { return a->tag == b->tag; };
  all.erase(std::unique(all.begin(), all.end(), isSame), all.end());
  for (const auto& effect : effects) {
    std::vector<std::int32_t>& positions = (*effect).*index;
    positions.clear();
    for (const qjVar* var : (*effect).*group) {
      // The search always succeeds, since `all` was gathered from these same groups. With tags 2,
      // 5 and 9, the variable with tag 5 gets index 1.
      const auto found = std::ranges::lower_bound(all, var->tag, {}, &qjVar::tag);
      positions.push_back(static_cast<std::int32_t>(found - all.begin()));
    }
  }
  return all;
}

}  // namespace

// The leading group matters only from two class variables on, or beside continuous ones: two class
// variables give kClasses if both lead, and kClassesWithRest if just one does.
ModelEffect::Type ModelEffect::EffectType() const {
  const bool hasRest = RestClassCount() != 0;
  if (contVars.empty()) {
    if (classVars.empty()) return kIntercept;
    if (classVars.size() == 1) return kClass;
    return hasRest ? kClassesWithRest : kClasses;
  }
  if (classVars.empty()) return contVars.size() == 1 ? kContinuous : kSeveralContinuous;
  return hasRest ? kMixedWithRest : kMixed;
}

// With equal continuous variables in any order, A*B against A gives Contains, A against A*B
// IsContained, and A*B against A*C Unrelated.
Containment EffectContainment(const ModelEffect& a, const ModelEffect& b) {
  if (!std::ranges::is_permutation(a.contVars, b.contVars)) return Containment::Unrelated;
  const bool aHasB = HasAll(a.classVars, b.classVars), bHasA = HasAll(b.classVars, a.classVars);
  if (aHasB) return bHasA ? Containment::Same : Containment::Contains;
  return bHasA ? Containment::IsContained : Containment::Unrelated;
}

ModelEffect& EffectModel::NewEffect(ModelEffect effect) {
  return *effects.emplace_back(std::make_unique<ModelEffect>(std::move(effect)));
}

ModelEffect& EffectModel::AddEffect(TextView name, std::span<const qjVar* const> effectVars,
                                    std::int32_t leadClassCount) {
  ModelEffect effect;
  effect.name = name.empty() && effectVars.empty() ? U"Intercept" : name;
  Place(effect, effectVars, leadClassCount);
  return NewEffect(std::move(effect));
}

void EffectModel::PopulateMainEffectModel() {
  for (const qjVar& var : vars) {
    ModelEffect& effect = NewEffect({});
    effect.name = var.name;
    (IsClass(&var) ? effect.classVars : effect.contVars).push_back(&var);
    effect.leadClassCount = IsClass(&var) ? 1 : 0;
  }
}

// Rebuilds both lists, new variables before old ones within each group. With A leading and B, C as
// the rest, adding D to the lead and class variable E gives D, A leading and E, B, C after them.
// `leadCount` must not exceed the number of new variables.
void EffectModel::AddToEffect(ModelEffect& effect, std::span<const qjVar* const> newVars,
                              std::int32_t leadCount) {
  if (finalized || newVars.empty()) return;
  if (effect.classVars.empty() && effect.contVars.empty()) return Place(effect, newVars, leadCount);
  const auto lead = newVars.first(leadCount), rest = newVars.subspan(leadCount);
  const EffectVars oldClass = std::exchange(effect.classVars, {}),
                   oldCont = std::exchange(effect.contVars, {});
  // Must be computed before leadClassCount is overwritten below, as it marks where the old leading
  // group ended.
  const auto oldRest = oldClass.begin() + effect.leadClassCount;
  for (const qjVar* var : lead) AppendNew(effect.classVars, var);
  std::for_each(oldClass.begin(), oldRest, [&](const qjVar* var) { AppendNew(effect.classVars, var); });
  effect.leadClassCount = static_cast<std::int32_t>(effect.classVars.size());
  for (const qjVar* var : rest) AppendNew(IsClass(var) ? effect.classVars : effect.contVars, var);
  // An old rest variable that was just added to the lead is skipped here, so it moves to the
  // leading group instead of appearing twice.
  std::for_each(oldRest, oldClass.end(), [&](const qjVar* var) { AppendNew(effect.classVars, var); });
  for (const qjVar* var : oldCont) AppendNew(effect.contVars, var);
}

// Returns the first match if names repeat. An empty name finds nothing, even if there are unnamed
// effects.
ModelEffect* EffectModel::FindEffect(TextView name) const {
  const auto found =
      std::ranges::find(effects, name, [](const auto& effect) { return TextView(effect->name); });
  return name.empty() || found == effects.end() ? nullptr : found->get();
}

std::unique_ptr<ModelEffect> EffectModel::DropEffect(const ModelEffect* effect) {
  const auto found = std::ranges::find(effects, effect, [](const auto& each) { return each.get(); });
  if (finalized || found == effects.end()) return nullptr;
  std::unique_ptr<ModelEffect> dropped = std::move(*found);
  effects.erase(found);
  return dropped;
}

bool EffectModel::Finalize() {
  if (finalized) return true;
  // On failure the model stays open, so it can be changed and finalized again.
  const std::optional<VarGroups> groups = vars.FinalizeTheList();
  if (!groups) return false;
  classVars = Collect(effects, &ModelEffect::classVars, &ModelEffect::classIndex);
  contVars = Collect(effects, &ModelEffect::contVars, &ModelEffect::contIndex);

  type = TypeOf(*groups);
  finalized = true;
  return true;
}

EffectModel::Type EffectModel::TypeOf(const VarGroups& groups) const {
  if (effects.empty()) return kEmpty;
  const auto count = [&](ModelEffect::Type each) {
    return std::ranges::count(effects, each, [](const auto& effect) { return effect->EffectType(); });
  };
  const auto classes = count(ModelEffect::kClass), continuous = count(ModelEffect::kContinuous);
  // Intercepts are left out, so they don't affect the choice: an intercept, a class effect and a
  // continuous one leave 0 others and give kMainEffects.
  const auto others = std::ssize(effects) - classes - continuous - count(ModelEffect::kIntercept);
  if (others == 0 && classes + continuous > 0) {
    return continuous == 0 ? kClassMainEffects : classes == 0 ? kContinuousMainEffects : kMainEffects;
  }
  // Reached with any interaction, or with intercepts alone. Here the variable groups decide rather
  // than the effects.
  const auto& [ofValues, ofClasses] = groups.ofRoleAndMeasure[0];
  if (ofClasses.empty()) return ofValues.empty() ? kEmpty : kContinuousEffects;
  return ofValues.empty() ? kClassEffects : kMixedEffects;
}

}  // namespace zolt
