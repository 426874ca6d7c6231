#include "engines/models/models_by_group.h"

#include "groups/answers_of_owners.h"
#include "groups/bytes.h"

namespace zolt {

void SentModel::Save(std::vector<std::byte>& bytes) const {
  const LinearFit& fit = model.fit;
  Append(bytes, model.counts);
  Append(bytes, model.isFound);
  Append(bytes, model.ranges);
  Append(bytes, model.isIn);
  Append(bytes, model.tests);
  const LikelihoodFit& likelihood = model.likelihood;
  for (const double number : {likelihood.logarithm, likelihood.scale, likelihood.scaleError}) {
    Append(bytes, number);
  }
  Append(bytes, likelihood.end);
  Append(bytes, likelihood.steps);
  Append(bytes, likelihood.totals);
  Append(bytes, likelihood.isSeparated);
  for (const std::int32_t number : {fit.columns, fit.rank}) Append(bytes, number);
  for (const double sum : {fit.totalSS, fit.errorSS}) Append(bytes, sum);
  Append(bytes, fit.matrix);
  Append(bytes, fit.shape);
  Append(bytes, fit.variation);
  Append(bytes, std::vector(fit.isEstimated.begin(), fit.isEstimated.end()));
  for (const ExplainedColumn& each : fit.explained) {
    Append(bytes, each.column);
    Append(bytes, each.shares);
  }
}

Status SentModel::Merge(std::span<const std::byte> bytes) {
  LinearFit& fit = model.fit;
  LikelihoodFit& likelihood = model.likelihood;
  std::vector<char> isEstimated;
  const auto take = [&](auto&... values) { return (TakeValue(bytes, values) && ...); };
  bool isWhole = take(model.counts, model.isFound, model.ranges, model.isIn, model.tests) &&
                 take(likelihood.logarithm, likelihood.scale, likelihood.scaleError, likelihood.end,
                      likelihood.steps, likelihood.totals, likelihood.isSeparated) &&
                 take(fit.columns, fit.rank, fit.totalSS, fit.errorSS, fit.matrix, fit.shape, fit.variation,
                      isEstimated);
  fit.isEstimated.assign(isEstimated.begin(), isEstimated.end());
  while (isWhole && !bytes.empty()) {
    ExplainedColumn& each = fit.explained.emplace_back();
    isWhole = take(each.column, each.shares);
  }
  return isWhole ? Status() : ZOLT_E_INVALID_OPTION;
}

Status TakeModels(RequestContext& ccx, const ModelDesign& design, const FitOptions& options,
                  ModelsByGroup& models, FittedModels& fitted) {
  constexpr std::int64_t kMany = 10'000;
  const GroupBy& groupBy = design.groups;
  if (!groupBy.keys.empty() && ccx.Grid().Size() > 1) {
    const std::int64_t count = ccx.Grid().Sum(static_cast<std::int64_t>(models.Size()));
    if (options.mayStay && count >= kMany) fitted.spread = count;
    if (fitted.spread == 0) RETURN_IF_FAILED(MergeOverGrid(ccx, models, GroupsAt::General));
  }
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    if (fitted.spread == 0 && !ccx.instance.TalksToClients()) return Status();
    const std::vector<GroupPlace> order = OrderGroups(models.AllKeys(), groupBy.orders, &ccx.Workers());
    AskForRoom(fitted.models, order.size());
    fitted.models.reserve(order.size());
    for (const GroupPlace group : order) {
      (void)fitted.groups.Take(models.Keys(group), group.number);
      fitted.models.push_back(std::move(models[group].model));
    }
    models = {};
    return Status();
  }));
  return fitted.spread > 0 ? OrderGroupsOfAll(ccx, groupBy, fitted.groups, fitted.order) : Status();
}

}  // namespace zolt
