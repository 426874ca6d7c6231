// Stores the estimates of many groups or levels in a table, and generates statements that look them up. A row
// is identified by the number of its term and by texts: the values of the group, then the levels of the
// effect's class variables. Term n is the nth effect, -n marks that a group's model omits it, and 0 is the
// scale. The terms after the effects are the centres of continuous variables. Lookups fail for groups or
// levels without a model, which makes the prediction missing.
#include <algorithm>

#include "runtime/text/strings.h"
#include "score_code/model_program.h"
#include "tables/table.h"

namespace zolt {
namespace {

constexpr std::int64_t kScaleTerm = 0;

std::int64_t TermOf(std::size_t effect) { return static_cast<std::int64_t>(effect) + 1; }
std::string NameOfKey(std::size_t key) { return "_Key" + std::to_string(key + 1) + '_'; }

}  // namespace

std::size_t ModelProgram::KeyCount() const {
  std::size_t most = 0;
  for (const auto& effect : design.effects.Effects()) most = std::max(most, effect->classVars.size());
  return design.groups.columns.size() + most;
}

// All lookups specify all keys, so that a single index suffices.
std::string ModelProgram::LookUp(std::string_view column, std::int64_t term, const EffectVars& levels) const {
  std::vector<std::string> keys;
  for (const FormattedColumn& group : design.groups.columns) keys.push_back(FormattedNameOf(*group.column));
  for (const qjVar* const variable : levels) keys.push_back(FormattedNameOf(*variable));
  keys.resize(KeyCount(), "''");
  std::string call = "lookup('" + std::string(QJPLIM_CODEGEN_PARMS::kEstimatesTable) + "','" +
                     std::string(column) + "','_Term_'," + std::to_string(term);
  for (std::size_t i = 0; i < keys.size(); ++i) call += ",'" + NameOfKey(i) + "'," + keys[i];
  return call + ')';
}

std::int64_t ModelProgram::TermOfCentre(std::int32_t variable) const {
  return TermOf(design.effects.Effects().size()) + variable;
}

void ModelProgram::AddLookUps() {
  // Without groups only levels are looked up.
  const FittedModel* const model = design.groups.columns.empty() ? &fitted.models.front() : nullptr;
  for (std::size_t i = 0; i < design.effects.Effects().size(); ++i) {
    const ModelEffect& effect = *design.effects.Effects()[i];
    if (model && !model->isIn[i]) continue;
    text.AddComment("Effect: " + ToUtf8(effect.name));
    AddProduct(i, model);
    if (design.means && !effect.contVars.empty() && !IsIndicator(i)) {
      text.Add("if missing(" + product + ") then " + product + " =");
      text.Add(LookUp("_Mean_", TermOf(i), effect.classVars) + ';');
    }
    if (model && effect.classVars.empty()) {
      const auto column = static_cast<std::size_t>(model->ranges[i].first);
      text.Add(sum + " = " + sum + " + " + product + " * " + Number(model->fit.Estimates()[column]) + ';');
      continue;
    }
    if (!model && options.wasSelected) text.Add("if missing(" + LookUp("_Estimate_", -TermOf(i)) + ") then");
    text.Add(sum + " = " + sum + " + " + product + " *");
    text.Add(LookUp("_Estimate_", TermOf(i), effect.classVars) + ';');
  }
  if (!fitted.family.PredictsMean()) text.Add(scale + " = " + LookUp("_Estimate_", kScaleTerm) + ';');
  text.Add();
}

QJTable ModelProgram::WriteEstimates() {
  QJTable table(U"Estimates", *ccx.visible.table->encoding);
  std::vector<Text> names;
  for (std::size_t i = 0; i < KeyCount(); ++i) names.push_back(FromUtf8(NameOfKey(i)));
  std::vector<cDesc> columns{{U"_Term_"}, {U"_Estimate_"}, {.name = U"_Mean_", .isWanted = !!design.means}};
  for (const Text& name : names) columns.push_back({name, CellType::Character});
  table.AddColumns(columns);

  const std::size_t by = design.groups.columns.size();
  const auto addRow = [&](std::int64_t term, double estimate, double mean, const GroupKeys& keys,
                          std::size_t key, std::size_t count) {
    table.Add(term), table.Add(estimate), table.Add(mean);
    for (std::size_t i = 0; i < count; ++i) {
      const std::string_view value = keys.Text(static_cast<std::uint32_t>(key), i);
      table.Add(options.keepsBlanks ? value : TrimBlanks(value));
    }
    table.EndRow();
  };
  for (std::size_t place = 0; place < fitted.models.size(); ++place) {
    const FittedModel& model = fitted.models[place];
    if (!model.isFound) continue;
    const auto addFact = [&](std::int64_t term, double value) {
      addRow(term, value, kMissing, fitted.groups, place, by);
    };
    if (!fitted.family.PredictsMean()) addFact(kScaleTerm, model.likelihood.scale);
    for (std::size_t i = 0; i < model.isIn.size(); ++i) {
      if (!model.isIn[i]) addFact(-TermOf(i), 0);
    }
    const std::size_t variables = design.effects.ContVars().size();
    for (std::size_t i = 0; i < model.centres.size() && !HaveLevelsCentres(); ++i) {
      addFact(TermOfCentre(static_cast<std::int32_t>(i)), model.centres[i]);
    }
    for (const PlacedEffect& placed : EffectsOf(place)) {
      const double* const estimates = model.fit.Estimates().data() + placed.first - 1;
      const auto count = static_cast<std::size_t>(placed.cells ? placed.cells->columns.count : 1);
      const bool haveCentres = HaveLevelsCentres() && placed.number == design.centres->LevelsEffect();
      for (std::size_t i = 0; i < (haveCentres ? model.centres.size() : 0); ++i) {
        addRow(TermOfCentre(static_cast<std::int32_t>(i % variables)), model.centres[i], kMissing,
               placed.levels->cells, placed.levels->order[placed.cells->first + i / variables],
               by + placed.effect.classVars.size());
      }
      for (std::size_t i = 0; i < count; ++i) {
        addRow(TermOf(placed.number), estimates[i], placed.means ? placed.means[i] : kMissing,
               placed.cells ? placed.levels->cells : fitted.groups,
               placed.cells ? placed.levels->order[placed.cells->first + i] : place,
               by + placed.effect.classVars.size());
      }
    }
  }
  return table;
}

}  // namespace zolt
