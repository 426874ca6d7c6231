#include "request/timing.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>

#include "host/api/language.h"

namespace zolt {
namespace {

constexpr double kShown = 1e-5;  // the log shows six digits of each number

void Pass() { std::this_thread::sleep_for(std::chrono::milliseconds(2)); }

// The rows of the table in the log: a tag and six numbers.
struct Row {
  std::string tag;
  double percent, total, count, average, minimum, maximum;
};

std::vector<Row> Rows(const TimingObject& timing) {
  ZoltLogRecord record;
  timing.TimingToLog(record);
  const std::string text = ToUtf8(record.event);
  const std::string heading = "Timing=Timing On Rank 3 Tag Percent TtlTime Freq AveTime MinTime MaxTime ";
  EXPECT_TRUE(text.starts_with(heading)) << text;
  std::istringstream words(text.substr(heading.size()));
  std::vector<Row> rows;
  for (Row row; words >> row.tag >> row.percent >> row.total >> row.count >> row.average >> row.minimum >>
                row.maximum;) {
    rows.push_back(row);
  }
  return rows;
}

TEST(TimingTest, MeasuresFromTheLastStart) {
  TimingObject timing(3, U"CLUST");
  EXPECT_TRUE(timing.TimingStart(U"b").Ok());
  Pass();
  EXPECT_TRUE(timing.TimingCheck(U"b").Ok());
  Pass();
  EXPECT_TRUE(timing.TimingCheck(U"b").Ok());
  EXPECT_TRUE(timing.TimingStart(U"a").Ok());
  EXPECT_TRUE(timing.TimingCheck(U"a").Ok());
  const auto start = std::chrono::steady_clock::now();
  EXPECT_TRUE(timing.TimingStart(U"b").Ok());
  EXPECT_TRUE(timing.TimingCheck(U"b").Ok());
  const std::chrono::duration<double> last = std::chrono::steady_clock::now() - start;
  EXPECT_TRUE(timing.TimingStart(U"never checked").Ok());
  EXPECT_EQ(timing.TimingCheck(U"c"), ZOLT_E_INVALID_ARGUMENT);
  timing.TimingStop();

  const std::vector<Row> rows = Rows(timing);
  ASSERT_EQ(rows.size(), 3u);
  EXPECT_EQ(rows[0].tag + rows[1].tag + rows[2].tag, "CLUSTab");
  EXPECT_EQ(rows[0].percent, 100);
  EXPECT_EQ(rows[0].count, 1);
  EXPECT_EQ(rows[0].total, rows[0].maximum);
  EXPECT_EQ(rows[2].count, 3);
  EXPECT_GE(rows[2].maximum, 0.004);
  EXPECT_LE(rows[2].minimum, last.count() * (1 + kShown));
  EXPECT_GE(rows[2].total, 0.006);
  EXPECT_NEAR(rows[2].average, rows[2].total / 3, rows[2].total * kShown);
  EXPECT_NEAR(rows[2].percent, 100 * rows[2].total / rows[0].total, 2 * rows[2].percent * kShown);
}

TEST(TimingTest, ReusesOldTagsWhenThereIsNoSpaceForNewOnes) {
  TimingObject timing(3, U"CLUST");
  for (std::size_t tag = 0; tag < TimingObject::kMostTags; ++tag) {
    ASSERT_TRUE(timing.TimingStart(FromAscii(std::to_string(tag))).Ok());
  }
  EXPECT_EQ(timing.TimingStart(U"one more"), ZOLT_E_NO_MEMORY);
  EXPECT_TRUE(timing.TimingStart(U"7").Ok());
  EXPECT_TRUE(timing.TimingCheck(U"7").Ok());
}

TEST(TimingTest, RewritesItsFile) {
  const std::string prefix =
      std::filesystem::temp_directory_path() / ("timing_test_" + std::to_string(getpid()));
  const std::string path = prefix + "_3.zoltTiming";
  TimingObject timing(3, U"CLUST");
  timing.TimingStop();
  for (int time = 0; time < 2; ++time) {
    ASSERT_TRUE(timing.TimingWrite(FromAscii(prefix)).Ok());
    std::ifstream text(path);
    std::vector<std::string> lines;
    for (std::string line; std::getline(text, line);) lines.push_back(line);
    ASSERT_EQ(lines.size(), 4u);
    EXPECT_TRUE(lines[0].ends_with("  Timing (in seconds) On Rank 3"));
    EXPECT_EQ(lines[2].size(), lines[3].size());
  }
  std::filesystem::remove(path);
}

}  // namespace
}  // namespace zolt
