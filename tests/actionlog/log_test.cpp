// Log entries of a real server and its clients.
#include <gmock/gmock.h>
#include <sys/mman.h>

#include <fstream>
#include <map>
#include <optional>
#include <thread>

#include "actions/groups/wire.h"
#include "client/clusters.h"
#include "client/derived.h"
#include "client/forecasts.h"
#include "client/graphs.h"
#include "client/groups.h"
#include "client/load.h"
#include "client/models.h"
#include "client/networks.h"
#include "client/pairs.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "host/api/missing.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/parameters.h"
#include "request/request_state.h"
#include "request/server_records.h"
#include "server/receive.h"
#include "server/serve.h"
#include "tests/server/server_fixture.h"

namespace zolt {
namespace {

using std::literals::operator""sv;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

constexpr std::int32_t kNumRows = 18;
constexpr std::int32_t kSetParm = 49;
constexpr std::int32_t kServerVersion = 60;

class ActionLogTest : public ServerTest {
 protected:
  ActionLogTest() {
    std::filesystem::create_directories(logs);
    options.log.form = ActionLogOptions::Form::Standard;
    options.log.keep = true;
    options.log.directory = logs.u32string();
  }
  ~ActionLogTest() override {
    server.reset();  // may still write to the log until it ends
    std::filesystem::remove_all(logs);
  }

  // Returns the lines of all files in the order of the requests. Stops the server first, since the last line
  // is written after the reply.
  std::vector<std::string> Lines() {
    server.reset();
    std::map<int, std::string> lines;
    for (const auto& file : std::filesystem::directory_iterator(logs)) {
      std::ifstream text(file.path());
      for (std::string line; std::getline(text, line);) {
        const int id = line.starts_with("ID=") ? std::atoi(line.c_str() + 3) : static_cast<int>(lines.size());
        EXPECT_TRUE(lines.emplace(id, line).second) << line;
      }
    }
    std::vector<std::string> ordered;
    for (auto& [id, line] : lines) ordered.push_back(std::move(line));
    return ordered;
  }

  // Reads until the connection is closed: the log entry is written after the reply but before that.
  void AskAndAwaitLine(const QJPLIM_ACTION& header) {
    Connection connection = Ask(header);
    EXPECT_THROW(for (;;) connection.Read<std::byte>(), ConnectionLost);
  }

  std::filesystem::path File() const { return std::filesystem::directory_iterator(logs)->path(); }
  std::size_t CountFiles() const {
    const std::filesystem::directory_iterator files(logs);
    return static_cast<std::size_t>(std::distance(begin(files), end(files)));
  }

  const std::filesystem::path logs = directory.string() + "_log";
  ServerOptions options;
};

// Returns the value of `key` in a line, up to the next field.
std::string Field(const std::string& line, const std::string& key, const std::string& next) {
  const std::size_t start = line.find(key + "=") + key.size() + 1;
  return line.substr(start, line.find("," + next + "=", start) - start);
}

TEST_F(ActionLogTest, RecordsRequestsAndTheirResults) {
  Start(options);
  ExpectService();
  QJPLIM_ACTION header = MakeHeader(kNumRows, "sales");
  header.flags |= flag::orderBy;
  header.flags2 |= flag2::comment;
  header.whereLength = 5;
  header.value1 = 0.1;
  header.value2 = std::numeric_limits<double>::quiet_NaN();
  header.timeLimit = 9;
  FillField(header.firstColumn, U"x");
  {
    Connection connection = Ask(header);
    connection.Write(std::int32_t{4});
    connection.Write(std::array{'w', 'h', 'y', '?'});
    connection.WriteText(U"a > 1");
    connection.Write(std::array{3, 6});
    connection.WriteText(U"a\0b\0c\0"sv);
    connection.Write(std::array<std::int8_t, 3>{0, 1, 5});
    connection.Write(std::array{0, 1, 0});
    EXPECT_EQ(connection.ReadStatus().status, ZOLT_E_TABLE_NOT_FOUND);
  }
  EXPECT_TRUE(Ask(MakeHeader(99)).ReadStatus().status.Failed());
  { const Connection silent(address); }

  const auto lines = Lines();
  ASSERT_EQ(lines.size(), 3u);
  EXPECT_THAT(lines[0], HasSubstr(",Port=" + std::to_string(address.port) + ",RawCmd=action=ServerVersion "));
  EXPECT_THAT(lines[0], HasSubstr(",JnlMsg=,StatusMsg=Success.,RunTime=        "));
  const std::string command =
      "action=NumRows \"name=SALES\" \"WhereClause=a > 1\" \"OrderByVarnames=a,b,c\" \"SortOrder=0,1,3\""
      " \"OrderByAggregators=0,1,0\" \"Flags=65568\" \"Flags2=16777216\" \"Parm1=0.1\" \"XVar=x\""
      " \"timeout=9\" \"comment=why?\"";
  EXPECT_EQ(Field(lines[1], "RawCmd", "ExeCmd"), command);
  EXPECT_EQ(Field(lines[1], "ExeCmd", "JnlMsg"), command);
  EXPECT_EQ(Field(lines[1], "JnlMsg", "StatusMsg"), "1-4:Table \"SALES\" was not found.");
  EXPECT_EQ(Field(lines[1], "StatusMsg", "RunTime"), "Table \"SALES\" was not found.");
  EXPECT_THAT(lines[2], HasSubstr("RawCmd=action=UNKNOWN(ID=99) "));
  EXPECT_THAT(lines[2], HasSubstr(",StatusMsg=" + std::string(GetMessageText(ZOLT_E_ACTION_NOT_APPLICABLE))));
}

TEST_F(ActionLogTest, ShowsTheParametersOfActions) {
  Start(options);
  Connection connection = Ask(MakeHeader(kSetParm));
  connection.AnswerChallenge();
  connection.Expect();
  QJPLIM_SETPARM parameters{};
  parameters.kind = QJPLIM_SETPARM::kMaxConcurrent;
  parameters.textLength = 2;
  parameters.number = 7;
  connection.Write(parameters);
  connection.WriteText(U"ab");
  connection.Expect();
  const std::string items = R"( "type=1" "stringValue=ab" "intValue=7" "dobuleValue=0")";
  const std::string line = Lines().at(0);
  EXPECT_THAT(Field(line, "RawCmd", "ExeCmd"), HasSubstr(items));
  EXPECT_THAT(Field(line, "ExeCmd", "JnlMsg"), HasSubstr(items));
}

TEST_F(ActionLogTest, NamesColumns) {
  Start(options);
  const std::string path = logs.string() + ".csv";
  std::ofstream(path) << "a,b\n1,2\n";
  LoadCsv(address, path, "t");
  std::filesystem::remove(path);
  AskTwelveBins(address, {"t", {}}, std::vector<Text>{U"b", U"A"});
  AskAddColumn(address, "t", U"c", U"c = a");
  AskJoin(address, {"t"}, {{"t", U"a", {}, {U"b", U"a"}}});
  AskTop(address, {"t"}, {});
  EXPECT_THROW(AskEdgeGraph(address, {"t"}, {.columns = {U"a", U"b"}}), RequestFailed);  // aren't texts
  const auto lines = Lines();
  EXPECT_EQ(Field(lines.at(1), "RawCmd", "ExeCmd"),
            R"(action=Summary "name=T" "timeout=-1" "SummaryFlags=4" "VarNames=b,A")");
  EXPECT_THAT(lines.at(2), HasSubstr(R"( "ExpressionScript=c = a" "VarNames=c")"));
  EXPECT_THAT(Field(lines.at(3), "ExeCmd", "JnlMsg"),
              HasSubstr(R"( "Dimension-0=tableName=t varNames=b,a factKey=a dimKey=a dimName=Dim1")"));
  EXPECT_THAT(Field(lines.at(4), "RawCmd", "ExeCmd"), HasSubstr(R"( "VarNames=a,b,c")"));  // all columns
  EXPECT_THAT(Field(lines.at(5), "RawCmd", "ExeCmd"), HasSubstr(R"( "VarNames=a,b")"));
}

TEST_F(ActionLogTest, DescribesNetworks) {
  Start(options);
  const std::string path = logs.string() + ".csv";
  std::ofstream(path) << "a,b\n1,2\n2,3\n";
  LoadCsv(address, path, "t");
  std::filesystem::remove(path);
  NetworkRequest query{.target = U"b", .inputs = {U"a"}, .units = {10, 0, 5}};
  query.parameters.neuralFlags = ANNParms::kTrain;
  query.parameters.maxIter = 1;
  query.parameters.lowerBound = -3;
  AskNetwork(address, {"t"}, query);
  const std::string line = Lines().at(1);
  EXPECT_THAT(Field(line, "RawCmd", "ExeCmd"),
              HasSubstr(R"( "inputVarNames=a" "TargetVarName=b" "neuralFlags=1" "hiddenUnits=10,0,5" )"));
  EXPECT_THAT(Field(line, "ExeCmd", "JnlMsg"), HasSubstr(R"( "architecture=2" "hiddenUnits=10,5" )"));
}

// Log readers identify some actions by code and removed ones by name.
TEST_F(ActionLogTest, KeepsTheOldNamesOfActions) {
  Start(options);
  const std::pair<std::int32_t, std::string> names[] = {{action::loadTable, "LoadTable"},
                                                        {action::addDimension, "AddDimension"},
                                                        {action::mdQuery, "MDQuery"},
                                                        {action::logistic, "Logistic"},
                                                        {action::deriveTable, "UNKNOWN(ID=54)"},
                                                        {action::loadCube, "UNKNOWN(ID=58)"},
                                                        {action::importTable, "UNKNOWN(ID=71)"},
                                                        {action::partDistinct, "UNKNOWN(ID=79)"},
                                                        {action::exportTable, "ExportTable"}};
  for (const auto& [code, name] : names) {
    QJPLIM_ACTION header = MakeHeader(code, "none");
    header.subAction = 2;  // of exports and imports
    Ask(header).ReadStatus();
  }
  const auto lines = Lines();
  for (std::size_t i = 0; i < std::size(names); ++i) {
    EXPECT_THAT(lines.at(i), HasSubstr("RawCmd=action=" + names[i].second + " "));
  }
}

TEST_F(ActionLogTest, DistinguishesForecastsOfClientRows) {
  Start(options);
  const std::vector<double> days{1, 5, 2, 6, 3, 7};  // each followed by its value
  AskForecasts(address, {.columns = {U"x"}, .time = U"day"}, {&days, 1});
  EXPECT_THAT(Lines().at(0), AllOf(HasSubstr("RawCmd=action=ForecastData "), HasSubstr(R"( "varNames=x" )"),
                                   Not(HasSubstr("aggregators="))));
}

TEST_F(ActionLogTest, RecordsTheTimeOfPhases) {
  Start(options);
  const std::string path = logs.string() + ".csv";
  std::ofstream(path) << "a,b\np,q\nq,r\n";
  LoadCsv(address, path, "t");
  std::filesystem::remove(path);
  ClusterRequest query;
  query.parameters.method = ClusterParms::kDensity;
  query.parameters.clusterEps = query.parameters.clusterMinPoints = 1;
  query.parameters.convergence = kMissing;
  for (const std::uint32_t flags2 : {std::uint32_t{0}, flag2::timePhases}) {
    const Selection rows{.table = "t", .by = {.flags2 = flags2}};
    AskClusters(address, rows, query);
    AskHypergraph(address, rows, {});
  }
  const auto lines = Lines();
  EXPECT_THAT(lines.at(1) + lines.at(2), Not(HasSubstr("EventMsg=")));
  // The method has no such parameter.
  EXPECT_THAT(Field(lines.at(1), "ExeCmd", "JnlMsg"), HasSubstr(R"( "Convergence=." "MaxIterations=0" )"));
  constexpr auto kHeading =
      "EventMsg=Timing=Timing On Rank 0 Tag Percent TtlTime Freq AveTime MinTime MaxTime ";
  EXPECT_THAT(lines.at(3), AllOf(HasSubstr(std::string(kHeading) + "CLUST 100 "), HasSubstr(" DBScan "),
                                 HasSubstr(" DynamLevel ")));
  EXPECT_THAT(lines.at(4), HasSubstr(std::string(kHeading) + "HYPGRP 100 "));
}

TEST_F(ActionLogTest, ShowsDefaultParameters) {
  Start(options);
  const std::string path = logs.string() + ".csv";
  std::ofstream(path) << "a,b\n1,2\n";
  LoadCsv(address, path, "t");
  std::filesystem::remove(path);
  AskTop(address, {"t"}, {.columns = {U"a"}, .largest = -5});
  AskAssessment(address, {"t"}, {.predictions = {U"a"}, .target = U"b"});
  AskFitModel(address, {"t"}, {.response = U"b", .effects = {{U"a"}}});
  AskScatterMatrix(address, {"t"}, std::vector<Text>{U"a", U"b"}, {});
  const auto lines = Lines();
  EXPECT_THAT(Field(lines.at(1), "RawCmd", "ExeCmd"), HasSubstr(R"("k1=-5" "k2=0" "aggregatorFlags=0")"));
  EXPECT_THAT(Field(lines.at(1), "ExeCmd", "JnlMsg"), HasSubstr(R"("k1=1" "k2=0" "aggregatorFlags=8")"));
  EXPECT_THAT(Field(lines.at(2), "ExeCmd", "JnlMsg"),
              HasSubstr(R"("CutStep=0.01" "MaxIterations=100" "NumBins=20")"));
  EXPECT_THAT(lines.at(4),
              HasSubstr(R"("Optimization=optimizeFlags=0 technique=4 minimumIterations=-1 nbest=0 )"));
  EXPECT_THAT(Field(lines.at(5), "ExeCmd", "JnlMsg"), HasSubstr(R"( "Xmax=1,2" "Xmin=1,2" )"));
}

// A small request must not cause a long line.
TEST_F(ActionLogTest, OmitsAnnouncedParametersThatAreMissing) {
  Start(options);
  const std::string path = logs.string() + ".csv";
  std::ofstream(path) << "a\n1\n";
  LoadCsv(address, path, "t");
  std::filesystem::remove(path);
  Connection connection = Ask(MakeHeader(action::aggregate, "t"));
  connection.Authenticate();
  AggregateParms all{};
  all.itemCount = 1'000'000;
  AggItemParms first{};
  first.percentileCount = -1;
  connection.Write(all);
  connection.Write(first);
  EXPECT_EQ(connection.ReadStatus().status, ZOLT_E_NO_MEMORY);
  EXPECT_LT(Lines().at(1).size(), 2000u);
}

TEST_F(ActionLogTest, ShowsParametersThatAnActionHasChanged) {
  Start(options);
  InstanceState& instance = server->Instance();
  ClientLink noClient(nullptr, instance.end);
  std::optional<RequestContext> request(std::in_place, instance, noClient);
  RequestContext& ccx = *request;
  TakeHeader(ccx, MakeHeader(kServerVersion));
  ccx.logRecord.Begin(ccx.header);
  {
    struct Bins {
      int bins = 0;
      void Describe(ParameterList& list) { list.Item("bins=", bins); }
    };
    Parameters<Bins> asked(ccx);
    EXPECT_TRUE(asked.Read().Ok());
    MutableStateOf(ccx).header.resultLimit = 9;
    asked.bins = 12;
  }
  instance.log(ccx, {});
  request.reset();  // must end before the server
  const std::string line = Lines().at(0);
  EXPECT_EQ(Field(line, "RawCmd", "ExeCmd"), "action=ServerVersion \"timeout=-1\"");
  EXPECT_EQ(Field(line, "ExeCmd", "JnlMsg"), "action=ServerVersion \"Limit=9\" \"timeout=-1\" \"bins=12\"");
}

TEST_F(ActionLogTest, RecordsCrashes) {
  Start(options);
  InstanceState& instance = server->Instance();
  ClientLink noClient(nullptr, instance.end);
  std::optional<RequestContext> request(std::in_place, instance, noClient);
  request->logRecord.Begin(MakeHeader(kServerVersion));
  const volatile int* const forbidden =
      static_cast<const int*>(mmap(nullptr, 4096, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
  instance.log(*request, RunAndReply(*request, [&] { return Status(*forbidden); }));
  request.reset();
  EXPECT_THAT(Lines().at(0), HasSubstr("StatusMsg=" + std::string(GetMessageText(ZOLT_E_EXCEPTION_1))));
}

TEST_F(ActionLogTest, EscapesLineBreaksFromClients) {
  Start(options);
  const Text hostile = U"a\nID=7,\r\n\v\f\x1B[2J\x85\x2028\x2029\x9B\xFFFFFFFF\xD800";
  QJPLIM_ACTION header = MakeHeader(kNumRows, "T\nID=8");
  header.whereLength = static_cast<std::int32_t>(hostile.size());
  header.flags2 |= flag2::comment;
  FillField(header.firstColumn, hostile);
  Connection connection = Ask(header);
  connection.Write(std::int32_t{5});
  connection.Write(std::array{'\n', 'I', 'D', '=', '9'});
  connection.WriteText(hostile);
  EXPECT_TRUE(connection.ReadStatus().status.Failed());
  ExpectService();

  const auto lines = Lines();
  ASSERT_EQ(lines.size(), 2u);
  EXPECT_THAT(lines[0], HasSubstr("WhereClause=a ID=7,    "));
  EXPECT_TRUE(std::ranges::none_of(lines[0], [](unsigned char byte) { return byte < ' ' || byte == 0x7F; }));
  for (const char* control : {"\u0085", "\u009B", "\u2028", "\u2029"}) {
    EXPECT_EQ(lines[0].find(control), std::string::npos);
  }
}

// The name of a temporary table is enough to use it.
TEST_F(ActionLogTest, HidesTheNamesOfTemporaryTables) {
  for (const bool isShown : {false, true}) {
    Start(options);
    server->Instance().showTemporaryNames = isShown;
    QJPLIM_ACTION header = MakeHeader(kNumRows, "_t_5a_3f");
    FillField(header.firstColumn, U"MAX_T_5");
    EXPECT_TRUE(Ask(header).ReadStatus().status.Failed());
    header.flags |= flag::isSigned;  // names in signed headers are logged unchanged
    Connection forger = Ask(header);
    forger.Write(std::int32_t{0});
    EXPECT_EQ(forger.ReadStatus().status, ZOLT_E_AUTH_FAILED);
    const auto lines = Lines();
    EXPECT_EQ(lines.at(1).find("5a") != std::string::npos, isShown);
    const std::string& line = lines.at(0);
    EXPECT_EQ(line.find("5A") != std::string::npos, isShown);
    EXPECT_THAT(line, HasSubstr(isShown ? "\"name=_T_5A_3F\"" : "Table \"_T_XXXX\" was"));
    EXPECT_THAT(line, HasSubstr("\"XVar=MAX_T_5\""));
    std::filesystem::remove(File());
  }
}

TEST_F(ActionLogTest, WritesTheCommonLogFormat) {
  options.log.form = ActionLogOptions::Form::Common;
  Start(options);
  AskAndAwaitLine(MakeHeader(kServerVersion));
  AskAndAwaitLine(MakeHeader(kNumRows, "sales"));
  EXPECT_THAT(
      Lines(),
      ElementsAre(testing::MatchesRegex(R"(- - .*\[../.../....:..:..:.. .....\] "GET /ServerVersion" 200 0)"),
                  testing::EndsWith("\"GET /NumRows/SALES\" 500 0")));
}

TEST_F(ActionLogTest, WritesWholeLinesForConcurrentClients) {
  constexpr int kClients = 8, kRequests = 50;
  options.log.largestFile = 5000;
  options.log.oldFiles = 1000;
  Start(options);
  {
    std::vector<std::jthread> clients;
    for (int client = 0; client < kClients; ++client) {
      clients.emplace_back([this] {
        for (int request = 0; request < kRequests; ++request) ExpectService();
      });
    }
  }
  const auto lines = Lines();
  EXPECT_EQ(lines.size(), std::size_t{kClients * kRequests});
  for (const std::string& line : lines) EXPECT_THAT(line, testing::MatchesRegex("ID=.*RunTime= +[0-9.]+"));
  EXPECT_GT(CountFiles(), 10u);
}

TEST_F(ActionLogTest, RotatesFiles) {
  options.log.largestFile = 1;  // each line gets its own file
  options.log.oldFiles = 3;
  Start(options);
  for (int request = 0; request < 9; ++request) AskAndAwaitLine(MakeHeader(kServerVersion));
  const auto lines = Lines();
  EXPECT_EQ(CountFiles(), 4u);
  ASSERT_EQ(lines.size(), 4u);
  EXPECT_TRUE(lines[0].starts_with("ID=6,"));
  EXPECT_TRUE(lines[3].starts_with("ID=9,"));
}

TEST_F(ActionLogTest, IsDeletedWithTheServerUnlessAClientKeepsIt) {
  options.log.keep = false;
  options.log.largestFile = 1;
  for (const bool isWanted : {false, true}) {
    Start(options);
    std::ofstream(logs / "other.log.1");
    QJPLIM_ACTION header = MakeHeader(kServerVersion);
    if (isWanted) header.flags |= flag::keepLogFiles;
    for (int request = 0; request < 3; ++request) Ask(header).Expect();
    server.reset();
    EXPECT_EQ(CountFiles(), isWanted ? 4u : 1u);
  }
}

TEST_F(ActionLogTest, ReportsAMissingFolderAtStart) {
  std::filesystem::remove(logs);
  Start(options);
  EXPECT_THAT(ToUtf8(host->Journal().Lines().at(0).text), HasSubstr(logs.string()));
}

TEST_F(ActionLogTest, FailsNoRequestWhenItCannotBeWritten) {
  Start(options);
  const auto troubles = [&] { return host->Journal().Lines().size(); };
  std::filesystem::remove(logs);
  while (troubles() < 1) ExpectService();
  std::filesystem::create_directories(logs);
  while (CountFiles() == 0) ExpectService();

  // Replaced by one atomic operation each way, since the entry of the last request may not have been written
  // yet.
  const std::filesystem::path file = File(), moved = directory.string() + "_aside",
                              full = directory.string() + "_full";
  std::filesystem::create_hard_link(file, moved);
  std::filesystem::create_symlink("/dev/full", full);
  std::filesystem::rename(full, file);
  while (troubles() < 2) ExpectService();
  for (int request = 0; request < 5; ++request) ExpectService();
  std::filesystem::rename(moved, file);
  ExpectService();
  server.reset();
  EXPECT_EQ(troubles(), 2u);  // one message, not one per line
  std::ifstream text(file);
  for (std::string line; std::getline(text, line);) EXPECT_TRUE(line.empty() || line.starts_with("ID="));
}

}  // namespace
}  // namespace zolt
