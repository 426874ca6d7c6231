// Results for the rows that a grant shows don't depend on the number or the position of the hidden rows.
#include <gmock/gmock.h>

#include <cmath>
#include <random>

#include "client/clusters.h"
#include "client/models.h"
#include "request/signature.h"
#include "tables/columns/row_layout.h"
#include "tests/relay.h"
#include "tests/row_lines.h"
#include "tests/server/grid_fixture.h"
#include "tests/upload.h"

namespace zolt {
namespace {

class HiddenRows : public GridTest, public testing::WithParamInterface<int> {
 protected:
  static constexpr std::uint64_t kSigningKey = 4711;

  // Inserts hidden rows after every third visible row.
  void Load(int visible, int hidden) {
    std::mt19937 random(5);
    std::vector<double> id, x, y, isHidden;
    const auto add = [&](double hides) {
      const double place = 100 * static_cast<double>(random()) / random.max();
      x.push_back(hides != 0 ? 1e3 * place : place);
      y.push_back(static_cast<double>(random() % 100) < place);
      isHidden.push_back(hides);
    };
    for (int i = 0; i < visible; ++i) {
      add(0);
      const std::mt19937 next = random;
      for (int k = 0; i % 3 == 0 && k < hidden; ++k) add(1);
      random = next;
    }
    Upload(address, "T", TestRows({{U"x", x}, {U"y", y}, {U"hidden", isHidden}}));
  }

  const std::function<std::string(QJPLIM_ACTION&)> sign = [](QJPLIM_ACTION& header) {
    header.flags |= flag::isSigned;
    const std::string token = MakeToken(
        kSigningKey, {.action = header.action, .tableName = header.TableName(), .rowFilter = U"hidden = 0"});
    const auto length = static_cast<std::int32_t>(token.size());
    return std::string(reinterpret_cast<const char*>(&length), sizeof length) + token;
  };
};
INSTANTIATE_TEST_SUITE_P(WorkerProcesses, HiddenRows, testing::Values(0, 3));

TEST_P(HiddenRows, DoNotAffectClusters) {
  Start({.signingKey = kSigningKey, .memoryPercent = 100}, GetParam());
  const Relay granted(
      geteuid(), address, [] {}, sign);
  for (const std::int32_t method : {ClusterParms::kMeans, ClusterParms::kGroups, ClusterParms::kDensity}) {
    std::vector<std::string> first;
    for (const int hidden : {0, 1, 5}) {
      Load(900, hidden);
      ClusterRequest request{.columns = {U"x"}};
      request.parameters.method = method;
      request.parameters.seed = 7;
      request.parameters.numClusters = 5;
      if (method == ClusterParms::kGroups) request.parameters.groupMaxDistance = 2;
      request.parameters.clusterEps = 0.2;
      request.parameters.clusterMinPoints = 4;
      std::vector<std::string> found;
      for (const ReceivedCluster& cluster : AskClusters(granted.address, {"T"}, request).clusters) {
        found.push_back(std::to_string(cluster.record.frequency) + ' ' + NumberToText(cluster.centre[0], 9));
      }
      EXPECT_GT(found.size(), 2u) << method;
      if (first.empty()) first = found;
      EXPECT_EQ(found, first) << method << ' ' << hidden;
      AskDrop(address, "T");
    }
  }
}

TEST_P(HiddenRows, DoNotAffectModelAssessment) {
  Start({.signingKey = kSigningKey, .memoryPercent = 100}, GetParam());
  const Relay granted(
      geteuid(), address, [] {}, sign);
  std::vector<std::string> first;
  for (const int hidden : {0, 1, 4}) {
    Load(100'000, hidden);
    std::vector<std::string> found;
    for (const QJTable& table :
         AskAssessment(granted.address, {"T"}, {.predictions = {U"x"}, .target = U"y", .events = {"1"}})) {
      for (std::string& line : RowLines(table)) found.push_back(std::move(line));
    }
    if (first.empty()) first = found;
    EXPECT_EQ(found, first) << hidden;
    AskDrop(address, "T");
  }
}

}  // namespace
}  // namespace zolt
