// Commands that send several requests, while other clients change their tables.
#include <gmock/gmock.h>

#include <atomic>
#include <filesystem>
#include <functional>

#include "client/changes.h"
#include "client/columns.h"
#include "client/derived.h"
#include "client/files.h"
#include "client/rows.h"
#include "request/action_codes.h"
#include "request/snapshot.h"
#include "tests/relay.h"
#include "tests/row_lines.h"
#include "tests/service_fixture.h"

namespace zolt {
namespace {

class SnapshotTest : public ServiceTest {
 protected:
  // All values depend on `state`, also those of a computed column.
  void Replace(int state) const {
    constexpr int kRows = 40;
    std::vector<double> x, y;
    for (int i = 0; i < kRows; ++i) {
      x.push_back(i + 100 * state);
      y.push_back(i * state + i % 2);
    }
    const std::vector<std::string> words(kRows, "state" + std::to_string(state));
    AddTable("NEXT", {{U"x", x}, {U"y", y}, {U"word", {}, words}});
    AskAddColumn(address, "NEXT", U"z", U"z = y + " + FromUtf8(std::to_string(state)) + U";");
    AskRename(address, "NEXT", "T", {.mayReplace = true});
  }

  TableSnapshot snapshot;
  const ServerAddress command = [this] {
    ServerAddress its = address;
    its.snapshot = &snapshot;
    return its;
  }();
};
INSTANTIATE_TEST_SUITE_P(Processes, SnapshotTest, kProcesses);

TEST_P(SnapshotTest, RequestsRefuseTablesThatOtherClientsHaveChanged) {
  AddTable("OTHER", {{U"x", {1, 2}}});
  const std::function<void()> changes[] = {
      [&] { Replace(2); },
      [&] { (void)AskUpdate(address, {"T"}, U"y = 3;"); },
      [&] { AskRemoveColumn(address, "T", U"z"); },
      [&] {
        AskDrop(address, "T");
        Replace(1);
      },
  };
  for (const auto& change : changes) {
    Replace(1);
    snapshot = {};
    EXPECT_EQ(AskNumRows(command, {"OTHER"}), 2);
    EXPECT_EQ(AskNumRows(command, {"T"}), 40);
    change();
    EXPECT_THROW(AskColumnInfo(command, "T"), TableChanged);
    EXPECT_THROW(AskNumRows(command, {"T", U"x > 0"}), TableChanged);
    EXPECT_THROW(AskTable(command, "T"), TableChanged);
    EXPECT_THROW(AskRows(command, {.rows = {"T"}}), TableChanged);
    EXPECT_THROW(AskFormulas(command, "T"), TableChanged);  // asks all processes
    const Selection withLookup{.table = "OTHER", .furtherTables = {"T"}};
    EXPECT_THROW(AskDerive(command, {.rows = withLookup, .program = U"y = x;"}), TableChanged);
    EXPECT_EQ(AskNumRows(command, {"OTHER"}), 2);
  }
}

TEST_P(SnapshotTest, RequestsCanAcceptOtherRowsButNotOtherTables) {
  Replace(1);
  RenameTemporary(address, AskPartition(address, {"T"}), "OTHER");
  Replace(2);
  snapshot.mayRowsChange = true;
  EXPECT_EQ(AskNumRows(command, {"T"}), 40);
  EXPECT_FALSE(snapshot.haveRowsChanged);
  (void)AskUpdate(address, {"T"}, U"y = 3;");
  EXPECT_EQ(AskNumRows(command, {"T", U"y = 3"}), 40);
  for (const Selection& rows : {Selection{"T"}, {.table = "OTHER", .furtherTables = {"T"}}}) {
    snapshot.haveRowsChanged = false;
    EXPECT_EQ(AskNumRows(command, {AskDerive(command, {.rows = rows, .program = U"twice = 2 * x;"})}), 40);
    EXPECT_TRUE(snapshot.haveRowsChanged);
  }
  EXPECT_EQ(AskFormulas(command, "T").size(), 1u);  // asks all processes
  Replace(1);
  EXPECT_THROW(AskNumRows(command, {"T", U"x > 1"}), TableChanged);  // others have been counted
  snapshot.lastChange = {};
  AddTable("OLDER", {{U"x", {1, 2}}});
  EXPECT_EQ(AskNumRows(command, {"T", U"x > 2"}), 40);
  AskRename(address, "OLDER", "T", {.mayReplace = true});
  EXPECT_THROW(AskNumRows(command, {"T", U"x > 3"}), TableChanged);
}

// The new table would lack what other clients have changed.
TEST_P(SnapshotTest, RequestsReplaceTablesThatWereReadOnlyIfTheyAreUnchanged) {
  const std::function<void()> changes[] = {
      [&] { (void)AskUpdate(address, {"T"}, U"y = 3;"); },
      [&] {
        (void)AskDeleteRows(address, {"T", U"x > 120"});
      },
      [&] { AskAddColumn(address, "T", U"more", U"more = 1;"); },
      [&] { Replace(2); },
      [&] { AskRename(address, "T", "MOVED", {.mayReplace = true}); },
  };
  const Selection reads[] = {{"T"}, {.table = "OTHER", .furtherTables = {"t"}}};
  for (const bool mayRowsChange : {false, true}) {
    for (const Selection& rows : reads) {
      for (const auto& change : changes) {
        Replace(1);
        AddTable("NEXT", {{U"x", {1, 2}}});
        AskRename(address, "NEXT", "OTHER", {.mayReplace = true});
        snapshot = {};
        snapshot.mayRowsChange = mayRowsChange;
        const std::string made = AskDerive(command, {.rows = rows, .program = U"twice = 2 * x;"});
        AskAddColumn(command, made, U"formula", U"formula = twice;");
        change();
        const std::vector<TableDescription> before = AskTables(address);
        EXPECT_THROW(RenameTemporaries(command, {{made, "t"}}, true), TableChanged);
        EXPECT_EQ(AskTables(address).size(), before.size());
        EXPECT_EQ(HasTable(address, "T"), !HasTable(address, "MOVED"));
        if (HasTable(address, "MOVED")) AskDrop(address, "MOVED");
      }
    }
  }
}

// A formula that contains the old one would lack what other clients have changed.
TEST_P(SnapshotTest, RequestsExtendFormulasOnlyIfNoneHasChanged) {
  const std::pair<std::function<void()>, bool> changes[] = {
      {[&] { (void)AskUpdate(address, {"T"}, U"y = 3;"); }, false},
      {[&] {
         (void)AskDeleteRows(address, {"T", U"x > 120"});
       },
       false},
      // Compiles the formulas again.
      {[&] { (void)AskAppendTables(address, {"T"}, {{"LONG"}}, append::dropPartitioning); }, false},
      {[&] { AskAddColumn(address, "T", U"more", U"more = 1;"); }, true},
      {[&] { AskAddColumn(address, "T", U"z", U"z = y + 2;", true); }, true},
      {[&] { AskRemoveColumn(address, "T", U"z"); }, true},
  };
  const Selection plain{"S"}, byWord{.table = "S", .by = {.columns = {U"word"}}};
  AddTable("S", {{U"x", {119, 120, 121}}, {U"y", {1, 2, 3}}, {U"word", {}, {"a", "b", "a"}}});
  AddTable("LONG", {{U"word", {}, {"longer than all others"}}});
  for (const auto& [rows, compress] : {std::pair(plain, true), {byWord, false}}) {
    for (const auto& [change, isRefused] : changes) {
      for (const bool containsOld : {true, !isRefused}) {
        AskRename(address, AskPartition(address, rows, {}, compress), "T", {.mayReplace = true});
        AskAddColumn(address, "T", U"z", U"z = y + 1;");
        snapshot = {};
        snapshot.mayRowsChange = true;
        (void)AskNumRows(command, {"T"});
        change();
        const auto replace = [&] {
          AskAddColumn(command, "T", U"z", U"z = y + 1; z = z + 1;", true, containsOld);
        };
        if (isRefused && containsOld) {
          EXPECT_THROW(replace(), TableChanged);
        } else {
          EXPECT_NO_THROW(replace());
        }
      }
    }
  }
}

TEST_P(SnapshotTest, RequestsReplaceOtherTablesInAnyState) {
  Replace(1);
  AddTable("OTHER", {{U"x", {1, 2}}});
  AddTable("THIRD", {{U"x", {1, 2, 3}}});
  const auto derive = [&] { return AskDerive(command, {.rows = {"T"}, .program = U"twice = 2 * x;"}); };
  const std::string first = derive(), second = derive(), third = derive();
  (void)AskUpdate(address, {"OTHER"}, U"x = 3;");
  RenameTemporaries(command, {{first, "OTHER"}}, true);
  EXPECT_EQ(AskNumRows(command, {"OTHER"}), 40);
  (void)AskUpdate(address, {"T"}, U"y = 3;");
  EXPECT_THROW(RenameTemporaries(command, {{second, "THIRD"}, {third, "T"}}, true), TableChanged);
  EXPECT_EQ(AskNumRows(command, {"THIRD"}), 40);
  EXPECT_EQ(AskNumRows(command, {"T", U"y = 3"}), 40);
}

TEST_P(SnapshotTest, RequestsSeeTheTablesThatTheyMake) {
  Replace(1);
  const std::string made = AskDerive(command, {.rows = {"T"}, .program = U"twice = 2 * x;"});
  EXPECT_EQ(AskNumRows(command, {made}), 40);
  EXPECT_EQ(snapshot.temporaries, std::vector{made});
  RenameTemporary(command, made, "MADE");
  EXPECT_EQ(AskNumRows(command, {"MADE"}), 40);
  Replace(2);  // too late to start over
  EXPECT_EQ(AskNumRows(command, {"T"}), 40);
}

// Their headers may contain anything in this place.
TEST_P(SnapshotTest, OtherClientsSeeTheCurrentTable) {
  Replace(1);
  for (const std::int64_t number : {kAskLastChange, std::int64_t{1}}) {
    QJPLIM_ACTION header = MakeHeader(action::numRows, "T");
    header.flags2 = 0;
    SetLastChange(header, number);
    Connection connection = Ask(header);
    EXPECT_EQ(connection.Read<std::int32_t>(), 0);
    connection.SendKey(connection.Read<Text>(connection.Read<std::int32_t>()));
    connection.Expect();
    connection.Expect();
    EXPECT_EQ(connection.Read<std::int64_t>(), 40);
  }
}

// The server does the same on a grid.
class CommandsTest : public SnapshotTest {
 protected:
  // Returns what the command prints.
  static std::string Run(const ServerAddress& server, const std::string& words) {
    const std::string folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    const std::string line = "export LC_ALL=C.UTF-8 ASAN_OPTIONS=detect_leaks=0 PATH='" + folder +
                             "':$PATH ZOLT_PORT=" + std::to_string(server.port) + "; exec bash -c 'zolt " +
                             words + "' 2>&1";
    std::FILE* const output = popen(line.c_str(), "r");
    std::string text;
    for (int byte; (byte = std::fgetc(output)) != EOF;) text += static_cast<char>(byte);
    EXPECT_EQ(pclose(output), 0) << text;
    return text;
  }
};
INSTANTIATE_TEST_SUITE_P(SingleProcess, CommandsTest, testing::Values(1));

// Replaces the table before each of the requests that a command sends. The answer must be that for the old or
// for the new table.
TEST_P(CommandsTest, StartOverIfATableIsReplaced) {
  constexpr const char* kCommands[] = {
      "summary T",
      "copy T --into C --replace && zolt rows C",
      "derive T --read <(echo \"twice = 2 * z\") --into C --replace && zolt rows C",
      "fit T y = x --into C --model M --replace && zolt rows C",
      "fit T y = x --residuals T --into C --replace 2>/dev/null && zolt rows C",
      "tree T y = x --into C --model M --replace && zolt rows C",
      "cluster T x y --into C --replace && zolt rows C",
      "--version && F=$(mktemp -u).csv && zolt save T $F 2>/dev/null && cat $F && rm $F",
  };
  std::atomic<int> left;
  const Relay relay(geteuid(), address, [&] {
    if (left-- == 0) Replace(2);
  });
  for (const std::string words : kCommands) {
    Replace(1);
    const std::string before = Run(address, words);
    Replace(2);
    const std::string after = Run(address, words);
    EXPECT_NE(before, after);
    for (int place = 0; left = place, Replace(1), true; ++place) {
      EXPECT_THAT(Run(relay.address, words), testing::AnyOf(before, after)) << words << ", request " << place;
      if (left >= 0 || HasFailure()) break;  // the command sends fewer requests
    }
  }
}

// Deletes rows before each of the requests that a command sends, on the table that it reads and replaces.
TEST_P(CommandsTest, KeepChangesOfTheTableThatTheyReplace) {
  AddTable("OTHER", {{U"x", {101, 102, 103}}});
  constexpr std::pair<const char*, TextView> kCommands[] = {
      {"copy T --into t --replace", U""},
      {"join OTHER --with T:x --into T --replace", U" and not missing(T_y)"},
      {"fit T y = x --into T --model M --replace", U""},
  };
  std::atomic<int> left;
  const Relay relay(geteuid(), address, [&] {
    if (left-- == 0) (void)AskDeleteRows(address, {"T", U"x = 102"});
  });
  for (const auto& [words, also] : kCommands) {
    for (int place = 0; left = place, Replace(1), true; ++place) {
      const std::string said = Run(relay.address, words);
      if (left >= 0 || HasFailure()) break;  // the command sends fewer requests
      EXPECT_EQ(AskNumRows(address, {"T", U"x = 102" + Text(also)}), 0)
          << words << ", request " << place << ": " << said;
    }
  }
}

TEST_P(CommandsTest, FinishAlthoughTheRowsChangeAllTheTime) {
  Replace(1);
  const Relay relay(geteuid(), address, [&] { (void)AskUpdate(address, {"T"}, U"y = y + 1;"); });
  const std::pair<const char*, bool> commands[] = {{"summary T", true},
                                                   {"tree T y = x --into C --model M --replace", true},
                                                   {"update T \"x = 3\" --force", false},
                                                   {"append T --from T", false}};
  for (const auto& [words, hasResult] : commands) {
    const bool isExplained = Run(relay.address, words).find("Rows changed") != std::string::npos;
    EXPECT_EQ(isExplained, hasResult) << words;
  }
  EXPECT_EQ(AskNumRows(address, {"T", U"x = 3"}), 80);
  EXPECT_THAT(Run(relay.address, "copy T --into T --replace || true"),
              testing::StartsWith("Table \"T\" changed while it was being read. It wasn\'t replaced."));
  EXPECT_THAT(Run(relay.address, "fit T y = x --into T --model L --replace || true"),
              testing::HasSubstr("It wasn\'t replaced."));
  EXPECT_FALSE(HasTable(address, "L"));
  EXPECT_EQ(AskNumRows(address, {"T"}), 80);
}

TEST_P(CommandsTest, DoNotUndoFormulasOfOtherClients) {
  int state = 0;
  const auto setTo = [&](TextView name) {
    return [&, name] {
      const Text value = FromUtf8(std::to_string(++state));
      AskAddColumn(address, "T", name, Text(name) + U" = " + value + U";", true);
    };
  };
  const std::tuple<std::function<void()>, const char*, bool> cases[] = {
      {[&] { (void)AskUpdate(address, {"T"}, U"y = y + 1;"); }, "z = z + 1", false},
      {setTo(U"z"), "z = z + 1", true},
      {setTo(U"z"), "z = 1", false},  // doesn't depend on the old formula
      {setTo(U"new"), "new = new + 1", true},
  };
  for (const auto& [change, formula, isRefused] : cases) {
    Replace(1);
    const Relay relay(geteuid(), address, change);
    EXPECT_THAT(
        Run(relay.address, "columns T \"" + std::string(formula) + "\" --replace || true"),
        testing::StartsWith(isRefused ? "Table \"T\" changed while it was being read." : "T: 40 rows"))
        << formula;
  }
}

// Another client drops each new table, or moves its rows, as soon as it finds it.
TEST_P(CommandsTest, SucceedAlthoughTheirNewTableIsDropped) {
  constexpr const char* kCommands[] = {
      "load $F.csv T",
      "load $F.csv T --replace --compress --where \"x < 120\"",
      "load $F.zolt T",
      "copy S --into T --compress",
      "fit S y = x --into T --model M",
  };
  Replace(1);
  AskRename(address, "T", "S");
  const std::string folder = testing::TempDir() + "dropped" + std::to_string(getpid());
  std::filesystem::create_directory(folder);
  const std::string file = "--version && export F=" + folder + "/t && zolt ";
  Run(address, file + "save S $F.csv && zolt save S $F.zolt");
  int dropped = 0;
  const Relay relay(geteuid(), address, [&] {
    for (const char* const name : {"T", "M"}) {
      if (!HasTable(address, name)) continue;
      AskDrop(address, name);
      ++dropped;
    }
  });
  for (const char* const words : kCommands) {
    dropped = 0;
    const testing::ScopedTrace trace(__FILE__, __LINE__, words);
    Run(relay.address, file + words);  // fails if the command does
    EXPECT_GT(dropped, 0) << words;
  }
  std::filesystem::remove_all(folder);
}

// The last attempt accepts changed rows, but these tables are only replaced.
TEST_P(CommandsTest, WarnOnlyOfRowsThatHaveChanged) {
  std::atomic<int> left = 6;  // two requests for each of the other attempts
  Replace(1);
  const Relay relay(geteuid(), address, [&] {
    if (left-- > 0) Replace(2);
  });
  const std::string said = Run(relay.address, "summary T");
  EXPECT_LT(left, 0);
  EXPECT_EQ(said, Run(address, "summary T"));
}

}  // namespace
}  // namespace zolt
