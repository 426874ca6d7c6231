/*
 * Builds small models from a fixture of class and continuous variables and checks how effects are
 * typed, compared, extended, found and dropped. Variables are added first, then effects that refer
 * to them by pointer, and Finalize comes last: it numbers the variables and closes the model to
 * further changes. The tags deliberately run against the order of creation, so that sorted and
 * unsorted lists differ.
 */
#include "numeric/linear/effect_model.h"

#include <gmock/gmock.h>

namespace zolt {
namespace {

using testing::ElementsAre;

class Effects : public testing::Test {
 protected:
  const qjVar* Add(const char* name, int tag, int measure, int role = 0) {
    qjVar var;
    var.name = FromAscii(name);
    var.tag = tag;
    var.measure = measure;
    var.role = role;
    // The tests keep this address, so variables added later must not move the earlier ones.
    return &model.vars.AddVar(var);
  }
  ModelEffect& Cross(const std::vector<const qjVar*>& vars, int lead = 0) {
    Text name;
    // Joins the names in the given order, such as A*B. Without variables the name stays empty, and
    // the model calls the effect Intercept.
    for (const qjVar* var : vars) name += (name.empty() ? U"" : U"*") + var->name;
    return model.AddEffect(name, vars, lead);
  }

  // Has to come before the pointers, whose initializers already add variables to it.
  EffectModel model;
  const qjVar* a = Add("A", 7, 1);
  const qjVar* b = Add("B", 3, 1);
  const qjVar* c = Add("C", 5, 1);
  const qjVar* x = Add("X", 9, 0);
  const qjVar* z = Add("Z", 2, 0);
};

TEST_F(Effects, HaveTypesByTheirVariables) {
  const struct {
    std::vector<const qjVar*> vars;
    int lead, type;
  } cases[] = {{{}, 0, 6},      {{a}, 1, 7},     {{a, b}, 2, 8},  {{a, b}, 1, 9}, {{x}, 0, 10},
               {{x, z}, 0, 11}, {{x, x}, 0, 11}, {{x, a}, 1, 12}, {{x, a}, 0, 13}};
  for (const auto& [vars, lead, type] : cases) {
    EXPECT_EQ(Cross(vars, lead).EffectType(), type);
  }
  EXPECT_EQ(model.Effects()[0]->name, U"Intercept");
  EXPECT_EQ(model.Effects().size(), std::size(cases));
  // A variable with role 1 is left out of the effect, so only A determines the type.
  const qjVar* response = Add("Y", 1, 0, 1);
  EXPECT_EQ(Cross({response, a}).EffectType(), ModelEffect::kClass);
}

TEST_F(Effects, ContainEachOther) {
  const auto compare = [&](const std::vector<const qjVar*>& first, const std::vector<const qjVar*>& second) {
    // 1 means that the first effect contains the second, -1 the reverse, 0 that they have the same
    // variables, and 999 that neither holds. Continuous variables must agree: A*X doesn't contain
    // A, but A*B*X contains X*B.
    return static_cast<int>(EffectContainment(Cross(first), Cross(second)));
  };
  EXPECT_EQ(compare({a, b}, {a}), 1);
  EXPECT_EQ(compare({a}, {a, b}), -1);
  EXPECT_EQ(compare({a, b}, {b, a}), 0);
  EXPECT_EQ(compare({a, x}, {a}), 999);
  EXPECT_EQ(compare({a, b}, {a, c}), 999);
  EXPECT_EQ(compare({a, b, x}, {x, b}), 1);
  EXPECT_EQ(compare({a, x}, {x, x}), 999);
}

TEST_F(Effects, CanBeExtendedByVariables) {
  ModelEffect& effect = Cross({x, a, b}, 1);
  const std::vector<const qjVar*> more = {c, b, z, x, a};
  // B, X and A are already there and are skipped. C joins the leading class variables in front of
  // A, and Z goes in front of X, so two leading ones result.
  model.AddToEffect(effect, more, 1);
  EXPECT_THAT(effect.classVars, ElementsAre(c, a, b));
  EXPECT_THAT(effect.contVars, ElementsAre(z, x));
  EXPECT_EQ(effect.leadClassCount, 2);
  ModelEffect& intercept = model.AddEffect({}, {}, 0);
  model.AddToEffect(intercept, more, 1);
  EXPECT_THAT(intercept.classVars, ElementsAre(c, b, a));

  const qjVar* target = Add("Y", 1, 1, 1);  // not used in effects
  ModelEffect& slope = Cross({target, x}, 1);
  EXPECT_EQ(slope.leadClassCount, 0);
  model.AddToEffect(slope, std::vector{a}, 0);
  EXPECT_THAT(slope.classVars, ElementsAre(a));
}

TEST_F(Effects, AreFoundByNameAndDropped) {
  ModelEffect& first = Cross({a, b});
  EXPECT_EQ(model.FindEffect(U"A*B"), &first);
  EXPECT_EQ(model.FindEffect(U"B*A"), nullptr);
  EXPECT_EQ(model.FindEffect({}), nullptr);
  EXPECT_EQ(model.DropEffect(&first)->name, U"A*B");
  EXPECT_TRUE(model.Effects().empty());
  EXPECT_EQ(model.DropEffect(nullptr), nullptr);
  const ModelEffect& second = Cross({a});
  ASSERT_TRUE(model.Finalize());
  // Once finalized, the model refuses to drop effects.
  EXPECT_EQ(model.DropEffect(&second), nullptr);
  EXPECT_EQ(model.Effects().size(), 1);
}

TEST_F(Effects, ListTheirVariablesByNumber) {
  const ModelEffect &first = Cross({a, x}), &second = Cross({c, b, a, z, z});
  ASSERT_TRUE(model.Finalize());
  // Sorted by tag: B has 3, C 5 and A 7, so A gets the index 2. Z with 2 comes before X with 9.
  EXPECT_THAT(model.ClassVars(), ElementsAre(b, c, a));
  EXPECT_THAT(model.ContVars(), ElementsAre(z, x));
  EXPECT_THAT(first.classIndex, ElementsAre(2));
  EXPECT_THAT(first.contIndex, ElementsAre(1));
  EXPECT_THAT(second.classIndex, ElementsAre(1, 0, 2));
  EXPECT_THAT(second.contIndex, ElementsAre(0, 0));
  model.AddToEffect(const_cast<ModelEffect&>(first), std::vector{b}, 1);
  // The call above had no effect, because the model was already finalized.
  EXPECT_THAT(first.classVars, ElementsAre(a));
}

TEST_F(Effects, DetermineTheTypeOfTheModel) {
  const struct {
    std::vector<std::vector<const qjVar*>> effects;
    int type;
  } cases[] = {{{}, 1},         {{{}}, 7},           {{{}, {a}, {b}}, 2},
               {{{x}, {z}}, 3}, {{{}, {a}, {x}}, 4}, {{{a}, {a, b}}, 7},
               {{{x, x}}, 7}};
  for (const auto& [effects, type] : cases) {
    EffectModel other;
    for (const qjVar& var : model.vars) other.vars.AddVar(var);
    for (const auto& vars : effects) other.AddEffect({}, vars, 0);
    ASSERT_TRUE(other.Finalize());
    EXPECT_EQ(other.ModelType(), type);
  }
  EffectModel intercept;
  intercept.AddEffect({}, {}, 0);
  ASSERT_TRUE(intercept.Finalize());
  // An intercept alone gives 1 in a model without variables, but 7 in the table above, where the
  // model has some.
  EXPECT_EQ(intercept.ModelType(), 1);

  model.PopulateMainEffectModel();
  ASSERT_TRUE(model.Finalize());
  EXPECT_EQ(model.ModelType(), 4);
}

}  // namespace
}  // namespace zolt
