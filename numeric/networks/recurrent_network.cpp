/*
 * Iterates a network until the outputs of each row stop changing, for a batch of rows at once. Run
 * starts from the biases and repeats Sweep, which reads the previous values in `before` and writes
 * the new ones to `now`; then the two are swapped. A row that has converged is copied to
 * `settled`, from which Values reads, so Run must come first.
 */
#include "numeric/networks/recurrent_network.h"

#include <algorithm>
#include <cmath>

#include "host/api/interruption.h"
#include "numeric/networks/activations.h"

namespace zolt {

// Each node after the inputs has a block of kMost values, one for each row. A batch with more rows
// would run into the next node's block.
RecurrentNetwork::RecurrentNetwork(const Network& network)
    : inputs(network.inputs),
      hasSources(network.nodes.size()),
      settled((network.nodes.size() - inputs) * NetworkRows::kMost),
      now(settled),
      before(settled) {
  for (const NodeConnection& connection : network.connections) {
    hasSources[static_cast<std::size_t>(connection.to)] = true;
  }
}

void RecurrentNetwork::Run(const Network& network, const NetworkWeights& weights, const NetworkRows& rows) {
  for (std::size_t node = inputs; node < network.nodes.size(); ++node) {
    std::fill_n(&before[(node - inputs) * NetworkRows::kMost], rows.count, weights.biases[node]);
  }
  std::vector<char> isSettled(rows.count);
  std::size_t left = rows.count;
  Effort effort;  // the values may never converge
  for (std::int32_t sweep = 1; left > 0; ++sweep) {
    effort.Spend((network.connections.size() + network.nodes.size()) * rows.count);
    Sweep(network, weights, rows);
    // Settled rows are still swept with the others, but their copy in `settled` stays as it was,
    // so a result doesn't depend on how long other rows take.
    for (std::size_t row = 0; row < rows.count; ++row) {
      if (isSettled[row]) continue;
      double change = 0;
      for (std::size_t node = network.FirstOutput(); node < network.nodes.size(); ++node) {
        const std::size_t place = (node - inputs) * NetworkRows::kMost + row;
        change += (now[place] - before[place]) * (now[place] - before[place]);
      }
      change = std::sqrt(change / static_cast<double>(network.outputs));
      // The root mean square over the outputs: changes of 0.3 and 0.4 give sqrt(0.25 / 2), about
      // 0.35. A NaN fails this comparison, so such a row settles at once.
      if (change > network.tolerance && sweep < network.mostSweeps) continue;
      isSettled[row] = true;
      --left;
      for (std::size_t place = row; place < now.size(); place += NetworkRows::kMost)
        settled[place] = now[place];
    }
    now.swap(before);
  }
}

void RecurrentNetwork::Sweep(const Network& network, const NetworkWeights& weights, const NetworkRows& rows) {
  std::ranges::fill(now, 0);
  for (std::size_t i = 0; i < network.connections.size(); ++i) {
    const auto from = static_cast<std::size_t>(network.connections[i].from),
               to = static_cast<std::size_t>(network.connections[i].to);
    const double* const values =
        from < inputs ? rows.inputs + from * rows.stride : &before[(from - inputs) * NetworkRows::kMost];
    double* const target = &now[(to - inputs) * NetworkRows::kMost];
    // For a radial node the weight is a center and the bias a factor of the distance: bias 2,
    // weight 1 and value 4 add 4 * 3 * 3 = 36.
    const double weight = weights.ofConnections[i], scale = weights.biases[to] * weights.biases[to];
    switch (network.nodes[to].combination) {
      case Combination::Add:
        for (std::size_t row = 0; row < rows.count; ++row) target[row] += values[row];
        break;
      case Combination::Linear:
        for (std::size_t row = 0; row < rows.count; ++row) target[row] += weight * values[row];
        break;
      case Combination::Radial:
        for (std::size_t row = 0; row < rows.count; ++row) {
          target[row] += scale * (values[row] - weight) * (values[row] - weight);
        }
        break;
    }
  }
  // Activations need the complete sums, and a whole group of nodes at once: `first` is where the
  // current group starts.
  for (std::size_t first = inputs, node = inputs; node < network.nodes.size(); ++node) {
    const NetworkNode& each = network.nodes[node];
    if (each.combination == Combination::Linear || !hasSources[node]) {
      double* const target = &now[(node - inputs) * NetworkRows::kMost];
      for (std::size_t row = 0; row < rows.count; ++row) target[row] += weights.biases[node];
    }
    if (!network.EndsActivation(node)) continue;
    Activate(each.activation, &now[(first - inputs) * NetworkRows::kMost], node + 1 - first,
             NetworkRows::kMost, rows.count);
    first = node + 1;
  }
}

}  // namespace zolt
