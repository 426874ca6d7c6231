// Fits a model to a column of a table, or one for each group of rows, and returns the results as tables.
#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "actions/models/build_model.h"
#include "actions/models/kept_results.h"
#include "actions/models/score_code.h"
#include "actions/models/score_table.h"
#include "engines/models/least_squares_models.h"
#include "engines/models/likelihood_models.h"
#include "engines/models/predictions.h"
#include "engines/models/response_levels.h"
#include "groups/answer.h"
#include "groups/answers_of_owners.h"
#include "groups/bytes.h"
#include "groups/wanted_groups.h"
#include "request/columns.h"
#include "results/answer.h"
#include "results/model_tables.h"
#include "results/send.h"
#include "tables/partition_keys.h"

namespace zolt {
namespace {

Status RefuseUnknown(RequestContext& ccx, const FitQuestion& question, const ModelDesign& design) {
  const bool isKnown = question.linkFunction >= Link::kIdentity && question.linkFunction <= Link::kPower;
  if (isKnown && design.kind != ModelKind::None) return {};
  ccx.journal->Message(StatusLevel::Error, isKnown
                                               ? U"This server doesn't know the distribution of the model."
                                               : U"This server doesn't know the link function of the model.");
  return ZOLT_E_INVALID_OPTION;
}

FitOptions OptionsOf(const FitQuestion& question, const ModelDesign& design) {
  FitOptions options;
  options.testEffects = question.selectTables & (model_table::modelAnova | model_table::tests3);
  options.testIntercept = question.Has(question.kTestIntercept);
  options.testColumnLimit = question.testColumnLimit;
  options.parameterLimit = question.parameterLimit;
  if (question.Has(question.kSelect)) options.stayLevel = question.stayLevel;
  const bool isForAll = question.Has(question.kScore) || question.Has(question.kStore) ||
                        question.Has(question.kScoreCode) || design.validation.IsOn();
  options.mayStay = !isForAll;
  return options;
}

LikelihoodOptions LikelihoodOf(const FitQuestion& question) {
  const QJPLIM_OPTIMIZE_PARMS& wanted = question.optimization;
  LikelihoodOptions options;
  options.family = {static_cast<Family::Kind>(question.distribution),
                    {static_cast<Link::Kind>(question.linkFunction), question.linkPower,
                     std::remainder(question.linkPower - 1, 2) == 0 && question.linkPower > 0},
                    question.tDegreesOfFreedom};
  options.limits = LimitsOf(wanted, options.limits);
  if (wanted.maximumCPUTime > 0) options.mostSeconds = wanted.maximumCPUTime;
  options.isTotal = question.Has(question.kTotalLikelihood);
  return options;
}

Status Fit(RequestContext& ccx, const FitQuestion& question, ModelDesign& design, FittedModels& fitted) {
  const FitOptions options = OptionsOf(question, design);
  if (design.IsLinear()) return FitLeastSquares(ccx, design, options, fitted);
  if (question.responseLevels) {
    const bool isLastEvent = question.Has(question.kKeepLevelOrder);
    RETURN_IF_FAILED(FindResponseLevels(ccx, *question.responseLevels, isLastEvent, design));
  }
  return FitByLikelihood(ccx, design, options, LikelihoodOf(question), fitted);
}

// Grouping by the columns by which the table is partitioned is equivalent to a request by partition.
bool AsksForPartitions(const RequestContext& ccx, const FitQuestion& question, const ModelDesign& design) {
  if (IsByPartition(ccx)) return true;
  if (!ccx.work.table->partitions || question.Has(question.kGroupByGroup) ||
      question.Has(question.kChooseGrouping)) {
    return false;
  }
  const auto isSame = [](const FormattedColumn& a, const FormattedColumn& b) {
    return a.column == b.column && a.format.name == b.format.name && a.format.w == b.format.w &&
           a.format.d == b.format.d;
  };
  return std::ranges::equal(design.groups.columns, FormatColumns(PartitionColumns(*ccx.work.table), {}, true),
                            isSame);
}

ModelReport ReportOf(const RequestContext& ccx, const FitQuestion& question, const ModelDesign& design) {
  ModelReport report;
  report.modelName = TextView(question.modelName, static_cast<std::size_t>(question.modelNameLength));
  report.distribution = question.distribution;
  report.link = question.linkFunction;
  report.alpha = question.alpha;
  if (question.Has(question.kSelect)) report.stayLevel = question.stayLevel;
  report.levelLimit = question.classLevelTableLevels;
  report.hasLimits = question.Has(question.kLimits);
  report.hasNormalTests = question.Has(question.kChiSquareTests);
  report.hasVarianceInflation = question.Has(question.kVarianceInflation);
  report.hasErrors = !(question.optimization.optimizeFlags & QJPLIM_OPTIMIZE_PARMS::kEstimatesOnly);
  report.onlySelected = question.Has(question.kShowSelected);
  report.technique = question.optimization.technique;
  const LikelihoodOptions options = LikelihoodOf(question);
  report.limits = {options.limits, options.mostSeconds};
  report.isByPartition = AsksForPartitions(ccx, question, design);
  report.hasCommonNames = WantsTable(ccx);
  return report;
}

Status Compute(RequestContext& ccx, Parameters<FitQuestion>& question, ModelDesign& design,
               std::optional<FittedModels>& fitted, std::optional<ModelTables>& tables,
               std::vector<TemporaryTable>& kept) {
  RETURN_IF_FAILED(question.Read());
  RETURN_IF_FAILED(question.Complete(ccx));
  LevelOptions levels = ReadLevelOptions(ccx.header);
  levels.keepsMissing |= question.Has(question.kUseMissing);
  RETURN_IF_FAILED(SetupGroupBy(ccx, levels, design.groups));
  design.groups.mergeLimit = 0;  // each group has its own model
  if (design.groups.chosen && design.groups.chosen->IsEmpty())
    return ccx.journal->Report(ZOLT_E_MODEL_NO_GROUPS);
  design.rows = ccx.work;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return BuildModel(ccx, question, design); }));
  RETURN_IF_FAILED(RefuseUnknown(ccx, question, design));
  RETURN_IF_FAILED(Fit(ccx, question, design, fitted.emplace(design)));

  const bool isScored = question.Has(question.kScore), isValidated = design.validation.IsOn();
  if (isScored || isValidated) RETURN_IF_FAILED(ShareModels(ccx, *fitted));
  if (isValidated) RETURN_IF_FAILED(ValidateModels(ccx, design, *fitted));
  if (isScored) RETURN_IF_FAILED(ScoreRows(ccx, question, design, *fitted, kept.emplace_back()));
  if (WantsTable(ccx)) {
    const ModelReport report = ReportOf(ccx, question, design);
    RETURN_IF_FAILED(KeepResults(ccx, question, design, *fitted, report, kept.emplace_back()));
  }
  if (question.Has(question.kStore)) {
    RETURN_IF_FAILED(KeepModels(ccx, question, design, *fitted, kept.emplace_back()));
  }
  if (fitted->spread > 0 && !WantsTable(ccx)) {
    RETURN_IF_FAILED(OrderGroupsOfAll(ccx, design.groups, fitted->groups, fitted->order));
  }
  return Agreed(ccx, [&] {
    const bool tells = !WantsTable(ccx) && (fitted->spread > 0 || ccx.instance.TalksToClients());
    if (tells) tables.emplace(ccx, design, *fitted, ReportOf(ccx, question, design));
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
  if (fitted.spread > 0) return SendFromOwners(ccx, fitted.order, append);
  SendRecords(ccx, fitted.models.size(), kRecords, [&](std::size_t begin, std::size_t end) {
    std::vector<std::byte> bytes;
    for (std::size_t i = begin; i < end; ++i) append(i, bytes);
    return bytes;
  });
  return {};
}

// Collective if the models are distributed over the owners of their groups.
Status SendFit(RequestContext& ccx, const ModelTables& tables, const FitQuestion& question,
               const ModelDesign& design, const FittedModels& fitted) {
  const std::uint32_t selected = question.selectTables;
  const std::int32_t code = question.Has(question.kScoreCode) ? question.scoreCode.flags : 0;
  using Code = QJPLIM_CODEGEN_PARMS;
  const bool hasProgram = question.Has(question.kScoreCode) && !(code & Code::kOnlyStatements);
  const bool hasEstimates = hasProgram && LooksUpEstimates(question, design, fitted);
  const bool hasStatements = code & (Code::kStatements | Code::kOnlyStatements);
  const auto count = [&](const auto& kinds) {
    std::int32_t found = 0;
    for (const std::uint32_t kind : kinds) found += (selected & kind) != 0;
    return found;
  };
  if (!ccx.instance.TalksToClients()) return SendModels(ccx, tables, selected, fitted);
  const auto groups = static_cast<std::int32_t>(std::max(fitted.spread, std::ssize(fitted.models)));
  ccx.client.Write(std::array<std::int32_t, 5>{1, count(model_table::kOfRequest), groups,
                                               count(model_table::kOfGroup),
                                               hasProgram + hasEstimates + hasStatements});
  for (const std::uint32_t kind : model_table::kOfRequest) {
    if (selected & kind) SendTable(ccx, [&] { return tables.Make(kind); });
  }
  RETURN_IF_FAILED(SendModels(ccx, tables, selected, fitted));
  if (hasProgram) SendTable(ccx, [&] { return WriteProgram(ccx, question, design, fitted); });
  if (hasEstimates) SendTable(ccx, [&] { return WriteEstimates(ccx, question, design, fitted); });
  if (hasStatements) SendTable(ccx, [&] { return WriteStatements(ccx, question, design, fitted); });
  return {};
}

}  // namespace

Status FitModel(RequestContext& ccx) {
  FitQuestion known;
  known.clientLevel = ClientLevel(ccx);
  Parameters<FitQuestion> question(ccx, std::move(known));
  ModelDesign design;
  std::optional<FittedModels> fitted;
  std::optional<ModelTables> tables;
  std::vector<TemporaryTable> kept;
  const Status status = Compute(ccx, question, design, fitted, tables, kept);
  return SendAnswer(ccx, status, kept, AfterFailure::Nothing, [&] {
    if (WantsTable(ccx)) {
      SendTables(ccx, {});
    } else if (tables) {
      const Status sent = SendFit(ccx, *tables, question, design, *fitted);
      if (sent.Failed()) throw Interrupted{sent};
    }
    SendKept(ccx, kept);
  });
}

}  // namespace zolt
