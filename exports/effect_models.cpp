/*
 * Builds the variables and effects of a model for callers that use plain structs, whose function
 * pointers serve as methods. zqjmodl_core makes a model with an empty variable list. The caller
 * adds variables and then effects, which point to variables without owning them, and Finalize
 * lists the distinct variables, numbers them and picks the model type. After that AddToEffect
 * takes no more variables and DropEffect refuses. Memory comes from the model's pool, and Try
 * turns a failed allocation into null or an error status.
 */
#include "exports/effect_models.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <memory>
#include <new>
#include <vector>

#include "exports/arguments.h"
#include "numeric/linear/effect_model.h"

namespace zolt::exported {
namespace {

using Vars = std::vector<qjVar*>;

// Other exceptions pass through. Nothing is undone, so a body that must leave its model intact has
// to allocate before it links, as NewEffect does.
template <typename Body, typename Result>
Result Try(Body body, Result failed) {
  try {
    return body();
  } catch (const std::bad_alloc&) {
    return failed;
  }
}

// Returns zeroed memory without running a constructor. Callers rely on this for null pointers,
// counts of 0 and cleared flags. A count of 0 gives null.
template <typename Value>
Value* Make(QJPool& pool, std::size_t count = 1) {
  if (count == 0) return nullptr;
  void* const block = pool.allocate(count * sizeof(Value), alignof(Value));
  return static_cast<Value*>(std::memset(block, 0, count * sizeof(Value)));
}
// The pool needs the size again, so `count` must be the one that was given to Make.
template <typename Value>
void Free(QJPool& pool, Value* block, std::size_t count = 1) {
  if (block) pool.deallocate(block, count * sizeof(Value), alignof(Value));
}

TextView NameOf(const qjVar& var) { return View(var.name, var.nameLength); }

// A variable and its texts share one block, which AddVar lays out. Drop derives the size again
// from the lengths, so they must not change while the variable is in the list. Three of them count
// characters, extraLength counts bytes.
std::size_t SizeOf(const qjVar& var) {
  const std::int64_t characters = var.nameLength + var.formatLength + var.labelLength;
  return sizeof var + static_cast<std::size_t>(characters) * sizeof(QJChar) +
         static_cast<std::size_t>(var.extraLength);
}

void Drop(qjVarList& list, qjVar* var) {
  (var->prev ? var->prev->next : list.first) = var->next;
  (var->next ? var->next->prev : list.last) = var->prev;
  --list.count;
  // lastInRow is the variable with the largest offset, so its removal needs a new search. The
  // variable is already unlinked and can't be found again. For an empty list the result is null.
  if (list.lastInRow == var) {
    list.lastInRow = list.first;
    for (qjVar* other = list.first; other; other = other->next) {
      if (other->offset > list.lastInRow->offset) list.lastInRow = other;
    }
  }
  list.pool->deallocate(var, SizeOf(*var), alignof(qjVar));
}

qjVar* FindVar(const qjVarList* list, const qjVar* probe, std::int32_t match) {
  using Match = qjVarList::Match;
  if (match < Match::kName || match > Match::kTag) return nullptr;
  // The order of the Match values matters: names are compared up to kAll and tags from kAll on, so
  // kAll compares both, and the role too. kRoleAndName ignores the role in an indexed list.
  const bool byName = match <= Match::kAll, byTag = match >= Match::kAll,
             byRole = match == Match::kAll || match == Match::kRoleAndTag ||
                      (match == Match::kRoleAndName && !list->isIndexed);
  qjVar* found = nullptr;
  for (qjVar* var = list->first; var; var = var->next) {
    const bool isSame = (!byName || NameOf(*var) == NameOf(*probe)) && (!byTag || var->tag == probe->tag) &&
                        (!byRole || var->role == probe->role);
    // An ordinary list gives the first match, an indexed one the match with the lowest role. That
    // may come later, so the loop runs to the end: roles 3, 1, 1 give the second match.
    if (isSame && (!found || (list->isIndexed && var->role < found->role))) found = var;
  }
  return found;
}

qjVar* AddVar(qjVarList* list, const qjVar* var) {
  if (!var) return nullptr;
  const auto add = [&] {
    // The copy constructor also takes over the text pointers of `var`. The copies below redirect
    // them into the new block.
    qjVar* const added = new (list->pool->allocate(SizeOf(*var), alignof(qjVar))) qjVar(*var);
    std::ranges::fill(added->reserved2, 0);
    auto* end = reinterpret_cast<std::byte*>(added + 1);
    const auto copy = [&]<typename Element>(const Element*& block, std::int64_t count) {
      const std::size_t bytes = static_cast<std::size_t>(count) * sizeof(Element);
      // `block` points to the source until memcpy has read it, and then to the copy. An empty text
      // becomes null.
      block = bytes == 0 ? nullptr : static_cast<const Element*>(std::memcpy(end, block, bytes));
      end += bytes;
    };
    // Characters go before the extra bytes, which could otherwise leave them misaligned.
    copy(added->name, var->nameLength);
    copy(added->format, var->formatLength);
    copy(added->label, var->labelLength);
    copy(added->extra, var->extraLength);

    // Unless namesakes are allowed, the new variable replaces one with the same role and name. The
    // copy is complete by now, so a failed allocation keeps the old variable. `var` may even be
    // that old entry, as it isn't read after Drop.
    for (qjVar* old = list->first; old && !(list->flags & qjVarList::kNamesakes); old = old->next) {
      if (old->role != var->role || NameOf(*old) != NameOf(*added)) continue;
      Drop(*list, old);
      break;
    }
    // Has to follow the removal, which may have changed list->last.
    added->prev = list->last;
    added->next = nullptr;
    (list->last ? list->last->next : list->first) = added;
    list->last = added;
    ++list->count;
    if (!list->lastInRow || added->offset > list->lastInRow->offset) list->lastInRow = added;
    return added;
  };
  return Try(add, static_cast<qjVar*>(nullptr));
}

std::int32_t DropVar(qjVarList* list, const qjVar* probe) {
  // In an indexed list the tag must match too, since kRoleAndName would ignore the role there.
  qjVar* const var = FindVar(list, probe, list->isIndexed ? qjVarList::kAll : qjVarList::kRoleAndName);
  if (!var) return -1;
  Drop(*list, var);
  return 0;
}

// Stores the matching variables in list order. They are gathered in a vector first because Make
// needs the final count. Without a match the array is null.
template <typename Belongs>
void Collect(const qjVarList& list, VarArray& array, Belongs belongs) {
  Vars vars;
  for (qjVar* var = list.first; var; var = var->next) {
    if (belongs(*var)) vars.push_back(var);
  }
  array = {Make<qjVar*>(*list.pool, vars.size()), static_cast<std::int32_t>(vars.size())};
  std::ranges::copy(vars, array.vars);
}

std::int32_t FinalizeTheList(qjVarList* list) {
  // The arrays are built once, so a variable that is added after a successful call doesn't appear
  // in them.
  if (list->isFinalized) return 0;
  const auto finalize = [list]() -> std::int32_t {
    for (std::int32_t role = 0; role < qjVar::kRoles; ++role) {
      VarArray& vars = list->ofRole[role];
      Collect(*list, vars, [=](const qjVar& var) { return var.role == role; });
      // Roles 2 to 5 allow one variable each. A second one fails the call, and the list stays
      // unfinalized.
      if (role >= 2 && role <= 5 && vars.count > 1) return -1;
    }
    for (std::int32_t measure = 0; measure < 2; ++measure) {
      // Index 1 holds the class variables, which have measure 1, and index 0 those with any other
      // measure.
      const auto isMeasured = [=](const qjVar& var) { return (var.measure == 1) == (measure == 1); };
      Collect(*list, list->ofMeasure[measure],
              [=](const qjVar& var) { return var.role < 2 && isMeasured(var); });
      for (std::int32_t role = 0; role < 2; ++role) {
        Collect(*list, list->ofRoleAndMeasure[role][measure],
                [=](const qjVar& var) { return var.role == role && isMeasured(var); });
      }
    }
    list->isFinalized = 1;
    return 0;
  };
  return Try(finalize, -1);
}

void DestroyList(qjVarList** list, std::int32_t) {
  QJPool* const pool = (*list)->pool;
  if ((*list)->ownsPool) {
    delete pool;
  } else {
    Free(*pool, *list);
  }
  *list = nullptr;
}

// ownsPool stays 0 from Make, so DestroyList doesn't delete the pool that the list shares with its
// model.
qjVarList* MakeVarList(QJPool& pool, bool isIndexed) {
  auto* const list = Make<qjVarList>(pool);
  list->pool = &pool;
  list->isIndexed = isIndexed;
  list->AddVar = AddVar;
  list->FindVar = FindVar;
  list->DropVar = DropVar;
  list->DestroyList = DestroyList;
  list->FinalizeTheList = FinalizeTheList;
  return list;
}

std::int32_t getByLength(const VarArray* vars, std::int32_t selector) {
  constexpr std::int32_t kLengths = 3, kWidths = 4;  // for type 0, followed by the other types
  std::int64_t sum = 0;
  for (std::int32_t i = 0; vars && i < vars->count; ++i) {
    const qjVar& var = *vars->vars[i];
    if (selector == kLengths) sum += var.length;
    // Selector 4 sums the widths for type 0, 5 those for type 1, and so on. The first condition
    // keeps selector 3 from matching a negative type.
    if (selector >= kWidths && selector == kWidths + var.type) sum += var.formatWidth;
  }
  return static_cast<std::int32_t>(sum);
}

// Converts an effect to the type that is used inside the module, where variables are distinguished by their
// address.
zolt::ModelEffect Converted(const ModelEffect& effect) {
  const auto converted = [](qjVar* const* vars, std::int32_t count) {
    EffectVars same;
    for (std::int32_t i = 0; i < count; ++i) same.push_back(reinterpret_cast<const zolt::qjVar*>(vars[i]));
    return same;
  };
  zolt::ModelEffect same;
  same.classVars = converted(effect.classVars, effect.classCount);
  same.contVars = converted(effect.contVars, effect.contCount);
  same.leadClassCount = effect.leadClassCount;
  return same;
}

ModelEffect* NewEffect(EffectModel* model, const QJChar* name, std::int32_t nameLength, std::int32_t varCount,
                       std::int32_t leadClassCount) {
  const auto make = [&] {
    QJPool& pool = *model->pool;
    auto* const effect = Make<ModelEffect>(pool);
    effect->vars = Make<qjVar*>(pool, static_cast<std::size_t>(varCount));
    const TextView text = View(name, nameLength);
    if (!text.empty()) {
      // The extra character stays 0 and ends the name. DropEffect must free the same size.
      effect->name = Make<QJChar>(pool, text.size() + 1);
      std::ranges::copy(text, effect->name);
      effect->nameLength = nameLength;
    }
    // The effect is linked after the allocations, so a failure leaves the model unchanged.
    effect->varCount = varCount;
    effect->leadClassCount = leadClassCount;
    (model->last ? model->last->next : model->first) = effect;
    model->last = effect;
    ++model->effectCount;
    return effect;
  };
  return Try(make, static_cast<ModelEffect*>(nullptr));
}

std::int32_t EffectRegisterOneVar(ModelEffect* effect, qjVar* var, std::int32_t index) {
  // Null is refused here, so callers can pass the result of NewEffect unchecked. A slot can be
  // filled just once.
  if (!effect || !var || index < 0 || index >= effect->varCount || effect->vars[index]) return 1;
  effect->vars[index] = var;
  ++effect->registered;
  return 0;
}

std::int32_t PopulateMainEffectModel(EffectModel* model) {
  if (!model->varList || !model->varList->isFinalized) return 1;
  for (qjVar* var = model->varList->first; var; var = var->next) {
    // Each variable gets an effect with its own name and one slot, whatever its role. After a
    // failure the effects made so far stay in the model.
    ModelEffect* const effect = NewEffect(model, var->name, static_cast<std::int32_t>(var->nameLength), 1, 1);
    if (EffectRegisterOneVar(effect, var, 0) != 0) return 1;
  }
  return 0;
}

// Sets the variables of an effect, which then has capacity for `slots` variables.
void Place(QJPool& pool, ModelEffect& effect, const Vars& classes, const Vars& numbers, std::int32_t slots) {
  // Allocated before the old array is freed, so a failure leaves the effect as it was. Class
  // variables come first: with two of them, contVars is vars + 2. Both pointers lie within `vars`
  // and must not be freed separately.
  auto** const vars = Make<qjVar*>(pool, static_cast<std::size_t>(slots));
  std::ranges::copy(numbers, std::ranges::copy(classes, vars).out);
  // Needs the old varCount, so it must come before the new one is set.
  Free(pool, effect.vars, static_cast<std::size_t>(effect.varCount));
  effect.vars = vars;
  effect.varCount = slots;
  effect.classCount = static_cast<std::int32_t>(classes.size());
  effect.contCount = static_cast<std::int32_t>(numbers.size());
  effect.classVars = classes.empty() ? nullptr : vars;
  effect.contVars = numbers.empty() ? nullptr : vars + classes.size();
}

void PlaceFirst(QJPool& pool, ModelEffect& effect, std::span<qjVar* const> vars) {
  Vars classes, numbers;
  for (qjVar* const var : vars) {
    // Variables with other roles are left out but still count as slots, so the array can end with
    // nulls.
    if (var->role == 0 || var->role == 11) (var->measure == 1 ? classes : numbers).push_back(var);
  }
  Place(pool, effect, classes, numbers, static_cast<std::int32_t>(vars.size()));
}

// Puts class variables in the order new lead, own lead, other new, other own; a duplicate keeps
// its first place. If the effect has lead A and other B, adding C, A, D with leadCount 1 gives C,
// A, D, B with two leads. leadCount must not exceed the number of variables.
void Merge(QJPool& pool, ModelEffect& effect, std::span<qjVar* const> vars, std::size_t leadCount) {
  Vars classes, numbers;
  const auto add = [](Vars& to, std::span<qjVar* const> some) {
    for (qjVar* const var : some) {
      if (std::ranges::find(to, var) == to.end()) to.push_back(var);
    }
  };
  Vars moreClasses, moreNumbers;
  for (qjVar* const var : vars.subspan(leadCount))
    (var->measure == 1 ? moreClasses : moreNumbers).push_back(var);
  const std::span own(effect.classVars, static_cast<std::size_t>(effect.classCount));
  const std::size_t ownLead = std::min(own.size(), static_cast<std::size_t>(effect.leadClassCount));
  add(classes, vars.first(leadCount));
  add(classes, own.first(ownLead));
  // Counted after duplicates are removed and before the other class variables follow.
  effect.leadClassCount = static_cast<std::int32_t>(classes.size());
  add(classes, moreClasses);
  add(classes, own.subspan(ownLead));
  add(numbers, moreNumbers);
  add(numbers, {effect.contVars, static_cast<std::size_t>(effect.contCount)});
  Place(pool, effect, classes, numbers, static_cast<std::int32_t>(classes.size() + numbers.size()));
}

ModelEffect* Settle(EffectModel& model, ModelEffect* effect) {
  const auto settle = [&] {
    // An effect without slots gets 0 even if a lead count was given.
    effect->restClassCount = effect->varCount == 0 ? 0 : effect->classCount - effect->leadClassCount;
    effect->effectType = Converted(*effect).EffectType();
    const auto numbers = static_cast<std::size_t>(effect->contCount),
               classes = static_cast<std::size_t>(effect->classCount);
    effect->contIndex = Make<std::int32_t>(*model.pool, numbers);
    effect->contAux = Make<std::int64_t>(*model.pool, numbers);
    // One block holds two arrays, classIndex and behind it classAux, so it is freed through
    // classIndex alone. The indices stay 0 until Finalize sets them.
    effect->classIndex = Make<std::int32_t>(*model.pool, 2 * classes);
    effect->classAux = classes == 0 ? nullptr : effect->classIndex + classes;
    return effect;
  };
  return Try(settle, static_cast<ModelEffect*>(nullptr));
}

ModelEffect* AddEffect(EffectModel* model, const QJChar* name, std::int32_t nameLength, qjVar** vars,
                       std::int32_t varCount, std::int32_t leadClassCount) {
  constexpr TextView kIntercept = U"Intercept";
  if (!model) return nullptr;
  if (!vars) varCount = leadClassCount = 0;
  // An effect with neither variables nor a name is the intercept. A given name is kept.
  if (!vars && View(name, nameLength).empty()) {
    name = kIntercept.data();
    nameLength = kIntercept.size();
  }
  ModelEffect* const effect = NewEffect(model, name, nameLength, varCount, leadClassCount);
  const auto add = [&] {
    if (varCount > 0) PlaceFirst(*model->pool, *effect, {vars, static_cast<std::size_t>(varCount)});
    return Settle(*model, effect);
  };
  return effect ? Try(add, static_cast<ModelEffect*>(nullptr)) : nullptr;
}

ModelEffect* AddToEffect(EffectModel* model, ModelEffect* effect, qjVar** vars, std::int32_t varCount,
                         std::int32_t leadCount) {
  const auto add = [&] {
    if (vars && varCount > 0 && !model->finalized) {
      const std::span more(vars, static_cast<std::size_t>(varCount));
      // The first variables are placed with leadCount as it is given. Later ones are merged, which
      // removes duplicates and counts the leads again.
      if (effect->classCount + effect->contCount == 0) {
        PlaceFirst(*model->pool, *effect, more);
        effect->leadClassCount = leadCount;
      } else {
        Merge(*model->pool, *effect, more, static_cast<std::size_t>(leadCount));
      }
    }
    return Settle(*model, effect);
  };
  return Try(add, static_cast<ModelEffect*>(nullptr));
}

ModelEffect* FindEffect(EffectModel* model, ModelEffect* effectOrKey) {
  if (!model || !effectOrKey) return nullptr;
  ModelEffect* named = nullptr;
  const TextView name = View(effectOrKey->name, effectOrKey->nameLength);
  for (ModelEffect* effect = model->first; effect; effect = effect->next) {
    if (effect == effectOrKey) return effect;
    // The search goes on after a match by name, because an effect with the same address takes
    // precedence wherever it is. The key can thus be a separate struct that has just a name. Empty
    // names don't match.
    if (!named && !name.empty() && View(effect->name, effect->nameLength) == name) named = effect;
  }
  return named;
}

std::int32_t EffectContainment(const ModelEffect* a, const ModelEffect* b) {
  return static_cast<std::int32_t>(zolt::EffectContainment(Converted(*a), Converted(*b)));
}

std::int32_t DropEffect(EffectModel* model, ModelEffect* effectOrKey, std::uint8_t release) {
  if (!effectOrKey) return 0;
  ModelEffect* const effect = FindEffect(model, effectOrKey);
  if (!effect || model->finalized) return 1;
  ModelEffect* before = nullptr;
  // Effects are linked forwards only, so the predecessor must be searched for.
  for (ModelEffect* other = model->first; other != effect; other = other->next) before = other;
  (before ? before->next : model->first) = effect->next;
  if (model->last == effect) model->last = before;
  --model->effectCount;
  // Without `release` the effect leaves the model but keeps its memory.
  if (!release) return 0;
  QJPool& pool = *model->pool;
  const auto numbers = static_cast<std::size_t>(effect->contCount),
             classes = static_cast<std::size_t>(effect->classCount);
  // The counts must still be those used for the allocations in Settle, Place and NewEffect. The
  // effect itself goes last, since the sizes are read from it.
  Free(pool, effect->contIndex, numbers);
  Free(pool, effect->contAux, numbers);
  Free(pool, effect->classIndex, 2 * classes);
  Free(pool, effect->vars, static_cast<std::size_t>(effect->varCount));
  Free(pool, effect->name, static_cast<std::size_t>(effect->nameLength) + 1);
  Free(pool, effect);
  return 0;
}

// The members of ModelEffect that list its class variables, or those for its continuous variables.
struct VarMembers {
  qjVar** ModelEffect::*vars;
  std::int32_t ModelEffect::*count;
  std::int32_t* ModelEffect::*index;
};

// Lists the distinct variables by tag; with equal tags the first counts. `count` is the minimum size of the
// array.
qjVar** ListVars(const EffectModel& model, const VarMembers& kind, std::int32_t& count) {
  // The map sorts by tag, and emplace keeps the variable that is already there.
  std::map<std::int32_t, qjVar*> byTag;
  const auto forEachVar = [&](auto visit) {
    for (ModelEffect* effect = model.first; effect; effect = effect->next) {
      for (std::int32_t i = 0; i < effect->*kind.count; ++i) visit(*effect, i, (effect->*kind.vars)[i]);
    }
  };
  forEachVar([&](ModelEffect&, std::int32_t, qjVar* var) { byTag.emplace(var->tag, var); });
  // Entries beyond the distinct variables stay null.
  count = std::max(count, static_cast<std::int32_t>(byTag.size()));
  auto** const all = Make<qjVar*>(*model.pool, static_cast<std::size_t>(count));
  std::ranges::transform(byTag, all, [](const auto& entry) { return entry.second; });
  // Needs a second pass, because positions are final once the map has all tags. Three different
  // variables with tags 7, 3, 7 give an array for tags 3, 7 and the indices 1, 0, -1.
  forEachVar([&](ModelEffect& effect, std::int32_t i, qjVar* var) {
    const auto found = byTag.find(var->tag);
    (effect.*kind.index)[i] =
        found->second == var ? static_cast<std::int32_t>(std::distance(byTag.begin(), found)) : -1;
  });
  return all;
}

std::int32_t TypeOf(const EffectModel& model) {
  using enum zolt::EffectModel::Type;
  const auto count = [&](std::int32_t numbers, std::int32_t classes) {
    std::int32_t found = 0;
    for (const ModelEffect* effect = model.first; effect; effect = effect->next) {
      found += effect->contCount == numbers && effect->classCount == classes;
    }
    return found;
  };
  const std::int32_t intercepts = count(0, 0), classes = count(0, 1), numbers = count(1, 0);
  if (model.effectCount == 0) return kEmpty;
  // True if no effect has more than one variable and at least one has exactly one. An intercept, a
  // class effect and a continuous effect give 3 = 1 + 1 + 1 and kMainEffects. An effect that
  // combines two variables makes the total 4, and the variable list decides below.
  if (classes + numbers > 0 && model.effectCount == intercepts + classes + numbers) {
    return numbers == 0 ? kClassMainEffects : classes == 0 ? kContinuousMainEffects : kMainEffects;
  }
  const auto& [ofNumbers, ofClasses] = model.varList->ofRoleAndMeasure[0];
  // Judges by the variables of role 0 in the list, not by those the effects use. A model with just
  // an intercept gets here too.
  if (ofClasses.count == 0) return ofNumbers.count == 0 ? kEmpty : kContinuousEffects;
  return ofNumbers.count == 0 ? kClassEffects : kMixedEffects;
}

std::int32_t Finalize(EffectModel* model) {
  if (model->finalized) return 0;
  const auto finalize = [model] {
    // The list goes first, because the counts below and TypeOf read its arrays.
    qjVarList& list = *model->varList;
    (void)list.FinalizeTheList(&list);
    // These are minimum sizes: role 0 for continuous variables, roles 0 and 1 for class variables.
    // ListVars raises them if the effects use more distinct tags.
    std::int32_t numbers = list.ofRoleAndMeasure[0][0].count, classes = list.ofMeasure[1].count;
    if (numbers + classes > 0) {
      model->contVarArray = ListVars(
          *model, {&ModelEffect::contVars, &ModelEffect::contCount, &ModelEffect::contIndex}, numbers);
      model->classVarArray = ListVars(
          *model, {&ModelEffect::classVars, &ModelEffect::classCount, &ModelEffect::classIndex}, classes);
    }
    model->contVarCount = numbers;
    model->classVarCount = classes;
    model->modelType = TypeOf(*model);
    // Set last, so that the call can be repeated after a failed allocation.
    model->finalized = 1;
    return 0;
  };
  return Try(finalize, 1);
}

EffectModel* MakeModel(QJPool& pool, bool ownsPool, bool isIndexed) {
  auto* const model = Make<EffectModel>(pool);
  model->pool = &pool;
  model->ownPool = ownsPool;
  model->mmList = isIndexed;
  model->varList = MakeVarList(pool, isIndexed);
  model->NewEffect = NewEffect;
  model->PopulateMainEffectModel = PopulateMainEffectModel;
  model->EffectRegisterOneVar = EffectRegisterOneVar;
  model->AddEffect = AddEffect;
  model->Finalize = Finalize;
  model->FindEffect = FindEffect;
  model->EffectContainment = EffectContainment;
  model->AddToEffect = AddToEffect;
  model->DropEffect = DropEffect;
  model->getByLength = getByLength;
  return model;
}

}  // namespace
}  // namespace zolt::exported

using namespace zolt;

std::int32_t zqjmodl(QJPool* pool, exported::EffectModel** model, const QJChar* name, std::int32_t length) {
  return zqjmodl_core(pool, model, name, length, 0);
}

std::int32_t zqjmodl_mm(QJPool* pool, exported::EffectModel** model, const QJChar* name,
                        std::int32_t length) {
  return zqjmodl_core(pool, model, name, length, 1);
}

// The name is ignored. Without a pool the model gets its own and is indexed whatever `mm` is.
std::int32_t zqjmodl_core(QJPool* pool, exported::EffectModel** model, const QJChar*, std::int32_t,
                          std::uint8_t mm) {
  *model = nullptr;
  const auto make = [&] {
    // Holds a new pool until the model is complete. If MakeModel throws, the pool is destroyed and
    // *model stays null.
    std::unique_ptr<QJPool> own;
    if (!pool) {
      if (!Exported_QJHandle) return 1;
      own = Exported_QJHandle->CreatePool("WORKPOOL");
    }
    *model = exported::MakeModel(pool ? *pool : *own, own != nullptr, own || mm != 0);
    (void)own.release();  // the caller destroys it
    return 0;
  };
  return exported::Try(make, 1);
}
