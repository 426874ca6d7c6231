// Trains neural networks, or applies saved ones to the rows of a table.
#include <algorithm>

#include "actions/networks/network_question.h"
#include "actions/networks/score_rows.h"
#include "engines/networks/kept_networks.h"
#include "engines/new_tables/model_rows.h"
#include "groups/decimals.h"
#include "request/flags_of.h"
#include "results/answer.h"
#include "results/network_program.h"
#include "scan/present_rows.h"
#include "scan/seen_rows.h"

namespace zolt {
namespace {

// Excludes rows with missing values, unless these are replaced.
Work TrainingRows(const RequestContext& ccx, const NetworkQuestion& question, const NetworkDesign& design) {
  Work rows = ccx.work;
  if (question.missing > 0) return rows;
  std::vector<ValuePlace> places;
  for (const NetworkSource& source : design.sources) places.push_back(PlaceOf(*source.column.column));
  rows.clause = WithValues(ccx.work.clause, std::move(places), ValuesIn::AllColumns);
  return rows;
}

Status Layout(RequestContext& ccx, const Work& rows, const NetworkDesign& design, const NetworkPlan& plan,
              NetworkModel& model) {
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
    RETURN_IF_FAILED(CheckRoomFor(ccx, inputs + hidden + outputs, plan.CountConnections(inputs, outputs)));
    BuildNetwork(plan, model);
    return {};
  });
}

// Continues the training of a saved network. All levels in the data must be known to it, because others have
// no weights.
Status ContinueTraining(RequestContext& ccx, const Work& rows, const NetworkDesign& design,
                        const NetworkPlan& plan, NetworkModel& model) {
  const Work& table = ccx.furtherTables.front();
  const auto isMeant = [&](const NetworkModel& kept) {
    const TextView target = design.target ? TextView(design.target->name) : TextView();
    const bool hasLoops = plan.architecture == Architecture::Custom;
    double hidden = 0;
    for (const NetworkPlan::Layer& layer : plan.hidden) hidden += layer.nodes;
    return kept.kind == model.kind && IsSameName(kept.target.name, target) &&
           kept.network.hasLoops == hasLoops && static_cast<double>(kept.network.Hidden()) == hidden;
  };
  NetworkModel kept;
  RETURN_IF_FAILED(LoadNetworks(ccx, table, kept));
  if (kept.members.size() > 1) return ZOLT_E_ANN_SEVERAL_NETWORKS;
  if (!isMeant(kept)) return RefuseModel(ccx, table);
  const auto find = [&](const Text& name) -> const NetworkVariable* {
    const auto isIt = [&](const NetworkVariable& each) { return IsSameName(each.name, name); };
    const auto input = std::ranges::find_if(kept.inputs, isIt);
    if (input != kept.inputs.end()) return &*input;
    return isIt(kept.target) ? &kept.target : nullptr;
  };
  std::vector<NetworkSource> classes;
  for (NetworkSource source : design.sources) {
    const NetworkVariable* const known = find(source.column.column->name);
    if (!known) continue;
    if (source.isClass && !known->isClass) return RefuseModel(ccx, table);
    source.isClass = known->isClass;
    if (HaveDecimals(known->levels)) ShowDecimals(rows, source.column);
    if (source.isClass) classes.push_back(std::move(source));
  }
  std::vector<NetworkVariable> variables;
  RETURN_IF_FAILED(DescribeVariables(ccx, rows, classes, variables));
  return Agreed(ccx, [&]() -> Status {
    for (const NetworkVariable& variable : variables) {
      ByLevel places;
      for (const std::string& level : find(variable.name)->levels) places.Add(level, 0);
      const auto isKnown = [&](const std::string& level) { return places.Find(level, {}, -1) == 0; };
      if (!std::ranges::all_of(variable.levels, isKnown)) return RefuseModel(ccx, table);
    }
    kept.network.tolerance = model.network.tolerance;
    model = std::move(kept);
    return {};
  });
}

Status Train(RequestContext& ccx, const NetworkQuestion& question, const NetworkDesign& design,
             NetworkModel& model, TableAnswer& answer) {
  NetworkPlan plan;
  RETURN_IF_FAILED(question.Plan(plan));
  const Work rows = TrainingRows(ccx, question, design);
  model.scaling = Scaling(question.std);
  model.network.mostSweeps = question.time;
  RETURN_IF_FAILED(question.Has(ANNParms::kGoOn) ? ContinueTraining(ccx, rows, design, plan, model)
                                                 : Layout(ccx, rows, design, plan, model));
  NetworkColumns columns{.replacement = Replacement(std::clamp(question.missing, 0, 3)),
                         .replacesTarget = true};
  RETURN_IF_FAILED(Agreed(ccx, [&] { return FindVariables(ccx, ccx.work, design.sources, model, columns); }));
  if (design.weight) columns.weight = PlaceOf(*design.weight);
  const NetworkRules rules = question.Rules();
  std::int64_t read = ccx.work.file->liveRows;
  RETURN_IF_FAILED(HideRows(ccx, read));
  NetworkFit fit;
  RETURN_IF_FAILED(FitNetwork(ccx, rows, columns, rules, model, fit));
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    if (!ccx.instance.TalksToClients()) return Status();
    const NetworkReport report{read, model, rules, fit, plan.architecture, FieldText(question.weightVarName)};
    std::vector<QJTable>& tables = answer.tables;
    if (question.Has(ANNParms::kHistory)) {
      tables.push_back(NetworkConvergence(ccx, report));
      tables.push_back(OptIterHistory(ccx, report));
    }
    tables.push_back(NetworkInfo(ccx, report));
    if (!WantsTable(ccx)) tables.push_back(ANNWeightInfo(ccx, model));
    if (question.Has(ANNParms::kScoreCode)) {
      const NetworkProgramOptions options{ReadProgramOptions(ccx, question.scoreCode), columns.replacement,
                                          ListNodes(model.network, question.listNode)};
      tables.push_back(CodeGenForANN(ccx, design.sources, report, options));
    }
    return Status();
  }));
  // Other clients expect fixed columns in this table, and specify the replacement of missing values again.
  model.replacement = Flags2(ccx) & flag2::zoltClient ? columns.replacement : Replacement::None;
  return WantsTable(ccx) ? SaveNetworks(ccx, model, answer.kept.front()) : Status();
}

Status Score(RequestContext& ccx, NetworkQuestion& question, const NetworkDesign& design, NetworkModel& model,
             TableAnswer& answer) {
  RETURN_IF_FAILED(LoadNetworks(ccx, ccx.furtherTables.front(), model));
  if (model.kind == NetworkTarget::Inputs && question.listNode < 1) question.listNode = 4;
  NetworkColumns columns{.replacement = question.missing > 0 ? Replacement(std::min(question.missing, 3))
                                                             : model.replacement};
  RETURN_IF_FAILED(Agreed(ccx, [&] { return FindVariables(ccx, ccx.work, design.sources, model, columns); }));
  if (design.weight && Flags2(ccx) & flag2::zoltClient) columns.weight = PlaceOf(*design.weight);
  const NetworkScoring scoring{question, design, model, columns};
  NetworkScore score;
  RETURN_IF_FAILED(WantsTable(ccx) ? MakeScoredTable(ccx, scoring, answer.kept.front(), score)
                                   : ScoreRows(ccx, scoring, score));
  score.read = ccx.work.file->liveRows;
  RETURN_IF_FAILED(HideRows(ccx, score.read));
  return Agreed(ccx, [&] {
    if (ccx.instance.TalksToClients()) answer.tables.push_back(ScoreInfo(ccx, model, score));
    return Status();
  });
}

Status Compute(RequestContext& ccx, Parameters<NetworkQuestion>& question, TableAnswer& answer) {
  RETURN_IF_FAILED(question.Read());
  RETURN_IF_FAILED(RefuseGroups(ccx));
  const bool trains = question.Has(ANNParms::kTrain);
  if (!trains && !question.Has(ANNParms::kScore)) return ZOLT_E_INVALID_OPTION;
  const bool needsNetwork = !trains || question.Has(ANNParms::kGoOn);
  if (needsNetwork && ccx.furtherTables.size() != 1) return ZOLT_E_INVALID_ARGUMENT;
  NetworkDesign design;
  NetworkModel model;
  const auto choose = [&]() -> Status {
    RETURN_IF_FAILED(ChooseColumns(ccx, question, design));
    const auto isTarget = [&](const NetworkSource& source) { return source.column.column == design.target; };
    const auto target = std::ranges::find_if(design.sources, isTarget);
    model.kind = target == design.sources.end() ? NetworkTarget::Inputs
                 : target->isClass              ? NetworkTarget::Class
                                                : NetworkTarget::Number;
    if (!IsMissing(question.fConv)) model.network.tolerance = question.fConv;
    return question.Complete(model.kind);
  };
  RETURN_IF_FAILED(Agreed(ccx, choose));
  return trains ? Train(ccx, question, design, model, answer) : Score(ccx, question, design, model, answer);
}

}  // namespace

Status ArtificialNeuralNet(RequestContext& ccx) {
  Parameters<NetworkQuestion> question(ccx);
  TableAnswer answer;
  answer.kept.resize(1);
  const Status status = Compute(ccx, question, answer);
  return SendAnswer(ccx, status, answer, AfterFailure::Zero);
}

}  // namespace zolt
