// Neural networks through a server and client: training, saving and scoring.
#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>
#include <random>
#include <set>

#include "client/columns.h"
#include "client/load.h"
#include "client/networks.h"
#include "client/rows.h"
#include "client/tables.h"
#include "engines/networks/network_model.h"
#include "tests/row_lines.h"
#include "tests/service_fixture.h"
#include "tests/test_rows.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

class NetworksTest : public ServiceTest {
 protected:
  // Returns options with wide weight bounds and strict convergence.
  static NetworkRequest Training(TextView target, std::vector<Text> inputs) {
    NetworkRequest request{.target = Text(target), .inputs = std::move(inputs)};
    ANNParms& parameters = request.parameters;
    parameters.neuralFlags = ANNParms::kTrain | ANNParms::kHistory;
    parameters.lowerBound = -1e9;
    parameters.upperBound = 1e9;
    parameters.maxIter = 500;
    parameters.seed = 1;
    parameters.fConv = 0;
    parameters.gConv = 1e-9;
    return request;
  }

  static std::string Fact(const NetworkReply& reply, TextView table, std::string_view name) {
    const QJTable* const facts = reply.Find(table);
    for (std::size_t row = 0; facts && row < facts->Rows(); ++row) {
      if (facts->Columns()[1].TextAt(row) == name) return std::string(facts->Columns()[2].TextAt(row));
    }
    return "none";
  }
  static double Objective(const NetworkReply& reply) {
    return std::stod(Fact(reply, U"ModelInfo", "Object Value"));
  }
};
INSTANTIATE_TEST_SUITE_P(Processes, NetworksTest, kProcesses);

TEST_P(NetworksTest, WithoutHiddenNodesAreRegressions) {
  AddTable("T", {{U"x", {1, 2, 3, 4}}, {U"y", {1, 3, 2, 5}}});
  struct Case {
    std::int32_t scaling;
    double decay, weight, bias, objective;
  };
  for (const auto& [scaling, decay, weight, bias, objective] :
       {Case{2, kMissing, 1.1, 0, 1.35}, Case{1, kMissing, 1.65, 2.75, 1.35},
        Case{3, kMissing, 1.2298374, 2.75, 1.35}, Case{2, 0.5, 1.0, 0.2, 1.9}}) {
    NetworkRequest request = Training(U"y", {U"x"});
    request.parameters.std = scaling;
    request.parameters.weightDecay = decay;
    const NetworkReply reply = AskNetwork(address, {"T"}, request);
    ASSERT_THAT(reply.tables, SizeIs(4));
    EXPECT_TRUE(reply.made.empty());
    EXPECT_NEAR(Objective(reply), objective, 1e-7);
    EXPECT_NEAR(Numbers(reply.tables[3], U"Weight")[0], weight, 1e-6);
    EXPECT_NEAR(Numbers(reply.tables[3], U"Bias")[1], bias, 1e-6);
    // Inputs have no activation function.
    EXPECT_THAT(Numbers(reply.tables[3], U"Activation"), ElementsAre(0, 1));
    EXPECT_THAT(Numbers(reply.tables[3], U"Combination"), ElementsAre(0, 2));
  }
}

TEST_P(NetworksTest, BiasesHaveBoundsToo) {
  AddTable("T", {{U"x", {1, 2, 3, 4}}, {U"y", {21, 23, 22, 25}}});
  NetworkRequest request = Training(U"y", {U"x"});
  request.parameters.lowerBound = 0.5;  // too close to 0 to be valid
  request.parameters.upperBound = 10;
  const NetworkReply reply = AskNetwork(address, {"T"}, request);
  EXPECT_NEAR(Objective(reply), 326.475, 1e-6);
  EXPECT_EQ(Numbers(reply.tables[3], U"Bias")[1], 10);
}

// Without explicit bounds, the network must match least squares for any location and unit of the target.
TEST_P(NetworksTest, FitTargetsFarFromZero) {
  for (const double unit : {1e-6, 1.0, 1e6}) {
    const auto y = [=](double value) { return unit * (1000 + value); };
    AddTable("T", {{U"x", {1, 2, 3, 4}}, {U"y", {y(1), y(3), y(2), y(5)}}});
    for (const auto& [scaling, weight] : {std::pair(1, 1.65), std::pair(3, 1.2298374)}) {
      NetworkRequest request = Training(U"y", {U"x"});
      request.parameters.lowerBound = request.parameters.upperBound = kMissing;
      request.parameters.std = scaling;
      const NetworkReply reply = AskNetwork(address, {"T"}, request);
      EXPECT_NEAR(Objective(reply) / unit / unit, 1.35, 1e-6);
      const QJTable& steps = *reply.Find(U"OptIterHistory");
      EXPECT_NEAR(Numbers(steps, U"Objective").back() / unit / unit, 1.35, 1e-6);
      EXPECT_NEAR(Numbers(reply.tables[3], U"Weight")[0] / unit, weight, 1e-6);
      EXPECT_NEAR(Numbers(reply.tables[3], U"Bias")[1], y(2.75), 1e-6 * unit);
      request.model = AskNetwork(address, {"T"}, request, true).made;
      request.parameters.neuralFlags |= ANNParms::kGoOn;
      EXPECT_NEAR(Numbers(*AskNetwork(address, {"T"}, request).Find(U"OptIterHistory"), U"Objective")[0],
                  1.35 * unit * unit, 1e-6 * unit * unit);
    }
    AskDrop(address, "T");
  }
}

TEST_P(NetworksTest, ReportTheTechniqueUsed) {
  AddTable("T", {{U"x", {1, 2, 3, 4}}, {U"y", {1, 3, 2, 5}}});
  NetworkRequest request = Training(U"y", {U"x"});
  const std::string_view other = "Limited-Memory BFGS: ";
  for (const std::int32_t technique : {1, 2, 3, 4, 9, 10, 11, 13, 14}) {
    request.parameters.tech = technique;
    const NetworkReply reply = AskNetwork(address, {"T"}, request);
    EXPECT_NEAR(Objective(reply), 1.35, 1e-5);
    const bool isAsked = technique == 1 || technique == 14;
    const std::string_view reason = reply.Find(U"ConvergenceStatus")->Columns()[1].TextAt(0);
    EXPECT_EQ(reason.starts_with(other), !isAsked) << technique << ' ' << reason;
  }
  for (const std::int32_t technique : {5, 8, 12, 15}) {
    request.parameters.tech = technique;
    EXPECT_EQ(StatusOfRequest([&] { AskNetwork(address, {"T"}, request); }), ZOLT_E_INVALID_OPTION)
        << technique;
  }
}

TEST_P(NetworksTest, WithoutATargetReproduceInputs) {
  AddTable("T", {{U"x", {1, 2, 3, 4}}, {U"y", {1, 3, 2, 5}}});
  NetworkRequest request = Training({}, {U"x", U"y"});
  request.units = {1};
  request.activations = {1};
  request.parameters.targetActivationFunction = 1;
  const NetworkReply reply = AskNetwork(address, {"T"}, request, true);
  const double correlation = 5.5 / std::sqrt(5 * 8.75);
  EXPECT_NEAR(Objective(reply), 2 * (1 - correlation), 1e-6);  // 0.3369563

  NetworkRequest scoring{.model = reply.made};
  scoring.parameters.neuralFlags = ANNParms::kScore;
  const NetworkReply score = AskNetwork(address, {"T"}, scoring, true);
  EXPECT_NEAR(std::stod(Fact(score, U"ScoreInfo", "Sum of squared errors")), 4 * (1 - correlation), 1e-6);
  const QJTable nodes = AskRows(address, {{score.made}});
  ASSERT_THAT(nodes.Columns(), SizeIs(1));  // the hidden node
  EXPECT_EQ(nodes.Columns()[0].Name(), U"_Node_0");
}

TEST_P(NetworksTest, ForTwoClassesAreLogisticRegressions) {
  AddTable("T", {{U"x", {0, 0, 0, 0, 1, 1, 1, 1}},
                 {U"bought", {}, {"no", "no", "no", "yes", "no", "yes", "yes", "yes"}}});
  const NetworkReply reply = AskNetwork(address, {"T"}, Training(U"bought", {U"x"}), true);
  EXPECT_NEAR(Objective(reply), 17.9947246, 1e-6);
  EXPECT_EQ(Fact(reply, U"ModelInfo", "Number of biases"), "2");
  EXPECT_EQ(Fact(reply, U"ModelInfo", "Number of connections"), "1");

  NetworkRequest scoring{.carried = {U"x"}, .model = reply.made};
  scoring.parameters.neuralFlags = ANNParms::kScore | ANNParms::kProbabilities;
  const NetworkReply score = AskNetwork(address, {"T"}, scoring, true);
  EXPECT_EQ(Fact(score, U"ScoreInfo", "Misclassification rate in percent"), "25");
  const QJTable rows = AskRows(address, {{score.made}});
  ASSERT_EQ(rows.Rows(), 16U);
  for (std::size_t i = 0; i < rows.Rows(); ++i) {
    const double x = rows.Columns()[0].Numbers()[i];
    EXPECT_EQ(rows.Columns()[1].TextAt(i), x == 1 ? "yes" : "no");
    EXPECT_NEAR(rows.Columns()[2].Numbers()[i], 0.75, 1e-6);
    const bool isPredicted = rows.Columns()[3].TextAt(i) == rows.Columns()[1].TextAt(i);
    EXPECT_NEAR(rows.Columns()[4].Numbers()[i], isPredicted ? 0.75 : 0.25, 1e-6);
  }
}

// A regression line with an offset for each level, as by least squares.
TEST_P(NetworksTest, DistinguishManyLevels) {
  constexpr int kLevels = 50, kRows = 600;
  TestColumn k{U"k", {}, {}}, x{U"x", {}}, y{U"y", {}};
  std::set<std::string> levels;
  for (int i = 0; i < kRows; ++i) {
    const int level = i * i % 97 % kLevels;
    k.texts.push_back("k" + std::to_string(level));
    x.values.push_back(i % 2);
    y.values.push_back(level % 7 + i % 5 + 3 * x.values.back());
    levels.insert(k.texts.back());
  }
  AddTable("T", {k, x, y});
  NetworkRequest request = Training(U"y", {U"k", U"x"});
  const NetworkReply trained = AskNetwork(address, {"T"}, request, true);
  NetworkRequest scoring{.carried = {U"k", U"x", U"y"}, .model = trained.made};
  scoring.parameters.neuralFlags = ANNParms::kScore;
  scoring.parameters.listNode = 2;
  const NetworkReply score = AskNetwork(address, {"T"}, scoring, true);
  const QJTable rows = AskRows(address, {{score.made}});
  double squares = 0;
  for (std::size_t i = 0; i < rows.Rows(); ++i) {
    const double error = Numbers(rows, U"y")[i] - Numbers(rows, U"NN_y")[i];
    squares += error * error;
    double marks = 0;
    for (std::size_t node = 0; node < levels.size(); ++node) marks += rows.Columns()[4 + node].Numbers()[i];
    EXPECT_EQ(marks, 1);
  }
  EXPECT_NEAR(std::stod(Fact(score, U"ScoreInfo", "Sum of squared errors")), squares, 1e-9 * squares);
  EXPECT_NEAR(2 * Objective(trained), squares, 1e-6 * squares);
  // At the minimum the residuals of each level sum to 0.
  std::map<std::string, double> sums;
  for (std::size_t i = 0; i < rows.Rows(); ++i) {
    sums[std::string(rows.Columns()[0].TextAt(i))] += Numbers(rows, U"y")[i] - Numbers(rows, U"NN_y")[i];
  }
  EXPECT_EQ(sums.size(), levels.size());
  for (const auto& [level, sum] : sums) EXPECT_NEAR(sum, 0, 1e-4) << level;
}

// Data that are difficult for networks: missing values, unusual texts and new levels.
std::vector<TestColumn> DifficultFlowers(unsigned seed, std::size_t count, bool hasNewLevels) {
  std::mt19937 random(seed);
  const std::vector<std::string> colours{"red", "it's blue", "100%", ""};
  std::vector<TestColumn> columns{
      {U"colour", {}, {}}, {U"size", {}}, {U"_nval_", {}}, {U"weight", {}}, {U"kind of", {}, {}}};
  for (std::size_t i = 0; i < count; ++i) {
    const std::string colour = hasNewLevels && random() % 9 == 0 ? "new" : colours[random() % 4];
    const double size = random() % 11 ? static_cast<double>(random() % 100) / 4 : kMissing;
    const auto petals = static_cast<double>(3 + random() % 3);
    columns[0].texts.push_back(colour);
    columns[1].values.push_back(size);
    columns[2].values.push_back(petals);
    columns[3].values.push_back(2 * petals + (colour == "red" ? 5 : 0) + std::sqrt(std::abs(size - 12)));
    columns[4].texts.push_back((size > 12) != (colour == "red") ? "rose" : petals > 4 ? "lily" : "tulip");
    if (IsMissing(columns[3].values.back())) columns[3].values.back() = 9;
  }
  return columns;
}

// Options of a network to train.
struct NetworkOptions {
  const char* name;
  Text target;
  std::int32_t missing = 0;
  std::vector<std::int32_t> units{}, activations{}, combinations{};
  std::int32_t tries = 1;
  bool isOurClient = false;
};

// The program must match the server's predictions for all rows, including some unlike the training data. One
// column has a name that programs choose for their own variables.
TEST_P(NetworksTest, ProgramsMatchTheServersPredictions) {
  AddTable("T", DifficultFlowers(1, 300, false));
  AddTable("NEWS", DifficultFlowers(2, 400, true));
  const std::vector<NetworkOptions> forms{{"plain", U"weight"},
                                          {"classes", U"kind of", 0, {4}},
                                          {"imputed", U"kind of", 3, {4, 3}, {2, 6}},
                                          {"several", U"weight", 2, {3}, {}, {}, 3},
                                          {"several of classes", U"kind of", 1, {3}, {4}, {}, 3},
                                          {"radial", U"weight", 0, {3}, {3}, {3}},
                                          {"loops", U"weight", 0, {}, {}, {}, 1, true},
                                          {"several with loops", U"kind of", 0, {}, {}, {}, 2, true}};
  for (const NetworkOptions& form : forms) {
    SCOPED_TRACE(form.name);
    NetworkRequest request = Training(form.target, {U"colour", U"size", U"_nval_"});
    request.nominal = {U"_nval_"};
    request.units = form.units;
    request.activations = form.activations;
    request.combinations = form.combinations;
    request.parameters.missing = form.missing;
    request.parameters.maxIter = 30;
    // Large weights reduce precision.
    request.parameters.lowerBound = request.parameters.upperBound = kMissing;
    request.parameters.retryCount = request.parameters.ANNCount = form.tries;
    if (form.isOurClient) {
      // Stop criterion for the iteration of recurrent networks, in server and program.
      request.parameters.fConv = kMissing;
      request.ownActivations = {5, 2};
      request.from = {0, 0, 1, 2, 1, 2};
      request.to = {1, 2, 2, 1, 3, 3};
      request.parameters.time = 7;
    }
    request.parameters.listNode = form.tries > 1 ? 0 : 1;
    request.scoreCode.emplace().flags = QJPLIM_CODEGEN_PARMS::kComments;
    const NetworkReply trained = AskNetwork(address, {"T"}, request, true);
    const std::string code(trained.Find(U"CodeGen")->Columns()[0].Texts());
    SCOPED_TRACE(code);
    NetworkRequest scoring{.nominal = {U"_nval_"}, .carried = {U"size", U"weight"}, .model = trained.made};
    scoring.parameters.neuralFlags = ANNParms::kScore;
    scoring.parameters.missing = form.missing;
    scoring.parameters.listNode = request.parameters.listNode;
    const NetworkReply score = AskNetwork(address, {"NEWS"}, scoring, true);
    const QJTable expected = AskRows(address, {{score.made}});
    const QJTable predicted = Collect(*OpenScores(address, {{"NEWS"}, FromUtf8(code), {U"size", U"weight"}}));
    ASSERT_EQ(predicted.Rows(), 400U);
    ASSERT_EQ(expected.Rows(), 400U);
    ASSERT_EQ(predicted.Columns().size(), expected.Columns().size());
    int found = 0;
    for (const QJTabColumn& other : expected.Columns()) {
      const bool isNode = other.Name().starts_with(U"_Node_");
      const Text name = isNode ? U"_node_0_" + other.Name().substr(6) : other.Name();
      const auto named = std::ranges::find(predicted.Columns(), name, &QJTabColumn::Name);
      ASSERT_NE(named, predicted.Columns().end()) << ToUtf8(other.Name());
      const QJTabColumn& one = *named;
      for (std::size_t i = 0; i < 400; ++i) {
        if (!one.IsNumeric()) {
          EXPECT_EQ(one.TextAt(i), other.TextAt(i)) << i;
        } else if (IsMissing(other.Numbers()[i]) || IsMissing(one.Numbers()[i])) {
          // For rows that can't be scored, the server still returns the inputs, the program nothing.
          EXPECT_TRUE(IsMissing(one.Numbers()[i])) << i;
          EXPECT_TRUE(isNode || IsMissing(other.Numbers()[i])) << i;
        } else {
          EXPECT_NEAR(one.Numbers()[i], other.Numbers()[i], 1e-12 * (1 + std::abs(other.Numbers()[i]))) << i;
          found += other.Name().starts_with(U"NN_");
        }
      }
    }
    EXPECT_GT(found, 200);
    EXPECT_LT(found, 400);  // some have an unknown colour
  }
}

// A network as another server may have saved it: y = 0.5 x + 0.5.
std::vector<TestColumn> SavedNetworkRows() {
  return {{U"_StdData_", {2, kMissing}}, {U"_NodeType_", {1, 3}},        {U"_VarName_", {}, {"x", "y"}},
          {U"_VarMin_", {1, 1}},         {U"_VarMax_", {4, 5}},          {U"_VarMean_", {2.5, 2.75}},
          {U"_VarStd_", {1, 1}},         {U"_NodeID_", {0, 1}},          {U"_LayerID_", {0, 1}},
          {U"_Activation_", {1, 1}},     {U"_Combination_", {1, 2}},     {U"_Bias0_", {0, 0.5}},
          {U"_ConnTo_", {1, kMissing}},  {U"_Weight0_", {0.5, kMissing}}};
}

TEST_P(NetworksTest, CanBeTrainedFurtherAfterSaving) {
  AddTable("T", {{U"x", {1, 2, 3, 4}}, {U"y", {1, 3, 2, 5}}});
  AddTable("KEPT", SavedNetworkRows());
  NetworkRequest request = Training(U"y", {U"x"});
  request.model = "KEPT";
  request.parameters.neuralFlags |= ANNParms::kGoOn;
  for (const double bound : {1e9, kMissing}) {
    request.parameters.lowerBound = -bound;
    request.parameters.upperBound = bound;
    request.parameters.gConv = kMissing;
    const NetworkReply reply = AskNetwork(address, {"T"}, request);
    const QJTable& steps = *reply.Find(U"OptIterHistory");
    EXPECT_NEAR(Numbers(steps, U"Objective")[0], 4.25, 1e-12);
    EXPECT_NEAR(Numbers(steps, U"NormGrad")[0], IsMissing(bound) ? 9.5 : 13, 1e-12);
    EXPECT_NEAR(Objective(reply), 1.35, 1e-4);
    for (std::size_t i = 1; i < steps.Rows(); ++i) EXPECT_LE(Numbers(steps, U"Change")[i], 0);
  }
  request.parameters.gConv = 1e300;  // returns the initial weights
  const NetworkReply same = AskNetwork(address, {"T"}, request);
  EXPECT_EQ(Objective(same), 4.25);
  EXPECT_EQ(Numbers(*same.Find(U"ANNWeightInfo"), U"Weight")[0], 0.5);
}

TEST_P(NetworksTest, ScoredRowsMayKeepTheirTargets) {
  AddTable("T", {{U"x", {1, 2, kMissing, kMissing}}, {U"y", {7, kMissing, 3, kMissing}}});
  AddTable("KEPT", SavedNetworkRows());
  NetworkRequest request{.carried = {U"x", U"y"}, .model = "KEPT"};
  const auto predict = [&](std::int32_t flags, std::int32_t missing) {
    request.parameters.neuralFlags = ANNParms::kScore | flags;
    request.parameters.missing = missing;
    const NetworkReply reply = AskNetwork(address, {"T"}, request, true);
    EXPECT_EQ(Fact(reply, U"ScoreInfo", "Number of observations used"), missing > 0 ? "4" : "2");
    const QJTable rows = AskRows(address, {{reply.made}, {U"NN_y"}, 0, 4, {{U"x"}, {U"y"}}});
    std::vector<double> found = Numbers(rows, U"NN_y");  // rows in order: no values, y only, x = 1, x = 2
    std::ranges::replace_if(found, IsMissing, -99);
    return found;
  };
  EXPECT_THAT(predict(0, 0), ElementsAre(-99, -99, 1, 1.5));
  EXPECT_THAT(predict(ANNParms::kKeepTarget, 0), ElementsAre(-99, 3, 7, 1.5));
  EXPECT_THAT(predict(0, 3), ElementsAre(1.75, 1.75, 1, 1.5));
  EXPECT_THAT(predict(ANNParms::kKeepTarget, 3), ElementsAre(1.75, 3, 7, 1.5));
  request.parameters.missing = 0;
  const NetworkReply reply = AskNetwork(address, {"T"}, request);
  EXPECT_EQ(Fact(reply, U"ScoreInfo", "Sum of squared errors"), "36");
  EXPECT_EQ(Fact(reply, U"ScoreInfo", "Mean squared error"), "36");  // one row has a target
}

TEST_P(NetworksTest, RowsWithoutWeightAddNothing) {
  AddTable("T", {{U"x", {1, 2, 3, 4}}, {U"y", {1, 3, 2, 50}}, {U"w", {1, 2, 1, kMissing}}});
  NetworkRequest request = Training(U"y", {U"x"});
  request.weight = U"w";
  const NetworkReply reply = AskNetwork(address, {"T"}, request);
  EXPECT_EQ(Fact(reply, U"ModelInfo", "Number of observations used"), "4");
  EXPECT_NEAR(Objective(reply), 0.5 * 2.25, 1e-7);
}

// Other clients get unweighted errors and specify the replacement of missing numbers in each request.
TEST_P(NetworksTest, UseWeightsAndMeansForOurClient) {
  AddTable("T", {{U"x", {1, 2, 3, 4, kMissing}}, {U"y", {1, 3, 2, 5, 4}}, {U"w", {1, 1, 1, 5, 0}}});
  NetworkRequest request = Training(U"y", {U"x"});
  request.parameters.missing = static_cast<std::int32_t>(Replacement::Mean);
  for (const bool areOurs : {false, true}) {
    const Selection rows{.table = "T", .asOtherClient = !areOurs};
    const std::string model = AskNetwork(address, rows, request, true).made;
    EXPECT_EQ(AskColumnInfo(address, model).back().record.name[1] == U'M', areOurs);
    NetworkRequest scoring{.target = U"y", .inputs = {U"x"}, .weight = U"w", .model = model};
    scoring.parameters.neuralFlags = ANNParms::kScore;
    const NetworkReply score = AskNetwork(address, rows, scoring);
    EXPECT_EQ(Fact(score, U"ScoreInfo", "Number of observations used"), areOurs ? "5" : "4");
    // Residuals of y = 0.25 + 1.1 x at the five points; the last x is replaced by the mean, 2.5.
    const double errors[] = {0.35, -0.55, 1.55, -0.35, 1}, weights[] = {1, 1, 1, 5, 0};
    double expected = 0;
    for (int i = 0; i < 5; ++i) {
      const double weight = areOurs ? weights[i] : i < 4;
      expected += weight * errors[i] * errors[i];
    }
    EXPECT_NEAR(std::stod(Fact(score, U"ScoreInfo", "Sum of squared errors")), expected, 1e-5) << areOurs;
    const Selection some{.table = "T", .where = U"x > 1", .asOtherClient = !areOurs};
    for (const auto& [its, table] : {std::pair(request, U"ModelInfo"), std::pair(scoring, U"ScoreInfo")}) {
      EXPECT_EQ(Fact(AskNetwork(address, some, its), table, "Number of observations read"),
                areOurs ? "3" : "5");
    }
  }
}

// For other clients the penalty applies to the weights themselves. Continuing the training with the same seed
// doesn't change the initial weights of the penalty.
TEST_P(NetworksTest, PenalizeChangesOfInitialWeightsForOurClient) {
  AddTable("T", {{U"x", {1, 2, 3, 4}}, {U"z", {4, 1, 2, 3}}, {U"y", {1, 3, 2, 5}}});
  NetworkRequest request = Training(U"y", {U"x", U"z"});
  request.units = {50};
  for (const bool areOurs : {false, true}) {
    const Selection rows{.table = "T", .asOtherClient = !areOurs};
    request.parameters.weightDecay = 1e6;
    const NetworkReply reply = AskNetwork(address, rows, request);
    const std::vector<double>& weights = Numbers(*reply.Find(U"ANNWeightInfo"), U"Weight");
    const auto isLarge = [](double weight) { return std::abs(weight) > 0.1; };
    // 100 connections lead to hidden nodes, 50 to the output.
    const auto large = std::ranges::count_if(weights, isLarge);
    EXPECT_EQ(large > 90, areOurs) << large;
    EXPECT_EQ(large > 1, areOurs) << large;
  }
  request.parameters.weightDecay = 0.1;
  const double objective = Objective(AskNetwork(address, {"T"}, request));
  NetworkRequest further = request;
  further.parameters.maxIter = 5;
  further.model = AskNetwork(address, {"T"}, further, true).made;
  further.parameters.neuralFlags |= ANNParms::kGoOn;
  further.parameters.maxIter = 500;
  EXPECT_NEAR(Objective(AskNetwork(address, {"T"}, further)), objective, 1e-4 * objective);
}

// Recurrent networks are trained without derivatives. The reported optimum must belong to the saved weights.
TEST_P(NetworksTest, CanBeRecurrent) {
  std::vector<double> x, y;
  for (int i = 0; i < 60; ++i) {
    x.push_back(i / 10.0 - 3);
    y.push_back(2 * std::tanh(x.back()) + 1);
  }
  AddTable("T", {{U"x", x}, {U"y", y}});
  NetworkRequest request = Training(U"y", {U"x"});
  request.ownActivations = {5};
  request.from = {0, 1, 1};
  request.to = {1, 1, 9};
  request.parameters.fConv = kMissing;
  request.parameters.maxIter = 400;
  const NetworkReply reply = AskNetwork(address, {"T"}, request, true);
  EXPECT_LT(Objective(reply), 1);
  EXPECT_EQ(Fact(reply, U"ModelInfo", "Architecture"), "CUSTOM");
  request.model = reply.made;
  request.parameters.neuralFlags |= ANNParms::kGoOn;
  request.parameters.maxIter = 1;
  const QJTable steps = *AskNetwork(address, {"T"}, request).Find(U"OptIterHistory");
  EXPECT_NEAR(Numbers(steps, U"Objective")[0], Objective(reply), 1e-9);
}

TEST_P(NetworksTest, AreRefusedWhenDamaged) {
  AddTable("T", {{U"x", {1, 2, 3, 4}}, {U"y", {1, 3, 2, 5}}});
  NetworkRequest scoring{.model = "KEPT"};
  scoring.parameters.neuralFlags = ANNParms::kScore;
  const auto status = [&](const std::vector<TestColumn>& network) {
    AddTable("KEPT", network);
    const Status found = StatusOfRequest([&] { AskNetwork(address, {"T"}, scoring, true); });
    AskDrop(address, "KEPT");
    return found;
  };
  EXPECT_TRUE(status(SavedNetworkRows()).Ok());
  const auto place = [](TextView name) {
    const std::vector<TestColumn> columns = SavedNetworkRows();
    return static_cast<std::size_t>(std::ranges::find(columns, name, &TestColumn::name) - columns.begin());
  };
  struct Damage {
    TextView column;
    std::size_t row;
    double value;
  };
  for (const auto& [column, row, value] : {Damage{U"_NodeID_", 1, 2},
                                           {U"_NodeID_", 1, 1e300},
                                           {U"_NodeID_", 0, -1},
                                           {U"_NodeType_", 0, kMissing},
                                           {U"_NodeType_", 1, 4},
                                           {U"_NodeType_", 0, 3},
                                           {U"_StdData_", 0, 17},
                                           {U"_LayerID_", 1, 0},
                                           {U"_Activation_", 1, 7},
                                           {U"_Combination_", 1, kMissing},
                                           {U"_Bias0_", 1, kMissing},
                                           {U"_ConnTo_", 0, 0},
                                           {U"_ConnTo_", 0, 1e18},
                                           {U"_Weight0_", 0, kMissing}}) {
    std::vector<TestColumn> damaged = SavedNetworkRows();
    damaged[place(column)].values[row] = value;
    EXPECT_EQ(status(damaged), ZOLT_E_MODEL_TABLE_LAYOUT) << ToUtf8(column) << ' ' << value;
  }
  for (std::size_t i = 0; i < SavedNetworkRows().size(); ++i) {
    std::vector<TestColumn> damaged = SavedNetworkRows();
    damaged.erase(damaged.begin() + static_cast<std::ptrdiff_t>(i));
    EXPECT_EQ(status(damaged), ZOLT_E_MODEL_TABLE_LAYOUT) << i;
  }
  EXPECT_EQ(status({{U"x", {1, 2}}}), ZOLT_E_MODEL_TABLE_LAYOUT);
  std::vector<TestColumn> foreign = SavedNetworkRows();
  foreign[2].texts[0] = "z";
  EXPECT_EQ(status(foreign), ZOLT_E_VAR_NOT_FOUND);
}

// Levels are matched by text, in any order.
TEST_P(NetworksTest, ContinueTrainingWithKnownLevels) {
  AddTable("T", {{U"k", {}, {"b", "c", "d", "b"}}, {U"y", {1, 2, 3, 1}}});
  AddTable("FEWER", {{U"k", {}, {"d", "c"}}, {U"y", {3, 2}}});
  AddTable("MORE", {{U"k", {}, {"a", "b"}}, {U"y", {7, 1}}});
  NetworkRequest request = Training(U"y", {U"k"});
  request.model = AskNetwork(address, {"T"}, request, true).made;
  request.parameters.neuralFlags |= ANNParms::kGoOn;
  request.parameters.gConv = 1e300;
  EXPECT_NEAR(Objective(AskNetwork(address, {"FEWER"}, request)), 0, 1e-9);
  EXPECT_EQ(StatusOfRequest([&] { AskNetwork(address, {"MORE"}, request); }), ZOLT_E_MODEL_TABLE_LAYOUT);
}

// Whether a number is a class is determined when the network is created.
TEST_P(NetworksTest, ContinueTrainingWithNumericLevels) {
  AddTable("T", {{U"k", {1, 2, 1}}, {U"y", {1, 2, 1}}});
  AddTable("MORE", {{U"k", {1, 7}}, {U"y", {1, 3}}});
  NetworkRequest request = Training(U"y", {U"k"});
  request.nominal = {U"k"};
  request.model = AskNetwork(address, {"T"}, request, true).made;
  request.parameters.neuralFlags |= ANNParms::kGoOn;
  request.nominal.clear();
  EXPECT_NEAR(Objective(AskNetwork(address, {"T"}, request)), 0, 1e-9);
  EXPECT_EQ(StatusOfRequest([&] { AskNetwork(address, {"MORE"}, request); }), ZOLT_E_MODEL_TABLE_LAYOUT);
}

TEST_P(NetworksTest, FailWithoutRows) {
  AddTable("T", {{U"k", {}, {"a", "b"}}, {U"y", {}, {"c", "d"}}, {U"x", {1, 2}}, {U"z", {1, 2}}});
  const Selection none{"T", U"x > 9"};
  NetworkRequest request = Training(U"y", {U"k"});
  request.units = {3, 2};
  EXPECT_EQ(StatusOfRequest([&] { AskNetwork(address, none, request, true); }), ZOLT_E_VAR_ALL_MISSING);
  request = Training(U"z", {U"x"});
  request.model = AskNetwork(address, {"T"}, request, true).made;
  request.parameters.neuralFlags |= ANNParms::kGoOn;
  EXPECT_EQ(StatusOfRequest([&] { AskNetwork(address, none, request, true); }), ZOLT_E_NO_START_POINT);
}

// Two large layers with few connections would need a huge dense matrix.
TEST_P(NetworksTest, RefuseMoreNodesThanFitIntoMemory) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "Sanitizers end a process that requests too much memory.";
#endif
  AddTable("T", {{U"x", {1, 2, 3, 4}}, {U"y", {1, 3, 2, 5}}});
  constexpr int kNodes = 200'000;  // per hidden layer
  const std::map<TextView, double> hidden{{U"_NodeType_", 2}, {U"_Activation_", 1}, {U"_Combination_", 2},
                                          {U"_Bias0_", 0},    {U"_ConnTo_", 1},     {U"_Weight0_", 1}};
  std::vector<TestColumn> network = SavedNetworkRows();
  for (auto& [name, values, texts] : network) {
    if (!texts.empty()) {
      texts.insert(texts.begin() + 1, 2 * kNodes, "");
      continue;
    }
    const auto found = hidden.find(name);
    values.insert(values.begin() + 1, 2 * kNodes, found == hidden.end() ? kMissing : found->second);
    for (int node = 0; node < 2 * kNodes + 2; ++node) {
      const int layer = (node + kNodes - 1) / kNodes;
      double& value = values[static_cast<std::size_t>(node)];
      if (name == U"_NodeID_") value = node;
      if (name == U"_LayerID_") value = layer;
      if (name == U"_ConnTo_" && layer < 3) value = layer * kNodes + 1;  // first node of the next layer
    }
  }
  AddTable("KEPT", network);
  NetworkRequest scoring{.model = "KEPT"};
  scoring.parameters.neuralFlags = ANNParms::kScore;
  EXPECT_EQ(StatusOfRequest([&] { AskNetwork(address, {"T"}, scoring); }), ZOLT_E_NO_MEMORY);
  ExpectService();
}

TEST_P(NetworksTest, KeepTheBestOfSeveralAttempts) {
  std::mt19937 random(3);
  std::vector<double> x, y;
  for (int i = 0; i < 200; ++i) {
    x.push_back(i / 25.0);
    y.push_back(std::sin(x.back()) + static_cast<double>(random() % 100) / 500);
  }
  AddTable("T", {{U"x", x}, {U"y", y}});
  for (const double step : {kMissing, 0.5}) {
    NetworkRequest request = Training(U"y", {U"x"});
    request.units = {3};
    request.parameters.retryCount = 6;
    request.parameters.ANNCount = 2;
    request.parameters.step = step;
    request.parameters.maxIter = 40;
    const NetworkReply reply = AskNetwork(address, {"T"}, request);
    const QJTable& steps = *reply.Find(U"OptIterHistory");
    std::map<double, double> last;  // final objective of each attempt
    for (std::size_t i = 0; i < steps.Rows(); ++i) {
      last[Numbers(steps, U"TryID")[i]] = Numbers(steps, U"Objective")[i];
    }
    ASSERT_THAT(last, SizeIs(6));
    std::vector<double> sorted;
    for (const auto& [number, objective] : last) sorted.push_back(objective);
    std::ranges::sort(sorted);
    EXPECT_NEAR(Objective(reply), sorted[0], 1e-9 * sorted[0]);
    EXPECT_NEAR(last[std::stod(Fact(reply, U"ModelInfo", "Try ID"))], sorted[0], 1e-9 * sorted[0]);
    EXPECT_THAT(Numbers(*reply.Find(U"ANNWeightInfo"), U"Weight"), SizeIs(7));
  }
}

TEST_P(NetworksTest, RefuseInvalidParameters) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "Sanitizers end a process that requests too much memory.";
#endif
  AddTable("T",
           {{U"x", {1, 2, 3, 4}}, {U"y", {1, 3, 2, 5}}, {U"none", {kMissing, kMissing, kMissing, kMissing}}});
  const auto status = [&](const std::function<void(NetworkRequest&)>& change) {
    NetworkRequest request = Training(U"y", {U"x"});
    change(request);
    return StatusOfRequest([&] { AskNetwork(address, {"T"}, request); });
  };
  EXPECT_EQ(status([](NetworkRequest& request) { request.parameters.neuralFlags = 0; }),
            ZOLT_E_INVALID_OPTION);
  EXPECT_EQ(status([](NetworkRequest& request) { request.units = {-1}; }), ZOLT_E_INVALID_OPTION);
  EXPECT_EQ(status([](NetworkRequest& request) { request.units = {2'000'000'000}; }), ZOLT_E_NO_MEMORY);
  EXPECT_EQ(status([](NetworkRequest& request) { request.units = {2}, request.activations = {7}; }),
            ZOLT_E_INVALID_OPTION);
  EXPECT_EQ(status([](NetworkRequest& request) { request.inputs = {U"z"}; }), ZOLT_E_VAR_NOT_FOUND);
  EXPECT_EQ(status([](NetworkRequest& request) { request.weight = U"kind"; }),
            ZOLT_E_ANALYSIS_VAR_NOT_NUMERIC);
  EXPECT_EQ(status([](NetworkRequest& request) { request.inputs = {U"none"}; }), ZOLT_E_VAR_ALL_MISSING);
  EXPECT_EQ(status([](NetworkRequest& request) { request.parameters.neuralFlags |= ANNParms::kGoOn; }),
            ZOLT_E_INVALID_ARGUMENT);
  Selection groups{"T"};
  groups.by.columns = {U"kind"};
  EXPECT_EQ(StatusOfRequest([&] { AskNetwork(address, groups, Training(U"y", {U"x"})); }),
            ZOLT_E_INVALID_OPTION);
}

// Each node has its own activation and combination function.
TEST_P(NetworksTest, ScoreWithLayersThatMixFunctions) {
  AddTable("T", {{U"x", {1, 2, 3}}, {U"y", {1, 3, 2}}});
  const double none = kMissing;
  AddTable("KEPT", {{U"_StdData_", {2, 2, none, none, none}},
                    {U"_NodeType_", {1, 1, 2, 2, 3}},
                    {U"_VarName_", {}, {"x", "x", "", "", "y"}},
                    {U"_VarMin_", {1, 1, none, none, 1}},
                    {U"_VarMax_", {3, 3, none, none, 3}},
                    {U"_VarMean_", {2, 2, none, none, 2}},
                    {U"_VarStd_", {1, 1, none, none, 1}},
                    {U"_NodeID_", {0, 0, 1, 2, 3}},
                    {U"_LayerID_", {0, 0, 1, 1, 2}},
                    {U"_Activation_", {1, 1, 5, 3, 1}},
                    {U"_Combination_", {1, 1, 2, 3, 2}},
                    {U"_Bias0_", {0, 0, 0.5, 0.5, 1}},
                    {U"_ConnTo_", {1, 2, 3, 3, none}},
                    {U"_Weight0_", {0.25, 2, 2, 3, none}}});
  NetworkRequest scoring{.carried = {U"x"}, .model = "KEPT"};
  scoring.parameters.neuralFlags = ANNParms::kScore;
  const QJTable rows = AskRows(address, {{AskNetwork(address, {"T"}, scoring, true).made}});
  for (std::size_t i = 0; i < 3; ++i) {
    const double x = Numbers(rows, U"x")[i], distance = 0.5 * (x - 2);
    EXPECT_NEAR(Numbers(rows, U"NN_y")[i],
                1 + 2 * std::tanh(0.25 * x + 0.5) + 3 * std::exp(distance * distance), 1e-12);
  }
}

}  // namespace
}  // namespace zolt
