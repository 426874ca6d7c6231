#include "actions/recommender/tables.h"

#include "host/api/formats.h"
#include "host/api/messages.h"

namespace zolt {
namespace {

constexpr std::array<TextView, 8> kKinds = {U"",        U"AVG", U"SLOPEONE", U"KNN",
                                            U"CLUSTER", U"SVD", U"ENSEMBLE", U"ARM"};

TextView KindName(MethodKind kind) { return kKinds[static_cast<std::size_t>(kind)]; }

std::string DateText(double dateTime) { return FormatDateTime(dateTime, 19).value_or(""); }

// Rows that describe something: what is told, and the value.
class Description {
 public:
  Description(TextView name, const KeptRecommender& itsRecommender)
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
  const KeptRecommender& recommender;
  QJTable table;
};

void Describe(const HeldOut& held, Description& rows) {
  rows.Add(ZOLT_T_RECOMINFO_960, held.rules.proportion);
  rows.Add(ZOLT_T_RECOMINFO_961, static_cast<double>(held.users));
  rows.Add(ZOLT_T_RECOMINFO_962, static_cast<double>(held.rules.perUser));
  rows.Add(ZOLT_T_RECOMINFO_963, static_cast<double>(held.ratings.size()));
  rows.Add(ZOLT_T_RECOMINFO_964, std::trunc(held.rules.seed));
  rows.Add(ZOLT_T_RECOMINFO_965, held.rules.liked);
  static constexpr Status kCounts[] = {ZOLT_T_RECOMINFO_966, ZOLT_T_RECOMINFO_967, ZOLT_T_RECOMINFO_968,
                                       ZOLT_T_RECOMINFO_969};
  static constexpr Status kRates[] = {ZOLT_T_RECOMINFO_96A, ZOLT_T_RECOMINFO_96B, ZOLT_T_RECOMINFO_96C,
                                      ZOLT_T_RECOMINFO_96D};
  const std::array<double, 4> rates = held.Rates();
  for (std::size_t i = 0; i < 4; ++i) rows.Add(kCounts[i], held.counts[i]);
  for (std::size_t i = 0; i < 4; ++i) rows.Add(kRates[i], rates[i]);
  rows.Add(TextView(U"Hold-out root mean squared error"), held.rootMeanSquare);
}

// Its name, and how many rows one of items or users has.
void Describe(const KeptTable& known, Description& rows) {
  const ServerTable& table = *known.work.table;
  const TextView name = table.wideName;
  const auto count = static_cast<double>(table.file->liveRows);
  switch (known.content) {
    case KeptTable::Items: rows.Add(ZOLT_T_RECOMINFO_8C5, name), rows.Add(ZOLT_T_RECOMINFO_8C9, count); break;
    case KeptTable::Users: rows.Add(ZOLT_T_RECOMINFO_8C6, name), rows.Add(ZOLT_T_RECOMINFO_8CA, count); break;
    case KeptTable::Ratings: rows.Add(ZOLT_T_RECOMINFO_8C8, name);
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

QJTable RecommenderDetail(const KeptRecommender& recommender) {
  const KeptRecommender::SharedKnowledge now = recommender.Now();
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
  for (const KeptTable& table : now->tables) Describe(table, rows);
  if (now->ratings) {
    const double users = (now->users ? now->users->Names() : now->ratings->users).Size();
    const double items = (now->items ? now->items->Names() : now->ratings->items).Size();
    const auto count = static_cast<double>(now->ratings->rows.byUser.Entries());
    rows.Add(ZOLT_T_RECOMINFO_8CB, count);
    rows.Add(ZOLT_T_RECOMINFO_8CC, users);
    rows.Add(ZOLT_T_RECOMINFO_8CD, items);
    if (count > 0) rows.Add(ZOLT_T_RECOMINFO_93A, 1 - count / (users * items));
  }
  static constexpr std::pair<Status, MethodKind> kCounted[] = {
      {ZOLT_T_RECOMINFO_93C, MethodKind::Knn},     {ZOLT_T_RECOMINFO_93D, MethodKind::SlopeOne},
      {ZOLT_T_RECOMINFO_93E, MethodKind::Svd},     {ZOLT_T_RECOMINFO_9D7, MethodKind::Arm},
      {ZOLT_T_RECOMINFO_9A8, MethodKind::Cluster}, {ZOLT_T_RECOMINFO_93F, MethodKind::Ensemble}};
  const auto count = [&](MethodKind kind) {
    return static_cast<double>(std::ranges::count(now->methods, kind, &KeptMethod::kind));
  };
  rows.Add(ZOLT_T_RECOMINFO_93B, static_cast<double>(now->methods.size()) - count(MethodKind::Arm));
  for (const auto& [label, kind] : kCounted) rows.Add(label, count(kind));
  return rows.Take();
}

QJTable ModelList(const KeptRecommender& recommender) {
  QJTable table(U"ModelList", *recommender.identity.encoding);
  table.AddColumns({{U"Recommender", CellType::Character},
                    {U"Type", CellType::Character},
                    {U"Label", CellType::Character}});
  const KeptRecommender::SharedKnowledge now = recommender.Now();
  for (const MethodKind kind : {MethodKind::Knn, MethodKind::SlopeOne, MethodKind::Svd}) {
    for (const SharedKeptMethod& each : now->methods) {
      if (each->kind != kind) continue;
      table.AddRow(TextView(recommender.identity.wideName), KindName(kind), std::string_view(each->label));
    }
  }
  return table;
}

QJTable ModelDetail(const KeptRecommender& recommender, const KeptMethod& method) {
  Description rows(U"ModelDetail", recommender);
  rows.Add(ZOLT_T_RECOMINFO_942, KindName(method.kind));
  rows.Add(ZOLT_T_RECOMINFO_943, std::string_view(method.label));
  method.method->Describe([&](Status label, const Text& value) { rows.Add(label, TextView(value)); });
  rows.Add(ZOLT_T_RECOMINFO_95F, TextView(method.where));
  if (method.heldOut) Describe(*method.heldOut, rows);
  return rows.Take();
}

std::vector<QJTable> FitTables(const KeptRecommender& recommender, const FactorHistory& history,
                               const FactorRules& rules) {
  const TextView name = recommender.identity.wideName;
  std::vector<QJTable> tables;
  QJTable& steps = tables.emplace_back(U"RecommenderFuncEvalInfo");
  steps.AddColumns(
      {{U"Recommender", CellType::Character}, {U"NumFunc"}, {U"Objective"}, {U"RMSE"}, {U"MAE"}});
  for (std::size_t i = 0; i < history.steps.size(); ++i) {
    const FactorStep& step = history.steps[i];
    steps.AddRow(name, i, step.objective, step.rootMeanSquare, step.meanAbsolute);
  }
  const double iterations = rules.iterations, evaluations = rules.evaluations;
  const Status reason = history.hasConverged ? ZOLT_T_OPTIM_8B4 : ZOLT_T_OPTIM_8B2;
  const Text text =
      history.hasConverged
          ? RenderMessage(reason, {TextView(U"FCONV"), std::string_view(NumberToText(rules.tolerance, 12))})
          : RenderMessage(reason, {rules.isAlternating ? TextView(U"SVD by ALS") : TextView(U"SVD by LBFGS"),
                                   rules.isAlternating ? evaluations : iterations, evaluations});
  QJTable& end = tables.emplace_back(U"RecommenderConvStatus");
  end.AddColumns({{U"Recommender", CellType::Character}, {U"Reason", CellType::Character}, {U"Status"}});
  end.AddRow(name, TextView(text), static_cast<std::int32_t>(reason.Code()));
  return tables;
}

QJTable RecommendationDetail(const KeptRecommender& recommender, std::string_view table) {
  Description rows(U"RecommenderDetail", recommender);
  rows.Add(ZOLT_T_RECOMINFO_8BD, TextView(recommender.identity.wideName));
  rows.Add(ZOLT_T_RECOMINFO_9EC, table);
  return rows.Take();
}

}  // namespace zolt
