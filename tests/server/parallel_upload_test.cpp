// Transfer of tables from the processes of another grid.
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "client/columns.h"
#include "client/files.h"
#include "client/load.h"
#include "client/parallel_upload.h"
#include "client/rows.h"
#include "host/api/files.h"
#include "request/tables.h"
#include "runtime/varlist/blob.h"
#include "tables/columns/row_layout.h"
#include "tests/row_lines.h"
#include "tests/server/grid_fixture.h"

namespace zolt {
namespace {

class ParallelUploadTest : public GridTest, public testing::WithParamInterface<int> {
 protected:
  ParallelUploadTest() { Start({.memoryPercent = 100}, GetParam()); }
  ~ParallelUploadTest() override {
    std::filesystem::remove(path);
    std::filesystem::remove(path + ".copy");
  }

  // Runs `step` in as many processes as the server has and returns their common error message, or an empty
  // text on success. All processes must throw the same one.
  template <typename Step>
  std::string Failure(Step step) {
    std::vector<std::string> failures(grids.size());
    RunInGrid(GetParam() + 1, [&](Communicator& world) {
      try {
        step(world);
      } catch (const std::exception& error) {
        failures[static_cast<std::size_t>(world.Rank())] = error.what();
      }
    });
    EXPECT_THAT(failures, testing::Each(failures[0]));
    return failures[0];
  }
  std::string Send(const std::string& text, const std::string& table, const LoadOptions& options = {}) {
    std::ofstream(path) << text;
    return Failure(
        [&](Communicator& world) { (void)LoadCsvInParallel(world, address, path, table, {}, options); });
  }
  SharedTable Find(std::size_t rank, const std::string& table) {
    SharedTable found;
    EXPECT_TRUE(Process(rank).Data<LoadedTables>().list.Find(table, found).Ok());
    return found;
  }
  // Returns the rows that clients see, sorted as texts.
  std::vector<std::string> SortedRows(const std::string& table) {
    std::vector<std::string> lines = RowLines(AskRows(address, {{table}}));
    std::ranges::sort(lines);
    const std::vector<std::byte> columns = zqjvCreateBlobFromVarList(*Find(0, table)->columns);
    lines.emplace_back(reinterpret_cast<const char*>(columns.data()), columns.size());
    lines.push_back(ToUtf8(Find(0, table)->label));
    lines.push_back(Find(0, table)->file->IsCompressed() ? "compressed" : "plain");
    return lines;
  }
  std::size_t CountTables() {
    std::size_t count = 0;
    for (std::size_t rank = 0; rank < grids.size(); ++rank) {
      count += Process(rank).Data<LoadedTables>().list.All().size();
    }
    return count;
  }

  const std::string path = testing::TempDir() + "hand_over_" + std::to_string(getpid()) + ".csv";
};

TEST_P(ParallelUploadTest, CreatesTheSameTableAsLoading) {
  std::string many = "\xEF\xBB\xBFn,\"a, b\",n\n";
  for (int row = 0; row < 50'000; ++row) {
    many += std::to_string(row) + ",\"" + std::string(static_cast<std::size_t>(row % 37), '\n') + "\"\"\"";
    if (row % 3 != 0) many += ',' + std::to_string(row % 11) + ".5";
    many += '\n';
  }
  std::string size = "size,text\n5\" pipe,x\n";  // an unmatched quote
  for (int row = 0; row < 50'000; ++row) size += "7,\"two\nlines\"\n";
  const std::string texts[] = {many, size, "a,b\n", "a,b\n1,x",
                               "a\nx\n\n\"y\n\"\nz\n1\n2\n3\n4\n5\n6\n7\n8\n"};
  for (const std::string& text : texts) {
    SCOPED_TRACE(text.substr(0, 20));
    for (const bool all : {false, true}) {
      const LoadOptions options{.withLevels = all, .compress = all, .label = all ? U"Größen" : U""};
      EXPECT_EQ(Send(text, "given", options), "");
      LoadCsv(address, path, "loaded", {}, options);
      EXPECT_EQ(SortedRows("GIVEN"), SortedRows("LOADED"));
      for (std::size_t rank = 0; rank < grids.size(); ++rank) {
        const bool isWorker = rank + 1 < grids.size(), hasRows = Find(rank, "GIVEN")->file->LocalRows() > 0;
        EXPECT_TRUE(text.size() < 50 || hasRows == isWorker);
      }
      AskDrop(address, "given");
      AskDrop(address, "loaded");
    }
  }
}

TEST_P(ParallelUploadTest, TransfersTheRowsOfAClause) {
  std::string text = "a\n";
  for (int row = 0; row < 1000; ++row) text += std::to_string(row) + '\n';
  std::ofstream(path) << text;
  const auto uploadSelected = [&](const Text& where) {
    return Failure([&](Communicator& world) {
      EXPECT_EQ(LoadCsvInParallel(world, address, path, "t", {}, {.where = where}).rows, 300);
    });
  };
  EXPECT_EQ(uploadSelected(U"a >= 700"), "");
  EXPECT_EQ(AskNumRows(address, {"t", U"a >= 700"}), 300);
  AskDrop(address, "t");
  EXPECT_THAT(uploadSelected(U"a >= "), testing::HasSubstr("\"a >= \""));
  EXPECT_EQ(CountTables(), 0u);
}

TEST_P(ParallelUploadTest, CountsTextsAmongNumbers) {
  std::ofstream(path) << "a\n-\n1.5\n2.5\n-\n3.5\n4.5\n5.5\n-\n";
  EXPECT_EQ(Failure([&](Communicator& world) {
              const auto lost =
                  LoadCsvInParallel(world, address, path, "t", {}, {.numbers = {"a"}}).lostTexts;
              EXPECT_THAT(lost, testing::ElementsAre(testing::FieldsAre("a", 3, "\"-\" in line 2")));
            }),
            "");
  EXPECT_EQ(AskNumRows(address, {"t", U"a > 1"}), 5);
}

// The processes of a grid write their rows in parallel, so no part of the file has the rows of one process.
TEST_P(ParallelUploadTest, KeepsTheOrderOfSavedRows) {
  constexpr int kRows = 300'000;
  const std::string folder = testing::TempDir() + "hand_over_" + std::to_string(getpid());
  std::filesystem::create_directories(folder);
  EXPECT_TRUE(host->SetNamedValue(U"OSENV.QJMPI_MAPRHDFSPREFIX", FromAscii(folder)).Ok());
  RowLayout layout;
  layout.AddNumVar(U"n");
  RowWriter rows(layout);
  for (int row = 0; row < kRows; ++row) rows.Add(row * 7 % 1000 + row / 1000.0);
  const std::vector<std::byte> bytes = rows.Take();
  TableUpload upload(address, "t", *layout.Columns(), {.recordLength = 8});
  upload.Send(bytes);
  upload.Finish();
  const auto look = [&](const std::string& table, const Text& where = {}) {
    return RowLines(AskRows(address, {{table, where}}));
  };
  for (const bool compress : {false, true}) {
    (void)AskSave(address, {"t"}, {.path = "/saved", .replace = true, .compress = compress});
    const auto load = [&](Communicator& world, const Text& where) {
      UploadSavedInParallel(world, address, "again", Folder(folder), "/saved",
                            [](const StoredTable&) { return Secret(); }, {.where = where});
    };
    for (const Text& where : {Text(), Text(U"n < 500")}) {
      EXPECT_EQ(Failure([&](Communicator& world) { load(world, where); }), "");
      EXPECT_TRUE(look("again") == look("t", where)) << compress;
      AskDrop(address, "again");
    }
  }
  EXPECT_TRUE(host->SetNamedValue(U"OSENV.QJMPI_MAPRHDFSPREFIX", Text()).Ok());
  std::filesystem::remove_all(folder);
}

TEST_P(ParallelUploadTest, LeavesNoTableWhenAFileIsInvalid) {
  const struct {
    std::string text, table, message;
  } cases[] = {
      {"", "t", path + " is empty."},
      {"a,b\n1,2\n\n1,2,3\n1,2,3\n", "t", "Line 4 has more fields than columns: \"3\" is one too many."},
      {"a,b\n1,2\n2,3\n1,\"x\n2,y\n", "t", "Line 4 has a quoted field without a closing quote."},
      {"a\n1\n", std::string(256, 't'), "The table name is longer than 255 bytes."},
      {"a\n1\n", "Old", "A table with this name already exists."},
  };
  EXPECT_EQ(Send("a\n1\n2\n", "old"), "");
  const std::size_t before = CountTables();
  for (const auto& [text, table, message] : cases) {
    EXPECT_EQ(Send(text, table), message);
    EXPECT_EQ(CountTables(), before);
  }
  EXPECT_EQ(Send("a\n1\n", std::string(255, 't')), "");
}

TEST_P(ParallelUploadTest, NeedsTheRightToAddTables) {
  const ProtectionEntry& right = general->Instance().protection[InstanceState::kAddTables];
  // The key file can't be read either if the client lacks the right.
  EXPECT_TRUE(RemovePath(right.name).Ok());
  EXPECT_EQ(Send("a\n1\n", "t"), "Permission denied: the access key of the client is missing or wrong.");
  EXPECT_EQ(CountTables(), 0u);
}

// Each process reads only a part of the file, after all have agreed on its size and columns.
TEST_P(ParallelUploadTest, DetectsThatAFileChanges) {
  const std::string other = path + ".copy";
  std::ofstream(path) << "a\n1\n2\n3\n4\n5\n6\n";
  std::ofstream(other) << "a\n7\n7\n7\n7\n7\n7\n";
  EXPECT_EQ(Failure([&](Communicator& world) {
              (void)LoadCsvInParallel(world, address, world.Rank() == 0 ? other : path, "t");
            }),
            "The processes see different files. Load one from a folder that all machines share.");
  EXPECT_EQ(Failure([&](Communicator& world) {
              const auto change = [&](double) {
                if (world.Rank() == 0) std::ofstream(path, std::ios::app) << "7\n";
              };
              (void)LoadCsvInParallel(world, address, path, "t", change);
            }),
            "The file changed while it was being read.");
  std::filesystem::remove(other);
  EXPECT_EQ(CountTables(), 0u);
}

// If any process fails at any step, all processes report the same error, and the name of the table is free at
// once.
TEST_P(ParallelUploadTest, FailsInAllProcessesTogether) {
  RowLayout layout;
  layout.AddNumVar(U"x");
  const UploadOptions options{.recordLength = 8};
  const std::vector<std::byte> rows(800'000);
  for (int failing = 0; failing <= GetParam(); ++failing) {
    for (const int blocks : {0, 1, 20}) {
      const auto give = [&](Communicator& world) {
        const auto some = [&](const SendRows& send) {
          for (int block = 0; block < blocks; ++block) send(rows);
          if (world.Rank() == failing) throw std::runtime_error("The disk is gone.");
        };
        UploadInParallel(world, address, "t", {*layout.Columns(), options, some});
      };
      EXPECT_EQ(Failure(give), "The disk is gone.");
      EXPECT_EQ(CountTables(), 0u);
    }
  }
}

TEST_P(ParallelUploadTest, RequiresTheSameNumberOfProcesses) {
  std::ofstream(path) << "a\n1\n";
  RunInGrid(GetParam() + 2, [&](Communicator& world) {
    EXPECT_THROW((void)LoadCsvInParallel(world, address, path, "t"), std::runtime_error);
  });
  EXPECT_EQ(CountTables(), 0u);
}

INSTANTIATE_TEST_SUITE_P(WorkerProcesses, ParallelUploadTest, testing::Values(1, 2, 4));

}  // namespace
}  // namespace zolt
