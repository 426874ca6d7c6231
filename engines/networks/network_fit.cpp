/*
 * Fits the weights and biases of a network by minimizing its error over the rows of a table.
 * NetworkErrors adds up the error, and the derivatives where it has them, in one parallel pass for
 * given weights. NetworkSearch translates between these weights and the point that an optimizer
 * moves, runs L-BFGS or a simplex from one or several starts, and keeps the best results. The
 * optimizer runs on the coordinator, which evaluates points through `passes`; at the end, the
 * processes receive the coefficients and build the same members from them.
 */
#include "engines/networks/network_fit.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <optional>

#include "engines/optimizer/shared_search.h"
#include "numeric/networks/layers.h"
#include "numeric/networks/recurrent_network.h"
#include "numeric/optimize/lbfgs.h"
#include "numeric/optimize/simplex.h"
#include "numeric/random/variates.h"
#include "request/tables.h"
#include "scan/dense_scan.h"

namespace zolt {
namespace {

// Sums over all rows at a point: the error, the number of rows, and the derivatives by weights and biases.
struct ErrorSums {
  double error = 0, rows = 0, weights = 0;
  std::vector<double> gradient{};
};

// Computes the error of a network over the rows.
class NetworkErrors {
 public:
  NetworkErrors(RequestContext& ccx, const VisibleTable& visible, const NetworkColumns& itsColumns,
                const NetworkRules& itsRules, const NetworkModel& itsModel)
      : columns(itsColumns),
        rules(itsRules),
        model(itsModel),
        rooms(ccx.Threads()),
        scan(ColumnsOfScan(), ccx, visible, ChunkSizesFor(model.network)) {
    // Networks with loops have no layers. They run through RecurrentNetwork, which gives the error
    // but no derivatives here, so they are left to the simplex.
    if (!model.network.hasLoops) layers.emplace(model.network);
  }

  bool HasSlopes() const { return layers && rules.technique != NetworkRules::kSimplex; }
  const LayeredNetwork& Layers() const { return *layers; }

  // Collective.
  Status AddUp(const NetworkWeights& itsWeights, ErrorSums& sums) {
    // Kept as a pointer, so the weights must stay in place during the pass. The layers get them
    // once, before the threads begin to read them.
    weights = &itsWeights;
    if (layers) layers->SetWeights(*weights);
    Pass pass{*this};
    // Needs its size before the scan: Merge adds only as far as the shorter of two gradients
    // reaches, so an empty one would lose the derivatives.
    if (HasSlopes()) pass.sums.gradient.resize(layers->GradientSize());
    RETURN_IF_FAILED(scan.Run(pass));
    sums = std::move(pass.sums);
    return {};
  }

 private:
  // The working memory of a thread.
  struct Workspace {
    explicit Workspace(const NetworkErrors& errors)
        : matrix(errors.model, true), ones(NetworkRows::kMost, 1) {
      // Exactly one of the two is filled, depending on whether the network has layers.
      errors.layers ? void(layered.emplace(*errors.layers)) : void(loops.emplace(errors.model.network));
    }
    NetworkMatrix matrix;
    std::vector<double> ones;
    std::optional<LayeredNetwork::Workspace> layered;
    std::optional<RecurrentNetwork> loops;
  };

  // The sums of one thread.
  struct Pass {
    NetworkErrors& errors;
    ErrorSums sums{};
    Workspace* room = nullptr;

    void Begin(PoolThread& thread) { room = &errors.rooms.Of(thread, errors); }
    void Add(const DenseRows& rows) { errors.Add(rows, *room, sums); }
    void Merge(const Pass& other) {
      sums.error += other.sums.error;
      sums.rows += other.sums.rows;
      sums.weights += other.sums.weights;
      std::ranges::transform(sums.gradient, other.sums.gradient, sums.gradient.begin(), std::plus());
    }
    Status MergeOver(Communicator& grid, Status mine) {
      // Packs the sums into one list, so that a single addition over the grid is enough: three
      // totals, then the gradient. With 5 derivatives, 8 numbers are sent. The unpacking below
      // relies on this order.
      std::vector<double> all{sums.error, sums.rows, sums.weights};
      all.insert(all.end(), sums.gradient.begin(), sums.gradient.end());
      RETURN_IF_FAILED(AddOverGrid(grid, mine, all));
      sums = {all[0], all[1], all[2], {all.begin() + 3, all.end()}};
      return {};
    }
  };

  // A row takes much computation, and each chunk of a large network has a large gradient.
  static ChunkSizes ChunkSizesFor(const Network& network) {
    constexpr std::size_t kLarge = 100'000;
    return {.leastRows = 1024, .maxChunks = network.connections.size() > kLarge ? 32U : 128U};
  }

  DenseColumns ColumnsOfScan() const {
    const auto find = [reader = NetworkReader(model, columns)](const SelectedRows& rows, double* numbers,
                                                               std::uint32_t* levels) mutable {
      reader.Find(rows, numbers, levels);
    };
    // The scan reads no plain numeric columns itself. The numbers and the levels come from the
    // reader in `find`.
    return {.numbers = {},
            .further = {NetworkReader::Numbers(model, columns), NetworkReader::LevelColumns(model, columns),
                        find}};
  }

  void Add(const DenseRows& rows, Workspace& room, ErrorSums& sums) const {
    const bool hasLevels = NetworkReader::LevelColumns(model, columns) > 0;
    const std::size_t numbers = NetworkReader::Numbers(model, columns), count = rows.Size();
    room.matrix.Fill(
        {numbers > 0 ? rows.Column(0) : nullptr, hasLevels ? rows.Levels(0) : nullptr, rows.Stride(), count});
    // The weight of a row, if there is one, is the last of its numbers. Otherwise each row counts
    // 1.
    const double* const rowWeights = columns.weight ? rows.Column(numbers - 1) : room.ones.data();
    const NetworkRows& inputs = room.matrix.Rows();
    layers ? layers->Forward(inputs, *room.layered) : room.loops->Run(model.network, *weights, inputs);
    const Network& network = model.network;
    for (std::size_t i = 0; i < network.outputs; ++i) {
      const std::size_t node = network.FirstOutput() + i;
      const double* const values = layers ? layers->Values(*room.layered, node) : room.loops->Values(node);
      // Each output has kMost places for its deltas, even if the batch has fewer rows, so the
      // deltas of output 2 begin at 2 * kMost. Null asks for the error alone.
      double* const deltas =
          HasSlopes() ? layers->OutputDeltas(*room.layered) + i * NetworkRows::kMost : nullptr;
      sums.error += SumErrors(rules.error, room.matrix.Target(i), values, rowWeights, deltas, count);
    }
    // Needs the values from Forward and the deltas of all outputs, so it follows the loop.
    if (HasSlopes()) layers->Backward(inputs, *room.layered, sums.gradient);
    sums.rows += static_cast<double>(count);
    sums.weights = std::accumulate(rowWeights, rowWeights + count, sums.weights);
  }

  const NetworkColumns& columns;
  const NetworkRules& rules;
  const NetworkModel& model;
  std::optional<LayeredNetwork> layers;
  const NetworkWeights* weights = nullptr;
  PerThread<Workspace> rooms;
  DenseScan scan;
};

// Draws random weights and biases.
class RandomWeights {
 public:
  explicit RandomWeights(const NetworkRules& itsRules) : rules(itsRules) {
    // The draws depend only on the seed and on the order of calls, so an additional draw changes
    // all later start points.
    stream.seedDouble = rules.seed;
    (void)zmrsrnd(&stream);
  }

  double Share() { return GetOneVariateUNIFORM(&stream); }
  double Weight() {
    constexpr int kMostDraws = 1000;
    double drawn = 0;
    for (int i = 0; i < kMostDraws; ++i) {
      drawn = rules.draw == Draw::Normal    ? GetOneVariateNORMAL(&stream)
              : rules.draw == Draw::Uniform ? GetOneVariateUNIFORM(&stream)
                                            : GetOneVariateCAUCHY(&stream);
      // Draws outside the bounds are repeated rather than clipped, which would pile them up at the
      // bounds. Only after 1000 failures is the last draw clipped: with bounds -1 and 1, a last
      // draw of 2.5 becomes 1.
      if (drawn >= rules.lower && drawn <= rules.upper) break;
    }
    return std::max(rules.lower, std::min(drawn, rules.upper));
  }

 private:
  const NetworkRules& rules;
  MRStruct stream{};
};

// Searches the weights from one or several start points.
class NetworkSearch {
 public:
  NetworkSearch(RequestContext& request, const VisibleTable& visible, const NetworkColumns& columns,
                const NetworkRules& itsRules, NetworkModel& itsModel, NetworkFit& itsFit)
      : ccx(request),
        rules(itsRules),
        model(itsModel),
        fit(itsFit),
        errors(request, visible, columns, rules, model),
        passes(request, [this](std::span<const double> point) { return AddUp(point); }) {
    const Network& network = model.network;
    // The bias of a reference output isn't searched and stays 0. Without a reference, the number
    // is one that no node has, so the comparison excludes nothing.
    const std::size_t reference = model.HasReference() ? network.FirstOutput() : network.nodes.size();
    for (std::size_t node = network.inputs; node < network.nodes.size() && rules.searchesBiases; ++node) {
      if (node != reference) searched.push_back(node);
    }
    // A point consists of the weights of the connections, followed by the biases of the nodes in
    // `searched`. A network with 12 connections and 3 such biases has 15 coefficients. WeightsAt,
    // PointOf and Evaluate depend on this layout.
    fit.coefficients = network.connections.size() + searched.size();
    if (rules.penalizesChanges) FindConstants();
    if (CanScaleTarget()) ScaleTarget();
  }

  Status Run() {
    std::vector<double> found;
    const auto search = [&]() -> Status {
      RETURN_IF_FAILED(TryAll());
      for (const Result& each : kept) {
        found.insert(found.end(), each.point.begin(), each.point.end());
        // Divided by `unit`, the objective is in terms of the actual error again, whatever the
        // scale of the search.
        fit.best.push_back({each.number, each.objective / unit});
      }
      return {};
    };
    RETURN_IF_FAILED(passes.Run(search));
    // The results are with the last process of the grid. The others contribute an empty list and
    // get its content here.
    BroadcastWhole(ccx.Grid(), ccx.Grid().Size() - 1, found);
    return Agreed(ccx, [&] {
      // The old members are the start of the search, so they may go only now.
      model.members.clear();
      // The step can't be 0, because FitNetwork refuses networks without connections.
      for (std::size_t i = 0; i < found.size(); i += fit.coefficients) {
        model.members.push_back(WeightsAt(std::span(found).subspan(i, fit.coefficients)));
      }
      return Status();
    });
  }

 private:
  struct Result {
    std::int32_t number;
    double objective;
    std::vector<double> point;
  };

  void FindConstants() {
    const std::vector<NetworkModel::Meaning> meanings = model.Meanings();
    const std::vector<NodeConnection>& connections = model.network.connections;
    for (std::size_t i = 0; i < connections.size(); ++i) {
      const NetworkVariable* const variable =
          meanings[static_cast<std::size_t>(connections[i].from)].variable;
      if (variable && !variable->isClass && variable->minimum == variable->maximum)
        fromConstants.push_back(i);
    }
  }

  // An output that sums its inputs can absorb the scale of its target into its weights and its bias.
  bool CanScaleTarget() const {
    const Network& network = model.network;
    // Without a searched bias, nothing could absorb the shift.
    if (!rules.scalesTarget || !rules.searchesBiases || model.kind != NetworkTarget::Number) return false;
    const auto leavesOutput = [&](const NodeConnection& each) {
      return std::cmp_greater_equal(each.from, network.FirstOutput());
    };
    // The scale can be moved into the weights only if the output is a plain weighted sum that no
    // connection passes on to another node.
    const NetworkNode& output = network.nodes.back();
    return output.activation == Activation::Identity && output.combination == Combination::Linear &&
           std::ranges::none_of(network.connections, leavesOutput);
  }
  void ScaleTarget() {
    NetworkVariable::Scale found =
        model.target.ScaleFor(rules.penalizesChanges ? Scaling::ToDeviations : model.scaling);
    const bool isConstant = model.target.minimum == model.target.maximum;
    // The search then sees a constant target as 0, which is what the outputs begin with.
    if (rules.penalizesChanges && isConstant) found.shift = model.target.minimum;
    // The error is later multiplied and divided by the squared factor. If that is 0, subnormal or
    // not finite, the target stays unscaled.
    if (!std::isnormal(found.factor * found.factor) || !std::isfinite(found.shift)) return;
    scale = found;
    const std::vector<NodeConnection>& connections = model.network.connections;
    for (std::size_t i = 0; i < connections.size(); ++i) {
      if (std::cmp_equal(connections[i].to, model.network.FirstOutput())) toOutput.push_back(i);
    }
  }

  // Converts a point of the search to weights in the units of the actual target. The biases of
  // inputs and of a reference output stay 0, unless fixed biases replace the latter.
  NetworkWeights WeightsAt(std::span<const double> point) const {
    const auto connections = static_cast<std::ptrdiff_t>(model.network.connections.size());
    NetworkWeights found{{point.begin(), point.begin() + connections},
                         std::vector<double>(model.network.nodes.size())};
    if (!rules.searchesBiases) {
      std::fill(found.biases.begin() + static_cast<std::ptrdiff_t>(model.network.inputs), found.biases.end(),
                rules.bias);
    }
    for (std::size_t i = 0; i < searched.size(); ++i) {
      found.biases[searched[i]] = point[static_cast<std::size_t>(connections) + i];
    }
    // With factor 0.1 and shift 50, a weight of 0.3 becomes 3 and a bias of 0.2 becomes 0.2 / 0.1
    // + 50 = 52.
    for (const std::size_t i : toOutput) found.ofConnections[i] /= scale.factor;
    found.biases.back() = found.biases.back() / scale.factor + scale.shift;
    return found;
  }
  // The inverse of the conversion at the end of WeightsAt: the bias 52 becomes (52 - 50) * 0.1 =
  // 0.2 again. Needed when known weights are the start of a search.
  NetworkWeights Scaled(NetworkWeights known) const {
    for (const std::size_t i : toOutput) known.ofConnections[i] *= scale.factor;
    known.biases.back() = (known.biases.back() - scale.shift) * scale.factor;
    return known;
  }
  std::vector<double> PointOf(const NetworkWeights& of) const {
    std::vector<double> point = of.ofConnections;
    for (const std::size_t node : searched) point.push_back(of.biases[node]);
    return point;
  }

  Status AddUp(std::span<const double> point) {
    // A member rather than a local variable, because NetworkErrors keeps a pointer to it.
    weights = WeightsAt(point);
    return errors.AddUp(weights, sums);
  }

  // The following functions are only called on the coordinator.

  std::vector<double> DrawPoint(RandomWeights& random) const {
    NetworkWeights drawn{std::vector<double>(model.network.connections.size()),
                         std::vector<double>(model.network.nodes.size())};
    for (double& weight : drawn.ofConnections) weight = random.Weight();
    // Draws a bias for a reference output, too; PointOf drops it.
    for (std::size_t i = model.network.inputs; i < drawn.biases.size() && !searched.empty(); ++i)
      drawn.biases[i] = random.Weight();
    if (rules.penalizesChanges) FitToInputs(drawn);
    for (const std::size_t i : fromConstants) drawn.ofConnections[i] = 0;
    return PointOf(drawn);
  }

  // Spreads the hidden nodes over the range of the inputs, however many there are. The outputs begin with 0.
  // The more levels a class variable has, the more similar they are at first: there are more levels than
  // hidden nodes could distinguish at random, and rare ones need the predictions of the others.
  void FitToInputs(NetworkWeights& drawn) const {
    constexpr double kSpread = 2;
    const Network& network = model.network;
    const std::vector<NetworkModel::Meaning> meanings = model.Meanings();
    const auto levels = [&](const NodeConnection& connection) {
      const NetworkVariable* const variable = meanings[static_cast<std::size_t>(connection.from)].variable;
      return variable ? static_cast<double>(variable->Nodes()) : 1;
    };
    std::vector<double> inputs(network.nodes.size());  // by node; a class variable counts once
    // Each connection to a node adds a positive share, so the root below is never 0 where a weight
    // is scaled.
    for (const NodeConnection& each : network.connections)
      inputs[static_cast<std::size_t>(each.to)] += 1 / levels(each);
    const auto factor = [&](std::size_t node) { return node < network.FirstOutput() ? kSpread : 0; };
    for (std::size_t i = 0; i < network.connections.size(); ++i) {
      const auto to = static_cast<std::size_t>(network.connections[i].to);
      // For a hidden node with a number of one node and a class variable of 4 levels, `inputs` is
      // 1 + 4 / 4 = 2. The weight of the number is multiplied by 2 / sqrt(2), about 1.41, that of
      // each level by 2 / sqrt(8), about 0.71.
      drawn.ofConnections[i] *= factor(to) / std::sqrt(inputs[to] * levels(network.connections[i]));
    }
    for (std::size_t node = 0; node < drawn.biases.size(); ++node) drawn.biases[node] *= factor(node);
  }

  // Computes the error at a point and, if requested, its derivatives.
  bool Evaluate(std::span<const double> point, double& objective, double* slopes) {
    // The optimizers learn only that the evaluation failed. The reason stays in `status`, which
    // their callers check after the run.
    status = passes.Evaluate(point);
    if (status.Failed()) return false;
    fit.rows = sums.rows;
    unit = scale.factor * scale.factor;
    // The penalty and the tolerances must have the same effect if all weights are multiplied by a constant.
    if (rules.penalizesChanges && sums.weights > 0) unit *= sums.rows / sums.weights;
    objective = unit * sums.error;
    for (std::size_t i = 0; i < point.size(); ++i) {
      const double difference = point[i] - center[i];
      // With decay 0.01, a coefficient that has moved from 1 to 3 adds 0.04. The centre is 0
      // unless changes are penalized.
      objective += rules.decay * difference * difference;
    }
    if (!slopes) return true;
    const std::size_t connections = point.size() - searched.size();
    for (std::size_t i = 0; i < point.size(); ++i) {
      // The layers arrange their gradient in an order of their own, so each coefficient looks up
      // its place.
      const std::size_t place = i < connections ? errors.Layers().PlaceOfConnection(i)
                                                : errors.Layers().PlaceOfBias(searched[i - connections]);
      slopes[i] = unit * sums.gradient[place];
    }
    // By the chain rule: the network uses the coefficient divided by the factor, so its derivative
    // is divided as well. A scaled target implies searched biases, which makes the output's bias
    // the last coefficient.
    for (const std::size_t i : toOutput) slopes[i] /= scale.factor;
    slopes[point.size() - 1] /= scale.factor;  // the bias of the output
    // Added after the conversion, because the penalty applies to the coefficients as the search
    // sees them.
    for (std::size_t i = 0; i < point.size(); ++i) slopes[i] += 2 * rules.decay * (point[i] - center[i]);
    for (const std::size_t i : fromConstants) slopes[i] = 0;
    return true;
  }

  // Searches the minimum with L-BFGS, from `point`.
  Status SearchWithLbfgs(std::vector<double>& point, double& objective, NewtonSearch::End& end) {
    const NewtonSearch::Limits& limits = rules.limits;
    const std::vector<std::int32_t> kinds(point.size(), 3);
    // The state only points to these lists and to `point`, so they must exist until the last call
    // of the optimizer.
    const std::vector<double> lower(point.size(), rules.lower), upper(point.size(), rules.upper);
    gradient.resize(point.size());
    LbfgsState state;
    state.n = std::ssize(point);
    state.x = point.data();
    state.kind = kinds.data();
    state.lower = lower.data();
    state.upper = upper.data();
    state.f = &objective;
    state.g = gradient.data();
    state.m = std::min<std::int64_t>(std::ssize(model.network.nodes), 10);
    // The tolerance is passed as a multiple of 2^-53: a relative decrease of 2^-20 becomes 2^33.
    state.factr = limits.value * 0x1p53;
    state.pgtol = limits.gradient;
    state.maxIter = limits.mostSteps;
    state.maxEvals = limits.mostEvaluations;
    state.user = this;
    running = &state;
    // The optimizer takes plain functions, which can't capture anything. They reach the search
    // through `user` and its state through `running`. A result other than 0 reports a failed
    // evaluation.
    state.evaluate = [](void* user) {
      auto& search = *static_cast<NetworkSearch*>(user);
      const LbfgsState& run = *search.running;
      return search.Evaluate({run.x, static_cast<std::size_t>(run.n)}, *run.f, run.g) ? 0 : 1;
    };
    state.report = [](LbfgsReport* report) {
      auto& search = *static_cast<NetworkSearch*>(report->user);
      const double change = IsMissing(report->decrease) ? kMissing : -report->decrease / search.unit;
      search.fit.steps.push_back({search.attempt, report->iteration, report->evaluations,
                                  report->value / search.unit, change, report->projGradNorm});
    };
    // After a first step in a bad direction, a small decrease doesn't mean that the search is at its end.
    const int smallDecreases = rules.penalizesChanges ? 3 : 1;
    int count = 0;  // of small decreases in a row
    // Resumes the search after each small decrease until enough of them came in consecutive steps.
    // If it stops at step 12 and then at 13 and 14, the count goes 1, 2, 3 and the search ends. If
    // it gets from 12 to 17 instead, there were larger decreases between, and the count is 1
    // again.
    for (std::int64_t before = 0; count < smallDecreases; before = state.iter) {
      (void)qjplimzlbfgs(&state);
      // A failed pass over the rows comes before whatever the optimizer makes of it.
      RETURN_IF_FAILED(status);
      // At the minimum, there is no further decrease at all.
      if (count > 0 && state.status == kLbfgsSearchFailed) {
        state.status = kLbfgsValueConverged;
        break;
      }
      if (state.status != kLbfgsValueConverged) break;
      count = state.iter == before + 1 ? count + 1 : 1;
    }
    switch (state.status) {
      case kLbfgsNoMemory: return ZOLT_E_NO_MEMORY;
      case kLbfgsGradientConverged: end = NewtonSearch::kGradientConverged; break;
      case 2:
      case kLbfgsValueConverged: end = NewtonSearch::kValueConverged; break;
      case kLbfgsIterationLimit:
      case kLbfgsEvaluationLimit: end = NewtonSearch::kTooManySteps; break;
      default: end = NewtonSearch::kNoBottom;
    }
    return {};
  }

  // Searches the minimum with the method of Nelder and Mead, which needs no derivatives.
  Status SearchWithSimplex(std::vector<double>& point, double& objective, NewtonSearch::End& end) {
    // A copy, because the simplex takes its bounds from the limits, one for each coefficient.
    NewtonSearch::Limits limits = rules.limits;
    limits.lower.assign(point.size(), rules.lower);
    limits.upper.assign(point.size(), rules.upper);
    SimplexSearch search(
        limits, [&](const std::vector<double>& x, double& value) { return Evaluate(x, value, nullptr); });
    end = search.Run(point);
    // Checked before the result is used, as a failed pass also ends the search.
    RETURN_IF_FAILED(status);
    point = search.Best();
    objective = search.Value();
    for (const auto& [number, evaluations, value, change, slope] : search.Steps()) {
      fit.steps.push_back(
          {attempt, number, evaluations, value / unit, IsMissing(change) ? kMissing : change / unit, slope});
    }
    return {};
  }

  // Runs all restarts, or stops when simulated annealing has cooled down.
  Status TryAll() {
    RandomWeights random(rules);
    std::vector<double> point;
    // Known weights replace the random start, but a penalty on changes needs the drawn point as
    // its centre nevertheless.
    if (model.members.empty() || rules.penalizesChanges) point = DrawPoint(random);
    center.assign(fit.coefficients, 0);
    if (rules.penalizesChanges) center = point;
    if (!model.members.empty()) point = PointOf(Scaled(model.members.front()));
    std::vector<double> current;
    double temperature = rules.temperature, reached = 0;
    bool hasConverged = false;
    // With temperature 1 and cooling 0.5, annealing stops after 27 attempts, since 0.5^27 is about
    // 7.5e-9.
    for (attempt = 0; attempt < rules.restarts && !(rules.usesAnnealing && temperature < 1e-8); ++attempt) {
      double objective = kMissing;
      NewtonSearch::End end = NewtonSearch::kRunning;
      RETURN_IF_FAILED(errors.HasSlopes() ? SearchWithLbfgs(point, objective, end)
                                          : SearchWithSimplex(point, objective, end));
      // Once an attempt has converged, a later one that hasn't doesn't replace the reported end.
      if (NewtonSearch::IsConverged(end) || !hasConverged) fit.end = end;
      hasConverged |= NewtonSearch::IsConverged(end);
      // Must come before `point` is replaced by the next start.
      Keep(point, objective);
      if (!rules.usesAnnealing) {
        if (attempt + 1 < rules.restarts) point = DrawPoint(random);
        if (rules.penalizesChanges) center = point;
        continue;
      }
      // A better result is accepted, a worse one by chance: at temperature 2, an objective that is
      // higher by 1 has the probability exp(-0.5), about 0.61. The first result has no predecessor
      // and is accepted.
      const bool isAccepted = current.empty() || objective <= reached ||
                              random.Share() < std::exp((reached - objective) / temperature);
      if (isAccepted) current = point, reached = objective;
      // The next start lies around the last accepted point, not around a rejected one. Each
      // coefficient moves by at most `step`: with step 0.5, a share of 0.9 adds 0.4.
      point = current;
      for (double& each : point) each += 2 * rules.step * (random.Share() - 0.5);
      // Other values of `cooling` leave the temperature as it is, so only the number of restarts
      // ends the search.
      if (rules.cooling > 0 && rules.cooling < 1) temperature *= rules.cooling;
    }
    return kept.empty() ? ZOLT_E_NO_START_POINT : Status();
  }

  // Inserts a result among the best ones. Among equal ones the earliest comes first. Without rows there is no
  // result.
  void Keep(const std::vector<double>& point, double objective) {
    if (!std::isfinite(objective) || fit.rows == 0) return;
    // `kept` is sorted by objective, and an equal one goes behind those that are there. If 3
    // results are kept with objectives 1, 2 and 2, another 2 is inserted as the fourth and dropped
    // at once.
    const auto place = std::ranges::upper_bound(kept, objective, {}, &Result::objective);
    kept.insert(place, {attempt, objective, point});
    if (std::cmp_greater(kept.size(), rules.kept)) kept.pop_back();
  }

  RequestContext& ccx;
  const NetworkRules& rules;
  NetworkModel& model;
  NetworkFit& fit;
  NetworkErrors errors;
  SharedSearch passes;
  std::vector<std::size_t> searched;  // nodes whose biases are searched

  // For a scaled target, the weights that lead to the output need conversion.
  NetworkVariable::Scale scale;
  double unit = 1;  // error seen by the search per unit of the actual error
  std::vector<std::size_t> toOutput;
  // Connections of constant inputs, whose weights stay 0: an unscaled constant such as a year would saturate
  // the hidden nodes.
  std::vector<std::size_t> fromConstants;

  NetworkWeights weights;
  // Written by AddUp and read by Evaluate, so they belong to the last point evaluated.
  ErrorSums sums;
  Status status;               // of the last evaluation
  std::vector<double> center;  // where the penalty is 0
  std::vector<double> gradient;
  // Points to a local variable of SearchWithLbfgs and is valid only while that function runs.
  const LbfgsState* running = nullptr;
  std::int32_t attempt = 0;
  std::vector<Result> kept;
};

}  // namespace

Status FitNetwork(RequestContext& ccx, const VisibleTable& rows, const NetworkColumns& columns,
                  const NetworkRules& rules, NetworkModel& model, NetworkFit& fit) {
  // Created within `prepare`, after the checks, so that the processes agree on the outcome before
  // any of them begins the collective search.
  std::optional<NetworkSearch> search;
  const auto prepare = [&]() -> Status {
    if (model.network.connections.empty()) return ZOLT_E_INVALID_OPTION;
    constexpr double kListsOfWeights = 40;
    RETURN_IF_FAILED(CheckMemoryFor(ccx, model.network, kListsOfWeights));
    if (rules.technique == NetworkRules::kSimplex) {  // the simplex has a point for each coefficient
      const auto most = static_cast<double>(model.network.connections.size() + model.network.nodes.size());
      // The simplex needs a square of coefficients: 1000 of them take 8 MB. The nodes stand for
      // the biases, as an upper bound, and the product is computed in floating point, which can't
      // wrap around.
      RETURN_IF_FAILED(TablesOf(ccx).Limit().CheckTemporaryMemory(most * most * sizeof(double)));
    }
    search.emplace(ccx, rows, columns, rules, model, fit);
    return {};
  };
  RETURN_IF_FAILED(Agreed(ccx, prepare));
  return search->Run();
}

}  // namespace zolt
