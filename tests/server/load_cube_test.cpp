// Loads one table from a cube whose files are on three machines.
#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>

#include "actions/files/cube.h"
#include "client/tables.h"
#include "request/action_codes.h"
#include "request/tables.h"
#include "request/wire.h"
#include "tests/failure.h"
#include "tests/server/grid_fixture.h"

namespace zolt {
namespace {

class LoadCubeTest : public GridTest {
 protected:
  static constexpr int kCells = 10, kPeriods = 10, kGroups = 2, kSeries = 2, kMeasures = 2;

  LoadCubeTest() {
    std::filesystem::create_directories(folder);
    EXPECT_TRUE(host->SetNamedValue(U"OSENV.QJMPI_MAPRHDFSPREFIX", FromAscii(folder)).Ok());
  }
  void StartOnMachines(const std::vector<std::string>& machines) {
    Start({.memoryPercent = 100}, static_cast<int>(machines.size()) - 1);
    for (std::size_t rank = 0; rank < machines.size(); ++rank) Process(rank).hosts = machines;
  }
  ~LoadCubeTest() override { std::filesystem::remove_all(folder); }

  static double Value(int cell, int measure, int series, int period) {
    return 1000 * cell + 100 * measure + 10 * series + period + 0.5;
  }
  static double Base(int cell, int measure) { return -cell - 0.25 * measure; }
  static std::int32_t Member(int cell, int dimension) { return dimension == 0 ? cell % 2 : cell % 3; }

  template <typename Number>
  static void Put(std::ofstream& file, Number number) {
    file.write(reinterpret_cast<const char*>(&number), sizeof number);
  }

  // Writes the values of the periods from `begin` to `end`.
  static void PutValues(std::ofstream& file, int cell, int begin, int end) {
    for (int series = 0; series < kSeries; ++series) {
      for (int period = begin; period < end; ++period) {
        for (int measure = 0; measure < kMeasures; ++measure) {
          Put(file, Value(cell, measure, series, period));
        }
      }
    }
  }
  static void PutBases(std::ofstream& file, int cell) {
    for (int measure = 0; measure < kMeasures; ++measure) Put(file, Base(cell, measure));
  }
  static void PutMembers(std::ofstream& file, int cell) {
    for (int dimension = 0; dimension < 2; ++dimension) Put(file, Member(cell, dimension));
  }

  void WriteFiles(bool isByCell) const {
    for (std::size_t number = 0; number < files.size(); ++number) {
      const auto& [machine, cuts] = files[number];
      const bool isLast = number + 1 == files.size();
      std::ofstream values(folder + "/values" + std::to_string(number));
      std::ofstream members(folder + "/members" + std::to_string(number));
      values << std::string(16, '?');  // one byte for each cell, rounded up
      if (isByCell) {
        Put(values, 0);
        Put(values, kCells);
        values << std::string(8 * kGroups, '?');
        for (int cell = 0; cell < kCells; ++cell) {
          for (std::size_t group = 0; group < kGroups; ++group)
            PutValues(values, cell, cuts[group], cuts[group + 1]);
          if (isLast) PutBases(values, cell);
        }
        for (int cell = 0; cell < kCells; ++cell) PutMembers(values, cell);
      } else {
        for (std::size_t group = 0; group < kGroups; ++group) {
          for (int cell = 0; cell < kCells; ++cell) {
            PutValues(values, cell, cuts[group], cuts[group + 1]);
            if (isLast && group + 1 == kGroups) PutBases(values, cell);
            values << std::string(8 * kSeries * kMeasures, '?');
          }
        }
        for (int cell = 0; cell < kCells; ++cell) PutMembers(members, cell);
      }
    }
  }

  // Sends the request like a client that stores the keys of the table.
  void Load(
      bool isByCell, const std::function<void(CubeFileRecord&)>& change = [](auto&) {}) {
    Connection connection(address);
    connection.Write(MakeHeader(action::loadCube, "CUBE"));
    connection.Authenticate();
    CubeRecord cube{};
    cube.dimensionCount = 2;
    cube.fileCount = static_cast<std::int32_t>(files.size());
    cube.cellCount = kCells;
    cube.measureCount = kMeasures + 1;
    cube.periods = kPeriods;
    cube.groups = kGroups;
    cube.isByCell = isByCell;
    cube.series = kSeries;
    connection.Write(cube);
    for (std::size_t number = 0; number < files.size(); ++number) {
      CubeFileRecord file{};
      std::strcpy(file.host, files[number].machine);
      std::strcpy(file.valuePath, ("/values" + std::to_string(number)).c_str());
      std::strcpy(file.memberPath, ("members" + std::to_string(number)).c_str());
      change(file);
      connection.Write(file);
    }
    WriteDimension(connection, U"sex", {1, 0}, "m    f    ", 5);
    WriteDimension(connection, U"region", {0, 1, 2}, "northernsouthern    east", 8);
    connection.Write(CubeMeasureRecord{"sold", 0});
    connection.Write(CubeMeasureRecord{"planned", CubeMeasureRecord::kIsMissing});
    connection.Write(CubeMeasureRecord{"sent", 0});
    const StatusReply made = connection.ReadStatus();
    if (made.status.Failed()) {
      isToldTwice = !connection.HasEnded();
      throw RequestFailed(made);
    }
    connection.Write(ReceiveKeys(connection).Code());
    connection.Expect();
  }
  static void WriteDimension(Connection& connection, TextView name,
                             const std::vector<std::int32_t>& positions, const std::string& texts,
                             std::int32_t width) {
    CubeDimensionRecord dimension{};
    FillField(dimension.name, name);
    dimension.memberCount = static_cast<std::int32_t>(positions.size());
    dimension.width = width;
    connection.Write(dimension);
    for (int twice = 0; twice < 2; ++twice) connection.Write(std::as_bytes(std::span(positions)));
    for (int twice = 0; twice < 2; ++twice) connection.Write(std::as_bytes(std::span(texts)));
  }

  void ExpectCells() {
    int cell = 0;
    const std::size_t workers = std::max(captains.size(), std::size_t{1});
    for (std::size_t rank = 0; rank < workers; ++rank) {
      SharedTable table;
      ASSERT_TRUE(Process(rank).Data<LoadedTables>().list.Find("CUBE", table).Ok());
      EXPECT_EQ(table->file->LocalRows(), (kCells + workers - 1 - rank) / workers);
      EXPECT_EQ(table->file->globalRows, kCells);
      const qjVarList& columns = *table->columns;
      ASSERT_EQ(columns.size(), 6u);
      EXPECT_EQ(columns[3].name, U"sent");
      EXPECT_EQ(columns[3].attrA, kSeries * kPeriods);
      EXPECT_EQ(columns[5].name, U"sent_BASE");
      for (const TableFile::Place& place : table->file->Blocks()) {
        const auto* row = reinterpret_cast<const char*>(place.block->stored.data());
        for (std::int64_t i = 0; i < place.block->rows; ++i, ++cell, row += table->file->RowLength()) {
          EXPECT_EQ(std::string(row, 8),
                    std::string(Member(cell, 0) == 0 ? "f    " : "m    ") + '\0' + '\0' + '\0');
          const char* const regions[] = {"northern", "southern", "    east"};
          EXPECT_EQ(std::string(row + 8, 8), regions[Member(cell, 1)]);
          std::vector<double> found(2 * (kSeries * kPeriods + 1)), expected;
          std::memcpy(found.data(), row + 16, found.size() * sizeof(double));
          for (int measure = 0; measure < kMeasures; ++measure) {
            for (int value = 0; value < kSeries * kPeriods; ++value) {
              expected.push_back(Value(cell, measure, value / kPeriods, value % kPeriods));
            }
          }
          for (int measure = 0; measure < kMeasures; ++measure) expected.push_back(Base(cell, measure));
          EXPECT_EQ(found, expected) << cell;
        }
      }
    }
    EXPECT_EQ(cell, kCells);
  }

  struct File {
    const char* machine;
    std::array<int, kGroups + 1> cuts;  // boundaries between its groups of periods
  };
  std::vector<File> files = {{"south.elsewhere.org", {0, 2, 4}}, {"north", {4, 6, 7}}, {"east", {7, 9, 10}}};
  bool isToldTwice = false;  // whether a failure of the last request was followed by a final status
  const std::string folder = testing::TempDir() + "cubes_" + std::to_string(getpid());
};

TEST_F(LoadCubeTest, JoinsTheCellsOfAllFiles) {
  StartOnMachines({"north.example.org", "south", "nobody", "east"});
  for (const bool isByCell : {false, true}) {
    WriteFiles(isByCell);
    Load(isByCell);
    ExpectCells();
    EXPECT_EQ(StatusOfRequest([&] { Load(isByCell); }), ZOLT_E_TABLE_EXISTS);
    EXPECT_TRUE(isToldTwice);
    AskDrop(address, "CUBE");
  }
}

TEST_F(LoadCubeTest, RefusesClientsWithoutTheRight) {
  StartOnMachines({"here"});
  Connection connection(address);
  connection.Write(MakeHeader(action::loadCube, "CUBE"));
  connection.AnswerChallenge(0);
  EXPECT_EQ(Status(connection.Read<std::uint32_t>()), ZOLT_E_PERMISSION_VALUE);
  EXPECT_EQ(connection.ReadStatus().status, ZOLT_E_PERMISSION_VALUE);
}

// The server may be a single process, and some worker processes may get no cells.
TEST_F(LoadCubeTest, WorksWithAnyNumberOfProcesses) {
  files = {{"here", {0, 5, 10}}};
  for (const std::size_t processes : {1, 2, 14}) {
    StartOnMachines(std::vector<std::string>(processes, "here"));
    for (const bool isByCell : {false, true}) {
      WriteFiles(isByCell);
      Load(isByCell);
      ExpectCells();
      AskDrop(address, "CUBE");
    }
    general.reset();
    captains.clear();
    grids.clear();
  }
}

TEST_F(LoadCubeTest, LeavesNoTableWhenAnyProcessFails) {
  const std::string failure = folder + "/failure";
  EXPECT_TRUE(host->SetNamedValue(U"OSENV.ZOLT_FORCE_FAILURE", FromAscii(failure)).Ok());
  StartOnMachines({"north", "south", "nobody", "east"});
  for (const bool isByCell : {false, true}) {
    WriteFiles(isByCell);
    for (std::size_t rank = 0; rank <= kWorkers; ++rank) {
      for (int step = 1;; ++step) {
        SCOPED_TRACE("process " + std::to_string(rank) + ", step " + std::to_string(step));
        std::ofstream(failure) << rank << ' ' << step << ' ' << ZOLT_E_NO_MEMORY.Code();
        const Status status = StatusOfRequest([&] { Load(isByCell); });
        std::filesystem::remove(failure);
        if (status.Ok()) {
          EXPECT_GT(step, 5);
          break;
        }
        ASSERT_EQ(status, ZOLT_E_NO_MEMORY);
        ASSERT_TRUE(AskTables(address).empty());
      }
      ExpectCells();
      AskDrop(address, "CUBE");
    }
  }
}

TEST_F(LoadCubeTest, RefusesFilesThatContradictTheCube) {
  StartOnMachines({"north.example.org", "south", "nobody", "east"});
  for (const bool isByCell : {false, true}) {
    WriteFiles(isByCell);
    const auto fails = [&](auto change) {
      return StatusOfRequest([&] { Load(isByCell, change); }) == ZOLT_E_CUBE_FILES;
    };
    // One file on each machine.
    EXPECT_TRUE(fails([](CubeFileRecord& file) { std::strcpy(file.host, "north"); }));
    EXPECT_TRUE(fails([](CubeFileRecord& file) { std::strcpy(file.valuePath, "../values0"); }));
    EXPECT_TRUE(fails([](CubeFileRecord& file) { std::strcpy(file.valuePath, "missing"); }));
    std::filesystem::create_directories(folder + "/.own");
    std::filesystem::copy(folder + "/values2", folder + "/.own/values2",
                          std::filesystem::copy_options::overwrite_existing);
    EXPECT_TRUE(fails([](CubeFileRecord& file) {
      if (std::string_view(file.host) == "east") std::strcpy(file.valuePath, ".own/values2");
    }));
    const std::string last = folder + (isByCell ? "/values2" : "/members2");
    std::filesystem::resize_file(last, std::filesystem::file_size(last) - 1);
    EXPECT_TRUE(fails([](CubeFileRecord&) {}));
    std::filesystem::resize_file(last, std::filesystem::file_size(last) - 3);
    std::ofstream(last, std::ios::app) << std::string(4, '\x7F');  // no such member
    EXPECT_TRUE(fails([](CubeFileRecord&) {}));
  }
  EXPECT_TRUE(AskTables(address).empty());
}

TEST_F(LoadCubeTest, IsRefusedWhenTablesAreInHadoop) {
  EXPECT_TRUE(host->SetNamedValue(U"OSENV.QJMPI_MAPRHDFSPREFIX", Text()).Ok());
  EXPECT_TRUE(host->SetNamedValue(U"OSENV.QJMPI_DIR", FromAscii(folder)).Ok());
  StartOnMachines({"north", "south", "east", "nobody"});
  WriteFiles(false);
  EXPECT_EQ(StatusOfRequest([&] { Load(false); }), ZOLT_E_CUBE_FILES);
}

}  // namespace
}  // namespace zolt
