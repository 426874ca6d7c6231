// Neural networks: nodes that work out their values from those of others.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace zolt {

// By the codes that clients and kept networks have for them.
enum class Activation : std::int32_t { Identity = 1, Logistic, Exponential, Sine, Tangent, Softmax };
enum class Combination : std::int32_t { Add = 1, Linear, Radial };
enum class NodeKind : std::int32_t { Input = 1, Hidden, Output };

struct NetworkNode {
  NodeKind kind = NodeKind::Input;
  std::int32_t layer = 0;
  Activation activation{};  // 0 for inputs, which work out nothing, like the next one
  Combination combination{};
};

struct NodeConnection {
  std::int32_t from, to;

  bool operator==(const NodeConnection&) const = default;
  auto operator<=>(const NodeConnection&) const = default;
};

struct Network {
  std::vector<NetworkNode> nodes;  // inputs, then hidden ones, then outputs
  std::size_t inputs = 0, outputs = 0;
  std::vector<NodeConnection> connections;  // in ascending order

  // Nodes may feed themselves or those before them. All work out their values again and again, until those of
  // the outputs settle.
  bool hasLoops = false;
  std::int32_t mostSweeps = 10;
  double tolerance = 1e-8;

  // Some activations take all neighbours of a layer at once that have the same one. Whether these end here.
  bool EndsActivation(std::size_t node) const {
    const NetworkNode& its = nodes[node];
    return node + 1 == nodes.size() || nodes[node + 1].layer != its.layer ||
           nodes[node + 1].activation != its.activation;
  }

  std::size_t FirstOutput() const { return nodes.size() - outputs; }
  std::size_t Hidden() const { return nodes.size() - inputs - outputs; }
};

struct NetworkWeights {
  std::vector<double> ofConnections;
  std::vector<double> biases;  // of all nodes; inputs have none
};

// Rows that a network works on, column by column.
struct NetworkRows {
  static constexpr std::size_t kMost = 256;

  // A class with many levels, of which a row has one: that node is 1, and the others are 0.
  struct Levels {
    std::size_t first, nodes;  // inputs
    const std::uint32_t* of;   // the rows, counted from 0; a row without one has a larger number
  };

  const double* inputs;  // without those of the levels
  std::size_t stride;    // from one column to the next
  std::size_t count;
  std::vector<Levels> levels{};  // in the order of their nodes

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
