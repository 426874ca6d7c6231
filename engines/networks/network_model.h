// Trained networks, and what their nodes have to do with the columns of tables.
#pragma once

#include <string>
#include <vector>

#include "host/api/missing.h"
#include "host/api/text.h"
#include "numeric/networks/network.h"

namespace zolt {

// How numbers are scaled before a network gets them, by the codes of clients and kept networks.
enum class Scaling : std::int32_t { ToUnits = 1, None, ToDeviations };

// What stands for the numbers that rows lack, by the codes of clients.
enum class Replacement : std::int32_t { None, Minimum, Maximum, Mean };

struct NetworkVariable {
  Text name{};
  bool isClass = false;
  std::vector<std::string> levels{};  // of a class, each as wide as its format
  // Of a column with numbers.
  double minimum = kMissing, maximum = kMissing, mean = kMissing, deviation = kMissing;

  // A class has a node for each level.
  std::size_t Nodes() const { return isClass ? levels.size() : 1; }
  std::size_t Width() const { return levels.empty() ? 0 : levels.front().size(); }

  // Scaled values are (value - shift) * factor.
  struct Scale {
    double shift = 0, factor = 1;
  };
  Scale ScaleFor(Scaling scaling) const;
  double InsteadOf(Replacement replacement) const;
};

// What a network tells of a row, by the codes of clients.
enum class NetworkTarget : std::int32_t { Number = 1, Class, Inputs };

struct NetworkModel {
  std::vector<NetworkVariable> inputs;
  NetworkTarget kind = NetworkTarget::Number;
  NetworkVariable target;  // unless the outputs are to be as the inputs
  Scaling scaling = Scaling::ToDeviations;
  Replacement replacement =
      Replacement::None;  // of numbers that rows lack, unless a request names another one
  Network network;
  std::vector<NetworkWeights> members;  // networks of the same form, the best one first

  // What a node stands for: nothing when it is hidden. The level is -1 for numbers.
  struct Meaning {
    const NetworkVariable* variable = nullptr;
    std::int32_t level = -1;
  };
  std::vector<Meaning> Meanings() const;  // by node

  bool HasReference() const;  // a first output that nothing leads to: others are compared with it
};

// The column with the prediction for a target, or with the share of a predicted class.
Text PredictionName(TextView target, bool isShare);

// The nodes whose values a client wants to see, by his code: 1 all, 2 the inputs, 3 the outputs, more the
// others.
std::vector<std::size_t> ListNodes(const Network& network, std::int32_t code);

// How the layers of a new network are connected, by the codes of clients.
enum class Architecture : std::int32_t { Glim = 1, Mlp, MlpDirect, Custom };

struct NetworkPlan {
  struct Layer {
    std::int32_t nodes;
    Activation activation;
    Combination combination;
  };

  Architecture architecture = Architecture::Glim;
  std::vector<Layer> hidden{};                                 // for own connections one for each node
  Layer output{1, Activation::Identity, Combination::Linear};  // the number of nodes follows from the target
  // Own connections lead from and to hidden nodes, which count from 1; 0 stands for all inputs, anything else
  // for all outputs.
  std::vector<NodeConnection> own{};

  // Without `own` connections; an upper limit for them.
  double CountConnections(double inputs, double outputs) const;
};

// Lays out the nodes and their connections for the variables of the model.
void BuildNetwork(const NetworkPlan& plan, NetworkModel& model);

}  // namespace zolt
