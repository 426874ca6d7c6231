// Feed-forward networks: all connections lead to later layers. Processes many rows at once, layer by layer,
// with matrix products.
//
//   LayeredNetwork network(shape);
//   network.SetWeights(weights);
//   LayeredNetwork::Workspace room(network);              // one per thread
//   network.Forward(rows, room);
//   ... store the derivatives of the error by the outputs in network.OutputDeltas(room)
//   network.Backward(rows, room, gradient);
#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "numeric/networks/network.h"

namespace zolt {

// A feed-forward network that is evaluated layer by layer.
class LayeredNetwork {
 public:
  // False for loops and for connections within a layer, and also if the nodes of a layer, or of a softmax
  // group, aren't adjacent.
  static bool IsLayered(const Network& network);

  // The total size of the weight matrices, which are sparse if few nodes are connected.
  static double CountPlaces(const Network& network);

  explicit LayeredNetwork(const Network& network);

  // Sets the weights for the following calls.
  void SetWeights(const NetworkWeights& weights);

  // The buffers of a thread.
  struct Workspace {
    explicit Workspace(const LayeredNetwork& network);
    std::vector<double> values, cosines, deltas;  // of all nodes except inputs
  };

  // Computes the values of all nodes. Values() returns those of a node; the next node's are
  // NetworkRows::kMost further on.
  void Forward(const NetworkRows& rows, Workspace& room) const;
  const double* Values(const Workspace& room, std::size_t node) const { return At(room.values, node); }
  double* OutputDeltas(Workspace& room) const { return At(room.deltas, firstOutput); }

  // Adds the derivatives of the error to `gradient`, which has an element for each weight and bias.
  void Backward(const NetworkRows& rows, Workspace& room, std::span<double> gradient) const;
  std::size_t GradientSize() const { return packed.size(); }
  std::size_t PlaceOfConnection(std::size_t i) const { return places[i]; }
  std::size_t PlaceOfBias(std::size_t node) const { return packed.size() - (nodes - inputs) + node - inputs; }

 private:
  // Adjacent nodes with the same functions. A layer of the network may consist of several of these.
  struct Layer {
    std::size_t first, count;
    Activation activation;
    Combination combination;
    // The number of nodes that are activated together at the last node of this layer: the whole softmax
    // group, and 0 before its end.
    std::size_t activated = 0;

    std::size_t FirstActivated() const { return first + count - activated; }
  };
  // The weight matrix between two layers, with a row for each source node. Missing connections have the
  // weight 0.
  struct Link {
    std::size_t from, to;   // layer numbers
    std::size_t begin;      // offset of the matrix
    bool addsBack = false;  // whether a later link has already stored derivatives in the source
  };

  std::size_t PlaceOf(std::size_t node) const { return (node - inputs) * NetworkRows::kMost; }
  double* At(std::vector<double>& ofNodes, std::size_t node) const { return &ofNodes[PlaceOf(node)]; }
  const double* At(const std::vector<double>& ofNodes, std::size_t node) const {
    return &ofNodes[PlaceOf(node)];
  }
  // The values of the nodes of a link's source layer.
  struct Source {
    const double* values;
    std::size_t stride;
  };
  Source SourceOf(const Link& link, const NetworkRows& rows, const Workspace& room) const;
  void Combine(const Link& link, const NetworkRows& rows, Workspace& room) const;
  void AddSlopes(const Link& link, const NetworkRows& rows, Workspace& room,
                 std::span<double> gradient) const;
  void AddDistances(const Link& link, const Source& source, std::size_t rows, Workspace& room) const;
  void PassDistancesBack(const Link& link, const Source& source, std::size_t rows, Workspace& room,
                         std::span<double> gradient) const;
  double Bias(std::size_t node) const { return packed[PlaceOfBias(node)]; }

  std::size_t nodes, inputs, firstOutput;
  std::vector<Layer> layers;
  std::vector<Link> links;  // sorted by target layer
  std::vector<std::size_t> places;
  std::vector<double> packed;    // the matrices, then the biases
  std::vector<char> isThere;     // marks existing connections in the matrices
  std::vector<char> hasSources;  // by node
};

}  // namespace zolt
