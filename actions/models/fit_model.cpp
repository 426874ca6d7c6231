// Fits a model to a column of a table, or one for each group of rows, and returns the results as tables.
#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "actions/models/build_model.h"
#include "actions/models/score_code.h"
#include "actions/models/score_table.h"
#include "actions/models/stored_results.h"
#include "engines/models/least_squares_models.h"
#include "engines/models/likelihood_models.h"
#include "engines/models/predictions.h"
#include "engines/models/response_levels.h"
#include "groups/group_selection.h"
#include "groups/serialization.h"
#include "request/columns.h"
#include "results/groups/distributed_replies.h"
#include "results/groups/group_replies.h"
#include "results/model_tables.h"
#include "results/send.h"
#include "results/table_reply.h"
#include "tables/partition_keys.h"

namespace zolt {
namespace {

Status RefuseUnknown(RequestContext& ccx, const FitQuery& query, const ModelDesign& design) {
  const bool isKnown = query.linkFunction >= Link::kIdentity && query.linkFunction <= Link::kPower;
  if (isKnown && design.kind != ModelKind::None) return {};
  ccx.journal->Message(StatusLevel::Error, isKnown
                                               ? U"This server doesn't know the distribution of the model."
                                               : U"This server doesn't know the link function of the model.");
  return ZOLT_E_INVALID_OPTION;
}

FitOptions OptionsOf(const RequestContext& ccx, const FitQuery& query, const ModelDesign& design) {
  FitOptions options;
  options.testEffects = query.selectTables & (model_table::modelAnova | model_table::tests3);
  options.testIntercept = query.Has(query.kTestIntercept);
  options.testColumnLimit = query.testColumnLimit;
  options.testsMore = IsOurClient(ccx);
  options.parameterLimit = query.parameterLimit;
  if (query.Has(query.kSelect)) options.stayLevel = query.stayLevel;
  const bool isForAll = query.Has(query.kScore) || query.Has(query.kStore) || query.Has(query.kScoreCode) ||
                        design.validation.IsOn();
  options.mayStay = !isForAll;
  options.findLeverages = query.Has(query.kScore);
  return options;
}

LikelihoodOptions LikelihoodOf(const FitQuery& query) {
  const QJPLIM_OPTIMIZE_PARMS& wanted = query.optimization;
  LikelihoodOptions options;
  options.family = {static_cast<Family::Kind>(query.distribution),
                    {static_cast<Link::Kind>(query.linkFunction), query.linkPower,
                     std::remainder(query.linkPower - 1, 2) == 0 && query.linkPower > 0},
                    query.tDegreesOfFreedom};
  options.limits = LimitsOf(wanted, options.limits);
  if (wanted.maximumCPUTime > 0) options.mostSeconds = wanted.maximumCPUTime;
  options.isTotal = query.Has(query.kTotalLikelihood);
  return options;
}

Status Fit(RequestContext& ccx, const FitQuery& query, ModelDesign& design, FittedModels& fitted) {
  const FitOptions options = OptionsOf(ccx, query, design);
  if (design.IsLinear()) return FitLeastSquares(ccx, design, options, fitted);
  if (query.responseLevels) {
    const bool isLastEvent = query.Has(query.kKeepLevelOrder);
    RETURN_IF_FAILED(FindResponseLevels(ccx, *query.responseLevels, isLastEvent, design));
  }
  LikelihoodOptions likelihood = LikelihoodOf(query);
  likelihood.isRobust = IsOurClient(ccx);
  return FitByLikelihood(ccx, design, options, likelihood, fitted);
}

// Grouping by the columns by which the table is partitioned is equivalent to a request by partition.
bool IsGroupedByPartition(const RequestContext& ccx, const FitQuery& query, const ModelDesign& design) {
  if (IsByPartition(ccx)) return true;
  if (!ccx.visible.table->partitions || query.Has(query.kGroupByGroup) || query.Has(query.kChooseGrouping)) {
    return false;
  }
  const auto isSame = [](const FormattedColumn& a, const FormattedColumn& b) {
    return a.column == b.column && a.format.name == b.format.name && a.format.w == b.format.w &&
           a.format.d == b.format.d;
  };
  return std::ranges::equal(design.groups.columns,
                            FormatColumns(PartitionColumns(*ccx.visible.table), {}, true), isSame);
}

ModelReport ReportOf(const RequestContext& ccx, const FitQuery& query, const ModelDesign& design) {
  ModelReport report;
  report.modelName = TextView(query.modelName, static_cast<std::size_t>(query.modelNameLength));
  report.distribution = query.distribution;
  report.link = query.linkFunction;
  report.alpha = query.alpha;
  if (query.Has(query.kSelect)) report.stayLevel = query.stayLevel;
  report.levelLimit = query.classLevelTableLevels;
  report.hasLimits = query.Has(query.kLimits);
  report.hasNormalTests = query.Has(query.kChiSquareTests);
  report.hasVarianceInflation = query.Has(query.kVarianceInflation);
  report.hasErrors = !(query.optimization.optimizeFlags & QJPLIM_OPTIMIZE_PARMS::kEstimatesOnly);
  report.onlySelected = query.Has(query.kShowSelected);
  report.technique = query.optimization.technique;
  const LikelihoodOptions options = LikelihoodOf(query);
  report.limits = {options.limits, options.mostSeconds};
  report.isByPartition = IsGroupedByPartition(ccx, query, design);
  report.hasCommonNames = WantsTable(ccx);
  return report;
}

Status Compute(RequestContext& ccx, Parameters<FitQuery>& query, ModelDesign& design,
               std::optional<FittedModels>& fitted, std::optional<ModelTables>& tables,
               std::vector<TemporaryTable>& stored) {
  RETURN_IF_FAILED(query.Read());
  RETURN_IF_FAILED(query.Complete(ccx));
  LevelOptions levels = ReadLevelOptions(ccx.header);
  levels.keepsMissing |= query.Has(query.kUseMissing);
  RETURN_IF_FAILED(SetupGroupBy(ccx, levels, design.groups));
  design.groups.mergeLimit = 0;  // each group has its own model
  if (design.groups.chosen && design.groups.chosen->IsEmpty())
    return ccx.journal->Report(ZOLT_E_MODEL_NO_GROUPS);
  design.rows = ccx.visible;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return BuildModel(ccx, query, design); }));
  RETURN_IF_FAILED(RefuseUnknown(ccx, query, design));
  RETURN_IF_FAILED(Fit(ccx, query, design, fitted.emplace(design)));

  const bool isScored = query.Has(query.kScore), isValidated = design.validation.IsOn();
  if (isScored || isValidated) RETURN_IF_FAILED(ShareModels(ccx, *fitted));
  if (isValidated) RETURN_IF_FAILED(ValidateModels(ccx, design, *fitted));
  if (isScored) RETURN_IF_FAILED(ScoreRows(ccx, query, design, *fitted, stored.emplace_back()));
  if (WantsTable(ccx)) {
    const ModelReport report = ReportOf(ccx, query, design);
    RETURN_IF_FAILED(StoreResults(ccx, query, design, *fitted, report, stored.emplace_back()));
  }
  if (query.Has(query.kStore)) {
    RETURN_IF_FAILED(StoreModels(ccx, query, design, *fitted, stored.emplace_back()));
  }
  if (fitted->distributedCount > 0 && !WantsTable(ccx)) {
    RETURN_IF_FAILED(SortDistributedGroups(ccx, design.groups, fitted->groups, fitted->order));
  }
  return Agreed(ccx, [&] {
    const bool makesTables =
        !WantsTable(ccx) && (fitted->distributedCount > 0 || ccx.instance.TalksToClients());
    if (makesTables) tables.emplace(ccx, design, *fitted, ReportOf(ccx, query, design));
    return Status();
  });
}

// Returns no table if it can't be created. The client gets an empty one instead, so that it finds the others
// by position.
template <typename Make>
std::optional<QJTable> MakeIfPossible(RequestContext& ccx, Make make) {
  std::optional<QJTable> table;
  const Status status = Attempt([&] { return table = make(), Status(); });
  if (status.Failed()) (void)ccx.journal->Report(status);
  return table;
}
template <typename Make>
void SendTable(RequestContext& ccx, Make make) {
  const std::optional<QJTable> table = MakeIfPossible(ccx, make);
  SendQJTabTable(ccx, table ? &*table : nullptr);
}

// Serializes the result tables of one model.
void AppendModel(RequestContext& ccx, const ModelTables& tables, std::uint32_t selected, std::size_t model,
                 std::vector<std::byte>& bytes) {
  const std::string key = tables.Key(model);
  Append(bytes, static_cast<std::int32_t>(key.size()));
  Append(bytes, std::string_view(key));
  for (const std::uint32_t kind : model_table::kOfGroup) {
    if (!(selected & kind)) continue;
    const std::optional<QJTable> table = MakeIfPossible(ccx, [&] { return tables.Make(kind, model); });
    AppendQJTabTable(ccx, table ? &*table : nullptr, bytes);
  }
}

// Collective if the models are distributed over the owners of their groups.
Status SendModels(RequestContext& ccx, const ModelTables& tables, std::uint32_t selected,
                  const FittedModels& fitted) {
  constexpr std::size_t kRecords = 16;  // relative cost of a model
  const auto append = [&](std::size_t model, std::vector<std::byte>& bytes) {
    AppendModel(ccx, tables, selected, model, bytes);
  };
  if (fitted.distributedCount > 0) return SendFromOwners(ccx, fitted.order, append);
  SendRecords(ccx, fitted.models.size(), kRecords, [&](std::size_t begin, std::size_t end) {
    std::vector<std::byte> bytes;
    for (std::size_t i = begin; i < end; ++i) append(i, bytes);
    return bytes;
  });
  return {};
}

// Collective if the models are distributed over the owners of their groups.
Status SendFit(RequestContext& ccx, const ModelTables& tables, const FitQuery& query,
               const ModelDesign& design, const FittedModels& fitted) {
  const std::uint32_t selected = query.selectTables;
  const std::int32_t code = query.Has(query.kScoreCode) ? query.scoreCode.flags : 0;
  using Code = QJPLIM_CODEGEN_PARMS;
  const bool hasProgram = query.Has(query.kScoreCode) && !(code & Code::kOnlyStatements);
  const bool hasEstimates = hasProgram && LooksUpEstimates(query, design, fitted);
  const bool hasStatements = code & (Code::kStatements | Code::kOnlyStatements);
  const auto count = [&](const auto& kinds) {
    std::int32_t found = 0;
    for (const std::uint32_t kind : kinds) found += (selected & kind) != 0;
    return found;
  };
  if (!ccx.instance.TalksToClients()) return SendModels(ccx, tables, selected, fitted);
  const auto groups = static_cast<std::int32_t>(std::max(fitted.distributedCount, std::ssize(fitted.models)));
  ccx.client.Write(std::array<std::int32_t, 5>{1, count(model_table::kOfRequest), groups,
                                               count(model_table::kOfGroup),
                                               hasProgram + hasEstimates + hasStatements});
  for (const std::uint32_t kind : model_table::kOfRequest) {
    if (selected & kind) SendTable(ccx, [&] { return tables.Make(kind); });
  }
  RETURN_IF_FAILED(SendModels(ccx, tables, selected, fitted));
  if (hasProgram) SendTable(ccx, [&] { return WriteProgram(ccx, query, design, fitted); });
  if (hasEstimates) SendTable(ccx, [&] { return WriteEstimates(ccx, query, design, fitted); });
  if (hasStatements) SendTable(ccx, [&] { return WriteStatements(ccx, query, design, fitted); });
  return {};
}

}  // namespace

Status FitModel(RequestContext& ccx) {
  FitQuery initial;
  initial.clientLevel = ClientLevel(ccx);
  Parameters<FitQuery> query(ccx, std::move(initial));
  ModelDesign design;
  std::optional<FittedModels> fitted;
  std::optional<ModelTables> tables;
  std::vector<TemporaryTable> stored;
  const Status status = Compute(ccx, query, design, fitted, tables, stored);
  return SendTableReply(ccx, status, stored, AfterFailure::Nothing, [&] {
    if (WantsTable(ccx)) {
      SendTables(ccx, {});
    } else if (tables) {
      const Status sent = SendFit(ccx, *tables, query, design, *fitted);
      if (sent.Failed()) throw Interrupted{sent};
    }
    SendTemporaryTables(ccx, stored);
  });
}

}  // namespace zolt
