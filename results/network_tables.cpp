/*
 * Puts a trained network, its fit and its score into tables for the client. The tables of facts
 * start in BeginFacts and hold text in both columns, so that names and counts can stand below each
 * other; AddFact turns numbers into text for them. The other tables declare their columns first
 * and then add cells in the same order, so a column that depends on a condition needs the same
 * condition where its cells are added. NetworkReport only refers to the model, rules and fit,
 * which have to outlive the calls.
 */
#include "results/network_tables.h"

#include <algorithm>

#include "engines/networks/saved_networks.h"
#include "host/api/formats.h"
#include "host/api/messages.h"
#include "results/convergence.h"
#include "tables/table.h"

namespace zolt {
namespace {

constexpr std::string_view kModel = "Artificial Neural Network";

QJTable BeginFacts(const RequestContext& ccx, TextView name) {
  QJTable table = MakeQJTab(ccx, name, RowOrigin());
  table.AddColumns({{U"Descr", CellType::Character}, {U"Value", CellType::Character}});
  table.AddRow(ZOLT_T_ANNTAB_8D3, kModel);
  return table;
}

template <typename Name>
void AddFact(QJTable& table, const Name& name, double value) {
  // The text needs a name of its own, because the row gets only a view of it.
  const std::string text = NumberToText(value, 12);
  table.AddRow(name, std::string_view(text));
}

void AddNodes(const Network& network, QJTable& table) {
  AddFact(table, ZOLT_T_ANN_NODES, static_cast<double>(network.nodes.size()));
  AddFact(table, ZOLT_T_ANN_INPUT_NODES, static_cast<double>(network.inputs));
  AddFact(table, ZOLT_T_ANN_OUTPUT_NODES, static_cast<double>(network.outputs));
  AddFact(table, ZOLT_T_ANN_HIDDEN_NODES, static_cast<double>(network.Hidden()));
}

}  // namespace

const char* NameOf(Architecture architecture) {
  switch (architecture) {
    case Architecture::Glim: return "GLIM";
    case Architecture::Mlp: return "MLP";
    case Architecture::MlpDirect: return "MLP DIRECT";
    case Architecture::Custom: return "CUSTOM";
  }
  // Reached only by a value that is no enumerator. Without a default in the switch, compilers can
  // warn when a new architecture isn't handled.
  return "UNKNOWN";
}

QJTable NetworkConvergence(const RequestContext& ccx, const NetworkReport& report) {
  // The names are bound by position, so they must follow the order of the fields in NetworkReport.
  const auto& [read, model, rules, fit, architecture, weightName] = report;
  SearchLimits limits;
  // Only the base part of the limits is assigned; what SearchLimits adds to it keeps its defaults.
  static_cast<NewtonSearch::Limits&>(limits) = rules.limits;
  Text reason = ConvStatusMsg(fit.end, rules.technique, limits).reason;
  // Limited memory has texts of its own for a search that didn't converge, and only the one for
  // too many steps names the limits. As this branch comes first, such a search doesn't get the
  // prefix below, even if it wasn't requested.
  if (rules.technique == NetworkRules::kLimitedMemory && !NewtonSearch::IsConverged(fit.end)) {
    reason = fit.end == NewtonSearch::kTooManySteps
                 ? RenderMessage(ZOLT_T_OPTIM_8B2,
                                 {std::string_view("LBFGS"), limits.mostSteps, limits.mostEvaluations})
                 : RenderMessage(ZOLT_T_OPTIM_8B3);
  } else if (!rules.isRequested) {
    reason = RenderMessage(ZOLT_T_OPTIM_897) + U": " + reason;
  }
  QJTable table = MakeQJTab(ccx, U"ConvergenceStatus", RowOrigin());
  table.AddColumns({{U"Reason", CellType::Character}});
  table.AddRow(TextView(reason));
  return table;
}

QJTable OptIterHistory(const RequestContext& ccx, const NetworkReport& report) {
  const std::int32_t technique = report.rules.technique;
  const bool isLimitedMemory = technique == NetworkRules::kLimitedMemory;
  QJTable table = MakeQJTab(ccx, U"OptIterHistory", RowOrigin());
  table.AddColumns({{U"TryID"}, {U"Iteration"}, {U"Evaluations"}, {U"Objective"}, {U"Change"}});
  // Techniques from kSimplex on have no gradient to show. The loop below tests the same, or the
  // cells wouldn't fit the columns.
  if (technique < NetworkRules::kSimplex) table.AddColumns({{isLimitedMemory ? U"NormGrad" : U"MaxGrad"}});
  for (const NetworkFit::Step& step : report.fit.steps) {
    // Attempts count from 0 but are shown from 1. Adding 1.0 also makes the first value a double,
    // as all values in such a list must have one type.
    for (const double value : {step.attempt + 1.0, double(step.iteration), double(step.evaluations),
                               step.objective, step.change}) {
      table.Add(value);
    }
    if (technique < NetworkRules::kSimplex) table.Add(step.gradient);
    table.EndRow();
  }
  return table;
}

QJTable NetworkInfo(const RequestContext& ccx, const NetworkReport& report) {
  const auto& [read, model, rules, fit, architecture, weightName] = report;
  const Network& network = model.network;
  QJTable table = BeginFacts(ccx, U"ModelInfo");
  AddFact(table, ZOLT_T_ANNTAB_8D7, fit.rows);
  AddFact(table, ZOLT_T_ANNTAB_8D8, static_cast<double>(read));
  if (!weightName.empty()) table.AddRow(ZOLT_T_ANNTAB_8E1, weightName);
  AddNodes(network, table);
  // HiddenLayers is 0 for networks with loops, so here all their hidden nodes count as one layer:
  // 5 hidden nodes give 1, none give 0 and thus no row.
  const std::int32_t layers = network.hasLoops ? network.Hidden() > 0 : HiddenLayers(network);
  if (layers > 0) AddFact(table, ZOLT_T_ANN_HIDDEN_LAYERS, layers);
  AddFact(table, ZOLT_T_ANN_CONNECTIONS, static_cast<double>(network.connections.size()));
  if (rules.searchesBiases) {
    // Inputs have no bias to search: 10 nodes with 4 inputs have 6 biases.
    AddFact(table, ZOLT_T_ANN_BIASES, static_cast<double>(network.nodes.size() - network.inputs));
  }
  table.AddRow(ZOLT_T_ANN_ARCHITECTURE, std::string_view(NameOf(architecture)));
  AddFact(table, ZOLT_T_ANN_NETWORKS, static_cast<double>(fit.best.size()));
  for (const auto& [number, objective] : fit.best) {
    // With a single network its number would say nothing. Otherwise each objective follows the
    // number of its try, counted from 1.
    if (fit.best.size() > 1) AddFact(table, std::string_view("Try ID"), number + 1);
    AddFact(table, std::string_view("Object Value"), objective);
  }
  return table;
}

QJTable ANNWeightInfo(const RequestContext& ccx, const NetworkModel& model) {
  const std::vector<NetworkRow> rows = RowsOf(model);
  // Tells whether some row belongs to a class variable, or to one that isn't. Rows without a
  // variable count for neither, so a network with class variables only gets no columns for
  // minimum, maximum, mean and deviation.
  const auto hasSome = [&](bool isClass) {
    return std::ranges::any_of(rows, [=](const NetworkRow& row) {
      return row.meaning.variable && row.meaning.variable->isClass == isClass;
    });
  };
  const bool hasNumbers = hasSome(false), hasLevels = hasSome(true);
  QJTable table = MakeQJTab(ccx, U"ANNWeightInfo", RowOrigin());
  table.AddColumns({{U"StdData"}, {U"NodeType"}, {U"VarName", CellType::Character}});
  if (hasNumbers) table.AddColumns({{U"VarMin"}, {U"VarMax"}, {U"VarMean"}, {U"VarStd"}});
  if (hasLevels) table.AddColumns({{U"LevName", CellType::Character}, {U"LevNameLen"}});
  table.AddColumns({{U"NodeID"}, {U"LayerID"}, {U"Activation"}, {U"Combination"}});
  // Each member has a column for its biases and, behind ConnTo, one for its weights. All have the
  // same name, so only the order of the members tells them apart: three members give Bias three
  // times, then ConnTo, then Weight three times.
  for (std::size_t i = 0; i < model.members.size(); ++i) table.AddColumns({{U"Bias"}});
  table.AddColumns({{U"ConnTo"}});
  for (std::size_t i = 0; i < model.members.size(); ++i) table.AddColumns({{U"Weight"}});

  // Stands for the variable in rows that have none, so that their cells are filled as well. It's
  // declared outside the loop because the rows refer to it.
  const NetworkVariable none;
  for (const auto& [scaling, meaning, number, connection] : rows) {
    const NetworkNode& node = model.network.nodes[static_cast<std::size_t>(number)];
    const NetworkVariable& variable = meaning.variable ? *meaning.variable : none;
    table.Add(scaling);
    table.Add(static_cast<std::int32_t>(node.kind));
    table.Add(TextView(variable.name));
    if (hasNumbers) {
      for (const double value : {variable.minimum, variable.maximum, variable.mean, variable.deviation}) {
        table.Add(value);
      }
    }
    if (hasLevels) {
      // Only class variables have levels to look up. Others get an empty text and a missing
      // length, while the level "red" has the length 3.
      const std::string_view level =
          variable.isClass ? variable.levels[static_cast<std::size_t>(meaning.level)] : std::string_view();
      table.Add(level);
      table.Add(variable.isClass ? static_cast<double>(level.size()) : kMissing);
    }
    table.Add(number);
    table.Add(node.layer);
    table.Add(static_cast<std::int32_t>(node.activation));
    table.Add(static_cast<std::int32_t>(node.combination));
    // Members share the nodes and connections of one network and differ only in their numbers, so
    // the same node number finds the bias in each of them.
    for (const NetworkWeights& member : model.members)
      table.Add(member.biases[static_cast<std::size_t>(number)]);
    // A negative connection means that the row has none. It becomes a huge index here, so each use
    // below has to test the connection first.
    const auto place = static_cast<std::size_t>(connection);
    table.Add(connection < 0 ? kMissing : model.network.connections[place].to);
    for (const NetworkWeights& member : model.members) {
      table.Add(connection < 0 ? kMissing : member.ofConnections[place]);
    }
    table.EndRow();
  }
  return table;
}

// Adds sums, not means, so that parts of the rows can be scored apart and joined: errors of 3 and
// 1 with weights of 10 and 30 give 4 / 40 = 0.1 in ScoreInfo, as if scored at once.
void NetworkScore::Add(const NetworkScore& other) {
  rows += other.rows;
  targetWeight += other.targetWeight;
  error += other.error;
}

QJTable ScoreInfo(const RequestContext& ccx, const NetworkModel& model, const NetworkScore& score) {
  const Network& network = model.network;
  QJTable table = BeginFacts(ccx, U"ScoreInfo");
  AddNodes(network, table);
  // Unlike in NetworkInfo, networks with loops get no row here, as they have no layers.
  if (HiddenLayers(network) > 0) AddFact(table, ZOLT_T_ANN_HIDDEN_LAYERS, HiddenLayers(network));
  AddFact(table, ZOLT_T_ANN_CONNECTIONS, static_cast<double>(network.connections.size()));
  AddFact(table, ZOLT_T_ANNTAB_8D7, score.rows);
  AddFact(table, ZOLT_T_ANNTAB_8D8, static_cast<double>(score.read));
  // Only rows with a target count.
  const double mean =
      IsMissing(score.error) || score.targetWeight <= 0 ? kMissing : score.error / score.targetWeight;
  if (model.kind == NetworkTarget::Class) {
    // The rate is in percent: an error of 5 with a weight of 200 gives 2.5. A missing mean is
    // passed on as it is instead of being multiplied.
    AddFact(table, ZOLT_T_ANN_MISCLASSIFICATION, IsMissing(mean) ? mean : 100 * mean);
  } else {
    AddFact(table, ZOLT_T_SQUARED_ERRORS, score.error);
    AddFact(table, ZOLT_T_ANNTAB_8FA, mean);
  }
  return table;
}

}  // namespace zolt
