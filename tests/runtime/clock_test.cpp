/*
 * Sets the time zone through TZ and reads the clocks repeatedly, so that readings can be checked
 * against earlier and later ones, and checks the time stamps of log lines. The zone belongs to the
 * whole process, so the tests that change it unset TZ and call tzset at their end.
 */
#include "runtime/process/clock.h"

#include <gmock/gmock.h>

#include <cmath>
#include <cstdlib>
#include <ctime>
#include <regex>

#include "exports/clock.h"
#include "host/api/formats.h"

namespace zolt {
namespace {

TEST(Clock, CountsLocalSecondsSince1960) {
  // The sign in TZ is reversed: -05:30 means 5.5 hours east, so 19800 seconds are added to
  // universal time.
  setenv("TZ", "XYZ-05:30", 1);
  tzset();
  double offset = 0;
  const std::string dateBefore = TimeText(std::time(nullptr), "%Y-%m-%d");
  const double before = qjzdttme();
  const double universal = qjzdtgmt(&offset);
  std::int32_t hour = 0, minute = 0;
  double seconds = 0;
  qjztime(&hour, &minute, &seconds);
  const double after = qjzdttme();
  const std::string dateAfter = TimeText(std::time(nullptr), "%Y-%m-%d");

  EXPECT_EQ(offset, 5.5 * 3600);
  EXPECT_LE(before, universal + offset);
  EXPECT_LE(universal + offset, after);
  EXPECT_THAT(*FormatDateTime(before, 10), testing::AnyOf(dateBefore, dateAfter));
  // Midnight may be between the readings.
  constexpr double kDay = 86400, kRounding = 1e-6;
  const double timeOfDay = hour * 3600 + minute * 60 + seconds;
  // Adding a day keeps the difference positive across midnight: 86399 before and 1 after give 2
  // seconds.
  const double passed = std::fmod(timeOfDay - std::fmod(before, kDay) + kDay + kRounding, kDay);
  EXPECT_LE(passed, after - before + 2 * kRounding);
  EXPECT_LT(qjzTimeUsec(0), 1'000'000u);
  unsetenv("TZ");
  tzset();
}

TEST(Clock, IsSteadyWhenLocalTimeJumps) {
  const double local = qjzdttme(), steady = SteadyTime();
  setenv("TZ", "XYZ-14", 1);
  tzset();
  const double passed = SteadyTime() - steady;
  EXPECT_GT(qjzdttme() - local, 3600);
  EXPECT_GE(passed, 0);
  EXPECT_LT(passed, 3600);
  unsetenv("TZ");
  tzset();
}

TEST(Clock, StampsLines) {
  const std::regex stamp(R"(\[\d\d:\d\d:\d\d\] )");
  char time[12];
  bkzGetLogTime(time);
  EXPECT_TRUE(std::regex_match(time, stamp));

  QJChar line[16];
  bkzAddTimeT(U"one", line, 0, 0x20000);
  const TextView stamped(line);
  EXPECT_TRUE(std::regex_match(std::string(stamped.begin(), stamped.begin() + 11), stamp));
  EXPECT_EQ(stamped.substr(11), U"one");
  // The bit 0x200000, added to the flags of the first call, suppresses the stamp.
  bkzAddTimeT(U"two", line, 0, 0x220000);
  EXPECT_EQ(TextView(line), U"two");
}

}  // namespace
}  // namespace zolt
