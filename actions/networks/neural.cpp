// Trains neural networks, or applies saved ones to the rows of a table.
#include <algorithm>

#include "actions/networks/network_query.h"
#include "actions/networks/score_rows.h"
#include "engines/networks/saved_networks.h"
#include "engines/new_tables/model_rows.h"
#include "groups/decimals.h"
#include "request/flags_of.h"
#include "results/table_reply.h"
#include "scan/missing_value_filter.h"
#include "scan/row_counts.h"
#include "score_code/network_program.h"

namespace zolt {
namespace {

// Excludes rows with missing values, unless these are replaced.
VisibleTable TrainingRows(const RequestContext& ccx, const NetworkQuery& query, const NetworkDesign& design) {
  VisibleTable rows = ccx.visible;
  if (query.missing > 0) return rows;
  std::vector<ValueLocation> places;
  for (const NetworkSource& source : design.sources) places.push_back(PlaceOf(*source.column.column));
  rows.clause = WithoutMissing(ccx.visible.clause, std::move(places), ValuesIn::AllColumns);
  return rows;
}

Status BuildNewNetwork(RequestContext& ccx, const VisibleTable& rows, const NetworkDesign& design,
                       const NetworkPlan& plan, NetworkModel& model) {
  std::vector<NetworkVariable> variables;
  RETURN_IF_FAILED(DescribeVariables(ccx, rows, design.sources, variables));
  return Agreed(ccx, [&]() -> Status {
    for (std::size_t i = 0; i < variables.size(); ++i) {
      const bool isTarget = design.sources[i].column.column == design.target;
      (isTarget ? model.target : model.inputs.emplace_back()) = std::move(variables[i]);
    }
    double inputs = 0, hidden = 0;
    for (const NetworkVariable& input : model.inputs) inputs += static_cast<double>(input.Nodes());
    for (const NetworkPlan::Layer& layer : plan.hidden) hidden += layer.nodes;
    const double outputs =
        model.kind == NetworkTarget::Inputs ? inputs : static_cast<double>(model.target.Nodes());
    // Checked in advance, because creating a large network takes minutes.
    RETURN_IF_FAILED(CheckMemoryFor(ccx, inputs + hidden + outputs, plan.CountConnections(inputs, outputs)));
    BuildNetwork(plan, model);
    return {};
  });
}

// Continues the training of a saved network. All levels in the data must be known to it, because others have
// no weights.
Status ContinueTraining(RequestContext& ccx, const VisibleTable& rows, const NetworkDesign& design,
                        const NetworkPlan& plan, NetworkModel& model) {
  const VisibleTable& table = ccx.furtherTables.front();
  const auto isCompatible = [&](const NetworkModel& stored) {
    const TextView target = design.target ? TextView(design.target->name) : TextView();
    const bool hasLoops = plan.architecture == Architecture::Custom;
    double hidden = 0;
    for (const NetworkPlan::Layer& layer : plan.hidden) hidden += layer.nodes;
    return stored.kind == model.kind && IsSameName(stored.target.name, target) &&
           stored.network.hasLoops == hasLoops && static_cast<double>(stored.network.Hidden()) == hidden;
  };
  NetworkModel stored;
  RETURN_IF_FAILED(LoadNetworks(ccx, table, stored));
  if (stored.members.size() > 1) return ZOLT_E_ANN_SEVERAL_NETWORKS;
  if (!isCompatible(stored)) return RefuseModel(ccx, table);
  const auto find = [&](const Text& name) -> const NetworkVariable* {
    const auto isIt = [&](const NetworkVariable& each) { return IsSameName(each.name, name); };
    const auto input = std::ranges::find_if(stored.inputs, isIt);
    if (input != stored.inputs.end()) return &*input;
    return isIt(stored.target) ? &stored.target : nullptr;
  };
  std::vector<NetworkSource> classes;
  for (NetworkSource source : design.sources) {
    const NetworkVariable* const storedVariable = find(source.column.column->name);
    if (!storedVariable) continue;
    if (source.isClass && !storedVariable->isClass) return RefuseModel(ccx, table);
    source.isClass = storedVariable->isClass;
    if (HaveDecimals(storedVariable->levels)) ShowDecimals(rows, source.column);
    if (source.isClass) classes.push_back(std::move(source));
  }
  std::vector<NetworkVariable> variables;
  RETURN_IF_FAILED(DescribeVariables(ccx, rows, classes, variables));
  return Agreed(ccx, [&]() -> Status {
    for (const NetworkVariable& variable : variables) {
      LevelMap places;
      for (const std::string& level : find(variable.name)->levels) places.Add(level, 0);
      const auto isKnown = [&](const std::string& level) { return places.Find(level, {}, -1) == 0; };
      if (!std::ranges::all_of(variable.levels, isKnown)) return RefuseModel(ccx, table);
    }
    stored.network.tolerance = model.network.tolerance;
    model = std::move(stored);
    return {};
  });
}

// Other clients get the number of all rows, regardless of their WHERE clause.
Status CountReadRows(RequestContext& ccx, std::int64_t& rows) {
  if (IsOurClient(ccx)) return CountRows(ccx, ccx.visible, rows);
  rows = ccx.visible.file->liveRows;
  return MaskRowCount(ccx, rows);
}

Status Train(RequestContext& ccx, const NetworkQuery& query, const NetworkDesign& design, NetworkModel& model,
             TableReply& result) {
  NetworkPlan plan;
  RETURN_IF_FAILED(query.Plan(plan));
  const VisibleTable rows = TrainingRows(ccx, query, design);
  model.scaling = Scaling(query.std);
  model.network.mostSweeps = query.time;
  RETURN_IF_FAILED(query.Has(ANNParms::kGoOn) ? ContinueTraining(ccx, rows, design, plan, model)
                                              : BuildNewNetwork(ccx, rows, design, plan, model));
  NetworkColumns columns{.replacement = Replacement(std::clamp(query.missing, 0, 3)), .replacesTarget = true};
  RETURN_IF_FAILED(
      Agreed(ccx, [&] { return FindVariables(ccx, ccx.visible, design.sources, model, columns); }));
  if (design.weight) columns.weight = PlaceOf(*design.weight);
  NetworkRules rules = query.Rules();
  rules.penalizesChanges = IsOurClient(ccx) && !model.network.hasLoops;
  std::int64_t read = 0;
  RETURN_IF_FAILED(CountReadRows(ccx, read));
  NetworkFit fit;
  RETURN_IF_FAILED(FitNetwork(ccx, rows, columns, rules, model, fit));
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    if (!ccx.instance.TalksToClients()) return Status();
    const NetworkReport report{read, model, rules, fit, plan.architecture, FieldText(query.weightVarName)};
    std::vector<QJTable>& tables = result.tables;
    if (query.Has(ANNParms::kHistory)) {
      tables.push_back(NetworkConvergence(ccx, report));
      tables.push_back(OptIterHistory(ccx, report));
    }
    tables.push_back(NetworkInfo(ccx, report));
    if (!WantsTable(ccx)) tables.push_back(ANNWeightInfo(ccx, model));
    if (query.Has(ANNParms::kScoreCode)) {
      const NetworkProgramOptions options{ReadProgramOptions(ccx, query.scoreCode), columns.replacement,
                                          ListNodes(model.network, query.listNode)};
      tables.push_back(CodeGenForANN(ccx, design.sources, report, options));
    }
    return Status();
  }));
  // Other clients expect fixed columns in this table, and specify the replacement of missing values again.
  model.replacement = IsOurClient(ccx) ? columns.replacement : Replacement::None;
  return WantsTable(ccx) ? SaveNetworks(ccx, model, result.stored.front()) : Status();
}

Status Score(RequestContext& ccx, NetworkQuery& query, const NetworkDesign& design, NetworkModel& model,
             TableReply& result) {
  RETURN_IF_FAILED(LoadNetworks(ccx, ccx.furtherTables.front(), model));
  if (model.kind == NetworkTarget::Inputs && query.listNode < 1) query.listNode = 4;
  NetworkColumns columns{.replacement =
                             query.missing > 0 ? Replacement(std::min(query.missing, 3)) : model.replacement};
  RETURN_IF_FAILED(
      Agreed(ccx, [&] { return FindVariables(ccx, ccx.visible, design.sources, model, columns); }));
  if (design.weight && IsOurClient(ccx)) columns.weight = PlaceOf(*design.weight);
  const NetworkScoring scoring{query, design, model, columns};
  NetworkScore score;
  RETURN_IF_FAILED(WantsTable(ccx) ? MakeScoredTable(ccx, scoring, result.stored.front(), score)
                                   : ScoreRows(ccx, scoring, score));
  RETURN_IF_FAILED(CountReadRows(ccx, score.read));
  return Agreed(ccx, [&] {
    if (ccx.instance.TalksToClients()) result.tables.push_back(ScoreInfo(ccx, model, score));
    return Status();
  });
}

Status Compute(RequestContext& ccx, Parameters<NetworkQuery>& query, TableReply& result) {
  RETURN_IF_FAILED(query.Read());
  RETURN_IF_FAILED(RefuseGroups(ccx));
  const bool trains = query.Has(ANNParms::kTrain);
  if (!trains && !query.Has(ANNParms::kScore)) return ZOLT_E_INVALID_OPTION;
  const bool needsNetwork = !trains || query.Has(ANNParms::kGoOn);
  if (needsNetwork && ccx.furtherTables.size() != 1) return ZOLT_E_INVALID_ARGUMENT;
  NetworkDesign design;
  NetworkModel model;
  const auto choose = [&]() -> Status {
    RETURN_IF_FAILED(ChooseColumns(ccx, query, design));
    const auto isTarget = [&](const NetworkSource& source) { return source.column.column == design.target; };
    const auto target = std::ranges::find_if(design.sources, isTarget);
    model.kind = target == design.sources.end() ? NetworkTarget::Inputs
                 : target->isClass              ? NetworkTarget::Class
                                                : NetworkTarget::Number;
    if (!IsMissing(query.fConv)) model.network.tolerance = query.fConv;
    return query.Complete(model.kind);
  };
  RETURN_IF_FAILED(Agreed(ccx, choose));
  return trains ? Train(ccx, query, design, model, result) : Score(ccx, query, design, model, result);
}

}  // namespace

Status ArtificialNeuralNet(RequestContext& ccx) {
  Parameters<NetworkQuery> query(ccx);
  TableReply result;
  result.stored.resize(1);
  const Status status = Compute(ccx, query, result);
  return SendTableReply(ccx, status, result, AfterFailure::Zero);
}

}  // namespace zolt
