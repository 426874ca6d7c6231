// Tables that one grid saves and another one loads.
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/xattr.h>

#include <array>
#include <atomic>
#include <filesystem>
#include <fstream>
#include <functional>
#include <map>
#include <numeric>
#include <set>
#include <thread>
#include <utility>

#include "actions/files/wire.h"
#include "client/changes.h"
#include "client/columns.h"
#include "client/files.h"
#include "client/load.h"
#include "client/results.h"
#include "client/rows.h"
#include "client/statistics.h"
#include "client/tables.h"
#include "host/api/file_memory.h"
#include "host/api/missing.h"
#include "request/action_codes.h"
#include "request/wire.h"
#include "tables/columns/row_layout.h"
#include "tables/saved/table_file_names.h"
#include "tests/actions/saved_table.h"
#include "tests/await.h"
#include "tests/failure.h"
#include "tests/row_lines.h"
#include "tests/server_program.h"

namespace zolt {
namespace {

// Server processes inherit this variable from the test's environment when they start. It must
// therefore be set before a server is started, and a later change doesn't reach servers that are
// already running.
constexpr const char* kFolderVariable = "QJMPI_MAPRHDFSPREFIX";

// The folder is made and the variable is set on the first call, by the constructor of a static
// local variable. The process id in the path keeps test processes that run at the same time apart.
const std::filesystem::path& Folder() {
  static const struct Made {
    Made() {
      std::filesystem::create_directories(path);
      setenv(kFolderVariable, path.c_str(), true);
    }
    ~Made() { std::filesystem::remove_all(path); }
    const std::filesystem::path path = testing::TempDir() + "zolt_files_" + std::to_string(getpid());
  } made;
  return made.path;
}

// Returns a grid with the given number of Captains, shared by all tests of a process.
const ServerAddress& Grid(int captains) {
  // Must come before the static map. The servers then inherit the variable, and because static
  // variables are destroyed in reverse order, the servers are gone before the folder is removed.
  Folder();
  static std::map<int, ServerProgram> grids;
  // A server is started only for a number that isn't in the map yet. The argument counts
  // processes, one more than the Captains: Grid(2) has three processes, and Grid(0) is a single
  // process rather than a grid. Adding to a map doesn't move its other elements, so addresses
  // handed out earlier stay valid.
  return grids.try_emplace(captains, captains + 1).first->second.Address();
}

// Whether the file system supports leases, which protect mapped files from changes.
bool SupportsLeases(const std::string& file) {
  // Tries to map the first byte of the file and takes a null result as the answer no. The file
  // must exist when this is called.
  return FileMemory::Map(OpenFile(file), 0, 1, [](std::size_t) { return true; }) != nullptr;
}

Secret Password(std::string_view text) { return Secret(std::as_bytes(std::span(text))); }

// Each test starts with an empty folder and the same three columns. The servers of Grid() outlive
// the tests, though, so a test has to drop the tables it creates there: several tests count all
// tables of a server, and names would clash.
class Files : public testing::Test {
 protected:
  Files() {
    // The folder is emptied by making it again under the same path, because running servers keep
    // using the path they were started with.
    std::filesystem::remove_all(Folder());
    std::filesystem::create_directories(Folder());
    qjVar day = NumericColumn(U"day");
    day.format = U"DATE";
    day.formatWidth = day.formatW = 9;
    day.label = U"Tag des Verkaufs";
    layout.AddVar(std::move(day));
    layout.AddNumVar(U"value");
    // The longest entry of kSizes fills this width exactly in UTF-8: four bytes for the emoji and
    // three for " ok".
    layout.AddChrVar(U"größe", 7);
  }

  // Creates a table whose row i has the day 20000 + i, so that days identify rows and conditions
  // on them select known numbers of rows. Both loops advance the same i: 30,000 rows are sent as
  // four batches of 7000 and one of 2000. With a count of 0 nothing is sent, and Finish()
  // completes an empty table.
  void Load(const ServerAddress& server, const std::string& name, int count, const UploadOptions& options) {
    constexpr int kTogether = 7000;
    TableUpload upload(server, name, *layout.Columns(), options);
    for (int i = 0; i < count;) {
      RowWriter rows(layout);
      for (const int end = std::min(i + kTogether, count); i < end; ++i) {
        // Every tenth row has a missing value, and the 28 ranks take turns: row 0 has rank 0, row
        // 10 rank 1, and row 280 rank 0 again. The other values are sevenths, most of which have
        // no exact binary representation, so lost digits would show.
        const double value = i % 10 == 0 ? MissingOfRank(i / 10 % 28) : i / 7.0;
        rows.Add(i + 20000.0).Add(value).Add(kSizes[static_cast<std::size_t>(i) % std::size(kSizes)]);
      }
      upload.Send(rows.Take());
    }
    upload.Finish();
  }
  // The record length has to match the rows that RowWriter produces from the same layout. Tests
  // look for the label again after saving and loading.
  UploadOptions Options() const {
    return {.recordLength = static_cast<std::int32_t>(layout.RowLength()), .label = U"Verkäufe"};
  }

  // Row i gets entry i % 4. The entries cover umlauts, an empty text and a character outside the
  // Basic Multilingual Plane, and they make four partitions when a table is partitioned by this
  // column.
  static constexpr std::string_view kSizes[] = {"groß", "klein", "", "\U0001F600 ok"};
  RowLayout layout;
};

// Each file format and each pair of grid sizes at least once.
TEST_F(Files, RestoreTables) {
  constexpr int kRows = 30'000;
  // Counts the round trips: two source grids, two tables and three target grids make 12. Bit 0
  // selects compression and bit 1 a password, so each of the four combinations occurs three times.
  int form = 0;
  for (const int from : {1, 4}) {
    UploadOptions partitioned = Options();
    // The explicit length keeps the null after the name in the text: five characters and the null
    // make 6. Without it, the text would end before the null.
    partitioned.partitionBy = Text(U"größe\0", 6);
    partitioned.orderBy = Text(U"-value\0", 7);
    Load(Grid(from), "plain", kRows, Options());
    Load(Grid(from), "parts", kRows, partitioned);
    for (const std::string table : {"plain", "parts"}) {
      (void)AskSave(Grid(from), {table}, {.path = "first", .replace = true});
      // The reference for all round trips of this table. It is read from a file of the same form
      // as "again" below, so the two can be compared directly.
      const SavedTable first(Folder() / "first.ulbhdat");
      EXPECT_EQ(first.rows.size(), kRows);
      EXPECT_EQ(first.columns.at(0).format, U"DATE");
      for (const int to : {1, 2, 4}) {
        const bool compress = form & 1;
        const std::string_view password = form & 2 ? "geheim" : "";
        // Increased before the trace is composed, so a failure reported as form 1 belongs to the
        // bits of form 0.
        form += 1;
        SCOPED_TRACE(table + " as form " + std::to_string(form) + " from " + std::to_string(from) + " into " +
                     std::to_string(to));
        const SavedTableInfo saved =
            AskSave(Grid(from), {table},
                    {.path = "a/b", .replace = true, .compress = compress, .password = Password(password)});
        EXPECT_EQ(saved.rows, kRows);
        // The table's name comes from the last part of the path, in upper case and without the
        // extension.
        EXPECT_EQ(AskLoad(Grid(to), "a/b.ulbhdat", Password(password)), "HADOOP.B");
        (void)AskSave(Grid(to), {"HADOOP.B"}, {.path = "again", .replace = true});
        // Compares files instead of tables: what the target grid saves after loading must equal
        // what the source grid saved at first.
        EXPECT_EQ(SavedTable(Folder() / "again.ulbhdat"), first);
        EXPECT_EQ(AskTable(Grid(to), "HADOOP.B").label, U"Verkäufe");
        // Each rank of missing values occurs once in 280 rows. As 30,000 is 107 * 280 + 40, the
        // ranks 0 to 3 occur once more than the others, and the plain missing value is one of
        // these: 108 rows.
        EXPECT_EQ(AskNumRows(Grid(to), {"HADOOP.B", U"value = ."}), kRows / 280 + 1);
        AskDrop(Grid(to), "HADOOP.B");
      }
    }
    AskDrop(Grid(from), "plain");
    AskDrop(Grid(from), "parts");
  }
}

// Otherwise requests of a command refuse tables that have changed since its first request.
TEST_F(Files, AreVisibleToTheCommandThatLoadsThem) {
  TableSnapshot snapshot;
  // A copy of the address, so that only requests made through it share the snapshot. Creating,
  // saving and dropping go through Grid(1) and stay outside the command.
  ServerAddress command = Grid(1);
  command.snapshot = &snapshot;
  Load(Grid(1), "t", 9, Options());
  (void)AskSave(Grid(1), {"t"}, {.path = "loaded", .replace = true});
  // This first request comes before the file is loaded, so the loaded table is newer than the
  // command's first look at the server.
  EXPECT_EQ(AskNumRows(command, {"t"}), 9);
  EXPECT_EQ(AskNumRows(command, {AskLoad(command, "loaded")}), 9);
  AskDrop(Grid(1), "HADOOP.LOADED");
  AskDrop(Grid(1), "t");
}

// For all sizes of the writing and the reading grid.
TEST_F(Files, KeepTheOrderOfRows) {
  constexpr int kRows = 30'000;
  Load(Grid(4), "t", kRows, Options());
  // Asks for the days without requesting an order, so they arrive as the server delivers them. The
  // numbers are copied into a vector because the span refers to the table, which ends with the
  // call.
  const auto days = [](const ServerAddress& server, const Selection& rows) {
    const QJTable found = AskRows(server, {.rows = rows, .columns = {U"day"}});
    const std::span numbers = found.Columns()[0].Numbers();
    return std::vector(numbers.begin(), numbers.end());
  };
  for (const int form : {0, 1, 2, 3}) {
    // The second condition drops every seventh day and also the 5999 consecutive days from 27001
    // to 32999, which leaves a wide gap in the middle of the table.
    for (const Text where : {U"", U"mod(day, 7) > 0 and not (27000 < day < 33000)"}) {
      const std::vector<double> expected = days(Grid(4), {"t", where});
      // Load() writes ascending days. If this failed, the comparisons below would merely show that
      // a wrong order is preserved.
      EXPECT_TRUE(std::ranges::is_sorted(expected));
      const std::string_view password = form & 2 ? "geheim" : "";
      (void)AskSave(
          Grid(4), {"t", where},
          {.path = "t", .replace = true, .compress = (form & 1) != 0, .password = Password(password)});
      for (const int to : {1, 2, 4}) {
        EXPECT_EQ(AskLoad(Grid(to), "t.ulbhdat", Password(password)), "HADOOP.T");
        EXPECT_EQ(days(Grid(to), {"HADOOP.T"}), expected) << form << ' ' << to;
        AskDrop(Grid(to), "HADOOP.T");
      }
    }
  }
  AskDrop(Grid(4), "t");
}

// Rows that are neither encrypted nor partitioned stay in the mapped file. Changes of the file must not
// affect the table.
TEST_F(Files, MayChangeWhenTheirTableIsLoaded) {
  const std::string path = Folder() / "t.ulbhdat";
  // Opening the stream truncates the file in place, and the temporary stream is closed at the end
  // of the statement. The change is thus complete when the function returns.
  const auto overwrite = [&](const std::string& text) { std::ofstream(path) << text; };
  // The file is shortened, replaced by shorter and by longer content, and removed. Shortening
  // matters most for mapped files: reading a mapped page beyond the new end raises SIGBUS.
  const std::function<void()> changes[] = {
      [&] { std::filesystem::resize_file(path, 1000); },
      [&] { overwrite("something else"); },
      [&] { overwrite(std::string(200'000, 'x')); },
      [&] { std::filesystem::remove(path); },
  };
  for (const int captains : {1, 4}) {
    const ServerAddress& server = Grid(captains);
    const auto rowsOf = [&](const std::string& table) {
      // Sorted by day and value, because the two tables may distribute their rows differently
      // among the processes.
      return RowLines(AskRows(server, {.rows = {table}, .order = {{U"day"}, {U"value"}}}));
    };
    // Alternates with each change: the shortened and the longer file are uncompressed, the shorter
    // and the removed one are compressed.
    bool compress = false;
    for (const auto& change : changes) {
      Load(server, "t", 2000, Options());
      (void)AskSave(server, {"t"},
                    {.path = "t", .replace = true, .compress = std::exchange(compress, !compress)});
      EXPECT_EQ(AskLoad(server, "t.ulbhdat"), "HADOOP.T");
      const Selection ofTable{"_T_TABLEMEMORY", U"Tablename = 'HADOOP.T'"};
      const Text size[] = {U"InMemoryMappedSize"};
      // Has to be checked before the change, which may remove the file that SupportsLeases()
      // opens. A positive sum means that at least one process keeps rows mapped.
      EXPECT_EQ(AskSummary(server, ofTable, size).at(0).sum > 0, SupportsLeases(path));
      change();
      // The table "t" was uploaded and doesn't depend on the file, so it shows what the loaded
      // table must still contain.
      EXPECT_EQ(rowsOf("HADOOP.T"), rowsOf("t"));
      for (const std::string table : {"HADOOP.T", "t"}) {
        // Changes must work on mapped rows, too. The days run from 20000 to 21999: 100 of them are
        // below 20100, and 999 are above 21000. The remaining 1001 rows are then appended to their
        // own table, which makes 2002.
        EXPECT_EQ(AskUpdate(server, {table, U"day < 20100"}, U"value = day"), 100);
        EXPECT_EQ(AskDeleteRows(server, {table, U"day > 21000"}).deleted, 999);
        (void)AskAppendTables(server, {table}, std::array{table});
        AskAddColumn(server, table, U"twice", U"twice = 2 * value");
      }
      EXPECT_EQ(rowsOf("HADOOP.T"), rowsOf("t"));
      AskDrop(server, "HADOOP.T");
      AskDrop(server, "t");
    }
  }
}

// Saves and loads with the same path: without extension, with a blank and an umlaut in a
// subfolder, with the extension in capitals, and with another ending. However the server completes
// a name, it must do so in the same way for both requests. The table's name is taken from the
// reply, so none is assumed here.
TEST_F(Files, KeepTheirNames) {
  Load(Grid(1), "t", 10, Options());
  for (const std::string path : {"a", "a b/größe", "b.ULBHDAT", "c.ulbhdat.old"}) {
    (void)AskSave(Grid(1), {"t"}, {.path = path, .replace = true});
    const std::string again = AskLoad(Grid(1), path);
    EXPECT_EQ(AskNumRows(Grid(1), {again}), 10) << path;
    AskDrop(Grid(1), again);
  }
  AskDrop(Grid(1), "t");
}

// Saves none, one and 700 of the 1000 rows. The days start at 20000, so the condition day < 20000
// + most selects exactly that many.
TEST_F(Files, SaveWhatAClauseSelects) {
  Load(Grid(2), "t", 1000, Options());
  for (const bool compress : {false, true}) {
    for (const int most : {0, 1, 700}) {
      const Text where = U"day < " + FromAscii(std::to_string(20000 + most));
      const SavedTableInfo saved =
          AskSave(Grid(2), {"t", where}, {.path = "some", .replace = true, .compress = compress});
      EXPECT_EQ(saved.rows, most);
      const SavedTable file(Folder() / "some.ulbhdat");
      EXPECT_EQ(file.rows.size(), most);
      // Even a file without rows has a block, and it must be possible to load it again.
      EXPECT_GE(file.blocks, 1u);
      // The compression of the loaded table and its label can be chosen when loading. In the
      // uncompressed case no other label is given, and the one stored in the file must come back.
      const LoadOptions options{.compress = compress, .label = compress ? U"Größer" : U""};
      const std::string again = AskLoad(Grid(2), "some.ulbhdat", {}, options);
      EXPECT_EQ(AskTable(Grid(2), again).label, compress ? U"Größer" : U"Verkäufe");
      AskDrop(Grid(2), again);
    }
  }
  AskDrop(Grid(2), "t");
}

// The files are saved tables or CSV files, and the servers single processes or grids.
TEST_F(Files, LoadWhatAClauseSelects) {
  const std::string csv = Folder() / "text.csv";
  // Capitals in a column name must not matter. The condition selects rows after number 700, except
  // for missing values and for each row with i % 4 == 1, which is "klein".
  const Text where = U"VALUE > 100 and größe ~= 'klein'";
  for (const int captains : {0, 1, 4}) {
    const ServerAddress& server = Grid(captains);
    const auto rowsOf = [&](const Selection& some) {
      std::vector<std::string> rows = RowLines(AskRows(server, {some}));
      // Partitioning and the number of processes affect the order of rows, so only the sets of
      // rows are compared.
      std::ranges::sort(rows);
      return rows;
    };
    for (const bool isPartitioned : {false, true}) {
      UploadOptions options = Options();
      if (isPartitioned) options.partitionBy = Text(U"größe\0", 6);
      Load(server, "t", 30'000, options);
      const auto expected = rowsOf({"t", where});
      // A single process skips the saved tables and goes on with uploads. Here bit 0 of the form
      // selects the password and bit 1 compression, so the file that remains after the loop has a
      // password.
      for (int form = 0; captains > 0 && form < 4; ++form) {
        SCOPED_TRACE(form);
        const std::string_view password = form & 1 ? "geheim" : "";
        (void)AskSave(server, {"t"},
                      {.path = "t", .replace = true, .compress = form > 1, .password = Password(password)});
        EXPECT_EQ(rowsOf({AskLoad(server, "t.ulbhdat", Password(password), {where})}), expected);
        AskDrop(server, "HADOOP.T");
      }
      // The upload still sends all 30,000 rows; the server must keep those that match.
      options.where = where;
      Load(server, "some", 30'000, options);
      EXPECT_EQ(rowsOf({"some"}), expected);
      AskDrop(server, "some");
      // An unknown column, an incomplete expression and an unknown format. The refusal of a query
      // on the existing table is the standard: loading a file and uploading must fail with the
      // same status and the same message.
      for (const Text wrong : {U"nobody = 1", U"value >", U"put(day, 'NONE9.') = ''"}) {
        const StatusReply refusal = Failure([&] { (void)AskRows(server, {{"t", wrong}}); });
        const auto expect = [&](const std::function<void()>& load) {
          const StatusReply reply = Failure(load);
          EXPECT_EQ(reply.status, refusal.status);
          EXPECT_EQ(reply.message, refusal.message);
        };
        // Uses the file of the last form above, therefore the password.
        if (captains > 0) expect([&] { (void)AskLoad(server, "t.ulbhdat", Password("geheim"), {wrong}); });
        options.where = wrong;
        expect([&] { Load(server, "some", 30'000, options); });
      }
      // Refused loads and uploads must not leave a table, not even an empty one. Only "t" is
      // there.
      EXPECT_EQ(AskTables(server).size(), 1u);
      AskDrop(server, "t");
    }
    // The temporary stream writes the file completely before the next statement reads it. Rows 1
    // and 3 match the condition.
    std::ofstream(csv) << "a,b\n1,x\n2,y\n3,x\n";
    EXPECT_EQ(LoadCsv(server, csv, "t", {}, {U"b = 'x'"}).rows, 2);
    EXPECT_THAT(rowsOf({"t"}), testing::ElementsAre("1 x", "3 x"));
    AskDrop(server, "t");
  }
}

// Provokes failures of saving and loading one after another, and checks afterwards that neither
// tables nor files have come into being. At the end the intact file must still be loadable.
TEST_F(Files, LeaveNothingBehindOnFailure) {
  Load(Grid(2), "t", 100, Options());
  (void)AskSave(Grid(2), {"t"}, {.path = "plain"});
  (void)AskSave(Grid(2), {"t"}, {.path = "locked", .password = Password("right")});
  // Returns a stream to the copy, which the caller can use to change it. The stream is closed when
  // the caller's statement ends.
  const auto copyPlain = [&](const std::string& name) {
    std::filesystem::copy(Folder() / "plain.ulbhdat", Folder() / name);
    return std::fstream(Folder() / name);
  };
  (void)copyPlain("cut.ulbhdat");
  std::filesystem::resize_file(Folder() / "cut.ulbhdat",
                               std::filesystem::file_size(Folder() / "cut.ulbhdat") / 2);
  // Overwrites a single byte and leaves the size as it is, so the damage can only be noticed from
  // the content.
  copyPlain("changed.ulbhdat").seekp(1000) << "?";
  const auto save = [&](const char* path) {
    return StatusOfRequest([&] { (void)AskSave(Grid(2), {"t"}, {.path = path}); });
  };
  const auto load = [&](const char* path, std::string_view password = "") {
    return StatusOfRequest([&] { (void)AskLoad(Grid(2), path, Password(password)); });
  };
  EXPECT_EQ(save("plain"), ZOLT_E_FILE_EXISTS);
  // Names that lead out of the folder are refused, also when the way out is hidden behind a
  // subfolder: "a/../../t" is the same as "../t". The folder above is checked for the file below.
  EXPECT_EQ(save("../t"), ZOLT_E_FILE_EXISTS);
  EXPECT_EQ(save("a/../../t"), ZOLT_E_FILE_EXISTS);
  EXPECT_EQ(load("../t.ulbhdat"), ZOLT_E_FILE_NOT_OPENED);
  EXPECT_EQ(load("missing.ulbhdat"), ZOLT_E_FILE_NOT_OPENED);
  // An absolute path is refused even though it leads to an existing file in the folder. The
  // message has to explain why.
  const StatusReply refusal = Failure([&] { (void)AskLoad(Grid(2), Folder() / "plain.ulbhdat"); });
  EXPECT_THAT(ToUtf8(refusal.message), testing::EndsWith("Names are relative to the folder of --files."));
  EXPECT_EQ(load("cut.ulbhdat"), ZOLT_E_FILE_DAMAGED);
  EXPECT_EQ(load("changed.ulbhdat"), ZOLT_E_FILE_DAMAGED);
  EXPECT_EQ(load("locked.ulbhdat"), ZOLT_E_CRYPT_KEY_MISSING);
  EXPECT_EQ(load("locked.ulbhdat", "wrong"), ZOLT_E_CRYPT_WRONG_KEY);
  // A password of 65 characters gets a status of its own instead of being reported as wrong.
  EXPECT_EQ(load("locked.ulbhdat", std::string(65, 'x')), ZOLT_E_PASSWORD_TOO_LONG);
  EXPECT_EQ(AskTables(Grid(2)).size(), 1u);
  EXPECT_FALSE(std::filesystem::exists(Folder().parent_path() / "t.ulbhdat"));
  EXPECT_EQ(load("plain.ulbhdat"), Status());
  // The preceding request created the table, and without mayReplace a second one must not touch
  // it.
  EXPECT_EQ(load("plain.ulbhdat"), ZOLT_E_TABLE_EXISTS);
  AskDrop(Grid(2), "HADOOP.PLAIN");
  AskDrop(Grid(2), "t");
}

// All processes must agree on the block offsets, even if the number of rows changes meanwhile.
TEST_F(Files, ReplaceOlderTablesWhenComplete) {
  const ServerAddress& grid = Grid(2);
  Load(grid, "t", 10, Options());
  (void)AskSave(grid, {"t"}, {.path = "placed"});
  std::ofstream(Folder() / "damaged.ulbhdat") << "The result table is missing.";
  const LoadOptions replace{.mayReplace = true};
  EXPECT_EQ(AskLoad(grid, "placed", {}, replace), "HADOOP.PLACED");  // the table doesn't exist yet
  // A table with the name that the damaged file would get. It must survive the failed attempt to
  // replace it.
  Load(grid, "HADOOP.DAMAGED", 20, Options());
  (void)AskDeleteRows(grid, {"HADOOP.PLACED", U"day > 20005"}, DeleteMode::Delete);
  EXPECT_EQ(StatusOfRequest([&] { (void)AskLoad(grid, "placed"); }), ZOLT_E_TABLE_EXISTS);
  EXPECT_EQ(AskNumRows(grid, {"HADOOP.PLACED"}), 6);
  (void)AskLoad(grid, "placed", {}, replace);
  EXPECT_EQ(AskNumRows(grid, {"HADOOP.PLACED"}), 10);
  EXPECT_EQ(StatusOfRequest([&] { (void)AskLoad(grid, "damaged", {}, replace); }), ZOLT_E_FILE_DAMAGED);
  EXPECT_EQ(AskNumRows(grid, {"HADOOP.DAMAGED"}), 20);
  // The failed replacement must not leave a partly loaded table beside the three expected ones.
  EXPECT_EQ(AskTables(grid).size(), 3u);
  for (const char* const table : {"t", "HADOOP.PLACED", "HADOOP.DAMAGED"}) AskDrop(grid, table);
}

// One thread saves the table again and again while another one appends 1000 rows at a time. The
// table starts with 50,000 rows, a multiple of 1000, so any other remainder in a file means that
// it contains a part of an addition.
TEST_F(Files, AreConsistentWhileRowsAreAdded) {
  constexpr int kRows = 50'000, kMore = 1000;
  Load(Grid(2), "t", kRows, Options());
  std::ofstream more(Folder() / "more.csv");
  more << "value\n";
  for (int i = 0; i < kMore; ++i) more << i << '\n';
  // The stream lives until the end of the test, so it has to be closed here; otherwise the servers
  // could read an incomplete file.
  more.close();
  std::atomic<bool> isOver = false;
  std::jthread saving([&] {
    // Stops at the first failure, too, instead of repeating it until all rows are added.
    while (!isOver && !HasFailure()) {
      (void)AskSave(Grid(2), {"t"}, {.path = "t", .replace = true});
      EXPECT_EQ(SavedTable(Folder() / "t.ulbhdat").rows.size() % kMore, 0u);
    }
  });
  for (int i = 0; i < 50; ++i) (void)AppendCsv(Grid(2), Folder() / "more.csv", "t");
  isOver = true;
  // The thread must have ended before the table is dropped, or its next request wouldn't find the
  // table.
  saving.join();
  AskDrop(Grid(2), "t");
}

// The password of a file must suffice; no other file is necessary.
TEST_F(Files, OpenWithTheirPasswordAlone) {
  Load(Grid(2), "t", 100, Options());
  (void)AskSave(Grid(2), {"t"}, {.path = "t", .password = Password("x")});
  const std::filesystem::directory_iterator all(Folder());
  // The folder was empty when the test began, so the saved file must be its only entry.
  EXPECT_EQ(std::distance(begin(all), end(all)), 1);
  // Loads on a grid that didn't write the file and has received nothing but the password.
  AskDrop(Grid(1), AskLoad(Grid(1), "t.ulbhdat", Password("x")));
  AskDrop(Grid(2), "t");
}

// Older files need the key file that is stored with them. If a key file is configured, new files need it,
// too.
TEST_F(Files, MayNeedTheKeyOfTheInstallation) {
  const std::string keyFile = Folder() / ".derivation.key";
  // Drops the table again right after loading it, so the function can be called repeatedly for the
  // same server.
  const auto load = [](const ServerAddress& server) {
    return StatusOfRequest([&] { AskDrop(server, AskLoad(server, "t.ulbhdat", Password("x"))); });
  };
  std::ofstream(keyFile) << "32 bytes that nobody can guess..";
  // Set only while this server starts. The shared grids run without the variable, whether they
  // were started earlier or will be started later.
  setenv("QJMPI_ULBHDAT_DERIVATION_KEY_FILE", keyFile.c_str(), true);
  ServerProgram server(3);
  unsetenv("QJMPI_ULBHDAT_DERIVATION_KEY_FILE");
  Load(server.Address(), "t", 100, Options());
  (void)AskSave(server.Address(), {"t"}, {.path = "t", .password = Password("x")});
  EXPECT_EQ(load(server.Address()), Status());
  // This grid isn't configured with the key file and must find it beside the saved table.
  EXPECT_EQ(load(Grid(2)), Status());
  // The password is still right, but with another key, and below without any, the file must be
  // refused like one with a wrong password.
  std::ofstream(keyFile) << "32 others, with the same password";
  EXPECT_EQ(load(Grid(2)), ZOLT_E_CRYPT_WRONG_KEY);
  std::filesystem::remove(keyFile);
  EXPECT_EQ(load(Grid(2)), ZOLT_E_CRYPT_WRONG_KEY);
}

// Saves without giving a path and looks for the path from the server's reply in its log. The test
// starts its own server, because the folder for logs is set through the environment at the start.
TEST_F(Files, AreNamedInTheLog) {
  const std::filesystem::path logs = Folder() / "logs";
  std::filesystem::create_directory(logs);
  setenv("ZOLT_LOG_DIR", logs.c_str(), true);
  ServerProgram server(2, {"--keep-log"});
  unsetenv("ZOLT_LOG_DIR");
  Load(server.Address(), "t", 100, Options());
  const std::string path = AskSave(server.Address(), {"t"}, {}).path;  // chosen by the server
  // The first character of the reported path is dropped: joining the folder with an absolute path
  // would discard the folder.
  EXPECT_TRUE(std::filesystem::exists(Folder() / (path.substr(1) + ".ulbhdat")));
  // The server is stopped before its log is read, so nothing is still being written. The folder
  // for logs is new, hence its first entry belongs to this server.
  server.Stop();
  std::ifstream log(std::filesystem::directory_iterator(logs)->path());
  const std::string lines(std::istreambuf_iterator<char>(log), {});
  EXPECT_THAT(lines, testing::HasSubstr("\"HDFSPath=" + path + "\""));
}

// Only files encrypted with the server's own password need it, and these can't be read without it.
TEST_F(Files, AreReadableWithAnyServerPassword) {
  const std::string file = Folder() / "password";
  Load(Grid(2), "t", 100, Options());
  (void)AskSave(Grid(2), {"t"}, {.path = "plain"});
  AskDrop(Grid(2), "t");
  // The password file contains a line, contains an empty line, or doesn't exist. The case with a
  // password must come first, because it writes the encrypted file that the servers of the other
  // two rounds try to read.
  for (const std::string password : {"x\n", "\n", ""}) {
    std::filesystem::remove(file);
    if (!password.empty()) std::ofstream(file) << password;
    setenv("QJMPI_ULBHDAT_PASSWORD_FILE", file.c_str(), true);
    ServerProgram server(3);
    unsetenv("QJMPI_ULBHDAT_PASSWORD_FILE");
    const Status expected = password == "x\n" ? Status() : ZOLT_E_PASSWORD_EMPTY;
    // Loading an unencrypted file must work in all three rounds, even when the password file is
    // unusable. It also gives each new server a table to save.
    const std::string table = AskLoad(server.Address(), "plain.ulbhdat");
    EXPECT_EQ(StatusOfRequest(
                  [&] { (void)AskSave(server.Address(), {table}, {.path = "locked", .replace = true}); }),
              expected);
    // In the later rounds saving has failed, so "locked" is still the file from the first round,
    // and these servers lack its password.
    EXPECT_EQ(StatusOfRequest([&] { (void)AskLoad(server.Address(), "locked.ulbhdat"); }),
              password == "x\n" ? Status() : ZOLT_E_CRYPT_KEY_MISSING);
  }
}

// Shared memory files outlast processes that are killed.
TEST_F(Files, LeaveNoPasswordInSharedMemory) {
  const std::string password = "not to be found";
  ServerProgram server(3);
  Load(server.Address(), "t", 100, Options());
  // Repeated so that the password passes through the processes many times before the search.
  for (int i = 0; i < 10; ++i) {
    (void)AskSave(server.Address(), {"t"}, {.path = "t", .replace = true, .password = Password(password)});
    AskDrop(server.Address(), AskLoad(server.Address(), "t.ulbhdat", Password(password)));
  }
  // Processes of a grid map the same files, and a file may be mapped in several pieces. The set
  // keeps each name once.
  std::set<std::string> files;
  for (const pid_t member : server.ProcessIds()) {
    std::ifstream maps("/proc/" + std::to_string(member) + "/maps");
    for (std::string line; std::getline(maps, line);) {
      const std::size_t begin = line.find("/dev/shm/");
      if (begin != line.npos) files.insert(line.substr(begin));
    }
  }
  // Without this check, the search below would also succeed if no file had been found.
  EXPECT_FALSE(files.empty());
  // The server is still running, so the files are examined as they would be left if it were killed
  // now.
  for (const std::string& file : files) {
    std::ifstream stream(file, std::ios::binary);
    const std::string content(std::istreambuf_iterator<char>(stream), {});
    EXPECT_EQ(content.find(password), content.npos) << file;
  }
}

// Readers find either the old or the new file.
TEST_F(Files, AreCompleteWheneverAServerIsKilled) {
  constexpr int kOld = 1000, kNew = 300'000;
  const std::string path = Folder() / "t.ulbhdat", part = Folder() / ".t.ulbhdat.part";
  // A missing file counts as empty, because the partial file exists only during a save.
  const auto sizeOf = [](const std::string& file) -> std::size_t {
    std::error_code none;
    const auto size = std::filesystem::file_size(file, none);
    return none ? 0 : size;
  };
  // Kills the server at five stages: at once, and after a quarter, half, three quarters and all of
  // the bytes of the new rows have reached the partial file. With quarters = 2, that is the size
  // of 150,000 rows.
  for (std::size_t quarters = 0; quarters <= 4; ++quarters) {
    ServerProgram server(3);
    Load(server.Address(), "old", kOld, Options());
    Load(server.Address(), "new", kNew, Options());
    (void)AskSave(server.Address(), {"old"}, {.path = "t", .replace = true});
    const std::size_t oldSize = sizeOf(path);
    std::jthread saving([&] {
      // Saves in an endless loop, since a single save might finish before the server is killed,
      // and then nothing would be thrown. The loop ends when a request loses its server.
      EXPECT_THROW(for (;;)(void) AskSave(server.Address(), {"new"}, {.path = "t", .replace = true}),
                   std::runtime_error);
    });
    // The save may complete between two looks at the partial file. The changed size of the
    // finished file ends the waiting in this case.
    Await(
        [&] { return sizeOf(part) >= kNew * layout.RowLength() * quarters / 4 || sizeOf(path) != oldSize; });
    // The ids are collected before the processes end, because they are needed afterwards to remove
    // what these processes leave behind. SIGKILL gives them no chance to do that themselves.
    const auto members = server.ProcessIds();
    for (const pid_t member : members) kill(member, SIGKILL);
    (void)server.Wait();
    saving.join();
    RemoveFilesOf(members);
    // Reading the file must succeed, and it must contain all rows of either table. Any other
    // number would mean a mixture or a fragment.
    EXPECT_THAT(SavedTable(path).rows.size(), testing::AnyOf(kOld, kNew));
  }
}

// Saves a part of a table as CSV, loads the file into a new table and compares the two. A CSV file
// must not silently replace another one, and a password is refused for this format.
TEST_F(Files, AreSavedAsCsvForOtherPrograms) {
  constexpr int kRows = 30'000;
  for (const int captains : {1, 4}) {
    Load(Grid(captains), "t", kRows, Options());
    // Excludes every tenth row, whose value is missing, and also the last row.
    const Selection some{"t", U"not missing(value) and day < 49999"};
    EXPECT_EQ(AskSave(Grid(captains), some, {.path = "a/text", .csv = true}).path, "a/text.csv");
    std::ifstream file(Folder() / "a/text.csv");
    std::string names;
    std::getline(file, names);
    EXPECT_EQ(names, "day,value,größe");
    LoadCsv(Grid(captains), Folder() / "a/text.csv", "again");
    const auto ask = [&](const Selection& rows) {
      return RowLines(AskRows(Grid(captains), {.rows = rows, .order = {{U"day"}}}));
    };
    EXPECT_EQ(ask({"again"}), ask(some));
    const auto save = [&](const SaveRequest& request) {
      return StatusOfRequest([&] { (void)AskSave(Grid(captains), {"t"}, request); });
    };
    EXPECT_EQ(save({.path = "a/text", .csv = true}), ZOLT_E_FILE_EXISTS);
    EXPECT_EQ(save({.path = "new", .csv = true, .password = Password("x")}), ZOLT_E_INVALID_OPTION);
    // The saves as CSV don't allow replacement, so the second grid size needs the name to be free.
    std::filesystem::remove(Folder() / "a/text.csv");
    AskDrop(Grid(captains), "again");
    AskDrop(Grid(captains), "t");
  }
}

// Our own client can load its CSV files again. Other clients get plain numbers and the table's encoding.
TEST_F(Files, OfCsvCanBeLoadedAgain) {
  RowLayout dated;
  for (const auto& [name, format] : {std::pair(U"day", U"DATE"), {U"at", U"DATETIME"}}) {
    qjVar column = NumericColumn(name);
    column.format = format;
    // One decimal place, which the half second in the DATETIME column needs.
    column.formatD = 1;
    dated.AddVar(std::move(column));
  }
  dated.AddChrVar(U"caf\u00E9", 10);
  UploadOptions options{.recordLength = static_cast<std::int32_t>(dated.RowLength()),
                        .encoding = kWindows1252};
  TableUpload upload(Grid(2), "t", *dated.Columns(), options);
  // Dates count days and times count seconds from the start of 1960, so these are the last day of
  // 1959 and half a second after midnight on January 2. In Windows-1252 the text begins with Å and
  // contains a euro sign. Its comma and its quotes force the field to be quoted, with each inner
  // quote doubled.
  upload.Send(RowWriter(dated).Add(-1).Add(86400.5).Add("\xC5, \"\x80\"").Take());
  upload.Finish();

  const auto content = [](const std::string& path) {
    std::ifstream file(Folder() / path);
    return std::string(std::istreambuf_iterator<char>(file), {});
  };
  // Speaks the protocol directly to send the request of another client, which asks for CSV through
  // the option alone. The parameters and the head for the key must follow the request in this
  // order before the server replies. With fullPath, the file gets exactly the given name, without
  // an extension.
  const auto save = [](std::uint32_t form, TextView path) {
    Connection connection(Grid(2));
    QJPLIM_MULTITABLE asked{};
    asked.options = form;
    Ask(connection, MakeHeader(action::saveTable, "t"), {"t"}, &asked);
    QJPLIM_SAVE_PARMS parameters{};
    parameters.fullPath = true;
    FillField(parameters.path, path);
    connection.Write(parameters);
    connection.Write(FileKeyHead{});
    connection.Expect();
  };
  save(save::csv, U"old");
  // Dates remain plain numbers, and the bytes of the text are those of the table.
  EXPECT_EQ(content("old"), "day,at,caf\xE9\n-1,86400.5,\"\xC5, \"\"\x80\"\"\"\n");
  EXPECT_EQ(AskSave(Grid(2), {"t"}, {.path = "new", .csv = true}).path, "new.csv");
  // The same row for the own client: dates in ISO form and all texts in UTF-8.
  EXPECT_EQ(content("new.csv"), "day,at,café\n1959-12-31,1960-01-02T00:00:00.5,\"Å, \"\"€\"\"\"\n");
  LoadCsv(Grid(2), Folder() / "new.csv", "again");
  (void)AskSave(Grid(2), {"again"}, {.path = "again.csv", .csv = true});
  // Equal files show that dates, times and texts were recognized when loading; columns read as
  // mere text or numbers would lose their formats.
  EXPECT_EQ(content("again.csv"), content("new.csv"));
  AskDrop(Grid(2), "again");
  AskDrop(Grid(2), "t");
}

// Block sizes are rounded up to 4096 bytes.
TEST_F(Files, HaveRoomForPartitions) {
  UploadOptions options = Options();
  options.partitionBy = Text(U"größe\0", 6);
  // Sends the request directly in order to choose the block size, and returns the server's status
  // instead of throwing.
  const auto save = [&](int rows) {
    Load(Grid(1), "t", rows, options);
    Connection connection(Grid(1));
    Ask(connection, MakeHeader(action::saveTable, "t"), {"t"});
    QJPLIM_SAVE_PARMS parameters{};
    parameters.blockSize = 1000;
    parameters.fullPath = parameters.replace = true;
    FillField(parameters.path, U"t");
    connection.Write(parameters);
    connection.Write(FileKeyHead{});
    const Status status = connection.ReadCode();
    AskDrop(Grid(1), "t");
    return status;
  };
  // The column has four different values, so a partition has 75 rows here and 750 in the next
  // line. A row takes at least 23 bytes, hence 750 rows need more than 17,000 bytes and don't fit
  // into a block of 4096.
  EXPECT_EQ(save(300), Status());
  EXPECT_EQ(save(3000), ZOLT_E_BLOCK_SIZE_TOO_SMALL);
}

// Simulates a full disk.
TEST_F(Files, AreKeptWhenTheDiskIsFull) {
  // A grid of its own, because the limits set below would disturb the other tests on a shared one.
  const ServerProgram grid(3);
  // Limits the size of the files that the server's processes may write. Only the soft limit is
  // lowered, so it can be raised again to the value of the test process. Exceeding it raises
  // SIGXFSZ, and the write fails with EFBIG if the process survives this signal.
  const auto setRoom = [&](bool isLittle) {
    rlimit room{};
    getrlimit(RLIMIT_FSIZE, &room);
    if (isLittle) room.rlim_cur = 100'000;
    for (const pid_t member : grid.ProcessIds()) prlimit(member, RLIMIT_FSIZE, &room, nullptr);
  };
  const auto content = [] {
    std::ifstream file(Folder() / "t.ulbhdat");
    return std::string(std::istreambuf_iterator<char>(file), {});
  };
  Load(grid.Address(), "few", 10, Options());
  Load(grid.Address(), "many", 100'000, Options());
  for (const bool compress : {false, true}) {
    for (const std::string_view password : {"", "x"}) {
      const auto save = [&](const std::string& table) {
        (void)AskSave(grid.Address(), {table},
                      {.path = "t", .replace = true, .compress = compress, .password = Password(password)});
      };
      save("few");
      const std::string before = content();
      setRoom(true);
      const StatusReply failure = Failure([&] { save("many"); });
      // The limit is lifted before the checks, so the save at the end of the round can show that
      // the server has recovered.
      setRoom(false);
      EXPECT_EQ(failure.status, ZOLT_E_CLIENT_IO);
      EXPECT_EQ(failure.message, U"The file could not be written.");
      // The failed save had permission to replace the file, but the earlier content must be
      // unchanged byte by byte.
      EXPECT_EQ(content(), before);
      EXPECT_FALSE(std::filesystem::exists(Folder() / ".t.ulbhdat.part"));
      save("many");
      // Confirms that the file exceeds the limit in this form, too, also when it is compressed.
      // Otherwise the failure above would have had another cause.
      EXPECT_GT(content().size(), 100'000u);
    }
  }
}

// The other grid needn't have access to the folder.
TEST_F(Files, AreUploadedFromOneGridToAnother) {
  constexpr int kRows = 100'000;
  Load(Grid(4), "t", kRows, Options());
  // Runs the client as several processes that read the file themselves. The address is evaluated
  // before the body, so a grid that is started for this call still inherits the variable.
  const auto uploadFromGrid = [&](int processes, const std::string& what,
                                  const ServerAddress& server = Grid(2)) {
    unsetenv(kFolderVariable);  // --files must be sufficient
    const ProgramResult outcome = RunProgram(
        processes, "zolt",
        "load --port " + std::to_string(server.port) + " --files " + Folder().string() + " " + what);
    // Restored for servers that later calls of Grid() may start.
    setenv(kFolderVariable, Folder().c_str(), true);
    return outcome;
  };
  for (const bool isLocked : {false, true}) {
    (void)AskSave(
        Grid(4), {"t"},
        {.path = "a/b", .replace = true, .compress = isLocked, .password = Password(isLocked ? "x" : "")});
    std::ofstream(Folder() / "password") << "x\n";
    const std::string option = isLocked ? " --password " + (Folder() / "password").string() : "";
    // The name must work both with and without the extension.
    const std::string path = isLocked ? "a/b" : "a/b.ulbhdat";
    EXPECT_THAT(uploadFromGrid(3, path + " copy" + option).output, testing::HasSubstr("copy is loaded.\n"));
    const auto ask = [](const ServerAddress& server, const std::string& table) {
      std::vector<std::string> rows = RowLines(AskRows(server, {{table}}));
      std::ranges::sort(rows);
      return rows;
    };
    EXPECT_EQ(ask(Grid(2), "COPY"), ask(Grid(4), "t"));
    // Without the password, the locked file must be refused. For the other file, the name of the
    // table or the combination of client and server is the obstacle.
    if (isLocked) {
      EXPECT_FALSE(uploadFromGrid(3, "a/b more").hasSucceeded);
    } else {
      EXPECT_FALSE(uploadFromGrid(3, "a/b copy").hasSucceeded);  // the name exists
      EXPECT_FALSE(uploadFromGrid(2, "a/b more").hasSucceeded);
      EXPECT_FALSE(uploadFromGrid(1, "a/b more", Grid(0)).hasSucceeded);  // neither server is a grid
    }
    // None of the failed uploads may leave the table "more" behind.
    EXPECT_EQ(AskTables(Grid(2)).size(), 1u);
    AskDrop(Grid(2), "COPY");
  }
  AskDrop(Grid(4), "t");
}

// Uploads a CSV file with several client processes: first without a name for the table, then twice
// at the same time with the same name, and finally with a malformed line.
TEST_F(Files, OfCsvCanBeUploadedFromGrids) {
  const ServerAddress& server = Grid(2);
  const std::string path = Folder() / "Some Text.Csv";
  const auto uploadFromGrid = [&](const std::string& table) {
    // The path contains a blank and is therefore quoted for the command line.
    return RunProgram(3, "zolt", "--port " + std::to_string(server.port) + " load '" + path + "' " + table);
  };
  // The second row has a line break inside quotes. The text after the header has four lines but
  // only three rows, so processes must not split the file at just any line break.
  std::ofstream(path) << "a,b\n1,x\n2,\"y\n\"\n3,z\n";
  const std::string name = "Some Text";
  EXPECT_THAT(uploadFromGrid("").output, testing::HasSubstr(name + ": 3 rows, 2 columns.\n"));
  EXPECT_EQ(AskNumRows(server, {name, U"a = 2 and length(b) = 2"}), 1);

  // Two uploads at once: only one gets the name.
  ProgramResult first;
  std::jthread other([&] { first = uploadFromGrid("both"); });
  const ProgramResult second = uploadFromGrid("both");
  // Joining comes before the first result is read, because the other thread writes it.
  other.join();
  EXPECT_NE(first.hasSucceeded, second.hasSucceeded);
  // Depending on the timing, the loser notices the table before it begins or when the name is
  // finally taken. Both messages are fine.
  EXPECT_THAT((first.hasSucceeded ? second : first).output,
              testing::AnyOf(testing::HasSubstr("A table with this name already exists.\n"),
                             testing::HasSubstr("There is a table both already.")));

  std::ofstream(path) << "a,b\n1,2,3\n";
  EXPECT_THAT(uploadFromGrid("wrong").output, testing::HasSubstr("Line 2 has more fields"));
  // The table named after the file and the one from the race remain; the malformed file has added
  // none.
  EXPECT_EQ(AskTables(server).size(), 2u);
  AskDrop(server, name);
  AskDrop(server, "both");
}

// Clients can export tables with their formulas from any server and import them into any other.
TEST_F(Files, CanBeExportedAndImported) {
  const std::string path = Folder() / "stream";
  // Compares rows by their bytes.
  const auto ask = [](const ServerAddress& server, const std::string& table) {
    const QJTable found = AskRows(server, {{table}});
    std::vector<std::string> rows(found.Rows());
    for (const QJTabColumn& column : found.Columns()) {
      for (std::size_t row = 0; row < rows.size(); ++row) {
        // Numeric columns contribute the eight bytes of the number and no text, the others just
        // their text. Comparing doubles with == would find a NaN unequal to itself and couldn't
        // tell 0 from -0.
        const std::span numbers =
            std::as_bytes(column.IsNumeric() ? column.Numbers().subspan(row, 1) : std::span<const double>());
        rows[row].append(reinterpret_cast<const char*>(numbers.data()), numbers.size());
        if (!column.IsNumeric()) rows[row] += column.TextAt(row);
      }
    }
    return rows;
  };
  UploadOptions partitioned = Options();
  partitioned.partitionBy = Text(U"größe\0", 6);
  partitioned.orderBy = Text(U"-value\0", 7);
  for (const int from : {0, 1, 4}) {
    // The tables from Grid(0) and Grid(4) are compressed and the one from Grid(1) isn't, so both
    // kinds of stream occur.
    partitioned.compress = from != 1;
    Load(Grid(from), "parts", 1000, partitioned);
    AskAddColumn(Grid(from), "parts", U"twice", U"twice = 2 * value");
    AskAddColumn(Grid(from), "parts", U"next", U"next = day + 1");
    ExportTable(Grid(from), "parts", {}, path);
    for (const int to : {0, 1, 2, 4}) {
      SCOPED_TRACE("from " + std::to_string(from) + " into " + std::to_string(to));
      ImportTable(Grid(to), path, "again");
      EXPECT_EQ(ask(Grid(to), "again"), ask(Grid(from), "parts"));
      EXPECT_EQ(AskNumRows(Grid(to), {"again", U"twice = 2 * value and next = day + 1"}), 1000);
      EXPECT_EQ(AskUpdate(Grid(to), {"again"}, U"value = 7"), 1000);
      // After the update, twice must be 14 in all rows. This shows that the formula itself was
      // imported and not just the values it had.
      EXPECT_EQ(AskNumRows(Grid(to), {"again", U"twice = 14"}), 1000);
      EXPECT_EQ(AskTable(Grid(to), "again").label, U"Verkäufe");
      EXPECT_EQ(AskTable(Grid(to), "again").partitionBy, Text(U"größe\0", 6));
      const std::string packed = AskCompression(Grid(to), {"again"}, CompressionMode::Compress).copy;
      // A table that arrives compressed has nothing left to compress, and no copy is named.
      EXPECT_EQ(packed.empty(), partitioned.compress);
      AskDrop(Grid(to), "again");
    }

    // A truncated file must not create a table, wherever it ends.
    ExportTable(Grid(from), "parts", U"day < 20003", path);
    // Shortens the file step by step: from 100 bytes it would go to 99, 62 and 25. The minimum
    // makes the last step end at exactly 0; the unsigned size would otherwise wrap around and the
    // loop would go on.
    for (auto size = std::filesystem::file_size(path); size > 0; size -= std::min<std::uintmax_t>(size, 37)) {
      std::filesystem::resize_file(path, size - 1);
      EXPECT_THROW(ImportTable(Grid(from), path, "cut"), std::runtime_error);
    }
    // A file with a changed byte must not create a table either.
    ExportTable(Grid(from), "parts", U"day < 20003", path);
    std::fstream file(path);
    // Stream buffer iterators don't set the end-of-file state of the stream, so it can still be
    // used for writing afterwards.
    const std::string whole(std::istreambuf_iterator<char>(file), {});
    for (std::size_t place = 0; place < whole.size(); place += 5) {
      const auto write = [&](int byte) {
        // Flushed at once, because the import opens the file by its path and must see the change.
        file.seekp(static_cast<long>(place)).put(static_cast<char>(byte)).flush();
      };
      // Flips one bit. As the places are multiples of 5, the bits 0, 5, 2, 7, 4, 1, 6 and 3 take
      // turns, so each bit of a byte is tried.
      write(whole[place] ^ (1 << place % 8));
      EXPECT_THROW(ImportTable(Grid(from), path, "changed"), std::runtime_error) << place;
      // Puts the byte back, so that exactly one place is wrong in each attempt.
      write(whole[place]);
    }

    // Older files contain only the stream.
    std::ofstream(path) << whole.substr(24);
    ImportTable(Grid(from), path, "older");
    EXPECT_EQ(AskNumRows(Grid(from), {"older"}), 3);
    AskDrop(Grid(from), "older");
    // None of the many failed imports may have left a table.
    EXPECT_EQ(AskTables(Grid(from)).size(), 1u);
    AskDrop(Grid(from), "parts");
  }

  // More rows than connections can buffer while the processes are read one after another.
  constexpr int kMany = 1'000'000;
  Load(Grid(4), "many", kMany, Options());
  ExportTable(Grid(4), "many", {}, path);
  ImportTable(Grid(2), path, "many");
  EXPECT_EQ(AskNumRows(Grid(2), {"many", U"day >= 20000"}), kMany);
  EXPECT_EQ(ask(Grid(2), "many"), ask(Grid(4), "many"));
  AskDrop(Grid(2), "many");
  AskDrop(Grid(4), "many");
}

// On a grid, the previous row may be in another process.
TEST_F(Files, WithRunningTotalsCanOnlyBeImportedByOneProcess) {
  const std::string path = Folder() / "stream";
  UploadOptions partitioned = Options();
  partitioned.partitionBy = Text(U"größe\0", 6);
  Load(Grid(0), "t", 9, Options());
  Load(Grid(0), "parts", 9, partitioned);
  for (const std::string table : {"t", "parts"}) {
    AskAddColumn(Grid(0), table, U"next", U"next = day + 1");
    // Adds next to a total that is kept from row to row, so a row's value depends on all rows
    // before it.
    AskAddColumn(Grid(0), table, U"total", U"total + next");
    AskAddColumn(Grid(0), table, U"other", U"other = 2 * total");
  }
  ExportTable(Grid(0), "t", {}, path);
  ImportTable(Grid(0), path, "again");
  // The days 20000 to 20008 make next run from 20001 to 20009, and the sum of these nine numbers
  // is 9 * 20005 = 180045. Only the last row reaches it.
  EXPECT_EQ(AskNumRows(Grid(0), {"again", U"total = 180045 and other = 360090"}), 1);
  const StatusReply refusal = Failure([&] { ImportTable(Grid(2), path, "again"); });
  EXPECT_EQ(refusal.status, ZOLT_E_PROGRAM_INVALID);
  EXPECT_THAT(ToUtf8(refusal.message), testing::HasSubstr("Column \"total\" uses values of previous rows"));
  EXPECT_EQ(AskTables(Grid(2)).size(), 0u);
  // A partition is in a single process.
  ExportTable(Grid(0), "parts", {}, path);
  ImportTable(Grid(2), path, "parts");
  // Not sorted, so the order of the rows must be the same on both servers as well.
  EXPECT_EQ(RowLines(AskRows(Grid(2), {{"parts"}})), RowLines(AskRows(Grid(0), {{"parts"}})));
  AskDrop(Grid(2), "parts");
  AskDrop(Grid(0), "again");
  AskDrop(Grid(0), "t");
  AskDrop(Grid(0), "parts");
}

// Speaks the import protocol directly and sends a header without columns and rows. The reads and
// writes must alternate exactly as the server expects them. The result is an empty table.
TEST_F(Files, CanBeImportedWithoutColumns) {
  QJPLIM_ACTION header = MakeHeader(action::importTable, "nothing");
  header.subAction = transfer::known;
  Connection connection(Grid(0));
  connection.Write(header);
  connection.AnswerChallenge();
  connection.Expect();
  EXPECT_TRUE(ReceiveKeys(connection).Ok());
  connection.Expect();
  connection.Write(std::int32_t{0});
  connection.Write(ExportHeader{});
  connection.Expect();
  // The server must close the connection after its last reply instead of waiting for rows.
  EXPECT_THROW(connection.Read<std::byte>(), ConnectionLost);
  EXPECT_EQ(AskNumRows(Grid(0), {"nothing"}), 0);
  AskDrop(Grid(0), "nothing");
}

// Importers wait for a reply to each block, and reserve memory for the largest one announced.
TEST_F(Files, ExportSmallPartitionsInFewBlocks) {
  constexpr std::int64_t kRows = 20'000;
  const std::string path = Folder() / "stream";
  UploadOptions partitioned = Options();
  // Each row has a day of its own, which makes 20,000 partitions of one row.
  partitioned.partitionBy = Text(U"day\0", 4);
  Load(Grid(0), "parts", kRows, partitioned);
  ExportTable(Grid(0), "parts", {}, path);
  std::ifstream file(path, std::ios::binary);
  // The value passed in determines the type to read and is also the result if nothing can be read.
  // At the end of the file a zero therefore remains, which ends the loop over the blocks.
  const auto read = [&file](auto value) {
    file.read(reinterpret_cast<char*>(&value), sizeof value);
    return value;
  };
  file.seekg(24);  // start of the stream
  const auto header = read(ExportHeader{});
  const std::int64_t characters =
      header.labelLength + header.formatCatalogLength + header.partitionByLength + header.orderByLength;
  // Skips the columns, eight more bytes and the texts, whose lengths count characters rather than
  // bytes.
  file.seekg(header.columnsLength + 8 + characters * std::int64_t{sizeof(QJChar)}, std::ios::cur);
  // The blocks follow directly only if there are no formulas, so the test can't go on otherwise.
  ASSERT_EQ(read(std::int32_t{}), 0);  // number of formulas
  std::vector<std::int64_t> chunks;
  // Each block is preceded by its size in bytes, and a size of 0 ends the stream.
  while (const auto bytes = read(std::int64_t{})) {
    chunks.push_back(bytes);
    file.seekg(bytes, std::ios::cur);
  }
  // The table isn't compressed, so the blocks together must have exactly the size of all rows.
  EXPECT_EQ(std::accumulate(chunks.begin(), chunks.end(), std::int64_t{0}), kRows * header.recordLength);
  EXPECT_LE(std::ranges::max(chunks), header.largestBlock);
  EXPECT_LE(chunks.size(), 4u);
  AskDrop(Grid(0), "parts");
}

// The server's user can replace all files. The new ones belong to this user, because the owners of the others
// may not read the table.
TEST_F(Files, OfOtherUsersCanBeReplacedByTheUserOfTheServer) {
  constexpr const char* kOwner = "user.zolt.owner";
  const std::string other = "nobody we know", path = Folder() / "theirs.ulbhdat";
  // Creates a table without rows, as only the owner of the file matters here.
  TableUpload(Grid(2), "t", *layout.Columns(), {.recordLength = static_cast<int>(layout.RowLength())})
      .Finish();
  const auto save = [&] { (void)AskSave(Grid(2), {"t"}, {.path = "theirs", .replace = true}); };
  const auto owner = [&] {
    std::array<char, 64> name;
    const ssize_t length = getxattr(path.c_str(), kOwner, name.data(), name.size());
    // The length is -1 if the attribute is missing or can't be read, which becomes an empty name
    // here.
    return std::string(name.data(), static_cast<std::size_t>(std::max<ssize_t>(length, 0)));
  };
  save();
  // Saved twice, so that the expected owner is the one of a file that has already replaced
  // another.
  save();
  const std::string own = owner();
  if (setxattr(path.c_str(), kOwner, other.data(), other.size(), 0) != 0) {
    GTEST_SKIP() << "This file system doesn't store extended attributes.";
  }
  // Checked only after the file system has proved to store attributes; without them the name would
  // be empty for that reason alone.
  EXPECT_NE(own, "");
  save();
  EXPECT_EQ(owner(), own);
  removexattr(path.c_str(), kOwner);  // as after copying or restoring the file
  save();
  EXPECT_EQ(owner(), own);
  AskDrop(Grid(2), "t");
}

}  // namespace
}  // namespace zolt
