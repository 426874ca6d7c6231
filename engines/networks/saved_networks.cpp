#include "engines/networks/saved_networks.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engines/networks/network_rows.h"
#include "engines/new_tables/model_rows.h"
#include "numeric/networks/layers.h"
#include "tables/table.h"

namespace zolt {
namespace {

// The optional columns of a table.
struct TableForm {
  bool hasLoops = false, hasNumbers = false, hasLevels = false, hasReplacement = false;
};

// The values of a row of the table.
struct NetworkTableRow {
  double sweeps = kMissing, scaling = kMissing;
  std::int32_t kind = 0;
  Text name{};
  double minimum = kMissing, maximum = kMissing, mean = kMissing, deviation = kMissing;
  std::string level{};
  double levelLength = kMissing;
  std::int32_t node = 0, layer = 0, activation = 0, combination = 0;
  std::vector<double> biases{};
  double to = kMissing;
  std::vector<double> weights{};
  std::int32_t replacement = 0;

  bool IsClass() const { return !name.empty() && IsMissing(minimum); }
  void Describe(ModelRow& row, const TableForm& form);
};

// Clients rely on the order of the columns.
void NetworkTableRow::Describe(ModelRow& row, const TableForm& form) {
  if (form.hasLoops) row.Value(U"_Time_", sweeps);
  row.Value(U"_StdData_", scaling);
  row.Value(U"_NodeType_", kind);
  row.Value(U"_VarName_", name);
  if (form.hasNumbers) {
    row.Value(U"_VarMin_", minimum);
    row.Value(U"_VarMax_", maximum);
    row.Value(U"_VarMean_", mean);
    row.Value(U"_VarStd_", deviation);
  }
  if (form.hasLevels) {
    row.Value(U"_LevName_", level);
    row.Value(U"_LevNameLen_", levelLength);
  }
  row.Value(U"_NodeID_", node);
  row.Value(U"_LayerID_", layer);
  row.Value(U"_Activation_", activation);
  row.Value(U"_Combination_", combination);
  row.List(U"_Bias", biases);
  row.Value(U"_ConnTo_", to);
  row.List(U"_Weight", weights);
  if (form.hasReplacement) row.Value(U"_Missing_", replacement);
  if (!row.IsRead()) return;
  const double length = IsMissing(levelLength) ? 0 : levelLength;
  const bool hasLevel = length >= 0 && length <= static_cast<double>(level.size());
  row.Check(!IsClass() || !IsMissing(levelLength));
  row.Check(hasLevel && !weights.empty() && weights.size() == biases.size());
  if (hasLevel) level.resize(static_cast<std::size_t>(length));
  row.Recode(level);
  row.Check(std::ranges::none_of(biases, IsMissing));
  row.Check(replacement <= static_cast<std::int32_t>(Replacement::Mean));
  row.Check(IsMissing(to) || std::ranges::none_of(weights, IsMissing));
}

// Builds networks from the rows of a table. Returns false if they aren't valid.
class NetworkAssembly {
 public:
  NetworkAssembly(std::vector<NetworkTableRow>& itsRows, NetworkModel& itsModel)
      : rows(itsRows), model(itsModel) {}

  bool Read(bool hasLoops) {
    std::ranges::sort(rows, {}, [](const NetworkTableRow& row) {
      return std::pair(row.node, IsMissing(row.to) ? -1.0 : row.to);
    });
    if (rows.empty() || !ReadNodes() || !ReadConnections()) return false;
    Network& network = model.network;
    network.hasLoops = hasLoops;
    if (hasLoops) {
      const double sweeps = rows.front().sweeps;
      if (!(sweeps >= 1 && sweeps <= std::numeric_limits<std::int32_t>::max())) return false;
      network.mostSweeps = static_cast<std::int32_t>(sweeps);
    }
    model.replacement = Replacement(rows.front().replacement);
    return ReadInputs() && ReadOutputs() && (hasLoops || LayeredNetwork::IsLayered(network));
  }

 private:
  bool ReadNodes() {
    Network& network = model.network;
    for (const NetworkTableRow& row : rows) {
      if (std::cmp_less(row.node, network.nodes.size())) continue;  // another connection of the same node
      const bool isPossible = std::cmp_equal(row.node, network.nodes.size()) && row.kind >= 1 &&
                              row.kind <= 3 && row.activation >= (row.kind > 1) && row.activation <= 6 &&
                              row.combination >= (row.kind > 1) && row.combination <= 3;
      if (!isPossible) return false;
      network.nodes.push_back(
          {NodeKind(row.kind), row.layer, Activation(row.activation), Combination(row.combination)});
      first.push_back(&row);
      network.inputs += row.kind == 1;
      network.outputs += row.kind == 3;
    }
    return std::ranges::is_sorted(network.nodes, {}, &NetworkNode::kind) && network.inputs > 0 &&
           network.outputs > 0;
  }

  bool ReadConnections() {
    Network& network = model.network;
    model.members.resize(rows.front().weights.size());
    for (std::size_t i = 0; i < model.members.size(); ++i) {
      for (const NetworkTableRow* const row : first) model.members[i].biases.push_back(row->biases[i]);
    }
    for (const NetworkTableRow& row : rows) {
      if (IsMissing(row.to)) continue;
      const bool isPossible =
          row.to >= static_cast<double>(network.inputs) && row.to < static_cast<double>(network.nodes.size());
      if (!isPossible) return false;
      const NodeConnection connection{row.node, static_cast<std::int32_t>(row.to)};
      if (!network.connections.empty() && network.connections.back() == connection) return false;
      network.connections.push_back(connection);
      for (std::size_t i = 0; i < model.members.size(); ++i) {
        model.members[i].ofConnections.push_back(row.weights[i]);
      }
    }
    return true;
  }

  // Adds the level or number of a node to a variable. Returns false if the node can't belong to it.
  static bool AddNode(const NetworkTableRow& row, NetworkVariable& variable) {
    if (row.name.empty() ||
        (variable.isClass && variable.Width() != row.level.size() && variable.Nodes() > 0)) {
      return false;
    }
    variable.name = row.name;
    variable.isClass = row.IsClass();
    variable.minimum = row.minimum;
    variable.maximum = row.maximum;
    variable.mean = row.mean;
    variable.deviation = row.deviation;
    if (variable.isClass) variable.levels.push_back(row.level);
    return true;
  }

  bool ReadInputs() {
    for (std::size_t i = 0; i < model.network.inputs; ++i) {
      const NetworkTableRow& row = *first[i];
      const bool isNew = model.inputs.empty() || model.inputs.back().name != row.name;
      if (isNew) model.inputs.emplace_back();
      if ((!isNew && !model.inputs.back().isClass) || !AddNode(row, model.inputs.back())) return false;
      if (IsMissing(row.scaling)) continue;
      if (!(row.scaling >= 1 && row.scaling <= 3)) return false;
      model.scaling = Scaling(static_cast<std::int32_t>(row.scaling));
    }
    return true;
  }

  bool ReadOutputs() {
    const Network& network = model.network;
    const std::span outputs = std::span(first).subspan(network.FirstOutput());
    const auto isSame = [](const NetworkTableRow* a, const NetworkTableRow* b) {
      return a->name == b->name && a->level == b->level;
    };
    if (std::ranges::equal(outputs, std::span(first).first(network.inputs), isSame)) {
      model.kind = NetworkTarget::Inputs;
      return true;
    }
    for (const NetworkTableRow* const row : outputs) {
      const bool isFirst = row == outputs.front();
      const bool belongs = isFirst || (model.target.isClass && row->name == model.target.name);
      if (!belongs || !AddNode(*row, model.target)) return false;
    }
    model.kind = model.target.isClass ? NetworkTarget::Class : NetworkTarget::Number;
    return true;
  }

  std::vector<NetworkTableRow>& rows;
  NetworkModel& model;
  std::vector<const NetworkTableRow*> first;  // of each node
};

}  // namespace

std::vector<NetworkRow> RowsOf(const NetworkModel& model) {
  std::vector<NetworkRow> rows;
  const std::vector<NetworkModel::Meaning> meanings = model.Meanings();
  const std::vector<NodeConnection>& connections = model.network.connections;
  std::size_t next = 0;
  for (std::size_t node = 0; node < meanings.size(); ++node) {
    const bool isScaled = node < model.network.inputs && !meanings[node].variable->isClass;
    NetworkRow row{isScaled ? static_cast<double>(model.scaling) : kMissing, meanings[node],
                   static_cast<std::int32_t>(node)};
    if (next == connections.size() || connections[next].from != row.node) rows.push_back(row);
    for (; next < connections.size() && connections[next].from == row.node; ++next) {
      row.connection = static_cast<std::int32_t>(next);
      rows.push_back(row);
    }
  }
  return rows;
}

Status SaveNetworks(RequestContext& ccx, const NetworkModel& model, TemporaryTable& newTable) {
  const std::vector<NetworkRow> rows = RowsOf(model);
  TableForm form{.hasLoops = model.network.hasLoops,
                 .hasReplacement = model.replacement != Replacement::None};
  for (const NetworkRow& row : rows) {
    const NetworkVariable* const variable = row.meaning.variable;
    if (variable) (variable->isClass ? form.hasLevels : form.hasNumbers) = true;
  }
  const auto describe = [&](std::size_t i, ModelRow& target) {
    const auto& [scaling, meaning, number, connection] = rows[i];
    const NetworkNode& node = model.network.nodes[static_cast<std::size_t>(number)];
    NetworkTableRow row{.sweeps = static_cast<double>(model.network.mostSweeps),
                        .scaling = scaling,
                        .kind = static_cast<std::int32_t>(node.kind),
                        .node = number,
                        .layer = node.layer,
                        .activation = static_cast<std::int32_t>(node.activation),
                        .combination = static_cast<std::int32_t>(node.combination)};
    if (const NetworkVariable* const variable = meaning.variable) {
      row.name = variable->name;
      row.minimum = variable->minimum;
      row.maximum = variable->maximum;
      row.mean = variable->mean;
      row.deviation = variable->deviation;
      if (variable->isClass) {
        row.level = variable->levels[static_cast<std::size_t>(meaning.level)];
        row.levelLength = static_cast<double>(row.level.size());
      }
    }
    for (const NetworkWeights& member : model.members) {
      row.biases.push_back(member.biases[static_cast<std::size_t>(number)]);
      row.weights.push_back(connection < 0 ? kMissing
                                           : member.ofConnections[static_cast<std::size_t>(connection)]);
    }
    row.replacement = static_cast<std::int32_t>(model.replacement);
    if (connection >= 0) row.to = model.network.connections[static_cast<std::size_t>(connection)].to;
    row.Describe(target, form);
    target.Finish();
  };
  ModelColumns columns{model.target.name, {}};
  for (const NetworkVariable& input : model.inputs) columns.inputs.push_back(input.name);
  return SaveModel(ccx, rows.size(), describe, columns, Rows::Plain, newTable);
}

Status LoadNetworks(RequestContext& ccx, const VisibleTable& visible, NetworkModel& model) {
  const auto has = [&](TextView name) { return visible.table->columns->FindName(name) != nullptr; };
  const TableForm form{has(U"_Time_"), has(U"_VarMin_"), has(U"_LevName_"), has(U"_Missing_")};
  std::vector<NetworkTableRow> rows;
  RETURN_IF_FAILED(LoadModel(ccx, visible, [&](ModelRow& row) { rows.emplace_back().Describe(row, form); }));
  return Agreed(ccx, [&] {
    if (!NetworkAssembly(rows, model).Read(form.hasLoops)) return RefuseModel(ccx, visible);
    return CheckMemoryFor(ccx, model.network, static_cast<double>(model.members.size()));
  });
}

}  // namespace zolt
