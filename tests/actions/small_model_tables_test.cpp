// Result tables of small models stay in the first process of a grid until other processes need them. The
// first request for such a table, whatever it is, must work as for any other table.
#include <filesystem>
#include <functional>

#include "client/changes.h"
#include "client/clusters.h"
#include "client/columns.h"
#include "client/derived.h"
#include "client/files.h"
#include "client/models.h"
#include "client/results.h"
#include "client/rows.h"
#include "client/tables.h"
#include "tests/row_lines.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

class SmallModelTables : public testing::TestWithParam<int> {
 protected:
  using Lines = std::vector<std::string>;
  using Maker = std::function<std::string()>;  // creates a table and returns its name

  SmallModelTables() {
    std::vector<TestColumn> few{{U"x", {}}, {U"y", {}}}, other{{U"x", {}}, {U"twice", {}}};
    for (int i = 0; i < 60; ++i) {
      few[0].values.push_back(i), few[1].values.push_back(i % 2 + (i < 20 ? 10 : 90));
      other[0].values.push_back(i), other[1].values.push_back(2 * i);
    }
    Upload(address, "FEW", TestRows(few));
    Upload(address, "OTHER", TestRows(other));
  }
  ~SmallModelTables() override { std::filesystem::remove_all(folder); }

  Lines Read(const std::string& table) const {
    Lines lines = RowLines(AskRows(address, {{table}, {}, 0, 1000}));
    std::ranges::sort(lines);
    return lines;
  }

  // Returns requests that use a table in different ways. Each gets a table that no request has read yet, and
  // returns a table that shows the result.
  std::vector<std::pair<const char*, std::function<std::string(const std::string&)>>> Uses(Maker make) {
    const auto save = [this](const std::string& made) {
      const std::string path = "saved" + std::to_string(++files);
      return AskLoad(address, AskSave(address, {made}, {.path = path}).path);
    };
    const auto exportIt = [this](const std::string& made) {
      const std::string name = "EXPORTED" + std::to_string(++files);
      ExportTable(address, made, U"x > 3", folder / name);
      return ImportTable(address, folder / name, name), name;
    };
    const auto joinTo = [this](const std::string& made, bool asView) {
      return AskJoin(address, {"OTHER"}, {{made, U"x"}}, asView);
    };
    const auto appendRows = [this](const std::string& made) {
      const double rows[] = {100, 101, 102};
      TableAppend more(address, made, {sizeof(double), {U"x"}, {0}});
      more.Send(std::as_bytes(std::span(rows)));
      return more.Finish(), made;
    };
    const auto append = [this](const std::string& target, const std::string& source) {
      return (void)AskAppendTables(address, {target}, std::array{source}), target;
    };
    const auto pack = [this](const std::string& made) {
      const std::string copy = AskCompression(address, {made}, CompressionMode::Compress).copy;
      return copy.empty() ? AskCompression(address, {made}, CompressionMode::Uncompress).copy : copy;
    };
    using Made = const std::string&;
    return {
        {"save", save},
        {"export", exportIt},
        {"join as facts",
         [this](Made made) {
           return AskJoin(address, {made}, {{"OTHER", U"x"}});
         }},
        {"join as a dimension", [=](Made made) { return joinTo(made, false); }},
        {"join as a view", [=](Made made) { return joinTo(made, true); }},
        {"append rows", appendRows},
        {"append one to another", [=](Made made) { return append(made, make()); }},
        {"append to a table",
         [=, this](Made made) { return append(AskPartition(address, {"OTHER"}), made); }},
        {"update",
         [this](Made made) {
           return (void)AskUpdate(address, {made, U"x > 9"}, U"x = -x"), made;
         }},
        {"delete",
         [this](Made made) {
           return (void)AskDeleteRows(address, {made, U"x > 9"}), made;
         }},
        {"add a column", [this](Made made) { return AskAddColumn(address, made, U"z", U"z = x + 1"), made; }},
        {"pack or unpack", pack},
        {"put behind",
         [=, this](Made made) { return AskDerive(address, {.rows = {make()}, .secondTable = made}); }}};
  }

  // Expects the same results as for copies that are distributed over all processes.
  void ExpectAsAnyTable(const Maker& make) {
    const Maker makeDistributed = [&] { return AskPartition(address, {make()}); };
    const auto uses = Uses(make), usual = Uses(makeDistributed);
    for (std::size_t i = GetParam() == 1; i < uses.size(); ++i) {  // one process has no folder for files
      SCOPED_TRACE(uses[i].first);
      const Lines expected = Read(usual[i].second(makeDistributed()));
      EXPECT_GE(expected.size(), 10u);
      EXPECT_EQ(Read(uses[i].second(make())), expected);
    }
  }

  static std::filesystem::path MakeFolder() {
    const std::filesystem::path path = testing::TempDir() + "small_models_" + std::to_string(getpid());
    return std::filesystem::create_directories(path), path;
  }

  const std::filesystem::path folder = MakeFolder();
  const ServerProgram server{GetParam(), {"--files", folder}};
  const ServerAddress address = server.Address();
  int files = 0;
};
INSTANTIATE_TEST_SUITE_P(Processes, SmallModelTables, kProcesses);

TEST_P(SmallModelTables, OfClustersBehaveLikeOthers) {
  ClusterRequest request{.columns = {U"x", U"y"}};
  request.parameters.clusterFlag = ClusterParms::kMembers | ClusterParms::kCopyColumns;
  request.parameters.method = ClusterParms::kMeans;
  request.parameters.seed = 1;
  ExpectAsAnyTable([&] { return AskClusters(address, {"FEW"}, request).members; });
}

TEST_P(SmallModelTables, OfFitsBehaveLikeOthers) {
  ModelRequest fit{.response = U"y", .effects = {{U"x"}}, .ids = {U"x"}};
  fit.parameters.fitModelFlags = fit.parameters.kScore;
  ExpectAsAnyTable([&] { return AskFitModel(address, {"FEW"}, fit).temporaryTables.at(0); });
}

}  // namespace
}  // namespace zolt
