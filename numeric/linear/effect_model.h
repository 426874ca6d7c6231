// The effects of a linear model: what its design is built from. An effect is the crossing of its variables,
// so that one variable makes a main effect, several an interaction, and none the intercept.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "host/api/text.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

using EffectVars = std::vector<const qjVar*>;

struct ModelEffect {
  enum Type : std::int32_t {
    kIntercept = 6,
    kClass = 7,
    kClasses = 8,
    kClassesWithRest = 9,
    kContinuous = 10,
    kSeveralContinuous = 11,
    kMixed = 12,
    kMixedWithRest = 13
  };

  Text name;
  EffectVars classVars, contVars;
  // The first of the class variables, which form a group of their own.
  std::int32_t leadClassCount = 0;
  // Where the variables stand in the model's lists. Set by Finalize.
  std::vector<std::int32_t> classIndex, contIndex;

  std::int32_t RestClassCount() const { return static_cast<std::int32_t>(classVars.size()) - leadClassCount; }
  Type EffectType() const;
};

enum class Containment { Contains = 1, Same = 0, IsContained = -1, Unrelated = 999 };

// Effects with the same continuous variables contain each other by their class variables.
Containment EffectContainment(const ModelEffect& a, const ModelEffect& b);

// Owns the variables and the effects, which keep their addresses. Open until it is finalized.
class EffectModel {
 public:
  enum Type : std::int32_t {
    kEmpty = 1,
    kClassMainEffects = 2,
    kContinuousMainEffects = 3,
    kMainEffects = 4,
    kClassEffects = 5,
    kContinuousEffects = 6,
    kMixedEffects = 7
  };

  // Several variables may have one name.
  qjVarList vars{qjVarList::Namesakes::Keep};

  const std::vector<std::unique_ptr<ModelEffect>>& Effects() const { return effects; }

  // Takes an effect as it is, a copy from another model for example.
  ModelEffect& NewEffect(ModelEffect effect);
  // Only variables of the roles 0 and 11 take part. An effect without name and variables is the intercept.
  ModelEffect& AddEffect(TextView name, std::span<const qjVar* const> effectVars,
                         std::int32_t leadClassCount);
  // An effect of each variable alone.
  void PopulateMainEffectModel();
  // Adds variables that the effect doesn't have yet. The first `leadCount` are class variables and join the
  // leading group. Does nothing in a finalized model.
  void AddToEffect(ModelEffect& effect, std::span<const qjVar* const> newVars, std::int32_t leadCount);
  ModelEffect* FindEffect(TextView name) const;
  // Hands the effect over; null when it isn't one of the model's or the model is finalized.
  std::unique_ptr<ModelEffect> DropEffect(const ModelEffect* effect);

  // Lists the distinct variables of all effects by their numbers. False when the variables can't make a
  // model.
  bool Finalize();
  const EffectVars& ClassVars() const { return classVars; }
  const EffectVars& ContVars() const { return contVars; }
  Type ModelType() const { return type; }

 private:
  Type TypeOf(const VarGroups& groups) const;

  std::vector<std::unique_ptr<ModelEffect>> effects;
  bool finalized = false;
  EffectVars classVars, contVars;
  Type type = kEmpty;
};

}  // namespace zolt
