/*
 * Evaluates a feed-forward network for a batch of rows and computes the derivatives of its error
 * by backpropagation. The constructor groups adjacent nodes into layers and lays out one dense
 * matrix for each linked pair of layers, followed by the biases, in one array; gradients have the
 * same layout. Forward walks the layers and the links, which are sorted by target, in ascending
 * order and leaves activated values in the workspace. Backward walks both in reverse, starting
 * from derivatives the caller has stored for the outputs, and reads the values and cosines that
 * Forward left. It therefore has to follow a Forward call with the same rows, workspace and
 * weights.
 */
#include "numeric/networks/layers.h"

#include <cblas.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <utility>

#include "host/api/interruption.h"
#include "numeric/linear/vectors.h"
#include "numeric/networks/activations.h"

namespace zolt {
namespace {

// Each node owns this many places in a workspace buffer, however few rows a batch has. A batch
// therefore can't have more rows than this.
constexpr std::size_t kStride = NetworkRows::kMost;

int Int(std::size_t size) { return static_cast<int>(size); }

// Some nodes with their values in all rows.
struct Nodes {
  const double* values;
  std::size_t stride, count;
};

// The three products for a link between layers. A single target node is treated separately, because a matrix
// product would copy its sources first.

// to += weights' from
void AddProduct(const double* weights, const Nodes& from, double* to, std::size_t targets, std::size_t rows) {
  // The values form a matrix with a row for each source node and a column for each row of data, so
  // its transpose times the weights gives one sum for each row of data.
  if (targets == 1) {
    cblas_dgemv(CblasRowMajor, CblasTrans, Int(from.count), Int(rows), 1, from.values, Int(from.stride),
                weights, 1, 1, to, 1);
  } else {
    // The weights are stored source by source, so they are transposed to get a row for each
    // target. The factor 1 before `to` keeps the biases and the products of earlier links.
    cblas_dgemm(CblasRowMajor, CblasTrans, CblasNoTrans, Int(targets), Int(rows), Int(from.count), 1, weights,
                Int(targets), from.values, Int(from.stride), 1, to, Int(kStride));
  }
}

// gradient += from deltas'
void AddOuterProduct(const Nodes& from, const double* deltas, std::size_t targets, std::size_t rows,
                     double* gradient) {
  if (targets == 1) {
    cblas_dgemv(CblasRowMajor, CblasNoTrans, Int(from.count), Int(rows), 1, from.values, Int(from.stride),
                deltas, 1, 1, gradient, 1);
  } else {
    // The result is laid out like the weights, source by source, so that a weight and its
    // derivative have the same offset.
    cblas_dgemm(CblasRowMajor, CblasNoTrans, CblasTrans, Int(from.count), Int(targets), Int(rows), 1,
                from.values, Int(from.stride), deltas, Int(kStride), 1, gradient, Int(targets));
  }
}

// back = weights deltas, or += if another link has already written there.
void PassBack(const double* weights, const double* deltas, std::size_t targets, double* back,
              std::size_t sources, std::size_t rows, bool adds) {
  if (targets > 1) {
    // With the factor 0, BLAS overwrites `back`, which may still hold the derivatives of the
    // previous batch.
    cblas_dgemm(CblasRowMajor, CblasNoTrans, CblasNoTrans, Int(sources), Int(rows), Int(targets), 1, weights,
                Int(targets), deltas, Int(kStride), adds ? 1 : 0, back, Int(kStride));
  } else if (adds) {
    // This BLAS routine can only add to its matrix. The first link to write to a source therefore
    // takes the loop below, which replaces the old contents.
    cblas_dger(CblasRowMajor, Int(sources), Int(rows), 1, weights, 1, deltas, 1, back, Int(kStride));
  } else {
    for (std::size_t i = 0; i < sources; ++i) {
      zvscl11(weights[i], back + i * kStride, deltas, static_cast<std::int64_t>(rows));
    }
  }
}

// The first two products for a class with many levels. Each row has one level, and therefore uses one row of
// the weights.
void AddWeights(const double* weights, const NetworkRows::Levels& levels, double* to, std::size_t targets,
                std::size_t rows) {
  for (std::size_t target = 0; target < targets; ++target, to += kStride) {
    for (std::size_t row = 0; row < rows; ++row) {
      // A row without a level has a number beyond the last node and adds nothing. Otherwise, with
      // 3 targets, level 2 and target 1, the weight is at 2 * 3 + 1 = 7.
      if (levels.of[row] < levels.nodes) to[row] += weights[levels.of[row] * targets + target];
    }
  }
}
void AddDeltas(const NetworkRows::Levels& levels, const double* deltas, std::size_t targets, std::size_t rows,
               double* gradient) {
  for (std::size_t target = 0; target < targets; ++target, deltas += kStride) {
    for (std::size_t row = 0; row < rows; ++row) {
      if (levels.of[row] < levels.nodes) gradient[levels.of[row] * targets + target] += deltas[row];
    }
  }
}

// Visits the inputs in their order: groups of ordinary columns, and classes with many levels.
template <typename InColumns, typename OfClass>
void VisitInputs(const NetworkRows& rows, std::size_t inputs, InColumns inColumns, OfClass ofClass) {
  // `node` counts all inputs, but `columns` moves only past ordinary ones, because nodes of
  // classes in `levels` have no columns. With 10 inputs and a class at nodes 3 to 6, the calls are
  // columns 0 to 2 for node 0, the class, and columns 3 to 5 for node 7.
  const double* columns = rows.inputs;
  std::size_t node = 0;
  const auto visitUpTo = [&](std::size_t end) {
    if (end > node) inColumns(node, Nodes{columns, rows.stride, end - node});
    columns += (end - node) * rows.stride;
    node = end;
  };
  // The levels must be in ascending node order without overlap, or else `end - node` would wrap
  // around.
  for (const NetworkRows::Levels& each : rows.levels) {
    visitUpTo(each.first);
    ofClass(each);
    node += each.nodes;
  }
  visitUpTo(inputs);
}

// Adjacent nodes with the same functions form a layer.
bool HaveSameFunctions(const NetworkNode& a, const NetworkNode& b) {
  // All inputs form a single layer, whatever their layer numbers are, and never share one with
  // other nodes.
  if (a.kind == NodeKind::Input || b.kind == NodeKind::Input) return a.kind == b.kind;
  return a.layer == b.layer && a.kind == b.kind && a.activation == b.activation &&
         a.combination == b.combination;
}

// Offsets of the weight matrices, one for each pair of connected layers.
struct Matrices {
  using Link = std::pair<std::size_t, std::size_t>;  // the target layer comes first

  explicit Matrices(const Network& network) {
    std::vector<std::size_t> counts;
    for (std::size_t i = 0; i < network.nodes.size(); ++i) {
      // A new layer starts wherever the functions change, so layer numbers ascend with node
      // numbers.
      if (i == 0 || !HaveSameFunctions(network.nodes[i], network.nodes[i - 1])) counts.push_back(0);
      ++counts.back();
      layerOf.push_back(counts.size() - 1);
    }
    for (const NodeConnection& connection : network.connections) begins.try_emplace(LinkOf(connection));
    // The map is sorted by target layer, then by source layer, and offsets follow that order.
    // Layers of 3, 4 and 2 nodes in a chain get a matrix at 0 with 12 places and one at 12 with 8,
    // so `size` ends at 20.
    for (auto& [link, begin] : begins) {
      begin = static_cast<std::size_t>(size);
      size += static_cast<double>(counts[link.first]) * static_cast<double>(counts[link.second]);
    }
  }

  Link LinkOf(const NodeConnection& connection) const {
    return {layerOf[static_cast<std::size_t>(connection.to)],
            layerOf[static_cast<std::size_t>(connection.from)]};
  }
  std::size_t Begin(const NodeConnection& connection) const {
    return begins.find(LinkOf(connection))->second;
  }

  std::vector<std::size_t> layerOf;  // by node
  std::map<Link, std::size_t> begins;
  double size = 0;
};

}  // namespace

// Compares each node after the inputs with its predecessor: layer numbers may not decrease, which
// keeps the nodes of a layer adjacent.
bool LayeredNetwork::IsLayered(const Network& network) {
  const std::vector<NetworkNode>& nodes = network.nodes;
  std::int32_t lastWithShares = std::numeric_limits<std::int32_t>::min();
  for (std::size_t i = network.inputs; i < nodes.size(); ++i) {
    const NetworkNode &a = nodes[i - 1], &b = nodes[i];
    if (i > network.inputs && b.layer < a.layer) return false;
    const bool isFirst = i == network.inputs || network.EndsActivation(i - 1);
    if (b.activation != Activation::Softmax || !isFirst) continue;
    // A second softmax group starting in the same layer means that other nodes split the group,
    // for example softmax, identity, softmax. Activating the parts separately would make each of
    // them sum up to 1.
    if (std::exchange(lastWithShares, b.layer) == b.layer) return false;
  }
  const auto leadsOn = [&](const NodeConnection& each) {
    return nodes[static_cast<std::size_t>(each.from)].layer < nodes[static_cast<std::size_t>(each.to)].layer;
  };
  return !network.hasLoops && std::ranges::all_of(network.connections, leadsOn);
}

double LayeredNetwork::CountPlaces(const Network& network) { return Matrices(network).size; }

LayeredNetwork::LayeredNetwork(const Network& network)
    : nodes(network.nodes.size()), inputs(network.inputs), firstOutput(network.FirstOutput()) {
  const Matrices matrices(network);
  const auto size = static_cast<std::size_t>(matrices.size);
  // The biases of all nodes but the inputs follow the matrices. `isThere` covers the matrices
  // only, so its size is also the offset of the first bias.
  CheckCapacity(packed, size + nodes - inputs);
  packed.resize(size + nodes - inputs);
  isThere.resize(size);
  hasSources.resize(nodes);
  for (std::size_t i = 0; i < nodes; ++i) {
    const NetworkNode& node = network.nodes[i];
    // Layers are numbered in node order, so a number equal to the count so far belongs to a node
    // that starts a new layer.
    if (matrices.layerOf[i] == layers.size()) layers.push_back({i, 0, node.activation, node.combination});
    Layer& layer = layers.back();
    ++layer.count;
    ++layer.activated;
    if (layer.count > 1 || i == 0 || node.activation != Activation::Softmax) continue;
    // A softmax group can span several layers if their nodes differ in kind or combination. The
    // count then moves to the latest of them: parts of 3 and 2 nodes end up with 0 and 5, and
    // FirstActivated() goes back 3 nodes before the second part.
    if (!network.EndsActivation(i - 1))
      layer.activated += std::exchange(layers[layers.size() - 2].activated, 0);
  }
  for (const auto& [link, begin] : matrices.begins) links.push_back({link.second, link.first, begin});
  std::vector<char> hasDeltas(layers.size());  // layers without links to later ones keep zeros
  // Goes through the links in the order of Backward. If a layer feeds layers 2 and 3, the link to
  // 3 comes first and overwrites the derivatives, and the link to 2 adds to them.
  for (auto link = links.rbegin(); link != links.rend(); ++link) {
    link->addsBack = std::exchange(hasDeltas[link->from], true);
  }
  for (const NodeConnection& connection : network.connections) {
    const auto from = static_cast<std::size_t>(connection.from), to = static_cast<std::size_t>(connection.to);
    const Layer &source = layers[matrices.layerOf[from]], &target = layers[matrices.layerOf[to]];
    // The matrix has a row for each source and a column for each target. With 4 targets, the link
    // from source 1 to target 2 is 1 * 4 + 2 = 6 places after the beginning.
    const std::size_t place =
        matrices.Begin(connection) + (from - source.first) * target.count + to - target.first;
    places.push_back(place);
    isThere[place] = true;
    hasSources[to] = true;
  }
}

void LayeredNetwork::SetWeights(const NetworkWeights& weights) {
  // Places without a connection are never written and keep the 0 from the constructor, so matrix
  // products can include them without effect.
  for (std::size_t i = 0; i < places.size(); ++i) packed[places[i]] = weights.ofConnections[i];
  std::copy(weights.biases.begin() + static_cast<std::ptrdiff_t>(inputs), weights.biases.end(),
            packed.begin() + static_cast<std::ptrdiff_t>(isThere.size()));
  // Nodes that merely add their inputs ignore the given weights: the marks are copied as weights
  // of 1 and 0, so that the same matrix products serve them too.
  for (const Link& link : links) {
    if (layers[link.to].combination != Combination::Add) continue;
    const std::size_t end = link.begin + layers[link.from].count * layers[link.to].count;
    std::copy(isThere.begin() + static_cast<std::ptrdiff_t>(link.begin),
              isThere.begin() + static_cast<std::ptrdiff_t>(end),
              packed.begin() + static_cast<std::ptrdiff_t>(link.begin));
  }
}

// `deltas` takes its size from `values`, which must stay declared before it. The initial zeros
// matter: layers that feed nothing never get derivatives written by Backward.
LayeredNetwork::Workspace::Workspace(const LayeredNetwork& network)
    : values((network.nodes - network.inputs) * kStride), deltas(values.size()) {
  const auto isSine = [](const Layer& layer) { return layer.activation == Activation::Sine; };
  if (std::ranges::any_of(network.layers, isSine)) cosines.resize(values.size());
}

// Used for radial layers. It reads inputs as plain columns and doesn't look at `levels`, so such a
// layer needs a column for each input.
LayeredNetwork::Source LayeredNetwork::SourceOf(const Link& link, const NetworkRows& rows,
                                                const Workspace& room) const {
  const std::size_t first = layers[link.from].first;
  if (first < inputs) return {rows.inputs + first * rows.stride, rows.stride};
  return {At(room.values, first), kStride};
}

void LayeredNetwork::Forward(const NetworkRows& rows, Workspace& room) const {
  const std::size_t count = rows.count;
  auto link = links.begin();
  for (std::size_t i = 0; i < layers.size(); ++i) {
    const Layer& layer = layers[i];
    if (layer.first < inputs) continue;
    double* const values = At(room.values, layer.first);
    for (std::size_t node = 0; node < layer.count; ++node) {
      const std::size_t number = layer.first + node;
      // The bias of a radial node scales its distances instead of being added, and adding nodes
      // have none. Without any sources, however, a node of either sort has its bias as its input.
      const bool isBiased = layer.combination == Combination::Linear || !hasSources[number];
      std::fill_n(values + node * kStride, count, isBiased ? Bias(number) : 0);
    }
    // The links are sorted by target, so one iterator suffices for all layers. The sources are
    // complete by now because links lead to later layers only.
    for (; link != links.end() && link->to == i; ++link) {
      if (layer.combination == Combination::Radial) {
        AddDistances(*link, SourceOf(*link, rows, room), count, room);
      } else {
        Combine(*link, rows, room);
      }
    }
    // The slope of the sine is the cosine of the node's input, which has to be saved before the
    // activation overwrites it.
    if (layer.activation == Activation::Sine) {
      for (std::size_t node = 0; node < layer.count; ++node) {
        const double* const from = values + node * kStride;
        std::transform(from, from + count, At(room.cosines, layer.first + node),
                       [](double x) { return std::cos(x); });
      }
    }
    // Layers before the end of a softmax group are skipped here, and activated together with the
    // last one once all inputs of the group are known.
    if (layer.activated > 0) {
      Activate(layer.activation, At(room.values, layer.FirstActivated()), layer.activated, kStride, count);
    }
  }
}

void LayeredNetwork::Combine(const Link& link, const NetworkRows& rows, Workspace& room) const {
  const Layer &from = layers[link.from], &to = layers[link.to];
  const double* const weights = &packed[link.begin];
  double* const values = At(room.values, to.first);
  // `first` is the input node at which a group starts, and therefore the matrix row of its first
  // weight.
  const auto add = [&](std::size_t first, const Nodes& sources) {
    AddProduct(weights + first * to.count, sources, values, to.count, rows.count);
  };
  if (from.first >= inputs) return add(0, {At(room.values, from.first), kStride, from.count});
  VisitInputs(rows, inputs, add, [&](const NetworkRows::Levels& levels) {
    AddWeights(weights + levels.first * to.count, levels, values, to.count, rows.count);
  });
}

// Mirrors Combine, with the gradient in place of the weights. The products also fill places
// without a connection, so derivatives have to be picked by PlaceOfConnection().
void LayeredNetwork::AddSlopes(const Link& link, const NetworkRows& rows, Workspace& room,
                               std::span<double> gradient) const {
  const Layer &from = layers[link.from], &to = layers[link.to];
  double* const slopes = &gradient[link.begin];
  const double* const deltas = At(room.deltas, to.first);
  const auto add = [&](std::size_t first, const Nodes& sources) {
    AddOuterProduct(sources, deltas, to.count, rows.count, slopes + first * to.count);
  };
  if (from.first >= inputs) return add(0, {At(room.values, from.first), kStride, from.count});
  VisitInputs(rows, inputs, add, [&](const NetworkRows::Levels& levels) {
    AddDeltas(levels, deltas, to.count, rows.count, slopes + levels.first * to.count);
  });
}

void LayeredNetwork::Backward(const NetworkRows& rows, Workspace& room, std::span<double> gradient) const {
  const std::size_t count = rows.count;
  auto link = links.rbegin();
  // In descending order, all links from a layer have passed their derivatives back before the
  // layer itself is visited.
  for (std::size_t i = layers.size(); i-- > 0;) {
    const Layer& layer = layers[i];
    if (layer.first < inputs) continue;
    double* const deltas = At(room.deltas, layer.first);
    const double* const cosines =
        layer.activation == Activation::Sine ? At(room.cosines, layer.first) : nullptr;
    // A softmax group is converted at its last layer, which comes first here, so its earlier
    // layers find their derivatives already converted.
    if (layer.activated > 0) {
      MultiplyBySlopes(layer.activation, At(room.values, layer.FirstActivated()), cosines,
                       At(room.deltas, layer.FirstActivated()), layer.activated, kStride, count);
    }
    for (std::size_t node = 0; node < layer.count; ++node) {
      const std::size_t number = layer.first + node;
      // The same condition as in Forward: only a bias that was added to the input has the plain
      // sum as its derivative. Those of radial nodes with sources are handled with their
      // distances.
      if (layer.combination != Combination::Linear && hasSources[number]) continue;
      gradient[PlaceOfBias(number)] += zvsum(deltas + node * kStride, static_cast<std::int64_t>(count));
    }
    for (; link != links.rend() && link->to == i; ++link) {
      const Layer& from = layers[link->from];
      if (layer.combination == Combination::Radial) {
        PassDistancesBack(*link, SourceOf(*link, rows, room), count, room, gradient);
        continue;
      }
      // Weights of adding nodes are fixed, so they get no derivatives, but the nodes still pass
      // theirs back.
      if (layer.combination == Combination::Linear) AddSlopes(*link, rows, room, gradient);
      if (from.first < inputs) continue;
      PassBack(&packed[link->begin], deltas, layer.count, At(room.deltas, from.first), from.count, count,
               link->addsBack);
    }
  }
}

// Adds the squared biases times the squared distances between values and weights (radial basis functions).
void LayeredNetwork::AddDistances(const Link& link, const Source& source, std::size_t rows,
                                  Workspace& room) const {
  const Layer &from = layers[link.from], &to = layers[link.to];
  for (std::size_t i = 0; i < from.count; ++i) {
    const double* const values = source.values + i * source.stride;
    for (std::size_t j = 0; j < to.count; ++j) {
      const std::size_t place = link.begin + i * to.count + j;
      // The weight 0 doesn't make a missing connection harmless here, because the squared value
      // itself would be added as a distance.
      if (!isThere[place]) continue;
      // With the bias 0.5, the weight 1 and the value 3, the node receives 0.25 * 2 * 2 = 1.
      const double weight = packed[place], bias = Bias(to.first + j), scale = bias * bias;
      double* const target = At(room.values, to.first + j);
      for (std::size_t row = 0; row < rows; ++row) {
        const double distance = values[row] - weight;
        target[row] += scale * distance * distance;
      }
    }
  }
}

// Differentiates bias² * (value - weight)² by all three. With the bias 0.5, the weight 1, the
// value 3 and a delta of 1, `sum` is 2 and `squares` is 4; this adds 1 to the source's delta, -1
// to the gradient of the weight and 4 to that of the bias.
void LayeredNetwork::PassDistancesBack(const Link& link, const Source& source, std::size_t rows,
                                       Workspace& room, std::span<double> gradient) const {
  const Layer &from = layers[link.from], &to = layers[link.to];
  for (std::size_t i = 0; i < from.count; ++i) {
    const double* const values = source.values + i * source.stride;
    double* const back = from.first < inputs ? nullptr : At(room.deltas, from.first + i);
    // Cleared once for each source, before the loop over targets adds to it. This also removes the
    // previous batch's derivatives if no target is connected.
    if (back && !link.addsBack) std::fill_n(back, rows, 0);
    for (std::size_t j = 0; j < to.count; ++j) {
      const std::size_t place = link.begin + i * to.count + j;
      if (!isThere[place]) continue;
      const double weight = packed[place], bias = Bias(to.first + j);
      const double* const deltas = At(room.deltas, to.first + j);
      double sum = 0, squares = 0;
      for (std::size_t row = 0; row < rows; ++row) {
        const double distance = values[row] - weight, part = distance * deltas[row];
        sum += part;
        squares += distance * part;
        if (back) back[row] += 2 * bias * bias * part;
      }
      gradient[place] -= 2 * bias * bias * sum;
      gradient[PlaceOfBias(to.first + j)] += 2 * bias * squares;
    }
  }
}

}  // namespace zolt
