// Networks whose connections all lead to later layers. Many rows go through one layer after the other, as
// matrix products.
//
//   LayeredNetwork network(shape);
//   network.Take(weights);
//   LayeredNetwork::Room room(network);                   // of each thread
//   network.Forward(rows, room);
//   ... network.OutputDeltas(room) gets the derivatives of the error by the outputs
//   network.Backward(rows, room, gradient);
#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "numeric/networks/network.h"

namespace zolt {

class LayeredNetwork {
 public:
  // False for loops and for connections within a layer, and when the nodes of a layer don't stand together,
  // or those of them that share what adds up to 1.
  static bool IsLayered(const Network& network);

  // How many weights its matrices have room for. They are full of holes when few nodes are connected.
  static double CountPlaces(const Network& network);

  explicit LayeredNetwork(const Network& network);

  void Take(const NetworkWeights& weights);

  struct Room {
    explicit Room(const LayeredNetwork& network);
    std::vector<double> values, cosines, deltas;  // of all nodes but the inputs
  };

  // The values of a node are at `Values` afterwards, those of the next one NetworkRows::kMost behind.
  void Forward(const NetworkRows& rows, Room& room) const;
  const double* Values(const Room& room, std::size_t node) const { return At(room.values, node); }
  double* OutputDeltas(Room& room) const { return At(room.deltas, firstOutput); }

  // Adds the derivatives of the error to a list that has a place for each weight and bias.
  void Backward(const NetworkRows& rows, Room& room, std::span<double> gradient) const;
  std::size_t GradientSize() const { return packed.size(); }
  std::size_t PlaceOfConnection(std::size_t i) const { return places[i]; }
  std::size_t PlaceOfBias(std::size_t node) const { return packed.size() - (nodes - inputs) + node - inputs; }

 private:
  // Neighbours that do the same. In a network's layer several may follow each other.
  struct Layer {
    std::size_t first, count;
    Activation activation;
    Combination combination;
    // How many nodes up to its last one are activated at once: all that add up to 1, and so none before that.
    std::size_t activated = 0;

    std::size_t FirstActivated() const { return first + count - activated; }
  };
  // All connections between two layers: a row for each source. Those that aren't there weigh 0.
  struct Link {
    std::size_t from, to;   // layers
    std::size_t begin;      // of the matrix
    bool addsBack = false;  // to derivatives that a later link has left in the source
  };

  std::size_t PlaceOf(std::size_t node) const { return (node - inputs) * NetworkRows::kMost; }
  double* At(std::vector<double>& ofNodes, std::size_t node) const { return &ofNodes[PlaceOf(node)]; }
  const double* At(const std::vector<double>& ofNodes, std::size_t node) const {
    return &ofNodes[PlaceOf(node)];
  }
  struct Source {
    const double* values;
    std::size_t stride;
  };
  Source SourceOf(const Link& link, const NetworkRows& rows, const Room& room) const;
  void Combine(const Link& link, const NetworkRows& rows, Room& room) const;
  void AddSlopes(const Link& link, const NetworkRows& rows, Room& room, std::span<double> gradient) const;
  void AddDistances(const Link& link, const Source& source, std::size_t rows, Room& room) const;
  void PassDistancesBack(const Link& link, const Source& source, std::size_t rows, Room& room,
                         std::span<double> gradient) const;
  double Bias(std::size_t node) const { return packed[PlaceOfBias(node)]; }

  std::size_t nodes, inputs, firstOutput;
  std::vector<Layer> layers;
  std::vector<Link> links;  // by the layers to which they lead
  std::vector<std::size_t> places;
  std::vector<double> packed;    // the matrices, then the biases
  std::vector<char> isThere;     // connections, in the matrices
  std::vector<char> hasSources;  // nodes
};

}  // namespace zolt
