// Activation functions, errors and their gradients.
#include <gmock/gmock.h>

#include <cmath>
#include <numeric>
#include <random>

#include "numeric/networks/activations.h"
#include "numeric/networks/layers.h"
#include "numeric/networks/recurrent_network.h"

namespace zolt {
namespace {

TEST(Networks, ExponentsAreExactToTheLastDigits) {
  std::vector<double> x, exact;
  // exp(-708.3) is about 2.4e-308, just above the smallest normal double. Below that, results have
  // fewer digits and no relative error this small could be asked for.
  for (double at = -708.3; at < 704.7; at += 0.0371) x.push_back(at), exact.push_back(std::exp(at));
  ExpMany(x.data(), x.size());
  for (std::size_t i = 0; i < x.size(); ++i) EXPECT_NEAR(x[i] / exact[i], 1, 5e-16) << exact[i];
  // Far outside the range the results must stay usable: almost 0 on one side, large but finite on
  // the other. NaN has to survive, though limiting an argument by comparisons can easily replace
  // it.
  std::vector<double> ends{0, -1e300, 1e300, std::nan("")};
  ExpMany(ends.data(), ends.size());
  EXPECT_EQ(ends[0], 1);
  EXPECT_LT(ends[1], 1e-307);
  EXPECT_TRUE(std::isfinite(ends[2]));
  EXPECT_TRUE(std::isnan(ends[3]));
}

// Layers 2-3-2-2 with connections that skip layers.
Network SmallNetwork(Activation hidden, Combination combination, Activation output) {
  Network network;
  network.inputs = network.outputs = 2;
  // Nodes 0 and 1 are inputs, 2 to 4 and 5 to 6 hidden, 7 and 8 outputs. Other functions here rely
  // on these numbers.
  const std::size_t sizes[] = {2, 3, 2, 2};
  for (std::int32_t layer = 0; layer < 4; ++layer) {
    // The second hidden layer combines linearly whatever the argument says, so a network can have
    // two kinds of combination.
    const NetworkNode node{layer == 0   ? NodeKind::Input
                           : layer == 3 ? NodeKind::Output
                                        : NodeKind::Hidden,
                           layer, layer == 3 ? output : hidden,
                           layer == 2 ? Combination::Linear : combination};
    network.nodes.insert(network.nodes.end(), sizes[layer], node);
  }
  for (std::int32_t from = 0; from < 7; ++from) {
    for (std::int32_t to = 2; to < 9; ++to) {
      const std::int32_t distance = network.nodes[static_cast<std::size_t>(to)].layer -
                                    network.nodes[static_cast<std::size_t>(from)].layer;
      // Joins neighboring layers completely, which takes 6 + 6 + 4 = 16 connections, and adds 0 to
      // 7 and 1 to 8 across all layers. Leaving out 0 to 8 and 1 to 7 makes the skipping block
      // incomplete.
      if (distance == 1 || (distance == 3 && from + to != 8)) network.connections.push_back({from, to});
    }
  }
  return network;
}

// Data of a network with two inputs and two outputs.
struct Rows {
  static constexpr std::size_t kCount = 7;
  // Stored by columns: the value of input i in a row is at i * kCount + row. Targets have the same
  // layout.
  std::vector<double> inputs = std::vector<double>(2 * kCount), weights = std::vector<double>(kCount);
  std::vector<double> targets = std::vector<double>(2 * kCount);

  NetworkRows View() const { return {inputs.data(), kCount, kCount}; }
};

// Returns the error summed over both outputs and, if asked, appends the gradient: first the
// connections in the network's order, then the biases of nodes 2 to 8. The caller passes an empty
// vector, as it finds entries by their place.
double ErrorOf(const Network& network, const NetworkWeights& weights, const Rows& rows, ErrorFunction error,
               std::vector<double>* gradient = nullptr) {
  LayeredNetwork layers(network);
  layers.SetWeights(weights);
  LayeredNetwork::Workspace room(layers);
  layers.Forward(rows.View(), room);
  double sum = 0;
  for (std::size_t i = 0; i < 2; ++i) {
    // Needs the outputs left by Forward, and writes the deltas from which Backward starts, so the
    // three calls must keep this order. The deltas of the second output begin NetworkRows::kMost
    // places after those of the first.
    sum += SumErrors(error, &rows.targets[i * Rows::kCount], layers.Values(room, 7 + i), rows.weights.data(),
                     gradient ? layers.OutputDeltas(room) + i * NetworkRows::kMost : nullptr, Rows::kCount);
  }
  if (!gradient) return sum;
  std::vector<double> packed(layers.GradientSize());
  layers.Backward(rows.View(), room, packed);
  for (std::size_t i = 0; i < network.connections.size(); ++i) {
    // The layers keep the gradient in an order of their own, so each entry is looked up.
    gradient->push_back(packed[layers.PlaceOfConnection(i)]);
  }
  for (std::size_t node = 2; node < 9; ++node) gradient->push_back(packed[layers.PlaceOfBias(node)]);
  return sum;
}

TEST(Networks, GradientsEqualDifferences) {
  std::mt19937 random(7);
  const auto draw = [&](double low, double high) {
    return std::uniform_real_distribution<double>(low, high)(random);
  };
  // Runs through 540 combinations by taking the number apart. Code 200 gives hidden 200 % 6 + 1 =
  // 3, combination 33 % 3 + 1 = 1, output 11 % 6 + 1 = 6 and error 1 + 1 = 2. All draw from one
  // generator, so a combination added or skipped changes the data of those after it.
  for (std::int32_t code = 0; code < 6 * 3 * 6 * 5; ++code) {
    const auto hidden = Activation(code % 6 + 1), output = Activation(code / 18 % 6 + 1);
    const auto combination = Combination(code / 6 % 3 + 1);
    const auto error = ErrorFunction(code / 108 + 1);
    // Errors can't distinguish outputs this close to 1.
    if (hidden == Activation::Exponential && output == Activation::Tangent) continue;
    const Network network = SmallNetwork(hidden, combination, output);
    ASSERT_TRUE(LayeredNetwork::IsLayered(network));
    Rows rows;
    for (double& value : rows.inputs) value = draw(0.1, 0.6);
    for (double& value : rows.weights) value = draw(0, 2);
    // Apart from the normal error, targets are 0 or 1.
    for (double& value : rows.targets) value = error == ErrorFunction::Normal ? draw(-1, 1) : random() % 2;
    NetworkWeights weights{std::vector<double>(network.connections.size()), std::vector<double>(9)};
    for (double& value : weights.ofConnections) value = draw(0.02, 0.3);
    // Inputs have no bias to fit, so the first two stay 0.
    for (std::size_t node = 2; node < 9; ++node) weights.biases[node] = draw(0.02, 0.3);
    std::vector<double> gradient;
    (void)ErrorOf(network, weights, rows, error, &gradient);
    for (std::size_t i = 0; i < gradient.size(); ++i) {
      const std::size_t connections = network.connections.size();
      // Follows the order in which ErrorOf appends: with 18 connections, place 18 is the bias of
      // node 2 and place 24 that of node 8. The reference changes the weights themselves, so the
      // old value must be put back before the next place.
      double& changed = i < connections ? weights.ofConnections[i] : weights.biases[2 + i - connections];
      const double before = changed, step = 1e-6;
      changed = before + step;
      const double above = ErrorOf(network, weights, rows, error);
      changed = before - step;
      const double below = ErrorOf(network, weights, rows, error);
      changed = before;
      const double expected = (above - below) / (2 * step);
      // Rounding errors of the two sums grow with their size and are divided by the step, so the
      // tolerance grows with the error too.
      EXPECT_NEAR(gradient[i], expected, 1e-5 * (1 + std::abs(above) + std::abs(expected)))
          << "code " << code << ", place " << i;
    }
  }
}

// Errors must also grow for outputs outside [0, 1], so that no search ends there.
TEST(Networks, ErrorsGrowWithTheDistance) {
  const double one[] = {1, 1, 1, 1, 1, 1, 1}, zero[] = {0, 0, 0, 0, 0, 0, 0};
  const double values[] = {-1, -1e-9, 1e-11, 1e-6, 0.1, 0.5, 0.99};
  for (const ErrorFunction error : {ErrorFunction::Gamma, ErrorFunction::Poisson, ErrorFunction::Deviance}) {
    double before = std::numeric_limits<double>::infinity();
    for (std::size_t i = 0; i < 7; ++i) {
      // One row with target 1 and weight 1, for outputs that approach 1 from below. An error that
      // limited outputs to [0, 1] would be equal at -1 and -1e-9 and fail the strict comparison.
      const double now = SumErrors(error, one + i, values + i, one, nullptr, 1);
      EXPECT_LT(now, before) << values[i];
      before = now;
    }
  }
  // The opposite end: the target is 0 and the output 1.
  EXPECT_GT(SumErrors(ErrorFunction::Deviance, zero, one, one, nullptr, 1), 40);
}

// One input, one hidden node and one output.
Network Chain(bool hasLoop) {
  Network network;
  network.nodes = {{},
                   {NodeKind::Hidden, 1, Activation::Tangent, Combination::Linear},
                   {NodeKind::Output, 2, Activation::Identity, Combination::Linear}};
  network.inputs = network.outputs = 1;
  network.connections = {{0, 1}, {1, 2}};
  // Goes between the two others, so weights for a network with a loop are listed in the order
  // input, loop, output.
  if (hasLoop) network.connections.insert(network.connections.begin() + 1, {1, 1});
  network.hasLoops = hasLoop;
  return network;
}

TEST(Networks, RecurrentNetworksConverge) {
  const double input = 1;
  const NetworkRows rows{&input, 1, 1};
  LayeredNetwork layers(Chain(false));
  layers.SetWeights({{0.5, 2}, {0, 0.1, -1}});
  LayeredNetwork::Workspace room(layers);
  layers.Forward(rows, room);
  // tanh(0.5 + 0.1) is 0.5370496, and twice that minus 1 is the output.
  EXPECT_NEAR(*layers.Values(room, 2), 0.0740991, 1e-7);

  Network network = Chain(true);
  const NetworkWeights weights{{0.5, 0.5, 2}, {0, 0.1, -1}};
  // Nodes see the values of the previous sweep, and the hidden node starts at 0.1, its bias. So
  // the first output is 2 · 0.1 - 1 = -0.8. That sweep also makes the hidden node tanh(0.5 + 0.5 ·
  // 0.1 + 0.1) = 0.57167, which the second turns into 0.14334.
  const double expected[] = {-0.8, 0.1433399, 0.4186609};
  RecurrentNetwork loops(network);
  for (std::int32_t sweeps = 1; sweeps <= 3; ++sweeps) {
    network.mostSweeps = sweeps;
    // A run must start afresh: continuing from the one before would reach the third value already
    // at the second call.
    loops.Run(network, weights, rows);
    EXPECT_NEAR(*loops.Values(2), expected[sweeps - 1], 1e-7);
  }
  network.mostSweeps = 1000;
  loops.Run(network, weights, rows);
  // The fixed point: a hidden value h of 0.7511423 satisfies h = tanh(0.6 + 0.5h), and the output
  // is 2h - 1.
  EXPECT_NEAR(*loops.Values(2), 0.5022846, 1e-7);
}

// Nodes of a layer can have different functions; softmax outputs must sum to 1.
TEST(Networks, LayersCanMixFunctions) {
  Network network;
  const auto hidden = [](Activation activation, Combination combination) {
    return NetworkNode{NodeKind::Hidden, 1, activation, combination};
  };
  network.nodes = {{},
                   hidden(Activation::Tangent, Combination::Linear),
                   hidden(Activation::Logistic, Combination::Radial),
                   hidden(Activation::Softmax, Combination::Linear),
                   hidden(Activation::Softmax, Combination::Radial),
                   hidden(Activation::Sine, Combination::Add),
                   {NodeKind::Output, 2, Activation::Identity, Combination::Linear}};
  network.inputs = network.outputs = 1;
  for (std::int32_t node = 1; node < 6; ++node) network.connections.push_back({0, node});
  for (std::int32_t node = 1; node < 6; ++node) network.connections.push_back({node, 6});
  ASSERT_TRUE(LayeredNetwork::IsLayered(network));
  const double input = 0.7;
  LayeredNetwork layers(network);
  // The first five weights lead to the hidden nodes, the next five to the output; the biases are
  // listed by node. Node 5 only adds its inputs, so its weight and bias of 9 must have no effect.
  layers.SetWeights({{0.5, 0.2, 1, 0.1, 9, 1, 2, 3, 4, 5}, {0, 0.1, 2, 0.3, 1.5, 9, -1}});
  LayeredNetwork::Workspace room(layers);
  layers.Forward({&input, 1, 1}, room);
  // A radial node multiplies the squared bias by the squared distance of input and weight: 1.5² ·
  // (0.7 - 0.1)² = 0.81. The softmax nodes 3 and 4 share one sum although they combine their
  // inputs differently.
  const double first = std::exp(0.7 + 0.3), second = std::exp(1.5 * 1.5 * 0.6 * 0.6);
  const double expected[] = {std::tanh(0.45), 1 / (1 + std::exp(-4 * 0.5 * 0.5)), first / (first + second),
                             second / (first + second), std::sin(0.7)};
  // Starts with the output's bias; its weights are 1 to 5.
  double sum = -1;
  for (std::size_t i = 0; i < 5; ++i) {
    EXPECT_NEAR(*layers.Values(room, i + 1), expected[i], 1e-12) << i;
    sum += static_cast<double>(i + 1) * expected[i];
  }
  EXPECT_NEAR(*layers.Values(room, 6), sum, 1e-12);

  std::swap(network.nodes[3], network.nodes[2]);  // another kind of node among the softmax outputs
  // The same nodes in another order are refused, so the softmax nodes of a layer have to be
  // adjacent.
  EXPECT_FALSE(LayeredNetwork::IsLayered(network));
}

// A class with many levels must be equivalent to its indicator columns.
TEST(Networks, LevelsAreEquivalentToIndicatorColumns) {
  constexpr std::size_t kCount = 50, kLevels = 5, kInputs = kLevels + 2;
  Network network;
  network.nodes.resize(kInputs);
  network.inputs = kInputs;
  network.outputs = 2;
  network.nodes.insert(network.nodes.end(), 3,
                       {NodeKind::Hidden, 1, Activation::Tangent, Combination::Linear});
  network.nodes.insert(network.nodes.end(), 2,
                       {NodeKind::Output, 2, Activation::Softmax, Combination::Linear});
  // Joins neighboring layers completely: 7 inputs to 3 hidden nodes, and these to 2 outputs.
  for (std::int32_t from = 0; from < 10; ++from) {
    const std::int32_t first = from < 7 ? 7 : 10, end = from < 7 ? 10 : 12;  // range of the next layer
    for (std::int32_t to = first; to < end; ++to) network.connections.push_back({from, to});
  }
  std::mt19937 random(5);
  const auto draw = [&] { return std::uniform_real_distribution<double>(-1, 1)(random); };
  NetworkWeights weights{std::vector<double>(network.connections.size()), std::vector<double>(12)};
  std::ranges::generate(weights.ofConnections, draw);
  std::vector<double> columns(kInputs * kCount), packed(2 * kCount);
  std::vector<std::uint32_t> levels(kCount);
  for (std::size_t row = 0; row < kCount; ++row) {
    columns[row] = packed[row] = draw();
    // The last input is the second packed column, as the five indicators between them have none.
    columns[(kInputs - 1) * kCount + row] = packed[kCount + row] = draw();
    // The number kLevels itself, here 5, stands for no level; such a row has 0 in all five
    // indicator columns.
    levels[row] = random() % (kLevels + 1);  // some rows have no level
    if (levels[row] < kLevels) columns[(1 + levels[row]) * kCount + row] = 1;
  }
  // Both describe seven inputs. The second stores two columns and says that five inputs from node
  // 1 on come from the level numbers.
  const NetworkRows plain{columns.data(), kCount, kCount},
      withLevels{packed.data(), kCount, kCount, {{1, kLevels, levels.data()}}};
  LayeredNetwork layers(network);
  layers.SetWeights(weights);
  const auto run = [&](const NetworkRows& rows) {
    LayeredNetwork::Workspace room(layers);
    layers.Forward(rows, room);
    std::vector<double> found(layers.GradientSize());
    // Made-up deltas take the place of those from an error function. They differ by row, so that a
    // level applied to the wrong row changes the gradient.
    for (std::size_t i = 0; i < kCount; ++i) layers.OutputDeltas(room)[i] = 1 + static_cast<double>(i);
    layers.Backward(rows, room, found);
    found.insert(found.end(), layers.Values(room, 10), layers.Values(room, 10) + kCount);
    // Reading single inputs must work in both forms too, with 0 or 1 for an indicator.
    for (std::size_t node = 0; node < kInputs; ++node) found.push_back(rows.Input(node, 3));
    return found;
  };
  EXPECT_THAT(run(withLevels), testing::Pointwise(testing::DoubleNear(1e-12), run(plain)));
}

TEST(Networks, SoftmaxHandlesLargeOutputs) {
  std::vector<double> layer(2 * NetworkRows::kMost);
  // The nodes of a layer lie NetworkRows::kMost apart, even for one row. Only the difference of
  // the two values counts: 1 / (1 + e) is 0.2689414.
  layer[0] = 7, layer[NetworkRows::kMost] = 8;
  Activate(Activation::Softmax, layer.data(), 2, NetworkRows::kMost, 1);
  EXPECT_NEAR(layer[0], 0.2689414, 1e-7);
  EXPECT_NEAR(layer[NetworkRows::kMost], 0.7310586, 1e-7);
}

}  // namespace
}  // namespace zolt
