// Trained neural networks, and the relation of their nodes to table columns.
#pragma once

#include <string>
#include <vector>

#include "host/api/missing.h"
#include "host/api/text.h"
#include "numeric/networks/network.h"

namespace zolt {

// Scaling of numeric inputs; values are codes of clients and saved networks.
enum class Scaling : std::int32_t { ToUnits = 1, None, ToDeviations };

// Replacement of missing numbers; values are codes of clients.
enum class Replacement : std::int32_t { None, Minimum, Maximum, Mean };

// A table column that is an input or the target of a network.
struct NetworkVariable {
  Text name{};
  bool isClass = false;
  std::vector<std::string> levels{};  // of a class variable, each as wide as its format
  // Of a numeric column.
  double minimum = kMissing, maximum = kMissing, mean = kMissing, deviation = kMissing;

  // A class variable has a node for each level.
  std::size_t Nodes() const { return isClass ? levels.size() : 1; }
  std::size_t Width() const { return levels.empty() ? 0 : levels.front().size(); }

  // Scaled values are (value - shift) * factor.
  struct Scale {
    double shift = 0, factor = 1;
  };
  Scale ScaleFor(Scaling scaling) const;
  double ReplacementValue(Replacement replacement) const;
};

// What a network predicts; values are codes of clients.
enum class NetworkTarget : std::int32_t { Number = 1, Class, Inputs };

// One or several trained networks for the same variables.
struct NetworkModel {
  std::vector<NetworkVariable> inputs;
  NetworkTarget kind = NetworkTarget::Number;
  NetworkVariable target;  // unused if the targets are the inputs (autoencoder)
  Scaling scaling = Scaling::ToDeviations;
  Replacement replacement = Replacement::None;  // of missing numbers, unless a request specifies another one
  Network network;
  std::vector<NetworkWeights> members;  // networks with the same structure, the best one first

  // The variable and level of a node; empty for hidden nodes. The level is -1 for numbers.
  struct Meaning {
    const NetworkVariable* variable = nullptr;
    std::int32_t level = -1;
  };
  std::vector<Meaning> Meanings() const;  // by node

  // Whether the first output has no connections and is the reference for the others.
  bool HasReference() const;
};

// The column with the prediction for a target, or with the probability of the predicted class.
Text PredictionName(TextView target, bool isShare);

// Returns the nodes whose values a client requests, by its code: 1 for all, 2 for inputs, 3 for outputs,
// higher values for hidden nodes.
std::vector<std::size_t> ListNodes(const Network& network, std::int32_t code);

// The connections between layers; values are codes of clients.
enum class Architecture : std::int32_t { Glim = 1, Mlp, MlpDirect, Custom };

// The structure of a network to be created.
struct NetworkPlan {
  struct Layer {
    std::int32_t nodes;
    Activation activation;
    Combination combination;
  };

  Architecture architecture = Architecture::Glim;
  std::vector<Layer> hidden{};                                 // for custom connections, one for each node
  Layer output{1, Activation::Identity, Combination::Linear};  // the number of nodes is that of the target
  // Custom connections, between hidden nodes numbered from 1; 0 stands for all inputs, any other number for
  // all outputs.
  std::vector<NodeConnection> customConnections{};

  // The number of connections, or an upper limit for custom ones.
  double CountConnections(double inputs, double outputs) const;
};

// Creates nodes and connections for the variables of the model.
void BuildNetwork(const NetworkPlan& plan, NetworkModel& model);

}  // namespace zolt
