#include "actions/models/build_model.h"

#include <algorithm>
#include <set>

#include "host/api/language.h"
#include "numeric/likelihood/family.h"
#include "numeric/random/hash.h"
#include "request/columns.h"
#include "request/grants.h"
#include "results/model_tables.h"
#include "tables/table.h"

namespace zolt {
namespace {

enum Role : std::int32_t { kEffect, kResponse, kTrials, kOffset, kWeight, kFrequency };

constexpr std::size_t kLongestName = 64;  // of an effect, in characters

class ModelBuilder {
 public:
  ModelBuilder(RequestContext& request, FitQuery& itsQuery, ModelDesign& itsDesign)
      : ccx(request), query(itsQuery), design(itsDesign), columns(ColumnsOf(ccx.visible)) {}

  Status Build() {
    RETURN_IF_FAILED(FindResponse());
    RETURN_IF_FAILED(AddClasses());
    if (!design.response) design.response = &Add(*response, kResponse, hasResponseLevels);
    if (hasResponseLevels) RETURN_IF_FAILED(FormatResponse());
    RETURN_IF_FAILED(AddRoles());
    design.hasIntercept = !query.Has(query.kNoIntercept);
    design.usesMissing = query.Has(query.kUseMissing);
    if (design.hasIntercept) design.effects.AddEffect({}, {}, 0);
    for (const EffectQuery& effect : query.effectList) RETURN_IF_FAILED(AddEffect(effect));
    design.indicators = design.effects.Effects().size();
    if (design.usesMissing) AddIndicators();
    if (!design.effects.Finalize()) return ZOLT_E_INVALID_OPTION;
    return FormatClasses();
  }

 private:
  const qjVar& Add(const qjVar& column, Role role, bool isClass) {
    qjVar var = column;
    var.role = role;
    var.measure = isClass ? 1 : 0;
    return design.effects.vars.AddVar(std::move(var));
  }
  const qjVar* FindByNumber(std::int32_t number) const {
    return design.effects.vars.FindVar({.tag = number});
  }

  Status FindResponse() {
    const TextView name = FieldText(query.responseVar);
    if (name.empty()) return ZOLT_E_RESPONSE_MISSING;
    RETURN_IF_FAILED(FindColumn(ccx, name, response));
    const bool isText = response->type != qjVar::kNumeric;
    if (isText) query.distribution = Family::kBinary;
    hasResponseLevels = isText || (query.distribution == Family::kBinary && !query.Has(query.kAsGeneralized));
    return {};
  }

  TextView FormatOf(std::int32_t number) const {
    const auto format = std::ranges::find(formats, number, [](const auto& each) { return each.first; });
    return format != formats.end() ? format->second : TextView();
  }

  // All classes of a model have levels, but few of them are class columns of the table, too.
  std::vector<FormattedColumn> Format(const std::vector<const qjVar*>& classes, TextView texts) const {
    std::vector<FormattedColumn> formatted = FormatColumns(classes, texts, true);
    for (auto& [column, format] : formatted) {
      format.isClass = columns.FindVar({.tag = column->tag})->measure == 1;
    }
    return formatted;
  }

  Status FormatResponse() {
    const Text format = Text(FormatOf(response->tag)) + U'\0';
    query.responseLevels = Format({design.response}, format).front();
    return {};
  }

  void AddClass(const qjVar& column) {
    const bool isResponse = hasResponseLevels && column.tag == response->tag;
    const qjVar& added = Add(column, isResponse ? kResponse : kEffect, true);
    if (isResponse) design.response = &added;
  }

  // Adds the class variables that the client names, and all text columns in effects.
  Status AddClasses() {
    for (std::size_t i = 0; i < query.classVariables.size(); ++i) {
      const qjVar* column;
      RETURN_IF_FAILED(FindColumn(ccx, query.classVariables[i], column));
      if (i < query.classFormats.size()) formats.emplace_back(column->tag, query.classFormats[i]);
      if (!FindByNumber(column->tag)) AddClass(*column);
    }
    std::set<std::int32_t> inEffects;
    for (const EffectQuery& effect : query.effectList) {
      inEffects.insert(effect.variables.begin(), effect.variables.end());
    }
    for (const qjVar& column : columns) {
      const bool isText = column.type != qjVar::kNumeric;
      if (!isText || !inEffects.contains(column.tag) || FindByNumber(column.tag)) continue;
      RETURN_IF_FAILED(CheckVarWithSig(ccx, column));
      AddClass(column);
    }
    return {};
  }

  Status AddRole(TextView name, Role role, const qjVar*& variable) {
    if (name.empty()) return {};
    const qjVar* column;
    RETURN_IF_FAILED(FindNumericColumn(ccx, name, column));
    variable = &Add(*column, role, false);
    return {};
  }

  Status AddRoles() {
    RETURN_IF_FAILED(AddRole(FieldText(query.weightVar), kWeight, design.weight));
    RETURN_IF_FAILED(AddRole(FieldText(query.freqVar), kFrequency, design.frequency));
    if (!FieldText(query.trialVar).empty()) {
      if (design.response->type != qjVar::kNumeric) return ccx.journal->Report(ZOLT_E_MODEL_TRIALS_RESPONSE);
      RETURN_IF_FAILED(AddRole(FieldText(query.trialVar), kTrials, design.trials));
      if (query.distribution != Family::kBetaBinomial) query.distribution = Family::kBinomial;
    }
    RETURN_IF_FAILED(AddRole(FieldText(query.offsetVar), kOffset, design.offset));
    if (query.distribution == Family::kBinomial && !design.trials) return ZOLT_E_MODEL_TRIALS_MISSING;
    design.validation.fraction = query.validationFraction;
    // Rows are selected by their numbers, which include hidden rows. With a known seed, the selection would
    // reveal these.
    design.validation.seed = HidesRows(ccx.visible) ? 0 : static_cast<std::uint64_t>(query.validationSeed);
    design.validation.key =
        design.validation.seed != 0 ? fmix64(design.validation.seed) : NewKey(ccx.instance.host);
    if (!query.Has(query.kRole)) return {};
    return FindColumn(ccx, query.roleVariable, design.validation.role);
  }

  Status AddEffect(const EffectQuery& effect) {
    EffectVars vars;
    for (const std::int32_t number : effect.variables) {
      const qjVar* var = FindByNumber(number);
      if (!var) {
        const qjVar* const column = columns.FindVar({.tag = number});
        if (!column) return ZOLT_E_MODEL_EFFECT_UNKNOWN_VAR;
        RETURN_IF_FAILED(CheckVarWithSig(ccx, *column));
        var = &Add(*column, kEffect, false);
      }
      if (var->role != kEffect)
        return ccx.journal->Report(ZOLT_E_MODEL_EFFECT_VAR_ROLE, {TextView(var->name)});
      vars.push_back(var);
    }
    if (vars.empty()) return ZOLT_E_INVALID_OPTION;
    const Text name = ccx.visible.table->encoding->Decode(effect.Name()).substr(0, kLongestName);
    const auto classes = std::ranges::count(vars, 1, &qjVar::measure);
    design.effects.AddEffect(name.empty() ? JoinNames(vars) : name, vars, static_cast<std::int32_t>(classes));
    return {};
  }

  static Text JoinNames(const EffectVars& vars) {
    Text name = vars.front()->name;
    for (std::size_t i = 1; i < vars.size(); ++i) {
      if (name.size() + vars[i]->name.size() + 1 >= kLongestName) {
        return (name += U"...").substr(0, kLongestName);
      }
      (name += U'*') += vars[i]->name;
    }
    return name;
  }

  void AddIndicators() {
    constexpr TextView kSuffix = U"_miss";
    for (std::size_t i = 0; i < design.indicators; ++i) {
      const ModelEffect& effect = *design.effects.Effects()[i];
      if (effect.contVars.empty()) continue;
      const bool isOne = effect.contVars.size() + effect.classVars.size() == 1;
      Text name = effect.name.substr(0, kLongestName - kSuffix.size() - (isOne ? 0 : 2));
      if (!isOne) name = U'(' + name + U')';
      ModelEffect indicator = effect;
      indicator.name = name.append(kSuffix);
      design.effects.NewEffect(std::move(indicator));
    }
  }

  Status FormatClasses() {
    design.classes.options = design.groups.options;
    Text texts;
    for (const qjVar* const var : design.effects.ClassVars()) {
      (texts += FormatOf(var->tag)) += U'\0';
    }
    for (const FormattedColumn& column : Format(design.effects.ClassVars(), texts)) {
      RETURN_IF_FAILED(design.classes.Add(ccx, ccx.visible, column));
    }
    for (LevelOrder& order : design.classes.orders) order.collator = design.groups.collator.get();
    if (design.groups.options.keepsMissing) return {};
    for (const qjVar& var : design.effects.vars) {
      const bool isIdle =
          var.measure == 1 && var.role == kEffect &&
          std::ranges::find(design.effects.ClassVars(), &var) == design.effects.ClassVars().end();
      if (isIdle) design.unusedClasses.push_back(&var);
    }
    return {};
  }

  RequestContext& ccx;
  FitQuery& query;
  ModelDesign& design;
  const qjVarList& columns;
  const qjVar* response = nullptr;
  bool hasResponseLevels = false;
  std::vector<std::pair<std::int32_t, TextView>> formats;  // of class variables, by column number
};

ModelKind KindOf(const FitQuery& query, const ModelDesign& design) {
  if (query.distribution == Family::kNone) {
    return design.classes.keys.empty() ? ModelKind::Linear : ModelKind::LinearWithClasses;
  }
  const bool isLogistic = query.distribution == Family::kBinomial || query.distribution == Family::kBinary;
  if (isLogistic && !query.Has(query.kAsGeneralized)) return ModelKind::Logistic;
  const bool isKnown = query.distribution > Family::kNone && query.distribution <= Family::kFoldedNormal;
  return isKnown ? ModelKind::Generalized : ModelKind::None;
}

std::uint32_t ChooseTables(const FitQuery& query, const ModelDesign& design) {
  using namespace model_table;
  const bool hasClasses = !design.classes.keys.empty(), isValidated = design.validation.IsOn();
  const bool hasHistory = query.optimization.optimizeFlags & QJPLIM_OPTIMIZE_PARMS::kHistory;
  const bool isBinary = query.distribution == Family::kBinary;
  const bool hasErrors = !(query.optimization.optimizeFlags & QJPLIM_OPTIMIZE_PARMS::kEstimatesOnly);
  const bool canTest =
      hasErrors && (design.kind != ModelKind::Generalized || query.distribution <= Family::kBeta);
  const auto when = [](bool condition, std::uint32_t tables) { return condition ? tables : 0; };

  std::uint32_t usual = 0, impossible = 0;
  switch (design.kind) {
    case ModelKind::LinearWithClasses:
      usual =
          modelInfo | classLevels | dimensions | overallAnova | modelAnova | when(isValidated, fitStatistics);
      break;
    case ModelKind::Linear:
      usual = modelInfo | dimensions | parameterEstimates | when(isValidated, fitStatistics);
      break;
    case ModelKind::Logistic:
      usual = modelInfo | dimensions | fitStatistics | parameterEstimates | convergenceStatus | globalTests |
              when(hasClasses, classLevels) | when(isBinary, responseProfile) |
              when(hasHistory, iterHistory) | when(canTest && hasClasses, tests3);
      impossible = overallAnova | modelAnova | when(!isBinary, responseProfile) | when(!canTest, tests3);
      break;
    case ModelKind::Generalized:
      usual = modelInfo | dimensions | fitStatistics | parameterEstimates | convergenceStatus | iterHistory |
              when(hasClasses, classLevels) | when(canTest && hasClasses, tests3);
      impossible = responseProfile | overallAnova | modelAnova | globalTests | when(!canTest, tests3);
      break;
    case ModelKind::None: break;
  }
  if (design.IsLinear()) impossible = responseProfile | convergenceStatus | iterHistory | globalTests;
  if (!hasClasses) impossible |= classLevels;
  const std::uint32_t wanted = query.selectTables == 0 ? usual : query.selectTables;
  return wanted & ~impossible & ~query.excludeTables;
}

void ChooseScores(FitQuery& query, const ModelDesign& design) {
  constexpr std::uint32_t kOfLinear = 0x300F, kOfLogistic = 0x8E1081, kOfGeneralized = 0x40081;
  constexpr std::uint32_t kNotOfLinear = 0xFC0080, kNotOfOthers = 0x1E06C;
  if (query.scoreVarFlags != 0) {
    query.fitModelFlags |= query.kScore;
    query.scoreVarFlags &= ~(design.IsLinear() ? kNotOfLinear : kNotOfOthers);
  } else if (query.Has(query.kScore)) {
    query.scoreVarFlags = design.IsLinear()                    ? kOfLinear
                          : design.kind == ModelKind::Logistic ? kOfLogistic
                                                               : kOfGeneralized;
  }
}

}  // namespace

Status BuildModel(RequestContext& ccx, FitQuery& query, ModelDesign& design) {
  RETURN_IF_FAILED(ModelBuilder(ccx, query, design).Build());
  design.kind = KindOf(query, design);
  if (query.distribution != Family::kNone) query.fitModelFlags |= query.kChiSquareTests;
  if (query.linkFunction == Link::kDefault) {
    query.linkFunction = Family::UsualLink(static_cast<Family::Kind>(query.distribution));
  }
  query.selectTables = ChooseTables(query, design);
  ChooseScores(query, design);
  return {};
}

}  // namespace zolt
