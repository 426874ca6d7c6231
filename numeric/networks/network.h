// The structure of neural networks.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace zolt {

// The numeric codes of these types are used by clients and saved networks.
enum class Activation : std::int32_t { Identity = 1, Logistic, Exponential, Sine, Tangent, Softmax };
// How a node combines its inputs: by their sum, by their weighted sum with a bias, or by the squared distance
// between inputs and weights, scaled by the squared bias (radial basis functions).
enum class Combination : std::int32_t { Add = 1, Linear, Radial };
enum class NodeKind : std::int32_t { Input = 1, Hidden, Output };

// A node with its position and its functions.
struct NetworkNode {
  NodeKind kind = NodeKind::Input;
  std::int32_t layer = 0;
  Activation activation{};  // 0 for inputs, which compute nothing; likewise `combination`
  Combination combination{};
};

struct NodeConnection {
  std::int32_t from, to;

  bool operator==(const NodeConnection&) const = default;
  auto operator<=>(const NodeConnection&) const = default;
};

// The nodes of a network and their connections, without weights.
struct Network {
  std::vector<NetworkNode> nodes;  // inputs, then hidden nodes, then outputs
  std::size_t inputs = 0, outputs = 0;
  std::vector<NodeConnection> connections;  // in ascending order

  // Whether nodes may depend on themselves or on earlier nodes. Then all values are computed repeatedly until
  // the outputs converge.
  bool hasLoops = false;
  std::int32_t mostSweeps = 10;
  double tolerance = 1e-8;

  // Some activation functions, such as softmax, apply to all adjacent nodes of a layer that have the same
  // one. Returns whether such a group ends with this node.
  bool EndsActivation(std::size_t node) const {
    const NetworkNode& its = nodes[node];
    return node + 1 == nodes.size() || nodes[node + 1].layer != its.layer ||
           nodes[node + 1].activation != its.activation;
  }

  std::size_t FirstOutput() const { return nodes.size() - outputs; }
  std::size_t Hidden() const { return nodes.size() - inputs - outputs; }
};

// The parameters of a trained network.
struct NetworkWeights {
  std::vector<double> ofConnections;
  std::vector<double> biases;  // of all nodes; inputs have none
};

// A batch of rows for a network, stored column by column.
struct NetworkRows {
  static constexpr std::size_t kMost = 256;

  // A class variable with many levels: the node of the row's level is 1, the others are 0.
  struct Levels {
    std::size_t first, nodes;  // input nodes
    const std::uint32_t* of;   // level of each row, from 0; larger than all levels if the row has none
  };

  const double* inputs;  // without nodes of class variables in `levels`
  std::size_t stride;    // distance between columns
  std::size_t count;
  std::vector<Levels> levels{};  // in node order

  double Input(std::size_t node, std::size_t row) const;
};

inline double NetworkRows::Input(std::size_t node, std::size_t row) const {
  std::size_t column = node;
  for (const Levels& each : levels) {
    if (node < each.first) break;
    if (node < each.first + each.nodes) return each.of[row] == node - each.first;
    column -= each.nodes;
  }
  return inputs[column * stride + row];
}

}  // namespace zolt
