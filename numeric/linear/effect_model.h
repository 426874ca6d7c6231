// The effects that define the design of a linear model. An effect is the crossing of its variables: one
// variable makes a main effect, several an interaction, and none the intercept.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "host/api/text.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

using EffectVars = std::vector<const qjVar*>;

// An effect with its class variables and continuous variables.
struct ModelEffect {
  // Codes that other modules use. "WithRest" means class variables besides those of the leading group.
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
  // The number of class variables at the front that form a group of their own.
  std::int32_t leadClassCount = 0;
  // Indices of the variables in the model's lists. Set by Finalize.
  std::vector<std::int32_t> classIndex, contIndex;

  std::int32_t RestClassCount() const { return static_cast<std::int32_t>(classVars.size()) - leadClassCount; }
  Type EffectType() const;
};

enum class Containment { Contains = 1, Same = 0, IsContained = -1, Unrelated = 999 };

// Compares two effects by their class variables; effects with different continuous variables are unrelated.
Containment EffectContainment(const ModelEffect& a, const ModelEffect& b);

// Owns the variables and effects, whose addresses remain valid. Can be modified until it is finalized.
class EffectModel {
 public:
  // The kinds of effects that the model contains; other modules use these codes, too.
  enum Type : std::int32_t {
    kEmpty = 1,
    kClassMainEffects = 2,
    kContinuousMainEffects = 3,
    kMainEffects = 4,
    kClassEffects = 5,
    kContinuousEffects = 6,
    kMixedEffects = 7
  };

  // Several variables may have the same name.
  qjVarList vars{qjVarList::Namesakes::Keep};

  const std::vector<std::unique_ptr<ModelEffect>>& Effects() const { return effects; }

  // Adds an effect without changes, for example a copy from another model.
  ModelEffect& NewEffect(ModelEffect effect);
  // Uses only variables with the roles 0 and 11. An effect without name and variables is the intercept.
  ModelEffect& AddEffect(TextView name, std::span<const qjVar* const> effectVars,
                         std::int32_t leadClassCount);
  // Adds a main effect for each variable.
  void PopulateMainEffectModel();
  // Adds variables that the effect doesn't have yet. The first `leadCount` ones are class variables and join
  // the leading group. Has no effect in a finalized model.
  void AddToEffect(ModelEffect& effect, std::span<const qjVar* const> newVars, std::int32_t leadCount);
  ModelEffect* FindEffect(TextView name) const;
  // Removes the effect and returns it; null if it isn't part of the model or the model is finalized.
  std::unique_ptr<ModelEffect> DropEffect(const ModelEffect* effect);

  // Numbers the distinct variables of all effects. Returns false if the variables don't form a valid model.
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
