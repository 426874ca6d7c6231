#include "actions/recommender/tables.h"

#include "host/api/formats.h"
#include "host/api/messages.h"
#include "results/convergence.h"

namespace zolt {
namespace {

constexpr std::array<TextView, 8> kKinds = {U"",        U"AVG", U"SLOPEONE", U"KNN",
                                            U"CLUSTER", U"SVD", U"ENSEMBLE", U"ARM"};

TextView KindName(MethodKind kind) { return kKinds[static_cast<std::size_t>(kind)]; }

std::string DateText(double dateTime) { return FormatDateTime(dateTime, 19).value_or(""); }

// A table of descriptions and values.
class Description {
 public:
  Description(TextView name, const StoredRecommender& itsRecommender)
      : recommender(itsRecommender), table(name, *recommender.identity.encoding) {
    table.AddColumns({{U"Recommender", CellType::Character},
                      {U"Descr", CellType::Character},
                      {U"Value", CellType::Character}});
  }
  template <typename Label>
  void Add(const Label& label, TextView value) {
    if (!value.empty()) table.AddRow(TextView(recommender.identity.wideName), label, value);
  }
  template <typename Label>
  void Add(const Label& label, std::string_view value) {
    if (!value.empty()) table.AddRow(TextView(recommender.identity.wideName), label, value);
  }
  template <typename Label>
  void Add(const Label& label, double number) {
    Add(label, std::string_view(NumberToText(number, 12)));
  }
  QJTable Take() { return std::move(table); }

 private:
  const StoredRecommender& recommender;
  QJTable table;
};

void Describe(const HeldOut& held, Description& rows) {
  rows.Add(ZOLT_T_RECOMINFO_960, held.rules.proportion);
  rows.Add(ZOLT_T_RECOMINFO_961, static_cast<double>(held.users));
  rows.Add(ZOLT_T_RECOMINFO_962, static_cast<double>(held.rules.perUser));
  rows.Add(ZOLT_T_RECOMINFO_963, static_cast<double>(held.count));
  rows.Add(ZOLT_T_RECOMINFO_964, std::trunc(held.rules.seed));
  rows.Add(ZOLT_T_RECOMINFO_965, held.rules.liked);
  static constexpr Status kCounts[] = {ZOLT_T_RECOMINFO_966, ZOLT_T_RECOMINFO_967, ZOLT_T_RECOMINFO_968,
                                       ZOLT_T_RECOMINFO_969};
  static constexpr Status kRates[] = {ZOLT_T_RECOMINFO_96A, ZOLT_T_RECOMINFO_96B, ZOLT_T_RECOMINFO_96C,
                                      ZOLT_T_RECOMINFO_96D};
  const std::array<double, 4> rates = RatesOf(held.counts);
  for (std::size_t i = 0; i < 4 && !IsMissing(rates[0]); ++i) rows.Add(kCounts[i], held.counts[i]);
  for (std::size_t i = 0; i < 4 && !IsMissing(rates[0]); ++i) rows.Add(kRates[i], rates[i]);
  rows.Add(TextView(U"Hold-out root mean squared error"), held.rootMeanSquare);
}

// The name of a table, and the number of rows if it lists items or users.
void Describe(const SourceTable& known, Description& rows) {
  const ServerTable& table = *known.visible.table;
  const TextView name = table.wideName;
  const auto count = static_cast<double>(table.file->liveRows);
  switch (known.content) {
    case SourceTable::Items:
      rows.Add(ZOLT_T_RECOMINFO_8C5, name), rows.Add(ZOLT_T_RECOMINFO_8C9, count);
      break;
    case SourceTable::Users:
      rows.Add(ZOLT_T_RECOMINFO_8C6, name), rows.Add(ZOLT_T_RECOMINFO_8CA, count);
      break;
    case SourceTable::Ratings: rows.Add(ZOLT_T_RECOMINFO_8C8, name);
  }
}

}  // namespace

QJTable RecommenderInfo(std::span<const SharedRecommender> all) {
  const auto hasLabel = [](const SharedRecommender& each) { return !each->label.empty(); };
  QJTable table(U"RecommenderInfo");
  table.AddColumns(
      {{U"Recommender", CellType::Character},
       {.name = U"Label", .type = CellType::Character, .isWanted = std::ranges::any_of(all, hasLabel)},
       {U"Owner", CellType::Character},
       {U"Time", CellType::Character}});
  for (const SharedRecommender& each : all) {
    const ServerTable& identity = each->identity;
    table.AddRow(TextView(identity.wideName), TextView(identity.encoding->Decode(each->label)),
                 std::string_view(identity.owner), std::string_view(DateText(identity.created)));
  }
  return table;
}

QJTable RecommenderDetail(const StoredRecommender& recommender, bool isForOtherClient) {
  const StoredRecommender::SharedKnowledge now = recommender.Now();
  Description rows(U"RecommenderDetail", recommender);
  rows.Add(ZOLT_T_RECOMINFO_8BD, TextView(recommender.identity.wideName));
  rows.Add(ZOLT_T_RECOMINFO_8BE, std::string_view(recommender.label));
  rows.Add(ZOLT_T_RECOMINFO_8BF, std::string_view(recommender.identity.owner));
  rows.Add(ZOLT_T_RECOMINFO_8C0, std::string_view(DateText(recommender.identity.created)));
  rows.Add(ZOLT_T_RECOMINFO_8C1, std::string_view(DateText(now->modified)));
  rows.Add(ZOLT_T_RECOMINFO_8C2, TextView(recommender.columns.item));
  rows.Add(ZOLT_T_RECOMINFO_8C3, TextView(recommender.columns.user));
  rows.Add(ZOLT_T_RECOMINFO_8C4, TextView(recommender.columns.rating));
  rows.Add(ZOLT_T_RECOMINFO_95F, TextView(recommender.where));
  for (const SourceTable& table : now->tables) Describe(table, rows);
  if (now->ratings) {
    const double users = std::max(now->userCount, now->ratings->UserCount());
    const double items = std::max(now->items ? now->items->Names().Size() : 0, now->ratings->items.Size());
    const double count = now->ratings->count;
    rows.Add(ZOLT_T_RECOMINFO_8CB, count);
    rows.Add(ZOLT_T_RECOMINFO_8CC, users);
    rows.Add(ZOLT_T_RECOMINFO_8CD, items);
    // Other clients expect that repeated ratings count, too.
    const double rated = isForOtherClient ? count : now->ratings->distinct;
    if (count > 0) rows.Add(ZOLT_T_RECOMINFO_93A, 1 - rated / (users * items));
  }
  static constexpr std::pair<Status, MethodKind> kCounted[] = {
      {ZOLT_T_RECOMINFO_93C, MethodKind::Knn},     {ZOLT_T_RECOMINFO_93D, MethodKind::SlopeOne},
      {ZOLT_T_RECOMINFO_93E, MethodKind::Svd},     {ZOLT_T_RECOMINFO_9D7, MethodKind::Arm},
      {ZOLT_T_RECOMINFO_9A8, MethodKind::Cluster}, {ZOLT_T_RECOMINFO_93F, MethodKind::Ensemble}};
  const auto count = [&](MethodKind kind) {
    return static_cast<double>(std::ranges::count(now->methods, kind, &StoredMethod::kind));
  };
  // Other clients don't count association rules here.
  const double others = isForOtherClient ? count(MethodKind::Arm) : 0;
  rows.Add(ZOLT_T_RECOMINFO_93B, static_cast<double>(now->methods.size()) - others);
  for (const auto& [label, kind] : kCounted) rows.Add(label, count(kind));
  return rows.Take();
}

QJTable ModelList(const StoredRecommender& recommender) {
  QJTable table(U"ModelList", *recommender.identity.encoding);
  table.AddColumns({{U"Recommender", CellType::Character},
                    {U"Type", CellType::Character},
                    {U"Label", CellType::Character}});
  const StoredRecommender::SharedKnowledge now = recommender.Now();
  for (const MethodKind kind : {MethodKind::Knn, MethodKind::SlopeOne, MethodKind::Svd, MethodKind::Cluster,
                                MethodKind::Ensemble, MethodKind::Arm}) {
    for (const SharedStoredMethod& each : now->methods) {
      if (each->kind != kind) continue;
      table.AddRow(TextView(recommender.identity.wideName), KindName(kind), std::string_view(each->label));
    }
  }
  return table;
}

QJTable ModelDetail(const StoredRecommender& recommender, const StoredMethod& method) {
  Description rows(U"ModelDetail", recommender);
  rows.Add(ZOLT_T_RECOMINFO_942, KindName(method.kind));
  rows.Add(ZOLT_T_RECOMINFO_943, std::string_view(method.label));
  method.method->Describe([&](const RecommenderMethod::Label& label, const Text& value) {
    label.text.empty() ? rows.Add(label.code, TextView(value)) : rows.Add(label.text, TextView(value));
  });
  for (const std::shared_ptr<PublishedTable>& each : method.tables) {
    rows.Add(TextView(each->label), std::string_view(each->table->name));
  }
  rows.Add(ZOLT_T_RECOMINFO_95F, TextView(method.where));
  if (method.heldOut) Describe(*method.heldOut, rows);
  return rows.Take();
}

void MarkAsForeign(const StoredRecommender& recommender, QJTable& detail) {
  detail.AddRow(TextView(recommender.identity.wideName), kUsedByDefault, std::string_view("no"));
}

namespace {

QJTable FitTable(TextView name, const std::vector<cDesc>& columns, const StoredRecommender& recommender) {
  QJTable table(name);
  table.AddColumns({{U"Recommender", CellType::Character}});
  table.AddColumns(columns);
  table.BeginRowsWith({recommender.identity.wideName});
  return table;
}

QJTable EvaluationTable(const StoredRecommender& recommender, const FitHistory& history, bool hasHeldOut) {
  std::vector<cDesc> columns = {{U"NumFunc"}, {U"Objective"}, {U"RMSE"}, {U"MAE"}};
  for (const TextView name :
       {U"RMSEHold", U"MAEHold", U"PrecisionHold", U"RecallHold", U"TrueNRHold", U"AccuracyHold"}) {
    if (hasHeldOut) columns.push_back({name});
  }
  QJTable table = FitTable(U"RecommenderFuncEvalInfo", columns, recommender);
  double number = 0;
  for (const auto& [objective, errors, ofHeldOut, rates] : history.evaluations) {
    for (const double value : {number++, objective, errors.rootMeanSquare, errors.meanAbsolute}) {
      table.Add(value);
    }
    if (hasHeldOut) {
      table.Add(ofHeldOut.rootMeanSquare);
      table.Add(ofHeldOut.meanAbsolute);
      for (const double rate : rates) table.Add(rate);
    }
    table.EndRow();
  }
  return table;
}

QJTable EndTable(const StoredRecommender& recommender, const Text& reason, std::int32_t status) {
  QJTable table =
      FitTable(U"RecommenderConvStatus", {{U"Reason", CellType::Character}, {U"Status"}}, recommender);
  table.AddRow(TextView(reason), status);
  return table;
}

}  // namespace

std::vector<QJTable> FactorTables(const StoredRecommender& recommender, const FitHistory& history,
                                  const FactorRules& rules, bool hasHeldOut) {
  std::vector<QJTable> tables;
  if (!rules.isAlternating) {
    tables.push_back(FitTable(U"RecommenderLBFGSInfo",
                              {{U"Iteration"},
                               {U"Evaluations"},
                               {U"Objective"},
                               {U"Change"},
                               {U"ActiveBounds"},
                               {U"StepSize"},
                               {U"GradNorm"}},
                              recommender));
    for (const auto& [number, evaluations, objective, change, bounds, size, gradient] : history.steps) {
      tables.back().AddRow(number, evaluations, objective, change, bounds, size, gradient);
    }
  }
  tables.push_back(EvaluationTable(recommender, history, hasHeldOut));
  const double evaluations = rules.evaluations,
               iterations = rules.isAlternating ? evaluations : rules.iterations;
  const bool byValue = history.end == history.kValueConverged, isLimit = history.end == history.kTooManySteps;
  const Status reason = isLimit ? ZOLT_T_OPTIM_8B2 : ZOLT_T_OPTIM_8B4;
  const std::string limit = NumberToText(byValue ? rules.tolerance : rules.slope, 12);
  const TextView name = rules.isAlternating ? U"SVD by ALS" : U"SVD by LBFGS";
  const Text text =
      isLimit ? RenderMessage(reason, {name, iterations, evaluations})
              : RenderMessage(reason, {TextView(byValue ? U"FCONV" : U"GCONV"), std::string_view(limit)});
  tables.push_back(EndTable(recommender, text, static_cast<std::int32_t>(reason.Code())));
  return tables;
}

QJTable ClusterTable(const StoredRecommender& recommender, std::span<const ClusterDescription> clusters) {
  QJTable table =
      FitTable(U"Cluster", {{U"ID"}, {U"NObs"}, {U"MaxDist"}, {U"MinDist"}, {U"NearClust"}, {U"NearDist"}},
               recommender);
  for (std::size_t i = 0; i < clusters.size(); ++i) {
    const ClusterDescription& each = clusters[i];
    table.AddRow(i, each.rows, each.largest, each.smallest, each.nearest, each.nearestDistance);
  }
  return table;
}

std::vector<QJTable> EnsembleTables(const StoredRecommender& recommender, const FitHistory& history,
                                    const StoredMethod& method) {
  std::vector<QJTable> tables;
  tables.push_back(FitTable(U"RecommenderIterInfo",
                            {{U"Iteration"}, {U"Evaluations"}, {U"Objective"}, {U"Change"}, {U"MaxGrad"}},
                            recommender));
  for (const FitHistory::Step& step : history.steps) {
    tables.back().AddRow(step.number, step.evaluations, step.objective, step.change, step.gradient);
  }
  tables.push_back(FitTable(
      U"RecommenderEnsemInfo",
      {{U"ID"}, {U"MethodType", CellType::Character}, {U"MethodLabel", CellType::Character}, {U"Coef"}},
      recommender));
  for (std::size_t i = 0; i < method.members.size(); ++i) {
    const StoredMethod& member = *method.members[i];
    tables.back().AddRow(i, KindName(member.kind), std::string_view(member.label), method.weights[i]);
  }
  SearchLimits limits;
  limits.gradient = std::max(method.query.gconv, 0.0);
  constexpr std::int32_t kTechnique = 10;
  const std::int32_t end = NewtonSearch::kGradientConverged;
  tables.push_back(EndTable(recommender, ConvStatusMsg(end, kTechnique, limits).reason, end));
  tables.push_back(EvaluationTable(recommender, history, method.heldOut.has_value()));
  return tables;
}

QJTable RecommendationDetail(const StoredRecommender& recommender, std::string_view table) {
  Description rows(U"RecommenderDetail", recommender);
  rows.Add(ZOLT_T_RECOMINFO_8BD, TextView(recommender.identity.wideName));
  rows.Add(ZOLT_T_RECOMINFO_9EC, table);
  return rows.Take();
}

}  // namespace zolt
