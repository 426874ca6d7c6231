/*
 * Runs the effect models through their exported interface, where functions are members of plain
 * records and most take the record itself as the first argument. The host creates a pool, the pool
 * is given to the model, and variables and effects are then added through pointers that the model
 * hands out. Results are read directly from the records' counts, arrays and status codes, where 0
 * means success.
 */
#include "exports/effect_models.h"

#include <gmock/gmock.h>

#include <memory>
#include <utility>
#include <vector>

namespace zolt {
namespace {

using exported::qjVar;
using testing::ElementsAre;

class ExportedEffects : public testing::Test {
 protected:
  qjVar* Add(const Text& name, std::int32_t tag, std::int32_t measure, std::int32_t role = 0) {
    qjVar var{};
    // The fixture passes temporary texts, which are gone after the call, but Cross reads var->name
    // later. This relies on AddVar copying the characters.
    var.name = name.data();
    var.nameLength = std::ssize(name);
    var.tag = tag;
    var.measure = measure;
    var.role = role;
    var.length = 8;
    return model->varList->AddVar(model->varList, &var);
  }
  // Takes the vector by value because AddEffect wants a pointer to modifiable elements.
  exported::ModelEffect* Cross(std::vector<qjVar*> vars, std::int32_t lead = 0) {
    Text name;
    for (const qjVar* const var : vars) {
      if (!name.empty()) name += U'*';
      name.append(var->name, static_cast<std::size_t>(var->nameLength));
    }
    return model->AddEffect(model, name.data(), static_cast<std::int32_t>(name.size()), vars.data(),
                            static_cast<std::int32_t>(vars.size()), lead);
  }
  // The key only borrows the characters, so the text must outlive it. The non-const reference
  // keeps temporaries out.
  static exported::ModelEffect Key(Text& name) {
    exported::ModelEffect key{};
    key.nameLength = static_cast<std::int32_t>(name.size());
    key.name = name.data();
    return key;
  }

  // The order of these members matters: the pool needs the host, the model needs the pool, and the
  // variables need the model. Destruction runs the other way, so the pool goes before the host.
  const std::unique_ptr<QJHandle> host = CreateHostHandle();
  const std::unique_ptr<QJPool> pool = host->CreatePool("models");
  exported::EffectModel* model = [this] {
    exported::EffectModel* made = nullptr;
    // ASSERT_EQ can't be used here, since the lambda returns a value.
    EXPECT_EQ(::zqjmodl(pool.get(), &made, nullptr, 0), 0);
    return made;
  }();
  qjVar* const a = Add(U"A", 7, 1);
  qjVar* const b = Add(U"B", 3, 1);
  qjVar* const c = Add(U"C", 5, 1);
  qjVar* const x = Add(U"X", 9, 0);
};

TEST_F(ExportedEffects, HaveTypesAndContainEachOther) {
  const exported::ModelEffect* const intercept = model->AddEffect(model, nullptr, 0, nullptr, 0, 0);
  EXPECT_EQ(TextView(intercept->name), U"Intercept");
  EXPECT_EQ(intercept->effectType, 6);
  const exported::ModelEffect* const mixed = Cross({x, a}, 1);
  EXPECT_EQ(mixed->effectType, 12);
  EXPECT_EQ(Cross({x, a}, 0)->effectType, 13);
  // Class variables come first in vars, whatever the order given, and contVars points into the
  // same array behind them.
  EXPECT_THAT(std::vector(mixed->vars, mixed->vars + 2), ElementsAre(a, x));
  EXPECT_EQ(mixed->contVars, mixed->vars + 1);

  const auto contains = [&](const std::vector<qjVar*>& one, const std::vector<qjVar*>& other) {
    return model->EffectContainment(Cross(one), Cross(other));
  };
  EXPECT_EQ(contains({a, b}, {a}), 1);
  EXPECT_EQ(contains({a}, {a, b}), -1);
  EXPECT_EQ(contains({a, b}, {b, a}), 0);
  EXPECT_EQ(contains({a, x}, {a}), 999);
  EXPECT_EQ(contains({a, b}, {a, c}), 999);
}

TEST_F(ExportedEffects, AddVariables) {
  exported::ModelEffect* const effect = Cross({x, a, b}, 1);
  qjVar* const z = Add(U"Z", 2, 0);
  std::vector<qjVar*> more{c, b, z, x, a};
  EXPECT_EQ(model->AddToEffect(model, effect, more.data(), 5, 1), effect);
  // B, X and A are already in the effect and are skipped. C becomes a leading class variable in
  // front of A, and Z precedes X, which makes two leading, one other and two continuous variables.
  EXPECT_THAT(std::vector(effect->vars, effect->vars + effect->varCount), ElementsAre(c, a, b, z, x));
  EXPECT_EQ(effect->leadClassCount, 2);
  EXPECT_EQ(effect->restClassCount, 1);
  EXPECT_EQ(effect->contCount, 2);

  exported::ModelEffect* const open = model->NewEffect(model, U"open", 4, 2, 0);
  EXPECT_EQ(model->EffectRegisterOneVar(open, a, 1), 0);
  // A position can be filled only once: A has taken 1, so B is refused there, and also at 2.
  // Refused variables don't count as registered.
  EXPECT_EQ(model->EffectRegisterOneVar(open, b, 1), 1);
  EXPECT_EQ(model->EffectRegisterOneVar(open, b, 2), 1);
  EXPECT_EQ(open->registered, 1);
}

TEST_F(ExportedEffects, AreFoundAndDropped) {
  exported::ModelEffect *const both = Cross({a, b}), *const one = Cross({a});
  Text name = U"A*B", turned = U"B*A";
  exported::ModelEffect key = Key(name), unknown = Key(turned);
  EXPECT_EQ(model->FindEffect(model, &key), both);
  EXPECT_EQ(model->FindEffect(model, &unknown), nullptr);
  // With 1 as the last argument, a key that has nothing but a name is enough to find the effect.
  // An unknown name returns 1.
  EXPECT_EQ(model->DropEffect(model, &unknown, 1), 1);
  EXPECT_EQ(model->DropEffect(model, one, 0), 0);
  EXPECT_EQ(model->DropEffect(model, &key, 1), 0);
  EXPECT_EQ(model->effectCount, 0);
  exported::ModelEffect* const next = Cross({c});
  // Dropping the last effect must also reset both ends of the list, or the next one would be
  // linked to an effect that is gone.
  EXPECT_EQ(model->first, next);
  EXPECT_EQ(model->last, next);
  EXPECT_EQ(model->Finalize(model), 0);
  // A finalized model refuses to drop effects, and the count stays the same.
  EXPECT_EQ(model->DropEffect(model, next, 1), 1);
  EXPECT_EQ(model->effectCount, 1);
}

TEST_F(ExportedEffects, HavePositionsInTheModel) {
  model->AddEffect(model, nullptr, 0, nullptr, 0, 0);
  const exported::ModelEffect *const crossed = Cross({a, x, b}), *const alone = Cross({c});
  EXPECT_EQ(model->Finalize(model), 0);
  // Finalizing again is allowed and must not disturb the positions.
  EXPECT_EQ(model->Finalize(model), 0);
  EXPECT_THAT(std::vector(model->classVarArray, model->classVarArray + model->classVarCount),
              ElementsAre(b, c, a));
  // The class variables are sorted by tag, B 3, C 5 and A 7, so A has position 2 and B position 0.
  // X is numbered separately, among the continuous ones.
  EXPECT_THAT(std::vector(crossed->classIndex, crossed->classIndex + 2), ElementsAre(2, 0));
  EXPECT_EQ(alone->classIndex[0], 1);
  EXPECT_EQ(crossed->contIndex[0], 0);
  EXPECT_EQ(model->modelType, 7);
}

TEST_F(ExportedEffects, DetermineTheTypeOfTheModel) {
  const struct {
    std::vector<std::vector<qjVar*>> effects;
    std::int32_t type;
  } cases[] = {{{{a}, {b}}, 2}, {{{x}}, 3}, {{{a}, {b}, {x}}, 4}, {{{a, b}}, 7}, {{}, 7}};
  for (const auto& [effects, type] : cases) {
    exported::EffectModel* next = nullptr;
    ASSERT_EQ(::zqjmodl_mm(pool.get(), &next, nullptr, 0), 0);
    for (const qjVar* const var : {a, x}) next->varList->AddVar(next->varList, var);
    next->AddEffect(next, nullptr, 0, nullptr, 0, 0);
    // Copies each vector because the table is const, while AddEffect wants modifiable elements.
    for (std::vector<qjVar*> vars : effects) {
      next->AddEffect(next, U"e", 1, vars.data(), static_cast<std::int32_t>(vars.size()), 1);
    }
    EXPECT_EQ(next->Finalize(next), 0);
    EXPECT_EQ(next->modelType, type);
  }
}

TEST_F(ExportedEffects, ListVariablesByRoleAndName) {
  exported::qjVarList& list = *model->varList;
  qjVar* const again = Add(U"A", 8, 1);
  // A variable with the same role and name replaces the earlier one, so there are still four, and
  // the new one is last.
  EXPECT_EQ(list.count, 4);
  EXPECT_EQ(list.last, again);
  qjVar* const weight = Add(U"A", 1, 0, 4);
  qjVar probe = *weight;
  probe.name = U"A";  // the variable's own name isn't affected
  // The role tells the two variables named A apart. By name alone, the search returns the one that
  // comes first in the list.
  EXPECT_EQ(list.FindVar(&list, &probe, list.kRoleAndName), weight);
  EXPECT_EQ(list.FindVar(&list, &probe, list.kName), again);
  // The probe is a copy and not in the list itself, so the variable is dropped by its role and
  // name.
  EXPECT_EQ(list.DropVar(&list, &probe), 0);
  EXPECT_EQ(list.FindVar(&list, &probe, list.kRoleAndName), nullptr);
  Add(U"N", 1, 0, 2);
  Add(U"M", 1, 0, 2);
  // Two variables with role 2 are too many, although role 0 may occur repeatedly.
  EXPECT_EQ(list.FinalizeTheList(&list), -1);
  // The address of the pointer first serves as an array with one element.
  const exported::VarArray two{&list.first, 1};
  EXPECT_EQ(model->getByLength(&two, 3), 8);
}

TEST(ExportedModels, CreateAPoolIfNoneIsGiven) {
  const std::unique_ptr<QJHandle> host = CreateHostHandle();
  // The handle is global, so it is put back at the end for other tests. The checks in between
  // don't return early, which would skip that.
  QJHandle* const before = std::exchange(Exported_QJHandle, host.get());
  exported::EffectModel* model = nullptr;
  EXPECT_EQ(::zqjmodl_core(nullptr, &model, nullptr, 0, 0), 0);
  EXPECT_TRUE(model->ownPool && model->mmList);
  // The model was created without a pool and made its own, which the caller has to delete.
  delete model->pool;
  Exported_QJHandle = nullptr;
  // With neither a pool nor a host handle there is nothing to create a pool from: the call fails
  // and sets the model to null.
  EXPECT_EQ(::zqjmodl(nullptr, &model, nullptr, 0), 1);
  EXPECT_EQ(model, nullptr);
  Exported_QJHandle = before;
}

}  // namespace
}  // namespace zolt
