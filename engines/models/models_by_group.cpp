#include "engines/models/models_by_group.h"

#include <algorithm>
#include <utility>

#include "engines/models/precise_models.h"
#include "groups/serialization.h"
#include "numeric/linear/shifted_columns.h"
#include "runtime/process/memory_cache.h"

namespace zolt {
namespace {

// Serializes a model for the coordinator.
struct SentModel {
  FittedModel model{};

  void Save(std::vector<std::byte>& bytes) const;
  Status Merge(std::span<const std::byte> bytes);
};
using ModelsByGroup = Groups<StatePerGroup<SentModel>>;

void SentModel::Save(std::vector<std::byte>& bytes) const {
  const LinearFit& fit = model.fit;
  Append(bytes, model.counts);
  Append(bytes, model.isFound);
  Append(bytes, model.isIllConditioned);
  Append(bytes, model.ranges);
  Append(bytes, model.isIn);
  Append(bytes, model.centres);
  Append(bytes, model.tests);
  const LikelihoodFit& likelihood = model.likelihood;
  for (const double number : {likelihood.logarithm, likelihood.scale, likelihood.scaleError}) {
    Append(bytes, number);
  }
  Append(bytes, likelihood.end);
  Append(bytes, likelihood.steps);
  Append(bytes, likelihood.totals);
  Append(bytes, likelihood.isSeparated);
  Append(bytes, likelihood.lacksErrors);
  for (const std::int32_t number : {fit.columns, fit.rank}) Append(bytes, number);
  for (const double sum : {fit.totalSS, fit.errorSS}) Append(bytes, sum);
  Append(bytes, fit.matrix);
  Append(bytes, fit.shape);
  Append(bytes, fit.variation);
  AppendShifted(bytes, fit);
  Append(bytes, std::vector(fit.isEstimated.begin(), fit.isEstimated.end()));
  for (const DependentColumn& each : fit.dependentColumns) {
    Append(bytes, each.column);
    Append(bytes, each.coefficients);
  }
}

Status SentModel::Merge(std::span<const std::byte> bytes) {
  LinearFit& fit = model.fit;
  LikelihoodFit& likelihood = model.likelihood;
  std::vector<char> isEstimated;
  const auto take = [&](auto&... values) { return (TakeValue(bytes, values) && ...); };
  bool isWhole =
      take(model.counts, model.isFound, model.isIllConditioned, model.ranges, model.isIn, model.centres,
           model.tests) &&
      take(likelihood.logarithm, likelihood.scale, likelihood.scaleError, likelihood.end, likelihood.steps,
           likelihood.totals, likelihood.isSeparated, likelihood.lacksErrors) &&
      take(fit.columns, fit.rank, fit.totalSS, fit.errorSS, fit.matrix, fit.shape, fit.variation) &&
      TakeShifted(bytes, fit) && take(isEstimated);
  fit.isEstimated.assign(isEstimated.begin(), isEstimated.end());
  while (isWhole && !bytes.empty()) {
    DependentColumn& each = fit.dependentColumns.emplace_back();
    isWhole = take(each.column, each.coefficients);
  }
  return isWhole ? Status() : ZOLT_E_INVALID_OPTION;
}

// Each model stays in the partition of its group.
ModelsByGroup TakeModels(Communicator& grid, const ModelDesign& design, std::span<const GroupPlace> order,
                         FittedModels& fitted) {
  ModelsByGroup models(design.groups.keys, {}, PartitionCount(grid));
  std::vector<FittedModel> all = std::exchange(fitted.models, {});
  const GroupKeys groups = std::exchange(fitted.groups, GroupKeys(design.groups.keys));
  for (std::uint32_t i = 0; i < order.size(); ++i) {
    auto& [keys, states] = models.partitions[order[i].partition];
    const std::uint32_t group = keys.Take(groups, i);
    states.Grow(keys.Size());
    states[group].model = std::move(all[i]);
  }
  return models;
}

}  // namespace

void AppendShifted(std::vector<std::byte>& bytes, const LinearFit& fit) {
  Append(bytes, static_cast<bool>(fit.shifted));
  if (!fit.shifted) return;
  Append(bytes, std::uint64_t{fit.shifted->terms.size()});
  for (const auto& terms : fit.shifted->terms) Append(bytes, terms);
  Append(bytes, fit.shifted->ofResponse);
  Append(bytes, fit.shifted->matrix);
  Append(bytes, fit.shifted->isAlongLevels);
}

bool TakeShifted(std::span<const std::byte>& bytes, LinearFit& fit) {
  bool isShifted = false;
  if (!TakeValue(bytes, isShifted) || !isShifted) return !isShifted;
  ShiftedFit shifted;
  std::uint64_t count;
  if (!TakeValue(bytes, count) || count > bytes.size()) return false;
  shifted.terms.resize(count);
  const auto take = [&](auto& values) { return TakeValue(bytes, values); };
  if (!std::ranges::all_of(shifted.terms, take) || !take(shifted.ofResponse) || !take(shifted.matrix) ||
      !take(shifted.isAlongLevels))
    return false;
  fit.shifted = std::make_shared<ShiftedFit>(std::move(shifted));
  return true;
}

// Includes the number of groups, since groups without keys take no bytes.
void SharedGroups::Save(std::vector<std::byte>& bytes) const {
  Append(bytes, shifts);
  Append(bytes, std::uint64_t{groups.Size()});
  for (std::uint32_t group = 0; group < groups.Size(); ++group) groups.Save(group, bytes);
}

Status SharedGroups::Merge(std::span<const std::byte> bytes) {
  std::uint64_t count;
  if (!TakeValue(bytes, shifts) || !TakeValue(bytes, count)) return ZOLT_E_INVALID_OPTION;
  for (; count > 0; --count) {
    if (groups.Load(bytes) == kNoGroup) return ZOLT_E_INVALID_OPTION;
  }
  return {};
}

std::vector<GroupPlace> OrderModels(RequestContext& ccx, const ModelDesign& design,
                                    std::span<const GroupKeys* const> partitions, FittedModels& fitted) {
  std::vector<GroupPlace> order = OrderGroups(partitions, design.groups.orders, &ccx.Threads());
  for (const GroupPlace group : order) (void)fitted.groups.Take(*partitions[group.partition], group.number);
  const std::size_t count = design.groups.keys.empty() ? ccx.instance.TalksToClients() : order.size();
  ReserveMemory(fitted.models, count);
  UseHugePages(fitted.models.data(), count * sizeof(FittedModel));
  fitted.models.resize(count);
  for (std::size_t i = 0; design.centres && i < count; ++i) {
    fitted.models[i].centres = design.centres->InGroup(fitted.columns, fitted.Key(i));
  }
  return order;
}

Status GatherModels(RequestContext& ccx, const ModelDesign& design, const FitOptions& options,
                    std::span<const GroupPlace> order, FittedModels& fitted) {
  constexpr std::int64_t kMany = 10'000;
  if (design.groups.keys.empty() || ccx.Grid().Size() == 1) return {};
  const std::int64_t count = ccx.Grid().Sum(std::ssize(order));
  if (options.mayStay && count >= kMany && !HaveIllConditioned(ccx, fitted))
    return fitted.distributedCount = count, Status();
  ModelsByGroup models;
  RETURN_IF_FAILED(
      Agreed(ccx, [&] { return models = TakeModels(ccx.Grid(), design, order, fitted), Status(); }));
  RETURN_IF_FAILED(MergeOverGrid(ccx, models, GroupsAt::General));
  return Agreed(ccx, [&] {
    const std::vector<GroupPlace> all = OrderModels(ccx, design, models.AllKeys(), fitted);
    for (std::size_t i = 0; i < all.size(); ++i) fitted.models[i] = std::move(models[all[i]].model);
    return Status();
  });
}

}  // namespace zolt
