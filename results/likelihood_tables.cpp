// Result tables of models fitted by maximum likelihood.
#include <algorithm>
#include <cmath>

#include "host/api/messages.h"
#include "host/api/missing.h"
#include "numeric/distributions/chi_square.h"
#include "results/model_tables.h"

namespace zolt {
namespace {

bool IsBetween0And1(double probability) {
  constexpr double kTiny = 1e-12;
  return probability > kTiny && probability < 1 - kTiny;
}

double XLogY(double x, double y) { return x == 0 ? 0 : x * std::log(y); }

// -2 log likelihood of the model that contains only the intercept.
double NullDeviance(const ModelDesign& design, const ModelReport& report, const LikelihoodTotals& totals) {
  if (design.offset) return kMissing;
  const double events = totals.weightedEvents, trials = totals.weightedTrials, others = trials - events;
  const bool isBinomial = report.distribution == Family::kBinomial;
  const double constant = isBinomial ? totals.constant : 0;
  const auto withChance = [&](double chance) {
    return -2 * (XLogY(events, chance) + XLogY(others, 1 - chance) + constant);
  };
  if (!(trials > 0)) return kMissing;
  if (design.hasIntercept) {
    const double probability = events / trials;
    return isBinomial || IsBetween0And1(probability) ? withChance(probability) : kMissing;
  }
  const double chance = InverseLink({static_cast<Link::Kind>(report.link)}, 0);
  return chance > 0 && chance < 1 ? withChance(chance) : kMissing;
}

}  // namespace

// Counts frequencies, regardless of the weights.
std::optional<QJTable> ModelTables::ResponseProfile(const FittedModel& model) const {
  if (!design.levels) return {};
  const ResponseLevels& its = *design.levels;
  const bool isText = design.response->type != qjVar::kNumeric;
  QJTable table = Begin(U"ResponseProfile", model);
  table.AddColumns({{U"OrderedValue", CellType::Numeric, U"Ordered value"},
                    {design.response->name, isText ? CellType::Character : CellType::Numeric},
                    {Name(U"Count", U"NumValue"), CellType::Numeric, U"Frequency"}});
  const LikelihoodTotals& totals = model.likelihood.totals;
  for (std::size_t i = 0; i < its.order.size(); ++i) {
    const Levels& known = its.keys.Column(0);
    const double count = i == its.Event() ? totals.events : totals.trials - totals.events;
    if (isText) {
      table.AddRow(i + 1, known.Raw(its.order[i]), count);
    } else {
      table.AddRow(i + 1, known.Number(its.order[i]), count);
    }
  }
  if (its.order.size() > 1) {
    const std::string_view event = TrimBlanks(its.keys.Text(its.order[its.Event()], 0));
    table.notes.push_back(RenderMessage(ZOLT_T_RESULTTAB_90A, {TextView(design.response->name), event}));
  }
  return table;
}

QJTable ModelTables::IterHistory(const FittedModel& model) const {
  QJTable table = Begin(U"IterHistory", model);
  AddSteps(model.likelihood.steps, table);
  return table;
}

// The rows that the model predicts with certainty, such as " (region Island, some values of age)", if known.
Text ModelTables::CertainRows(const FittedModel& model) const {
  std::vector<Text> all;
  std::size_t nextClass = 0;
  const auto& effects = design.effects.Effects();
  for (std::size_t i = 0; i < effects.size() && design.groups.keys.empty(); ++i) {
    const ModelEffect& effect = *effects[i];
    const std::size_t classEffect = effect.classVars.empty() ? 0 : nextClass++;
    for (const std::int32_t column : model.likelihood.certain) {
      if (!model.ranges[i].Has(column)) continue;
      std::string level = LevelText(classEffect, model, column - model.ranges[i].first);
      const auto areBlanks = [](char a, char b) { return a == ' ' && b == ' '; };
      level.erase(std::unique(level.begin(), level.end(), areBlanks), level.end());
      all.push_back(effect.name + ccx.visible.table->encoding->Decode(level));
    }
    // Levels may be the reason why a slope diverges.
    const auto hasLevels = [&](const auto& other) {
      return EffectContainment(*other, effect) == Containment::Contains;
    };
    const bool isNumber = effect.classVars.empty() && !effect.contVars.empty();
    if (isNumber && model.Diverges(i) && std::ranges::none_of(effects, hasLevels))
      all.push_back(U"some values of " + effect.name);
  }
  constexpr std::size_t kMost = 5;
  Text list;
  for (std::size_t i = 0; i < std::min(all.size(), kMost); ++i) list += (i > 0 ? U", " : U" (") + all[i];
  return all.empty() ? list : list + (all.size() > kMost ? U" and others)" : U")");
}

QJTable ModelTables::ConvergenceStatus(const FittedModel& model) const {
  QJTable table = Begin(U"ConvergenceStatus", model);
  Convergence found{{}, 0};  // without rows no search was necessary
  if (model.counts.used > 0) found = ConvStatusMsg(model.likelihood.end, report.technique, report.limits);
  if (model.likelihood.isSeparated) {
    const Family family{static_cast<Family::Kind>(report.distribution)};
    found.reason = U"The data are separated: the model predicts some " +
                   Text(family.HasEvents() ? U"events" : U"counts of 0") + U" with certainty" +
                   (model.HasErrors() ? CertainRows(model) + U", so some estimates have no standard errors"
                                      : U", so standard errors are meaningless");
    if (IsMissing(model.likelihood.logarithm)) {
      found.reason = U"The model predicts most responses exactly, so standard errors are meaningless";
    }
  }
  AddConvergence(found, table, Name(U"Reason", U"Descr"), Name(U"Status", U"NumValue"));
  return table;
}

QJTable ModelTables::GlobalTests(const FittedModel& model) const {
  constexpr double kRounding = 1.110223024625157e-13;
  QJTable table = Begin(U"GlobalTests", model);
  table.AddColumns({{Name(U"Test", U"Descr"), CellType::Character, U"Test"},
                    {Name(U"ChiSq", U"TestStatistic"), CellType::Numeric, U"Chi-square"},
                    {Name(U"DF", U"NumDF"), CellType::Numeric, U"DF"},
                    {Name(U"ProbChiSq", U"Prob"), CellType::Numeric, U"Pr > chi-square"}});
  const double deviance = -2 * model.likelihood.logarithm;
  const double null = NullDeviance(design, report, model.likelihood.totals);
  double chiSquare = null - deviance, df = kMissing;
  if (chiSquare < 0) {
    chiSquare = -chiSquare < kRounding * std::max(std::abs(null), std::abs(deviance)) ? 0 : kMissing;
  }
  if (!IsMissing(null) && !IsMissing(deviance)) {
    df = IsMissing(chiSquare) ? 0 : model.fit.rank - (design.hasIntercept ? 1 : 0);
  }
  table.AddRow(ZOLT_T_RESULTTAB_90E, IsMissing(chiSquare) ? kMissing : chiSquare, df,
               df > 0 ? zpgx2f(chiSquare, df) : kMissing);
  return table;
}

void ModelTables::AddLikelihoodStatistics(const FittedModel& model, QJTable& table) const {
  const LikelihoodFit& its = model.likelihood;
  const Family family{static_cast<Family::Kind>(report.distribution)};
  const double n = model.counts.observationsUsed;
  const double parameters = model.fit.rank + (family.HasScale() ? 1 : 0);
  const double deviance = IsMissing(its.logarithm) ? kMissing : -2 * its.logarithm;
  const FitCriteria criteria(deviance, parameters, n);
  table.AddRow(ZOLT_T_MODELTAB_90D, deviance);
  table.AddRow(ZOLT_T_MODELTAB_900, criteria.aic);
  table.AddRow(ZOLT_T_MODELTAB_901, criteria.aicc);
  table.AddRow(ZOLT_T_MODELTAB_90F, criteria.bic);
  if (design.kind != ModelKind::Logistic) return;

  const double null = NullDeviance(design, report, its.totals);
  const double rows = report.distribution == Family::kBinomial ? its.totals.trials : n;
  double rSquare = kMissing, rescaled = kMissing;
  constexpr double kNegligible = 1.110223024625157e-12;
  if (null - deviance > kNegligible && rows > 0) {
    rSquare = -std::expm1(-(null - deviance) / rows);
    const double most = -std::expm1(-null / rows);
    if (most > 0) rescaled = rSquare / most;
  }
  table.AddRow(ZOLT_T_MODELTAB_8FE, rSquare);
  table.AddRow(ZOLT_T_MODELTAB_913, rescaled);
}

}  // namespace zolt
