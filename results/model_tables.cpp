#include "results/model_tables.h"

#include <algorithm>
#include <cmath>

#include "engines/models/fit_design.h"
#include "host/api/formats.h"
#include "host/api/missing.h"
#include "numeric/distributions/chi_square.h"
#include "numeric/distributions/f_distribution.h"
#include "numeric/statistics/parameter_test.h"
#include "results/family_texts.h"
#include "tables/table.h"

namespace zolt {
namespace {

constexpr double kNothing = skMissVal('_');  // for columns that don't apply
constexpr double kInfinite = skMissVal('I');

std::string NumberText(double value) { return NumberToText(value, 12); }

double Divide(double sum, double df) { return !IsMissing(sum) && df > 0 ? sum / df : kMissing; }

double ProbabilityOfF(double f, double df, double errorDF) {
  double probability = kMissing;
  (void)zprbfNew(&probability, f, df, errorDF);  // missing if it is undefined
  return probability;
}

// F test of all effects together.
struct OverallTest {
  double modelDF, errorDF, totalDF;
  double f = kMissing, probability = kMissing, rSquare = kMissing;

  OverallTest(const ModelDesign& design, const FittedModel& model) {
    const double n = model.counts.observationsUsed;
    const int intercept = design.hasIntercept ? 1 : 0;
    const LinearFit& fit = model.fit;
    modelDF = n > 0 ? std::max(fit.rank - intercept, 0) : 0;
    errorDF = n > 0 ? model.DF() : 0;
    totalDF = n > 0 ? n - intercept : 0;
    if (fit.totalSS > 0) rSquare = 1 - fit.errorSS / fit.totalSS;
    if (errorDF <= 0 || modelDF <= 0 || !(fit.totalSS > 0)) return;
    const bool isPerfect = fit.errorSS <= 0;
    f = isPerfect ? kInfinite : errorDF / modelDF * (fit.totalSS - fit.errorSS) / fit.errorSS;
    probability = isPerfect ? 0 : ProbabilityOfF(f, modelDF, errorDF);
  }
};

}  // namespace

ModelTables::ModelTables(const RequestContext& request, const ModelDesign& itsDesign,
                         const FittedModels& itsModels, ModelReport itsReport)
    : ccx(request), design(itsDesign), models(itsModels), report(std::move(itsReport)) {
  const std::size_t by = design.groups.keys.size();
  for (const ClassColumns::Effect& effect : models.columns.Effects()) {
    std::vector<VariableLevels>& variables = levels.emplace_back();
    for (std::size_t i = by; i < effect.keys.size(); ++i) {
      auto& [texts, width] = variables.emplace_back();
      const Levels& known = effect.cells.Column(i);
      for (std::uint32_t level = 0; level < known.Size(); ++level) {
        width = std::max(width, CountCharacters(texts.emplace_back(TrimBlanks(known.Text(level)))));
      }
    }
  }
}

std::size_t ModelTables::CountCharacters(std::string_view text) const {
  return ccx.visible.table->encoding->Skip(text, text.size());
}

std::optional<QJTable> ModelTables::Make(std::uint32_t kind) const {
  if (kind == model_table::modelInfo) return ModelInfo();
  if (kind == model_table::classLevels) return ClassLevels();
  return {};
}

std::optional<QJTable> ModelTables::Make(std::uint32_t kind, std::size_t place) const {
  const FittedModel& model = models.models[place];
  switch (kind) {
    case model_table::responseProfile: return ResponseProfile(model);
    case model_table::iterHistory: return IterHistory(model);
    case model_table::convergenceStatus: return ConvergenceStatus(model);
    case model_table::globalTests: return GlobalTests(model);
    case model_table::dimensions: return Dimensions(model);
    case model_table::fitStatistics: return FitStatistics(model);
    case model_table::overallAnova: return OverallAnova(model);
    case model_table::modelAnova: return ModelAnova(model);
    case model_table::parameterEstimates: return ParameterEstimates(model);
    case model_table::tests3: return Tests3(model);
    default: return {};
  }
}

QJTable ModelTables::Begin(TextView name, const FittedModel& model) const {
  const bool isByPartition = !report.hasCommonNames && report.isByPartition;
  std::string partition;
  std::vector<GroupCell> cells;
  for (std::size_t i = 0; i < design.groups.keys.size(); ++i) {
    const std::string_view text = models.groups.Text(static_cast<std::uint32_t>(PlaceOf(model)), i);
    if (isByPartition) partition += text;
    if (!report.hasCommonNames) cells.push_back({design.groups.columns[i].column->name, text});
  }
  return MakeQJTab(ccx, name, {partition, cells});
}

QJTable ModelTables::ModelInfo() const {
  QJTable table = MakeQJTab(ccx, U"ModelInfo", RowOrigin());
  table.AddColumns(
      {{U"Descr", CellType::Character, U"Description"}, {U"Value", CellType::Character, U"Value"}});
  const auto addVariable = [&](Status label, const qjVar* variable) {
    if (variable) table.AddRow(label, variable->name);
  };
  if (!report.modelName.empty()) table.AddRow(ZOLT_T_ANNTAB_8D3, report.modelName);
  table.AddRow(ZOLT_T_RESULTTAB_8DD, ccx.visible.table->wideName);
  addVariable(design.trials ? ZOLT_T_MODELTAB_8DF : ZOLT_T_MODELTAB_8DE, design.response);
  addVariable(ZOLT_T_MODELTAB_8E0, design.trials);
  addVariable(ZOLT_T_ANNTAB_8E1, design.weight);
  addVariable(ZOLT_T_MODELTAB_8E2, design.frequency);
  addVariable(ZOLT_T_MODELTAB_8E3, design.offset);
  addVariable(ZOLT_T_MODELTAB_94E, design.validation.role);
  if (!design.validation.role && design.validation.IsOn()) {
    table.AddRow(ZOLT_T_MODELTAB_94F, NumberText(design.validation.fraction));
    table.AddRow(ZOLT_T_MODELTAB_950, std::to_string(design.validation.seed));
  }
  if (!design.IsLinear()) {
    const Status distribution = DistributionText(report.distribution), link = LinkText(report.link);
    if (distribution.Failed()) table.AddRow(ZOLT_T_MODELTAB_911, distribution);
    if (link.Failed()) table.AddRow(ZOLT_T_MODELTAB_910, link);
  }
  if (report.stayLevel) table.AddRow(ZOLT_T_MODELTAB_955, NumberText(*report.stayLevel));
  return table;
}

std::optional<QJTable> ModelTables::ClassLevels() const {
  const EffectVars& classes = design.effects.ClassVars();
  if (classes.empty()) return {};
  QJTable table = MakeQJTab(ccx, U"ClassLevels", RowOrigin());
  table.AddColumns({{Name(U"Class", U"Descr"), CellType::Character, U"Class variable"},
                    {U"Levels", CellType::Numeric, U"Levels"},
                    {Name(U"Values", U"Value"), CellType::Character, U"Values"}});
  for (std::size_t i = 0; i < classes.size(); ++i) {
    const std::vector<std::string_view> texts = models.columns.LevelsOf(design, static_cast<std::int32_t>(i));
    if (std::cmp_greater_equal(texts.size(), report.levelLimit)) {
      table.AddRow(classes[i]->name, texts.size(), ZOLT_T_RESULTTAB_904);
      continue;
    }
    std::string list;
    for (const std::string_view text : texts) (list += TrimBlanks(text)) += ' ';
    table.AddRow(classes[i]->name, texts.size(), list);
  }
  return table;
}

QJTable ModelTables::Dimensions(const FittedModel& model) const {
  QJTable table = Begin(U"Dimensions", model);
  table.AddColumns({{U"Descr", CellType::Character, U"Description"},
                    {Name(U"Value", U"NumValue"), CellType::Numeric, U"Value"}});
  const auto& effects = design.effects.Effects();
  std::size_t classes = 0;
  for (const auto& effect : effects) classes += effect->classVars.size();
  table.AddRow(ZOLT_T_MODELTAB_8F1, effects.size());
  table.AddRow(ZOLT_T_MODELTAB_8F2, classes);
  table.AddRow(ZOLT_T_MODELTAB_8F3, model.fit.columns);
  table.AddRow(ZOLT_T_MODELTAB_8F4, model.fit.rank);
  table.AddRow(ZOLT_T_ANNTAB_8D8, model.counts.read);
  table.AddRow(ZOLT_T_ANNTAB_8D7, model.counts.taken);
  if (design.validation.IsOn()) {
    table.AddRow(ZOLT_T_MODELTAB_951, model.counts.used);
    table.AddRow(ZOLT_T_MODELTAB_952, model.counts.taken - model.counts.used);
  }
  if (report.distribution == Family::kBinomial) {
    table.AddRow(ZOLT_T_MODELTAB_8DB, model.likelihood.totals.events);
    table.AddRow(ZOLT_T_MODELTAB_8DC, model.likelihood.totals.trials);
  }
  return table;
}

QJTable ModelTables::FitStatistics(const FittedModel& model) const {
  QJTable table = Begin(U"FitStatistics", model);
  table.AddColumns({{U"Descr", CellType::Character, U"Description"},
                    {Name(U"Value", U"NumValue"), CellType::Numeric, U"Value"}});
  if (!design.IsLinear()) {
    AddLikelihoodStatistics(model, table);
    AddValidation(model, table);
    return table;
  }
  const LinearFit& fit = model.fit;
  const OverallTest test(design, model);
  const double n = model.counts.observationsUsed;
  const double rank = fit.rank, variance = Divide(fit.errorSS, test.errorDF);
  const double adjusted = !IsMissing(test.rSquare) && test.errorDF > 0
                              ? 1 - (1 - test.rSquare) * test.totalDF / test.errorDF
                              : kMissing;
  // Maximum likelihood estimate of the variance; the information criteria are missing without it.
  const double likely = test.errorDF == 0 ? skMissVal('M') : fit.errorSS > 0 ? fit.errorSS / n : kMissing;
  const auto criterion = [&](double penalty) {
    return IsMissing(likely) ? likely : n * std::log(likely) + penalty;
  };
  const double left = n - rank - 2;
  const double aicc = left > 0 || IsMissing(likely) ? criterion(n * (n + rank) / left) : kMissing;

  table.AddRow(ZOLT_T_ANNTAB_8FA, variance);
  table.AddRow(ZOLT_T_MODELTAB_8FD, variance > 0 ? std::sqrt(variance) : variance);
  table.AddRow(ZOLT_T_MODELTAB_8FB, test.f);
  table.AddRow(ZOLT_T_MODELTAB_8FC, test.probability);
  table.AddRow(ZOLT_T_MODELTAB_8FE, LacksError(model) ? kMissing : test.rSquare);
  table.AddRow(ZOLT_T_MODELTAB_8FF, adjusted);
  table.AddRow(ZOLT_T_MODELTAB_900, criterion(n + 2 * rank + 2));
  table.AddRow(ZOLT_T_MODELTAB_901, aicc);
  table.AddRow(ZOLT_T_MODELTAB_902, criterion(rank * std::log(n)));
  table.AddRow(ZOLT_T_MODELTAB_903, likely);
  AddValidation(model, table);
  NoteLackOfError(model, table);
  return table;
}

// Whether no rows are left to estimate an error. Then our own client gets a note. Others expect an R-square
// of 1 and an error of 0.
bool ModelTables::LacksError(const FittedModel& model) const {
  return model.counts.used > 0 && model.DF() <= 0 && IsOurClient(ccx);
}

void ModelTables::NoteLackOfError(const FittedModel& model, QJTable& table) const {
  if (!LacksError(model)) return;
  table.notes.push_back(
      U"The model has as many parameters as rows, so no rows are left to estimate an error.");
}

// For our own client, only tests that would take long are left out.
void ModelTables::NoteUntested(const FittedModel& model, std::size_t effect, QJTable& table) const {
  const bool isKnown = model.HasErrors() && !model.likelihood.isSeparated && !IsMissing(model.fit.errorSS);
  if (!isKnown || !IsMissing(model.tests[effect].df) || !IsOurClient(ccx)) return;
  table.notes.push_back(design.effects.Effects()[effect]->name +
                        U" has no test, because it would take too long with so many levels.");
}

void ModelTables::AddValidation(const FittedModel& model, QJTable& table) const {
  if (!design.validation.IsOn()) return;
  const double validated = model.counts.observationsTaken - model.counts.observationsUsed;
  table.AddRow(ZOLT_T_MODELTAB_954, Divide(model.validationSS, validated));
}

QJTable ModelTables::OverallAnova(const FittedModel& model) const {
  QJTable table = Begin(U"OverallAnova", model);
  table.AddColumns({{Name(U"Source", U"Descr"), CellType::Character, U"Source"},
                    {Name(U"DF", U"NumDF"), CellType::Numeric, U"DF"},
                    {U"SS", CellType::Numeric, U"Sum of squares"},
                    {U"MS", CellType::Numeric, U"Mean square"},
                    {Name(U"FValue", U"TestStatistic"), CellType::Numeric, U"F value"},
                    {Name(U"ProbF", U"Prob"), CellType::Numeric, U"Pr > F"},
                    {.name = U"RSquare", .label = U"R-square", .isWanted = !report.hasCommonNames}});
  const LinearFit& fit = model.fit;
  const OverallTest test(design, model);
  const double explained = fit.totalSS - fit.errorSS;
  const bool lacksError = LacksError(model);
  table.AddRow(ZOLT_T_ANNTAB_8D3, test.modelDF, explained, Divide(explained, test.modelDF), test.f,
               test.probability, lacksError ? kMissing : test.rSquare);
  table.AddRow(ZOLT_T_MODELTAB_8D4, test.errorDF, lacksError ? kMissing : fit.errorSS,
               Divide(fit.errorSS, test.errorDF), kNothing, kNothing, kNothing);
  table.AddRow(design.hasIntercept ? ZOLT_T_MODELTAB_8D6 : ZOLT_T_MODELTAB_8D5, test.totalDF, fit.totalSS,
               kNothing, kNothing, kNothing, kNothing);
  if (test.totalDF > 0 && fit.totalSS == 0) {
    table.notes.push_back(
        U"The response has the same value in all rows, so there is no variation to explain.");
  }
  NoteLackOfError(model, table);
  return table;
}

// Effects with variables.
std::vector<std::size_t> ModelTables::TestedEffects(const FittedModel& model) const {
  std::vector<std::size_t> tested;
  const auto& effects = design.effects.Effects();
  for (std::size_t i = 0; i < effects.size(); ++i) {
    const bool hasVariables = !effects[i]->classVars.empty() || !effects[i]->contVars.empty();
    if (hasVariables && IsReported(i, model)) tested.push_back(i);
  }
  return tested;
}

std::optional<QJTable> ModelTables::ModelAnova(const FittedModel& model) const {
  const std::vector<std::size_t> tested = TestedEffects(model);
  if (tested.empty()) return {};
  QJTable table = Begin(U"ModelAnova", model);
  table.AddColumns({{Name(U"Source", U"Descr"), CellType::Character, U"Source"},
                    {Name(U"DF", U"NumDF"), CellType::Numeric, U"DF"},
                    {U"SS", CellType::Numeric, U"Type III sum of squares"},
                    {U"MS", CellType::Numeric, U"Mean square"},
                    {Name(U"FValue", U"TestStatistic"), CellType::Numeric, U"F value"},
                    {Name(U"ProbF", U"Prob"), CellType::Numeric, U"Pr > F"}});
  const double errorDF = model.DF(), variance = model.Variance();
  for (const std::size_t effect : tested) {
    const auto& [df, ss] = model.tests[effect];
    const double square = Divide(ss, df);
    double f = kMissing, probability = kMissing;
    if (!IsMissing(square) && variance > 0) {
      f = square / variance;
      probability = ProbabilityOfF(f, df, errorDF);
    } else if (!IsMissing(square) && variance == 0 && model.fit.totalSS > 0) {
      f = kInfinite;
      probability = 0;
    }
    table.AddRow(design.effects.Effects()[effect]->name, df, ss, square, f, probability);
    NoteUntested(model, effect, table);
  }
  return table;
}

std::optional<QJTable> ModelTables::Tests3(const FittedModel& model) const {
  const std::vector<std::size_t> tested = TestedEffects(model);
  if (tested.empty()) return {};
  const bool isNormal = report.hasNormalTests;
  QJTable table = Begin(U"Tests3", model);
  table.AddColumns({{Name(U"Effect", U"Descr"), CellType::Character, U"Effect"},
                    {U"NumDF", CellType::Numeric, U"Num DF"},
                    {.name = U"DenDF", .label = U"Den DF", .isWanted = !isNormal},
                    {Name(isNormal ? U"ChiSq" : U"FValue", U"TestStatistic"), CellType::Numeric,
                     isNormal ? U"Chi-square" : U"F value"},
                    {Name(isNormal ? U"ProbChiSq" : U"ProbF", U"Prob"), CellType::Numeric,
                     isNormal ? U"Pr > chi-square" : U"Pr > F"}});
  const double errorDF = model.DF(), variance = model.Variance();
  const double scale = design.IsLinear() && variance > 0 ? variance : 1;
  for (const std::size_t effect : tested) {
    const auto& [df, ss] = model.tests[effect];
    double statistic = kMissing, probability = kMissing;
    if (MissingRank(ss) == MissingRank(kInfinite) && IsMissing(ss)) {
      statistic = errorDF > 0 ? kInfinite : kMissing;
      probability = errorDF > 0 ? 0 : kMissing;
    } else if (df > 0 && isNormal) {
      statistic = ss / scale;
      probability = zpgx2f(statistic, df);
    } else if (df > 0) {
      statistic = ss / df / scale;
      probability = errorDF > 0 ? ProbabilityOfF(statistic, df, errorDF) : kMissing;
    }
    table.AddRow(design.effects.Effects()[effect]->name, df, errorDF, statistic, probability);
    NoteUntested(model, effect, table);
  }
  return table;
}

// Adds a row for each column of the reported effects.
void ModelTables::AddEstimates(const FittedModel& model, QJTable& table) const {
  const auto& effects = design.effects.Effects();
  const std::optional<LinearFit> raw = RawFit(design, model);
  std::vector<std::string> names;
  std::size_t nameWidth = 0;
  for (std::size_t i = 0; i < effects.size(); ++i) {
    const std::string& name = names.emplace_back(ccx.visible.table->encoding->Encode(effects[i]->name));
    if (IsReported(i, model) && model.ranges[i].count > 0) nameWidth = std::max(nameWidth, name.size());
  }
  std::size_t nextClass = 0;
  for (std::size_t i = 0; i < effects.size(); ++i) {
    const std::size_t classEffect = effects[i]->classVars.empty() ? levels.size() : nextClass++;
    if (!IsReported(i, model)) continue;
    const ColumnRange& range = model.ranges[i];
    for (std::int32_t column = range.first; column < range.End(); ++column) {
      std::string label = names[i];
      if (classEffect < levels.size()) {
        label.resize(nameWidth, ' ');
        label += LevelText(classEffect, model, column - range.first);
      }
      AddEstimate(model, raw ? *raw : model.fit, column, i, label, table);
    }
  }
}

void ModelTables::AddEstimate(const FittedModel& model, const LinearFit& fit, std::int32_t column,
                              std::size_t number, std::string_view label, QJTable& table) const {
  const ModelEffect& effect = *design.effects.Effects()[number];
  const bool isTestedByT = design.IsLinear() && !report.hasNormalTests;
  const double variance = design.IsLinear() ? model.Variance() : 1, df = isTestedByT ? model.DF() : kInfinite;
  const auto place = static_cast<std::size_t>(column);
  const bool isEstimated = fit.isEstimated[place] == '1', hasError = isEstimated && report.hasErrors;
  // A level without an estimate is the reference level, with an estimate of 0. For a continuous variable, our
  // own client gets a missing value, while other clients expect 0.
  const bool isKnown = model.counts.used > 0, isLost = isKnown && !isEstimated && model.isIn[number] &&
                                                       effect.classVars.empty() && IsOurClient(ccx);
  const double estimate = isEstimated ? fit.Estimates()[place] : isKnown && !isLost ? 0 : kMissing;
  const double share = hasError ? fit.Variance(column) : kMissing;  // relative to the error variance
  const double error = variance * share >= 0 ? std::sqrt(variance * share) : kMissing;
  const ParameterTest test = TestParameter(estimate, error, df, report.hasLimits ? report.alpha : kMissing);
  // Centring never increases the dependence between columns.
  const double inflation = hasError ? model.fit.variation[place] * model.fit.Variance(column) : kMissing;
  if (isLost) {
    table.notes.push_back(effect.name +
                          U" has no estimate, because it is a linear combination of other columns.");
  }
  table.AddRow(effect.name, label, estimate, error, test.statistic, test.probability, report.alpha,
               test.lower, test.upper, inflation > 0 ? 1 / inflation : kMissing, inflation);
}

// The levels of the class variables that define a column of an effect, each preceded by a blank and
// right-justified in its field.
std::string ModelTables::LevelText(std::size_t classEffect, const FittedModel& model,
                                   std::int32_t place) const {
  const ClassColumns::Effect& effect = models.columns.Effects()[classEffect];
  const auto& cells = (*models.Cells(PlaceOf(model)))[classEffect];
  const std::uint32_t cell = effect.order[cells.first + static_cast<std::size_t>(place)];
  std::string label;
  for (std::size_t i = 0; i < levels[classEffect].size(); ++i) {
    const auto& [texts, width] = levels[classEffect][i];
    const std::string& text = texts[effect.cells.Level(cell, design.groups.keys.size() + i)];
    label.append(1 + width - CountCharacters(text), ' ') += text;
  }
  return label;
}

std::optional<QJTable> ModelTables::ParameterEstimates(const FittedModel& model) const {
  if (std::ranges::none_of(model.isIn, [&](char isIn) { return isIn || !report.onlySelected; })) return {};
  const bool isNormal = report.hasNormalTests;
  QJTable table = Begin(U"ParameterEstimates", model);
  table.AddColumns(
      {{.name = U"Effect",
        .type = CellType::Character,
        .label = U"Effect",
        .isWanted = !report.hasCommonNames},
       {Name(U"Parameter", U"Descr"), CellType::Character, U"Parameter"},
       {U"Estimate", CellType::Numeric, U"Estimate"},
       {U"StdErr", CellType::Numeric, U"Standard error"},
       {Name(isNormal ? U"zValue" : U"tValue", U"TestStatistic"), CellType::Numeric,
        isNormal ? U"z value" : U"t value"},
       {Name(isNormal ? U"Probz" : U"Probt", U"Prob"), CellType::Numeric,
        isNormal ? U"Pr > |z|" : U"Pr > |t|"},
       {.name = U"Alpha", .label = U"Alpha", .isWanted = report.hasLimits},
       {.name = U"Lower", .label = U"Lower limit", .isWanted = report.hasLimits},
       {.name = U"Upper", .label = U"Upper limit", .isWanted = report.hasLimits},
       {.name = U"Tol", .label = U"Tolerance", .isWanted = report.hasVarianceInflation},
       {.name = U"VIF", .label = U"Variance inflation", .isWanted = report.hasVarianceInflation}});
  AddEstimates(model, table);
  if (model.counts.used == 0) table.notes.push_back(U"No row has values in all columns of the model.");
  const Family family{static_cast<Family::Kind>(report.distribution)};
  if (!design.IsLinear() && family.HasScale()) {
    const double error = report.hasErrors ? model.likelihood.scaleError : kMissing;
    const double scale = model.counts.used > 0 ? model.likelihood.scale : kMissing;
    table.AddRow(QJTable::Unset(), ZOLT_T_MODELTAB_929, scale, error, kNothing, kNothing, report.alpha,
                 kNothing, kNothing, kNothing, kNothing);
  }
  return table;
}

}  // namespace zolt
