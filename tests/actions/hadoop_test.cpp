// A grid that stores its tables in Hadoop, simulated by hadoop/helper.cpp.
#include <gmock/gmock.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <thread>

#include "client/columns.h"
#include "client/files.h"
#include "client/load.h"
#include "client/rows.h"
#include "client/tables.h"
#include "host/api/descriptors.h"
#include "request/action_codes.h"
#include "request/server_records.h"
#include "request/wire.h"
#include "tables/columns/row_layout.h"
#include "tests/actions/hadoop/install.h"
#include "tests/failure.h"
#include "tests/row_lines.h"
#include "tests/server/grid_fixture.h"
#include "tests/server_program.h"

namespace zolt {
namespace {

// Simulates the service of a data node, which opens block files for servers without access to them.
class DataNodeService {
 public:
  // Port 0 lets the system choose a free port, which the helper then reads from `service` and
  // reports with the blocks. The thread starts last because it uses the listener, and it waits for
  // at most 100 milliseconds at a time to notice a request to stop.
  explicit DataNodeService(std::string itsFolder) : folder(std::move(itsFolder)) {
    EXPECT_TRUE(QJListener::Listen(0, QJListener::Reach::ThisHost, listener).Ok());
    std::ofstream(folder + "/service") << listener->Port();
    thread = std::jthread([this](const std::stop_token& end) {
      while (!end.stop_requested()) {
        if (const auto client = listener->Accept(Milliseconds{100})) Serve(*client);
      }
    });
  }
  ~DataNodeService() { std::filesystem::remove(folder + "/service"); }

  // The test changes these switches while the thread of the service reads them, so they are
  // atomic.
  std::atomic<bool> onlyMakesLinks = false;  // refuses to send open files
  std::atomic<bool> loses = false;           // loses the first file that is requested
  std::atomic<int> opened = 0;
  // Counts the links of all requests and also supplies their names, so it must not be reset while
  // links exist.
  std::atomic<int> linked = 0;

 private:
  // Answers one request per connection. Command 19 passes open files to the client and command 17
  // makes hard links for it. A first answer is sent before the rest of the request is read, and
  // the results follow in the order of the names.
  void Serve(QJSocket& client) {
    const auto read = [&] {
      std::int32_t number = 0;
      (void)client.ReadExactly(std::as_writable_bytes(std::span(&number, 1)));
      return number;
    };
    const auto readText = [&] {
      std::string text(static_cast<std::size_t>(read()), '\0');
      (void)client.ReadExactly(std::as_writable_bytes(std::span(text)));
      return text;
    };
    const auto write = [&](std::int32_t number) {
      (void)client.WriteAll(std::as_bytes(std::span(&number, 1)));
    };
    const auto writeText = [&](const std::string& text) {
      write(static_cast<std::int32_t>(text.size()));
      (void)client.WriteAll(std::as_bytes(std::span(text)));
    };
    const std::int32_t command = read();
    (void)read();
    if (command == 19 && onlyMakesLinks) return write(1);
    write(0);
    (void)read();
    const std::string target = readText();  // a socket, or the user who may access the links
    // The commands differ in this field. Taken in the wrong form, it would shift the number of
    // names that comes next.
    command == 19 ? (void)read() : (void)readText();
    std::vector<std::string> names(static_cast<std::size_t>(read()));
    for (std::string& name : names) name = folder + "/blocks/current/" + readText();
    // No file has the changed name, so nothing is opened or linked for it, and the last loop
    // answers with 0 or an empty text.
    if (loses) names.front() += "lost";
    if (command == 19) {
      // Open files can only be passed over a Unix domain socket, so they don't use this
      // connection. A missing file is left out there, and the client needs the results below to
      // match files with names.
      const Descriptor connection = fd_client_connect(target);
      for (const std::string& name : names) {
        if (const Descriptor file = OpenFile(name)) opened += send_fd(connection, file);
      }
    }
    write(0);
    write(1);
    const std::string links = folder + "/links";
    if (command == 17) {
      std::filesystem::create_directories(links + "/deep");
      // Names the inner folder before the one around it. Nothing in this class removes them, yet
      // the test expects them to be gone after loading, so this is left to the client.
      writeText(links + "/deep:" + links);
    }
    write(0);
    for (const std::string& name : names) {
      const bool isThere = std::filesystem::exists(name);
      if (command == 19) {
        write(isThere);
      } else {
        // The running number keeps the names of links distinct across requests. It only advances
        // for files that exist.
        const std::string link = links + "/deep/" + std::to_string(linked);
        if (isThere) std::filesystem::create_hard_link(name, link);
        writeText(isThere ? link : "");
        linked += isThere;
      }
    }
  }

  const std::string folder;
  std::unique_ptr<QJListener> listener;
  // Must remain the last member: it is destroyed first, which stops and joins the thread while the
  // listener and the folder still exist.
  std::jthread thread;
};

// An installation in a folder, with a table to save.
class Installation {
 protected:
  // The variables must be set before a server is started, as a process receives its environment at
  // the start. Tests therefore start their servers in their bodies, after this constructor.
  Installation() {
    InstallHadoopHelper(folder);
    std::filesystem::create_directories(home);
    unsetenv("QJMPI_MAPRHDFSPREFIX");
    setenv("QJMPI_DIR", folder.c_str(), true);
    setenv("HADOOP_HOME", home.c_str(), true);
    layout.AddNumVar(U"n");
    layout.AddChrVar(U"text", 5);
  }
  // Servers must have ended by now. Those in test bodies have, and GridTest is the later base of
  // HadoopOnMachines and so is destroyed before this class.
  ~Installation() {
    unsetenv("QJMPI_DIR");
    unsetenv("HADOOP_HOME");
    std::filesystem::remove_all(folder);
  }

  void Load(const ServerAddress& server, const UploadOptions& options, int count = kRows) const {
    TableUpload upload(server, "t", *layout.Columns(), options);
    upload.Send(MakeRows(count));
    upload.Finish();
  }
  // The numbers grow with i, so sorting by n restores the order of the rows. Every fifth text is
  // empty.
  std::vector<std::byte> MakeRows(int count) const {
    RowWriter rows(layout);
    for (int i = 0; i < count; ++i) rows.Add(i / 3.0).Add(i % 5 == 0 ? "" : "x" + std::to_string(i % 7));
    return rows.Take();
  }
  // Replaces the blocks of a table.
  void PutBlocks(const std::string& name, std::span<const std::byte> bytes, std::size_t blockSize) const {
    // Opening the list empties it, but the description in ".table" stays as it was saved. Block
    // files are named by their offset: 40 bytes in blocks of 16 give files ending in 0, 16 and 32,
    // the last with 8 bytes.
    std::ofstream names(home + "/names/" + name);
    for (std::size_t begin = 0; begin < bytes.size(); begin += blockSize) {
      const std::span block = bytes.subspan(begin, std::min(blockSize, bytes.size() - begin));
      const std::string file = name + std::to_string(begin);
      std::ofstream(home + "/blocks/current/" + file)
          .write(reinterpret_cast<const char*>(block.data()), std::ssize(block));
      names << file << '\n';
    }
  }
  std::vector<std::string> Rows(const ServerAddress& server, const std::string& table) const {
    return RowLines(AskRows(server, {.rows = {table}, .order = {{U"n"}}}));
  }

  // Saves a table to get a valid description, then exchanges its blocks for bare rows cut at
  // various sizes. Expects the same rows again, and an error if the data are damaged or
  // incomplete.
  void LoadRowsWithoutHeaders(const ServerAddress& server) const {
    // 301 rows of 16 bytes are 4816 bytes. The last row has n = 100 and the one before it 99.67,
    // so the condition n >= 99.9 selects exactly one row.
    constexpr int kCount = 301;
    const std::string file = "%a%b.ulbhdat";
    const std::vector<std::byte> rows = MakeRows(kCount);
    Load(server, {.recordLength = 16}, kCount);
    const auto expected = Rows(server, "t");
    (void)AskSave(server, {"t"}, {.path = "/a/b"});
    const auto load = [&] { return StatusOfRequest([&] { (void)AskLoad(server, "/a/b"); }); };
    for (const auto& block : std::filesystem::directory_iterator(home + "/blocks/current")) {
      // Overwrites the eight characters at the beginning of the header without truncating the
      // file. The new size is a multiple of 16, for example 112 for 100 bytes, so the size alone
      // doesn't reveal that these aren't plain rows.
      std::fstream(block.path()) << "DAMAGED ";
      std::filesystem::resize_file(block.path(), block.file_size() / 16 * 16 + 16);
    }
    EXPECT_EQ(load(), ZOLT_E_FILE_DAMAGED);  // the other kind of table must be recognized as damaged
    // With 5 bytes per block, the first row extends over four blocks. 16 and 1600 end at row
    // boundaries, 4815 leaves a single byte for the second block, and 5000 holds everything in
    // one.
    for (const std::size_t blockSize : {5, 16, 23, 24, 100, 1600, 4815, 5000}) {
      SCOPED_TRACE(blockSize);
      PutBlocks(file, rows, blockSize);
      EXPECT_EQ(load(), Status());
      // In row order, whichever process has read them.
      EXPECT_EQ(RowLines(AskRows(server, {{"A.B"}})), expected);
      AskDrop(server, "A.B");
      (void)AskLoad(server, "/a/b", {}, {U"n >= 99.9"});
      EXPECT_EQ(Rows(server, "A.B"), std::vector(expected.end() - 1, expected.end()));
      AskDrop(server, "A.B");
      // One byte is missing from the last row, so the total is no multiple of 16, however it is
      // divided.
      PutBlocks(file, std::span(rows).first(rows.size() - 1), blockSize);
      EXPECT_EQ(load(), ZOLT_E_FILE_DAMAGED);
    }
    // Only "t" is left, so the failed loads haven't created a table.
    EXPECT_EQ(AskTables(server).size(), 1u);
  }

  static constexpr int kRows = 20'000;
  // The process number separates test programs that run at the same time. `home` is built from
  // this member and must be declared after it.
  const std::string folder = testing::TempDir() + "hadoop_" + std::to_string(getpid());
  const std::string home = folder + "/home;$(odd)";  // the path must never be interpreted by a shell
  RowLayout layout;
};

class Hadoop : public testing::Test, protected Installation {};
// Each process runs on its own simulated machine.
class HadoopOnMachines : protected Installation, public GridTest {};

TEST_F(Hadoop, KeepsTablesInBlocks) {
  const ServerProgram server(3);
  const ServerAddress& address = server.Address();
  const Secret password(std::as_bytes(std::span("geheim", 6)));
  for (const bool isPartitioned : {false, true}) {
    UploadOptions options{.recordLength = 16, .label = U"Zahlen"};
    // The length is given explicitly because the text includes the zero character at its end.
    if (isPartitioned) options.partitionBy = Text(U"text\0", 5);
    Load(address, options);
    const auto expected = Rows(address, "t");
    // Bit 0 selects compression and bit 1 a password, so form 3 has both. Form 0 creates the file,
    // and the others replace it.
    for (const int form : {0, 1, 2, 3}) {
      SCOPED_TRACE(form);
      const SaveRequest request{
          .path = "/a/b",
          .replace = form > 0,
          .compress = (form & 1) != 0,
          .password = Secret(form & 2 ? password.View() : std::span<const std::byte>())};
      EXPECT_EQ(AskSave(address, {"t"}, request).rows, kRows);
      EXPECT_EQ(AskLoad(address, "/a/b", Secret(request.password.View())), "A.B");
      EXPECT_EQ(Rows(address, "A.B"), expected);
      EXPECT_EQ(AskTable(address, "A.B").label, U"Zahlen");
      EXPECT_EQ(AskTable(address, "A.B").partitionBy, options.partitionBy);
      AskDrop(address, "A.B");
      (void)AskLoad(address, "/a/b", Secret(request.password.View()), {U"n < 100"});
      // Row i has n = i / 3.0, so n < 100 holds for the rows 0 to 299.
      EXPECT_EQ(Rows(address, "A.B"), std::vector(expected.begin(), expected.begin() + 300));
      AskDrop(address, "A.B");
    }
    // The file still has form 3, the last one saved, and needs its password.
    EXPECT_EQ(StatusOfRequest([&] { (void)AskLoad(address, "/a/b"); }), ZOLT_E_CRYPT_KEY_MISSING);
    // A file without any blocks must still load as an empty table, as its description is stored
    // separately.
    EXPECT_EQ(AskSave(address, {"t", U"n < 0"}, {.path = "/none"}).rows, 0);
    EXPECT_EQ(AskNumRows(address, {AskLoad(address, "/none")}), 0);
    AskDrop(address, "HADOOP.NONE");
    // Form 0 of the next pass doesn't replace files, so /a/b must be gone. Helpers create the
    // folder again when they start.
    std::filesystem::remove_all(home + "/names");
    AskDrop(address, "t");
  }
}

// If the text of a process doesn't fill a block, the following processes complete it. Only the last block may
// be shorter.
TEST_F(Hadoop, KeepsTextInWholeBlocks) {
  constexpr int kBlock = 2 << 20;
  const ServerProgram server(4);
  for (const int count : {0, kRows, 30 * kRows}) {
    SCOPED_TRACE(count);
    Load(server.Address(), {.recordLength = 16}, count);
    (void)AskSave(server.Address(), {"t"}, {.path = "/text", .replace = true, .csv = true});
    // The helper has written one line per part here, in the order of joining.
    std::ifstream parts(home + "/parts");
    std::vector<int> sizes(std::istream_iterator<int>(parts), {});
    ASSERT_FALSE(sizes.empty());
    // Only the 600,000 rows are divided into several parts. The smaller tables have a single part,
    // which is removed below as the last, so the loop has nothing to check for them.
    EXPECT_EQ(sizes.size() > 1, count > kRows);
    sizes.pop_back();
    for (const int size : sizes) EXPECT_EQ(size % kBlock, 0);
    LoadCsv(server.Address(), home + "/names/%text.csv", "again");
    // Sorts the lines, so the comparison doesn't depend on the order in which the rows were
    // loaded.
    const auto ask = [&](const std::string& table) {
      std::vector<std::string> rows = RowLines(AskRows(server.Address(), {{table}}));
      std::ranges::sort(rows);
      return rows;
    };
    // Compares inside EXPECT_TRUE, so that a failure doesn't print hundreds of thousands of rows.
    EXPECT_TRUE(ask("again") == ask("t"));
    AskDrop(server.Address(), "again");
    AskDrop(server.Address(), "t");
  }
}

// Other programs write rows without headers, and rows may extend over block boundaries.
TEST_F(Hadoop, LoadsTablesWithoutHeaders) { LoadRowsWithoutHeaders(ServerProgram(3).Address()); }

TEST_F(HadoopOnMachines, LoadTablesWithoutHeaders) {
  std::ofstream(home + "/machines") << "a\nb\nc\n";
  Start();
  // The helper doesn't know the host d, so no block is assigned to it.
  for (std::size_t rank = 0; rank <= kWorkers; ++rank) Process(rank).hosts = {"a", "b", "c", "d"};
  LoadRowsWithoutHeaders(address);
}

TEST_F(Hadoop, OpensFilesThroughTheNodeService) {
  const ServerProgram server(3);
  const ServerAddress& address = server.Address();
  Load(address, {.recordLength = 16});
  (void)AskSave(address, {"t"}, {.path = "/a/b"});
  // Drops the table again, so the same load can be repeated with other settings of the service.
  const auto load = [&] {
    (void)AskLoad(address, "/a/b");
    EXPECT_EQ(AskNumRows(address, {"A.B"}), kRows);
    AskDrop(address, "A.B");
  };
  {
    DataNodeService service(home);
    load();
    EXPECT_GT(service.opened, 0);
    EXPECT_EQ(service.linked, 0);
    service.onlyMakesLinks = true;
    load();
    // The first load only opened files and the second only linked them. Equal counts show that
    // both requested the same number of blocks.
    EXPECT_EQ(service.linked, service.opened);
    EXPECT_FALSE(std::filesystem::exists(home + "/links"));
    // The service still refuses to send open files, so the loss is reported as an empty link.
    service.loses = true;
    EXPECT_EQ(StatusOfRequest(load), ZOLT_E_HDFS_UNREACHABLE);
  }
  // The service must have ended before this, because its destructor removes the file.
  std::ofstream(home + "/service") << 1;  // a port without a listener
  // Catches the exception itself to check the message as well as the status. ADD_FAILURE is
  // reached only if the load succeeds.
  try {
    load();
    ADD_FAILURE();
  } catch (const RequestFailed& failed) {
    EXPECT_EQ(failed.reply.status, ZOLT_E_HDFS_UNREACHABLE);
    EXPECT_TRUE(failed.reply.message.starts_with(U"Failed to connect to DataNode Service on "));
  }
  EXPECT_EQ(AskTables(address).size(), 1u);
}

TEST_F(Hadoop, UsesTheConfiguredFolder) {
  const ServerProgram server(3);
  // Reads the reply in its fixed order up to the two ports at the end. The loop includes zero, so
  // it skips one text more than there are workers.
  const auto askPorts = [&] {
    Connection connection(server.Address());
    connection.Write(MakeHeader(action::serverInfo));
    (void)connection.Read<std::int32_t>();
    for (auto left = connection.Read<QJPLIM_SERVERINFO>().workerCount; left >= 0; --left) {
      (void)connection.Read<std::string>(connection.Read<std::int32_t>());
    }
    return connection.Read<std::array<std::int32_t, 2>>();
  };
  EXPECT_THAT(askPorts(), testing::ElementsAre(8020, 50070));
  Load(server.Address(), {.recordLength = 16});
  const std::string next = home + "2";
  std::filesystem::create_directories(next);
  // The new folder's helper refuses command 18, which returns the ports. Zeros instead of 8020 and
  // 50070 thus prove that the server uses the new folder.
  std::ofstream(next + "/refuse") << 18;
  QJPLIM_SETPARM parameters{};
  parameters.kind = QJPLIM_SETPARM::kHadoopHome;
  parameters.textLength = static_cast<std::int32_t>(next.size());
  Connection connection(server.Address());
  connection.Write(MakeHeader(action::setParm));
  connection.Authenticate();
  connection.Write(parameters);
  connection.WriteText(FromAscii(next));
  // Waits for the reply, so the following requests come after the change.
  connection.Expect();
  EXPECT_THAT(askPorts(), testing::ElementsAre(0, 0));
  (void)AskSave(server.Address(), {"t"}, {.path = "/a/b"});
  EXPECT_TRUE(std::filesystem::exists(next + "/names/%a%b.ulbhdat"));
}

TEST_F(Hadoop, HandlesHelperMessagesAndUnknownEncodings) {
  const ServerProgram server(3);
  const ServerAddress& address = server.Address();
  Load(address, {.recordLength = 16});
  std::ofstream(home + "/remark") << "The name node is tired.";
  EXPECT_EQ(AskSave(address, {"t"}, {.path = "/a/b"}).rows, kRows);
  const std::int32_t unknown = 0;
  // Replaces only the first four bytes of the description, which hold the encoding.
  std::fstream(home + "/names/%a%b.ulbhdat.table").write(reinterpret_cast<const char*>(&unknown), 4);
  const std::pair<const char*, EncodingId> answers[] = {
      {"", kUtf8}, {"5", kWindows1252}, {"-5", kWindows1252}};
  for (const auto& [refusal, encoding] : answers) {
    // An empty file refuses nothing, "5" makes main refuse the command, and "-5" makes
    // DescribeFile itself report an error. After both kinds of refusal the table must still load,
    // with kWindows1252.
    std::ofstream(home + "/refuse") << refusal;  // for the command that returns the encoding
    (void)AskLoad(address, "/a/b");
    EXPECT_EQ(AskNumRows(address, {"A.B"}), kRows);
    EXPECT_EQ(AskTable(address, "A.B").info.encoding, encoding);
    AskDrop(address, "A.B");
  }
}

TEST_F(Hadoop, ReportsRefusedCommands) {
  const ServerProgram server(3);
  const ServerAddress& address = server.Address();
  Load(address, {.recordLength = 16});
  const auto save = [&](bool compress = false) {
    return StatusOfRequest([&] { (void)AskSave(address, {"t"}, {.path = "/a/b", .compress = compress}); });
  };
  const auto load = [&] { return StatusOfRequest([&] { (void)AskLoad(address, "/a/b"); }); };
  // The numbers are the commands in the helper's main: 1 creates a part, 6 describes a table, 9
  // joins parts and 18 describes the helper.
  const auto refuse = [&](int command) { std::ofstream(home + "/refuse") << command; };
  refuse(1);
  EXPECT_EQ(save(), ZOLT_E_FILE_HEADER_REFUSED);
  refuse(9);
  EXPECT_EQ(save(), ZOLT_E_HDFS_JOIN);
  refuse(18);
  // Only the compressed save is tried here. Without compression, a save succeeds despite this
  // refusal, as UsesTheConfiguredFolder shows.
  EXPECT_EQ(save(true), ZOLT_E_HDFS_HELPER_VERSION);
  // The refused join never reached JoinParts, so the server must have had the parts deleted by a
  // command of its own.
  EXPECT_TRUE(std::filesystem::is_empty(home + "/names"));  // no parts are left behind
  // No command has the number 0, so this ends the refusals.
  refuse(0);
  EXPECT_EQ(save(), Status());
  EXPECT_EQ(save(), ZOLT_E_HDFS_JOIN);  // the file exists already
  refuse(6);
  EXPECT_EQ(load(), ZOLT_E_FILE_COLUMNS_REFUSED);
  refuse(0);
  std::filesystem::rename(home + "/blocks/current", home + "/current");
  // The blocks could still be reached through the link, so the error shows that the server doesn't
  // follow it.
  std::filesystem::create_directory_symlink(home + "/current", home + "/blocks/current");
  EXPECT_EQ(load(), ZOLT_E_HDFS_UNREACHABLE);  // links may be circular
  // Removes only the links to the helper, not the program, so no helper can be started for this
  // installation.
  std::filesystem::remove_all(folder + "/bin");
  EXPECT_EQ(load(), ZOLT_E_CONNECT_FAILED);
  EXPECT_EQ(AskTables(address).size(), 1u);
}

}  // namespace
}  // namespace zolt
