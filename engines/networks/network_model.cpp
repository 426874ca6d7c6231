/*
 * Lays out a network's nodes and connections from a plan and relates the nodes to table columns.
 * BuildNetwork places inputs first, then hidden nodes, then outputs, and gives a class variable
 * one node for each level in the order of its levels; Meanings retraces that order to find the
 * variable behind a node. BuildNetwork also leaves the first output of a softmax classifier
 * without incoming connections, and HasReference recognizes it by their absence.
 */
#include "engines/networks/network_model.h"

#include <algorithm>
#include <cmath>

namespace zolt {

// With no scaling, or if the range or deviation is almost 0, the result is shift 0 and factor 1,
// so a constant column causes no division by 0.
NetworkVariable::Scale NetworkVariable::ScaleFor(Scaling scaling) const {
  constexpr double kNothing = 0x1p-53;
  const double range = maximum - minimum;
  if (scaling == Scaling::ToUnits && std::abs(range) > kNothing) {
    // Maps the minimum to -1 and the maximum to 1: for 10 and 30 the shift is 20 and the factor
    // 0.1, so 30 becomes 1.
    return {minimum + range / 2, 2 / range};
  }
  if (scaling == Scaling::ToDeviations && std::abs(deviation) > kNothing) return {mean, 1 / deviation};
  return {};
}

double NetworkVariable::ReplacementValue(Replacement replacement) const {
  switch (replacement) {
    case Replacement::None: break;
    case Replacement::Minimum: return minimum;
    case Replacement::Maximum: return maximum;
    case Replacement::Mean: return mean;
  }
  return kMissing;
}

// The results point to the variables of this model, so they must not be used after it is destroyed
// or its inputs are reallocated.
std::vector<NetworkModel::Meaning> NetworkModel::Meanings() const {
  std::vector<Meaning> meanings;
  const auto add = [&](const NetworkVariable& variable) {
    for (std::size_t i = 0; i < variable.Nodes(); ++i) {
      meanings.push_back({&variable, variable.isClass ? static_cast<std::int32_t>(i) : -1});
    }
  };
  std::ranges::for_each(inputs, add);
  // Fills the places of hidden nodes with empty entries, so that the next one added belongs to the
  // first output.
  meanings.resize(network.FirstOutput());
  if (kind == NetworkTarget::Inputs) {
    std::ranges::for_each(inputs, add);
  } else {
    add(target);
  }
  return meanings;
}

bool NetworkModel::HasReference() const {
  const auto first = static_cast<std::int32_t>(network.FirstOutput());
  return kind == NetworkTarget::Class && network.outputs > 1 &&
         network.nodes[network.FirstOutput()].activation == Activation::Softmax &&
         std::ranges::find(network.connections, first, &NodeConnection::to) == network.connections.end();
}

// Column names have at most 32 characters.
Text PredictionName(TextView target, bool isShare) {
  const std::size_t length = target.size();
  // Names of 27 or more characters lose as many as the prefix adds: 32 become 27 + 5 = 32, while
  // 26 stay whole and give 31.
  if (isShare) return U"NN_P_" + Text(target.substr(0, length >= 27 ? length - 5 : length));
  return U"NN_" + Text(target.substr(0, length >= 29 ? length - 3 : length));
}

std::vector<std::size_t> ListNodes(const Network& network, std::int32_t code) {
  constexpr NodeKind kKinds[] = {NodeKind::Input, NodeKind::Output, NodeKind::Hidden};
  std::vector<std::size_t> nodes;
  for (std::size_t i = 0; i < network.nodes.size() && code > 0; ++i) {
    // Code 1 must be tested first, because its index would be -1. Codes above 4 count as 4, and
    // those below 1 never enter the loop.
    if (code == 1 || network.nodes[i].kind == kKinds[std::min(code, 4) - 2]) nodes.push_back(i);
  }
  return nodes;
}

double NetworkPlan::CountConnections(double inputs, double outputs) const {
  // MlpDirect adds direct connections to those between layers: 3 inputs, 4 hidden nodes and 2
  // outputs give 3 * 2 + 3 * 4 + 4 * 2 = 26.
  double count = architecture == Architecture::Mlp ? 0 : inputs * outputs, before = inputs;
  if (architecture == Architecture::Glim) return count;
  if (architecture == Architecture::Custom) {
    // A single custom connection can stand for all pairs of inputs and outputs, so each one is
    // counted as that many.
    return static_cast<double>(customConnections.size()) * std::max(inputs, 1.0) * std::max(outputs, 1.0);
  }
  for (const Layer& layer : hidden) {
    count += before * layer.nodes;
    before = layer.nodes;
  }
  return count + before * outputs;
}

namespace {

struct NodeRange {
  std::int32_t begin, end;
};

void Connect(const NodeRange& from, const NodeRange& to, std::vector<NodeConnection>& connections) {
  for (std::int32_t i = from.begin; i < from.end; ++i) {
    for (std::int32_t k = to.begin; k < to.end; ++k) connections.push_back({i, k});
  }
}

}  // namespace

// Adds to what model.network contains, so it must be empty before. Glim has no branch of its own
// here: its plan must not have hidden layers, or the inputs would be connected through them.
void BuildNetwork(const NetworkPlan& plan, NetworkModel& model) {
  Network& network = model.network;
  const bool isCustom = plan.architecture == Architecture::Custom;
  for (const NetworkVariable& input : model.inputs) network.inputs += input.Nodes();
  network.outputs = model.kind == NetworkTarget::Inputs ? network.inputs : model.target.Nodes();
  network.hasLoops = isCustom;

  std::vector<NodeRange> layers;
  const auto add = [&](std::size_t nodes, const NetworkNode& node) {
    const auto begin = static_cast<std::int32_t>(network.nodes.size());
    network.nodes.resize(network.nodes.size() + nodes, node);
    layers.push_back({begin, static_cast<std::int32_t>(network.nodes.size())});
  };
  add(network.inputs, {});
  for (const auto& [nodes, activation, combination] : plan.hidden) {
    const auto number = static_cast<std::int32_t>(isCustom ? 1 : layers.size());
    add(static_cast<std::size_t>(nodes), {NodeKind::Hidden, number, activation, combination});
  }
  const auto last = static_cast<std::int32_t>(isCustom ? 2 : layers.size());
  add(network.outputs, {NodeKind::Output, last, plan.output.activation, plan.output.combination});

  std::vector<NodeConnection>& connections = network.connections;
  if (isCustom) {
    const auto hidden = static_cast<std::int32_t>(plan.hidden.size());
    // Returns an index into layers, where each hidden node of a custom plan has its own entry.
    // With 2 hidden nodes, 0 gives the inputs, 2 the second hidden node, and 3 or -1 the outputs
    // at index 3.
    const auto find = [&](std::int32_t number) {
      const bool isInner = number >= 0 && number <= hidden;
      return isInner ? static_cast<std::size_t>(number) : layers.size() - 1;
    };
    for (const auto& [from, to] : plan.customConnections) {
      const std::size_t source = find(from), target = find(to);
      const bool isOutput = source + 1 == layers.size() && target == source;
      // Drops connections that lead into inputs or from outputs to outputs. Those from outputs
      // back to hidden nodes remain, as do those of a hidden node to itself.
      if (target > 0 && !isOutput) Connect(layers[source], layers[target], connections);
    }
  } else {
    for (std::size_t i = 1; i < layers.size(); ++i) Connect(layers[i - 1], layers[i], connections);
    if (plan.architecture == Architecture::MlpDirect) Connect(layers.front(), layers.back(), connections);
  }
  // Duplicates must be adjacent for unique. They occur if custom connections repeat, or if
  // MlpDirect has no hidden layers and connects inputs to outputs twice.
  std::ranges::sort(connections);
  connections.erase(std::unique(connections.begin(), connections.end()), connections.end());

  // Softmax gives the same shares if one number is added to all its arguments, so one output can
  // do without weights. The condition must agree with HasReference.
  const bool hasReference = model.kind == NetworkTarget::Class && network.outputs > 1 &&
                            plan.output.activation == Activation::Softmax;
  const auto reference = static_cast<std::int32_t>(network.FirstOutput());
  if (hasReference)
    std::erase_if(connections, [&](const NodeConnection& each) { return each.to == reference; });
}

}  // namespace zolt
