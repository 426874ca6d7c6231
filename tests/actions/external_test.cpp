// External modules: their results, and how requests end whose modules misbehave.
#include "client/external.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <numeric>
#include <thread>

#include "actions/external/wire.h"
#include "client/derived.h"
#include "client/rows.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"
#include "tests/actions/actions_fixture.h"
#include "tests/row_lines.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;
using testing::UnorderedElementsAreArray;

// Resolves the running program's own path, so the tests find the other programs and the modules
// from whatever directory they are started in.
std::filesystem::path Programs() { return std::filesystem::read_symlink("/proc/self/exe").parent_path(); }

// Inherited by all servers that these tests start.
const bool kHasModules = setenv("ZOLT_MODULES", (Programs().parent_path() / "modules").c_str(), true) == 0;

constexpr bool kSeparate[] = {false, true};  // in the server and in a separate process

// The parameter is the number of server processes. Tests use it to work out how many module
// processes to expect, and to skip cases that need more than one process.
class External : public ServiceTest {
 protected:
  // Drops the table after reading it, so that tests can go on asking for further results and still
  // find just their own tables when they count them.
  std::vector<std::string> Lines(const std::string& table) const {
    std::vector<std::string> lines = RowLines(AskRows(address, {.rows = {table}}));
    AskDrop(address, table);
    return lines;
  }
  std::vector<std::string> Ask(const Selection& rows, const ExternalRequest& request) const {
    return Lines(AskExternal(address, rows, request).table);
  }
  // Returns the status and message that the client gets for a failing module.
  StatusReply Fail(bool inSeparateProcess, const Text& options, const Text& module = U"tried.so") const {
    // Expects that "T" is the server's one table, so that a count other than 1 reveals output that
    // a failed request didn't remove.
    const StatusReply reply = Failure([&] {
      AskExternal(address, {"T"},
                  {.module = module, .options = options, .inSeparateProcess = inSeparateProcess});
    });
    EXPECT_EQ(AskTables(address).size(), 1u) << "A part of the new table was left behind.";
    return reply;
  }
  // Returns the number of module processes of the server.
  static int CountProcesses() {
    int count = 0;
    for (const pid_t member : ProcessIds()) count += CountBelow(std::to_string(member));
    return count;
  }
  // Walks down the tree of child processes. A module process counts as 1, and its own children
  // aren't searched.
  static int CountBelow(const std::string& process) {
    std::string name;
    // A process that has ended meanwhile leaves the name empty. The directory below can't be
    // opened then, which the error code turns into an empty loop instead of an exception.
    std::ifstream("/proc/" + process + "/comm") >> name;
    if (name == "zoltexternal") return 1;
    int count = 0;
    std::error_code gone;
    for (const auto& thread : std::filesystem::directory_iterator("/proc/" + process + "/task", gone)) {
      // Linux lists children by the thread that started them, so the lists of all threads are
      // needed.
      std::ifstream children(thread.path() / "children");
      for (std::string child; children >> child;) count += CountBelow(child);
    }
    return count;
  }
  static std::string Said(const StatusReply& reply) { return ToUtf8(reply.message); }
};
INSTANTIATE_TEST_SUITE_P(Processes, External, kProcesses);

// Builds the expected rows without modules, from a summary for the means and clauses for the
// comparison, and then expects the same rows from mean.so.
TEST_P(External, ExampleEqualsAClauseAndASummary) {
  ASSERT_TRUE(kHasModules);
  std::vector<double> group, price;
  for (int i = 0; i < 5000; ++i) {
    // Gives seven groups with different means. Every 13th price is missing, beginning with row 0;
    // row 1 has 37 % 101 + 1 = 38.
    group.push_back(i % 7);
    price.push_back(i % 13 == 0 ? kMissing : (i * 37 % 101) + i % 7);
  }
  AddTable("T", {{U"g", group}, {U"price", price}});
  Selection all{"T"};
  all.by = {.columns = {U"g"}, .withMissing = true};
  const std::string parts = AskPartition(address, all);

  std::vector<std::string> expected;
  for (const GroupStatistics& found : AskGroupSummary(address, all, std::array{Text(U"price")})) {
    const Text ofGroup = U"g = " + FromAscii(found.keys[0]) + U" and ";
    // The mean goes into the clause as text. A shortened one could move prices that are close to
    // it to the other side.
    const Text mean = FromAscii(NumberToText(found.columns[0].mean, 24));
    // The three clauses must not overlap, which is why the second excludes missing prices. Each
    // comes with the ending that the module should add to its rows.
    const std::pair<Text, std::string> sides[] = {{U"price > " + mean, " 1"},
                                                  {U"price <= " + mean + U" and not missing(price)", " 0"},
                                                  {U"missing(price)", " ."}};
    for (const auto& [clause, above] : sides) {
      const QJTable rows = AskRows(address, {{"T", ofGroup + clause}, {U"g", U"price"}});
      for (const std::string& line : RowLines(rows)) expected.push_back(line + above);
    }
  }
  // Shows that each of the 5000 rows matched exactly one clause, so that the comparison below
  // isn't made with an incomplete list.
  ASSERT_EQ(expected.size(), 5000u);
  for (const bool inSeparateProcess : kSeparate) {
    const ExternalRequest request{.module = U"mean.so",
                                  .columns = {U"g", U"price"},
                                  .options = U"price",
                                  .inSeparateProcess = inSeparateProcess};
    EXPECT_THAT(Ask({parts}, request), UnorderedElementsAreArray(expected));
  }
}

TEST_P(External, ReadsTheRowsAndColumnsOfTheRequest) {
  AddTable("T", {{U"x", {1, 2, 3, 4, kMissing}}, {U"y", {5, 6, 7, 8, 9}}, {U"z", {1, 1, 1, 1, 1}}});
  // "double" is stored with the table as a computed column, whereas "sum" below exists only within
  // its request. Modules must be able to read both.
  AskAddColumn(address, "T", U"double", U"double = 2 * x;");
  for (const bool inSeparateProcess : kSeparate) {
    const ExternalRequest request{
        .module = U"tried.so", .columns = {U"y", U"double", U"x"}, .inSeparateProcess = inSeparateProcess};
    // The columns come in the order of the request, not of the table. The row with x = 1 has y = 5
    // and double = 2, hence "5 2 1".
    EXPECT_THAT(Ask({"T", U"y < 8"}, request), UnorderedElementsAre("5 2 1", "6 4 2", "7 6 3"));
    EXPECT_THAT(Ask({"T", U"y > 100"}, request), IsEmpty());
    const ExternalRequest sum{
        .module = U"tried.so", .columns = {U"sum", U"kind"}, .inSeparateProcess = inSeparateProcess};
    // Only x = 4 exceeds 3, since the missing x doesn't, so sum = 4 + 8 = 12. The text column
    // "kind" is empty, which leaves the space at the end.
    EXPECT_THAT(Ask({"T", U"x > 3", {U"sum"}, U"sum = x + y;"}, sum), ElementsAre("12 "));
    // Without a list of columns the module gets them all, here an empty kind, x, y, z and double.
    EXPECT_THAT(Ask({"T", U"x = 1"}, {.module = U"tried.so", .inSeparateProcess = inSeparateProcess}),
                ElementsAre(" 1 5 1 2"));
  }
}

// Rows arrive in many batches, in several threads and processes, and as narrow rows if few columns are used.
TEST_P(External, ReadsEachRowOnce) {
  // The values of x differ, so a lost or repeated row changes the sum, unless it is the one with
  // 0. The columns of ones also reveal that one, because they count the rows.
  std::vector<double> x(300'000), one(x.size(), 1);
  std::iota(x.begin(), x.end(), 0);
  AddTable("T", {{U"a", one}, {U"x", x}, {U"b", one}, {U"c", one}, {U"d", one}});
  // Sums of x by formula: 0 to 299,999 gives 299,999 * 150,000; the 100,000 values from 200,000
  // have a mean of 249,999.5; the first 150,000 odd numbers add up to 150,000 squared. Doubles
  // hold these exactly, so the test can compare for equality.
  const struct {
    Text where;
    double rows, sum;
  } kCases[] = {{U"", 3e5, 299'999 * 150'000.0},
                {U"x >= 200000", 1e5, 249'999.5 * 100'000},
                {U"mod(x, 2) = 1", 1.5e5, 150'000.0 * 150'000}};
  for (const bool inSeparateProcess : kSeparate) {
    ExternalRequest request{.module = U"tried.so", .inSeparateProcess = inSeparateProcess};
    for (const auto& columns : std::vector<std::vector<Text>>{{U"x"}, {U"d", U"x"}, {}}) {
      request.columns = columns;
      // The number of columns of ones that are read besides x: none for {x}, one for {d, x}, and
      // four if no columns are named.
      const double others = columns.empty() ? 4 : static_cast<double>(columns.size()) - 1;
      for (const auto& [where, rows, sum] : kCases) {
        for (const TextView way : {U"sum", U"sum in place"}) {
          request.options = way;
          const std::string sums = AskExternal(address, {"T", where}, request).table;
          // The module writes a partial sum per thread, so the rows of its output are added up
          // first. For {d, x} without a clause, 1 * 300,000 is added to the sum of x.
          EXPECT_EQ(AskSummary(address, {sums})[0].sum, sum + others * rows);
          AskDrop(address, sums);
        }
      }
    }
  }
}

TEST_P(External, UsesFormatsAndAddsRowsAtLast) {
  AddTable("T", {{U"x", {1234.56, kMissing}}});
  for (const bool inSeparateProcess : kSeparate) {
    const ExternalRequest format{.module = U"tried.so",
                                 .columns = {U"x"},
                                 .options = U"format COMMA12.1",
                                 .inSeparateProcess = inSeparateProcess};
    // The text is 12 characters wide and aligned to the right. The missing value appears as -1
    // because the module asks for that replacement.
    EXPECT_THAT(Ask({"T"}, format), UnorderedElementsAre("     1,234.6", "        -1.0"));
    EXPECT_THAT(
        Ask({"T"}, {.module = U"tried.so", .options = U"at last", .inSeparateProcess = inSeparateProcess}),
        ElementsAre("7"));
    // Reads the same values as without a seek, including the missing one.
    EXPECT_THAT(Ask({"T"}, {.module = U"tried.so",
                            .columns = {U"x"},
                            .options = U"seek",
                            .inSeparateProcess = inSeparateProcess}),
                UnorderedElementsAre("1234.56", "."));
  }
}

TEST_P(External, RefusesModulesThatAreNotInTheFolder) {
  AddTable("T", {{U"x", {1}}});
  for (const bool inSeparateProcess : kSeparate) {
    // A file that doesn't exist, a path that leaves the folder and comes back to a real module,
    // the parent folder, and an absolute path. They must fail alike, with the name in the message.
    for (const Text module : {U"none.so", U"../modules/tried.so", U"..", U"/bin/true"}) {
      const StatusReply reply = Fail(inSeparateProcess, U"", module);
      EXPECT_EQ(reply.status, ZOLT_E_MODULE_NOT_LOADED);
      EXPECT_THAT(Said(reply), HasSubstr(ToUtf8(module)));
    }
    // No name at all has a status of its own, and so has a file that can be loaded but has no
    // entries.
    EXPECT_EQ(Fail(inSeparateProcess, U"", U"").status, ZOLT_E_MODULE_NAME_MISSING);
    EXPECT_EQ(Fail(inSeparateProcess, U"", U"empty.so").status, ZOLT_E_MODULE_LACKS_ENTRY);
  }
}

TEST_P(External, RunsModulesThatArePrograms) {
  std::vector<double> x(20'000);
  // The values are 1 to 20,000. Doubled, the first n add up to n * (n + 1), for example 100 * 101
  // = 10,100 for the second clause.
  std::iota(x.begin(), x.end(), 1);
  AddTable("T", {{U"x", x}, {U"y", x}});
  ExternalRequest request{.module = U"doubled", .columns = {U"x", U"y"}, .inSeparateProcess = true};
  for (const auto& [where, rows] : {std::pair(Text(), 20'000.0), std::pair(Text(U"x <= 100"), 100.0)}) {
    const std::string made = AskExternal(address, {"T", where}, request).table;
    const auto sums = AskSummary(address, {made});
    EXPECT_EQ(sums.at(0).n, rows);
    EXPECT_EQ(sums.at(0).sum, rows * (rows + 1));
    // Both columns are checked, since a mistake in the number of values per row would mix them up.
    EXPECT_EQ(sums.at(1).sum, rows * (rows + 1));
    AskDrop(address, made);
  }
  request.options = U"fail";
  // The program answers with its own failure instead of a declaration, and its text has to reach
  // the client unchanged.
  const StatusReply reply = Failure([&] { AskExternal(address, {"T"}, request); });
  EXPECT_EQ(reply.status, QJ_E_SERVICE_REFUSED);
  EXPECT_EQ(Said(reply), "It wants no rows.");
  request.options = U"hang";
  // The program stops before it declares its columns, so the limit must also hold while the server
  // waits for that.
  request.limit = 1;
  EXPECT_EQ(StatusOfRequest([&] { AskExternal(address, {"T"}, request); }), ZOLT_E_TIMEOUT);
  // A program can't be loaded into the server, so it is refused without a separate process.
  request.inSeparateProcess = false;
  EXPECT_EQ(StatusOfRequest([&] { AskExternal(address, {"T"}, request); }), ZOLT_E_MODULE_NOT_LOADED);
}

// The owner relinks or copies the module file while requests run it.
TEST_P(External, RunsOneVersionOfAModuleThatIsReplaced) {
  AddTable("T", {{U"x", {1, 2, 3, 4, 5, 6}}});
  // The process ID keeps test programs that run at the same time from replacing each other's
  // module.
  const std::filesystem::path modules = Programs().parent_path() / "modules",
                              module = modules / ("replaced_" + std::to_string(getpid()) + ".so");
  // Either overwrites the contents of the existing file, as a copy does, or removes it first so
  // that a new file takes its name, as a linker may do.
  const auto replace = [&](int version, bool inPlace = true) {
    if (!inPlace) std::filesystem::remove(module);
    std::filesystem::copy_file(modules / ("version" + std::to_string(version) + ".so"), module,
                               std::filesystem::copy_options::overwrite_existing);
  };
  ExternalRequest request{.module = module.filename().u32string(), .idleTimeout = 60};
  // Modules store the options of their first request, which must be this one.
  const auto ask = [&] {
    // Each request has options that are one character longer than the last. A module that kept
    // state from an earlier request would report a smaller size than expected.
    request.options += U'o';
    const ExternalResult result = AskExternal(address, {"T"}, request);
    // The next request asks for the same process, so that replaced modules are also tested in a
    // process that has already run another version.
    if (request.inSeparateProcess) request.process = result.process;
    return Lines(result.table);
  };
  const auto expected = [&](int version) {
    const std::string size = ' ' + std::to_string(request.options.size());
    // The six rows must be equal: the version, followed by the options' size from the class, the
    // function and the thread. For the first request with version 1 this is "1 1 1 1".
    return std::vector<std::string>(6, std::to_string(version) + size + size + size);
  };
  for (const bool inSeparateProcess : kSeparate) {
    request.inSeparateProcess = inSeparateProcess;
    replace(1);
    {
      // Replaces the file 300 times while the requests run, two out of three times in place. The
      // thread is joined at the end of the block, before the versions are checked one by one.
      const std::jthread owner([&] {
        for (int i = 0; i < 300; ++i) {
          replace(i % 2 + 1, i % 3 > 0);
          std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
      });
      for (int i = 0; i < 20; ++i) {
        const std::vector<std::string> lines = ask();
        // Either version is right, but not a mixture of the two within one request.
        EXPECT_THAT(lines, testing::AnyOf(expected(1), expected(2)));
      }
    }
    for (const int version : {1, 2}) {
      replace(version);
      // The file no longer changes, so this request must use the version that was just copied, not
      // one loaded earlier.
      const std::vector<std::string> lines = ask();
      EXPECT_EQ(lines, expected(version));
    }
  }
  // The process would otherwise wait for its idle timeout of 60. The ID comes from the last round,
  // which used separate processes.
  EndExternal(address, request.process);
  std::filesystem::remove(module);
}

TEST_F(ActionsTest, ModulesThatStayLoadedAreLoadedOnce) {
  EXPECT_TRUE(
      host->SetNamedValue(U"OSENV.ZOLT_MODULES", (Programs().parent_path() / "modules").u32string()).Ok());
  AddTable("T", {{U"x", {3}}});
  // The second request finds the size 1 that the first one stored in the class and in the
  // function, so the module wasn't loaded anew. The thread's variable is 2, as the request runs in
  // another thread.
  for (const auto& [options, expected] : {std::pair(U"o", "3 1 1 1"), std::pair(U"oo", "3 1 1 2")}) {
    const ExternalRequest request{.module = U"lasting.so", .options = options};
    const QJTable shown = AskRows(address, {.rows = {AskExternal(address, {"T"}, request).table}});
    EXPECT_THAT(RowLines(shown), ElementsAre(expected));
  }
}

TEST_P(External, ReturnsMessagesOfModules) {
  AddTable("T", {{U"x", {3}}});
  // The first group breaks the rules for declared columns or added rows, and the others report a
  // failure themselves. No columns are named in these requests, so the module also gets "kind".
  const std::pair<Text, Status> cases[] = {{U"short numbers", ZOLT_E_EXTACTION_OUTPUT},
                                           {U"past the row", ZOLT_E_EXTACTION_OUTPUT},
                                           {U"part of a row", ZOLT_E_EXTACTION_OUTPUT},
                                           {U"less than nothing", ZOLT_E_EXTACTION_OUTPUT},
                                           {U"endless rows", ZOLT_E_EXTACTION_OUTPUT},
                                           {U"no rows", ZOLT_E_EXTACTION_OUTPUT},
                                           {U"no name", ZOLT_E_EXTACTION_OUTPUT},
                                           {U"two names", ZOLT_E_EXTACTION_OUTPUT},
                                           {U"partitions", ZOLT_E_EXTACTION_NOT_PARTITIONED},
                                           {U"init", ZOLT_E_EXTACTION_MESSAGE},
                                           {U"init code", ZOLT_E_EXTACTION_MESSAGE},
                                           {U"code", ZOLT_E_EXTACTION_MESSAGE},
                                           {U"status", ZOLT_E_EXTACTION_NOT_PARTITIONED},
                                           {U"say", ZOLT_E_EXTACTION_MESSAGE},
                                           {U"format COMMA12.1", ZOLT_E_NUMERIC_FORMAT_OF_TEXT}};
  // Tested only within the server, where the module's declaration is read directly.
  EXPECT_EQ(Fail(false, U"endless name").status, ZOLT_E_EXTACTION_OUTPUT);
  for (const bool inSeparateProcess : kSeparate) {
    for (const auto& [options, expected] : cases) {
      const StatusReply reply = Fail(inSeparateProcess, options);
      EXPECT_EQ(reply.status, expected) << Said(reply);
      EXPECT_FALSE(reply.message.empty());
      // Only some texts are known word for word; for the others it is enough that there is one.
      // "say" takes its 3 from x, the last variable, and the format fails because the first
      // variable is the text column.
      const std::map<Text, std::string> known{{U"say", "T has 3 rows too many, which is 12.5%."},
                                              {U"init", "There is nothing to begin with."},
                                              {U"status", "Table \"ABC\" is not partitioned."},
                                              {U"format COMMA12.1",
                                               "The numeric format \"COMMA12.1\" cannot be used for the "
                                               "text column \"kind\"."}};
      if (known.contains(options)) {
        EXPECT_EQ(Said(reply), known.at(options));
      }
    }
    // The two cases below need a grid: one is about rows added on the root, and in the other just
    // the processes with a rank above 0 declare different columns.
    if (GetParam() == 1) continue;
    EXPECT_EQ(Fail(inSeparateProcess, U"on the root").status, ZOLT_E_EXTACTION_APPEND_ON_ROOT);
    EXPECT_EQ(Fail(inSeparateProcess, U"other columns").status, ZOLT_E_EXTACTION_OUTPUT);
  }
}

// The loader of the system would stay locked. Further requests would wait for it, including those for tables.
TEST_P(External, SurvivesModulesThatCrashWhenTheyAreLoaded) {
  AddTable("T", {{U"x", {3, 4}}});
  // The second round without a process shows that the crash of the first one left the server able
  // to load modules.
  for (const bool inSeparateProcess : {false, true, false}) {
    const StatusReply reply = Fail(inSeparateProcess, U"", U"broken.so");
    EXPECT_THAT(Said(reply), HasSubstr("module \"broken.so\""));
    // A different module must load and run right after the crash.
    EXPECT_THAT(Ask({"T"}, {.module = U"tried.so", .columns = {U"x"}}), UnorderedElementsAre("3", "4"));
  }
}

TEST_P(External, SurvivesProcessesThatCrashOrHang) {
  AddTable("T", {{U"x", {3, 4, 5}}});
  for (const Text options : {U"crash", U"exit"}) {
    // Both end the module process without an answer. The client should learn which module it was,
    // not just that a connection broke.
    const StatusReply reply = Fail(true, options);
    EXPECT_EQ(reply.status, ZOLT_E_CLIENT_IO);
    EXPECT_THAT(Said(reply), HasSubstr("tried.so"));
  }
  // One module sleeps without ever calling the server, the other keeps calling it. The limit must
  // end both.
  for (const Text options : {U"hang", U"no end"}) {
    const ExternalRequest request{
        .module = U"tried.so", .options = options, .limit = 1, .inSeparateProcess = true};
    EXPECT_EQ(StatusOfRequest([&] { AskExternal(address, {"T"}, request); }), ZOLT_E_TIMEOUT);
  }
  EXPECT_THAT(Ask({"T"}, {.module = U"tried.so", .columns = {U"x"}, .inSeparateProcess = true}),
              UnorderedElementsAre("3", "4", "5"));
  // The processes that were ended must be gone by now, without waiting.
  EXPECT_EQ(CountProcesses(), 0);
}

TEST_P(External, EndsWhenItsClientLeaves) {
  AddTable("T", {{U"x", {3}}});
  const Text module = U"tried.so", options = U"hang";
  {
    // The request is written by hand because AskExternal would wait for the result, while this
    // client has to leave in the middle.
    Connection connection(address);
    QJPLIM_ACTION header = MakeHeader(action::executeExternal, "T");
    header.flags2 |= flag2::builtinExternalAction;
    zolt::Ask(connection, header, {"T"});
    // The names are sent as one text without a separator, so their lengths divide it: 8 characters
    // for "tried.so" and 4 for "hang".
    connection.Write(QJPLIM_EXTERNAL_PARMS{{}, 0, 0, 8, 4, {}});
    connection.WriteText(module + options);
    // The client must not leave before the module runs in each server process, or the test would
    // pass without having ended anything.
    Await([] { return CountProcesses() == GetParam(); });
  }
  Await([] { return CountProcesses() == 0; });
}

TEST_P(External, ProcessesAreReusedByTheirClient) {
  AddTable("T", {{U"x", {3, 4, 5}}});
  ExternalRequest request{
      .module = U"tried.so", .options = U"count", .inSeparateProcess = true, .idleTimeout = 60};
  // Returns the process that served the request and the highest count in the output. The lines are
  // compared as text, which works because the counts stay below 10: three rows per request and at
  // most two requests per process.
  const auto ask = [&](std::int32_t process) {
    request.process = process;
    const ExternalResult result = AskExternal(address, {"T"}, request);
    std::vector<std::string> lines = Lines(result.table);
    // Each process of a grid counts separately.
    const std::string most = lines.empty() ? "" : *std::ranges::max_element(lines);
    return std::pair(result.process, most);
  };
  // Process 0 asks for a new one.
  const auto [process, most] = ask(0);
  EXPECT_NE(process, 0);
  const auto [same, more] = ask(process);
  EXPECT_EQ(same, process);
  // The state survives in the process, and the same rows are counted again. If one process reads
  // the three rows, the counts go from 3 to 6.
  EXPECT_EQ(std::stod(more), 2 * std::stod(most));
  // No process has this ID, so a new one is started. Its count begins again, which shows that it
  // shares no state with the first.
  const auto [other, again] = ask(process + 2);
  EXPECT_NE(other, process);
  EXPECT_EQ(again, most);
  // Both are kept idle, each with one module process per server process.
  EXPECT_EQ(CountProcesses(), 2 * GetParam());
  EndExternal(address, process);
  EXPECT_EQ(CountProcesses(), GetParam());
  EndExternal(address, other);
  request.idleTimeout = 1;
  // The first process has been ended, so asking for it again starts another. With the shorter
  // timeout, this one must end by itself.
  EXPECT_NE(ask(process).first, process);
  EXPECT_EQ(CountProcesses(), GetParam());
  Await([] { return CountProcesses() == 0; });
}

TEST_P(External, ProcessesServeNoOtherClient) {
  const ServerAddress other{"::1", address.port};  // connections to this address have another client address
  if (!QJSocket::Connect(other.host, other.port)) GTEST_SKIP() << "This machine has no IPv6 address.";
  AddTable("T", {{U"x", {3}}});
  ExternalRequest request{.module = U"tried.so", .inSeparateProcess = true, .idleTimeout = 60};
  const std::int32_t process = request.process = AskExternal(address, {"T"}, request).process;
  // The other client asks for the first client's process and must be given a new one instead.
  const std::int32_t ofOther = AskExternal(other, {"T"}, request).process;
  EXPECT_NE(ofOther, process);
  // Must have no effect, which the next request shows: the owner still gets its process.
  EndExternal(other, process);
  EXPECT_EQ(AskExternal(address, {"T"}, request).process, process);
  EndExternal(address, process);
  EndExternal(other, ofOther);
  EXPECT_EQ(CountProcesses(), 0);
}

// Requests whose module process sends an invalid message. The options select which one.
class InvalidModuleMessages : public ActionsTest {
 protected:
  // Makes the server start external_liar in place of the program that normally runs modules. The
  // tests still name tried.so, which has to exist, but the options are meant for the liar.
  InvalidModuleMessages() {
    EXPECT_TRUE(
        host->SetNamedValue(U"OSENV.ZOLT_MODULES", (Programs().parent_path() / "modules").u32string()).Ok());
    EXPECT_TRUE(host->SetNamedValue(U"OSENV.ZOLT_EXTERNAL", (Programs() / "external_liar").u32string()).Ok());
    AddTable("T", {{U"x", {3, 4, 5}}});
  }
  Status Ask(const Text& fault, std::int32_t limit = 0) {
    const ExternalRequest request{
        .module = U"tried.so", .options = fault, .limit = limit, .inSeparateProcess = true};
    // Drops the output after a success, so that "T" stays the only table whatever the outcome.
    return StatusOfRequest([&] { AskDrop(address, AskExternal(address, {"T"}, request).table); });
  }
};

TEST_F(InvalidModuleMessages, AreRefused) {
  // These declarations are wrong in themselves, so the server can refuse them as soon as they
  // arrive.
  for (const Text fault :
       {U"short message", U"other message", U"missing text", U"small batches", U"negative columns"}) {
    EXPECT_EQ(Ask(fault), QJ_E_SERVICE_REFUSED) << std::string(fault.begin(), fault.end());
  }
  // These announce more bytes than they send. The server can't tell them from a slow module, so it
  // waits until the limit ends the request.
  for (const Text fault : {U"half a message", U"endless columns", U"endless texts"})
    EXPECT_EQ(Ask(fault, 1), ZOLT_E_TIMEOUT);
  EXPECT_EQ(Ask(U"short request"), QJ_E_SERVICE_REFUSED);
  // The huge text length comes with the reply to a run, so it counts as a failure of the module
  // and not as a refused message.
  EXPECT_EQ(Ask(U"wrapped length"), ZOLT_E_EXTACTION_MESSAGE);
  EXPECT_EQ(Ask(U"silence", 1), ZOLT_E_TIMEOUT);
  // The module accepts the order to run, but its thread doesn't connect.
  EXPECT_EQ(Ask(U"no connection", 1), ZOLT_E_TIMEOUT);
  // No failed request may leave a part of its output.
  EXPECT_EQ(AskTables(address).size(), 1u);
}

TEST_F(InvalidModuleMessages, CannotAccessOtherRecords) {
  // The liar checks the server's reactions itself and reports a failure if one is wrong, so
  // success means that they were right. The empty word shows that a request without a fault
  // succeeds.
  for (const Text fault :
       {U"", U"unknown records", U"released records", U"locations", U"wrong secret", U"idle connections"}) {
    EXPECT_EQ(Ask(fault), Status()) << std::string(fault.begin(), fault.end());
  }
}

TEST_F(ActionsTest, LogShowsModulesAndTheBeginningOfTheirOptions) {
  Text received;
  // Set before the request, so that its record is caught.
  instance->log = [&](const RequestContext& ccx, Status) { received = ccx.logRecord.received; };
  AddTable("T", {{U"x", {3}}});
  const ExternalRequest request{.module = U"none.so", .columns = {U"x"}, .options = Text(1000, U'o')};
  EXPECT_EQ(StatusOfRequest([&] { AskExternal(address, {"T"}, request); }), ZOLT_E_MODULE_NOT_LOADED);
  // The record may be written after the client has its answer. Once the server has stopped,
  // nothing changes the text any more.
  Stop();
  // The options have 1000 characters, of which the log may show 256. The closing quote in the
  // expected text makes sure that no more follow.
  EXPECT_THAT(std::string(received.begin(), received.end()),
              HasSubstr(" \"fileName=none.so\" \"parameter=" + std::string(256, 'o') + '"'));
}

// Without other requests that would end idle processes.
TEST_F(ActionsTest, IdleModuleProcessesEndAfterTheirTimeLimit) {
  EXPECT_TRUE(
      host->SetNamedValue(U"OSENV.ZOLT_MODULES", (Programs().parent_path() / "modules").u32string()).Ok());
  AddTable("T", {{U"x", {3}}});
  ExternalRequest request{.module = U"tried.so", .inSeparateProcess = true, .idleTimeout = 1};
  const auto ask = [&] { return AskExternal(address, {"T"}, request).process; };
  request.process = ask();
  // Asked again at once, the process is still there. After a pause of 1.1 seconds, which is longer
  // than its timeout, the server has to start another.
  EXPECT_EQ(ask(), request.process);
  std::this_thread::sleep_for(std::chrono::milliseconds(1'100));
  EXPECT_NE(ask(), request.process);
}

TEST_F(ActionsTest, ServersWithoutModulesExplainHowToEnableThem) {
  // An empty value stands for a server that was started without a folder for modules.
  EXPECT_TRUE(host->SetNamedValue(U"OSENV.ZOLT_MODULES", U"").Ok());
  AddTable("T", {{U"x", {3}}});
  const StatusReply reply = Failure([&] { AskExternal(address, {"T"}, {.module = U"mean.so"}); });
  EXPECT_EQ(reply.status, ZOLT_E_MODULE_NOT_LOADED);
  EXPECT_THAT(ToUtf8(reply.message), HasSubstr("--modules"));
}

TEST_F(ActionsTest, ModulesKnowAllFormatsOfATable) {
  EXPECT_TRUE(
      host->SetNamedValue(U"OSENV.ZOLT_MODULES", (Programs().parent_path() / "modules").u32string()).Ok());
  const TestRows rows({{U"x", {3}}});
  // The table is published directly because its format catalogs are added by hand below.
  const auto table = Publish("T", rows.Layout(), {rows.Bytes(0, rows.Count())});
  // Each format gets a catalog of its own, so a module that saw just the first catalog would fail
  // on "OTHER".
  for (const std::string name : {"SIZE", "OTHER"}) {
    const std::string xml = "<formats><format name=\"" + name +
                            "\" type=\"number\"><range from=\"1\" label=\"" + name +
                            "\"/></format></formats>";
    table->formatCatalogs.emplace_back(xml.begin(), xml.end());
  }
  for (const bool inSeparateProcess : kSeparate) {
    for (const Text name : {U"SIZE", U"OTHER"}) {
      const ExternalRequest request{.module = U"tried.so",
                                    .columns = {U"x"},
                                    .options = U"format " + name + U"12.",
                                    .inSeparateProcess = inSeparateProcess};
      const QJTable shown = AskRows(address, {.rows = {AskExternal(address, {"T"}, request).table}});
      // The range begins at 1 and names no end, so it includes the value 3, and the label, which
      // equals the format's name, is shown.
      EXPECT_THAT(RowLines(shown), ElementsAre(HasSubstr(std::string(name.begin(), name.end()))));
    }
  }
}

// Modules are subject to the memory limit.
TEST_F(ActionsTest, ModulesStopWhenMemoryIsShort) {
  EXPECT_TRUE(
      host->SetNamedValue(U"OSENV.ZOLT_MODULES", (Programs().parent_path() / "modules").u32string()).Ok());
  AddTable("T", {{U"x", {3}}});
  // So small a share that the rows of a module that doesn't stop soon exceed it.
  instance->memoryPercent = 1e-6;
  for (const bool inSeparateProcess : kSeparate) {
    const ExternalRequest request{
        .module = U"tried.so", .options = U"no end", .inSeparateProcess = inSeparateProcess};
    // The module ends only when adding a row returns a status, so this also shows that the limit
    // is passed on to it, both within the server and in a separate process.
    EXPECT_EQ(StatusOfRequest([&] { AskExternal(address, {"T"}, request); }), ZOLT_E_MEMORY_LIMIT);
  }
}

}  // namespace
}  // namespace zolt
