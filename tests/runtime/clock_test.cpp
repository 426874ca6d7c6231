#include "runtime/host/clock.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <ctime>
#include <regex>

#include "host/api/formats.h"

namespace zolt {
namespace {

TEST(Clock, CountsLocalSecondsSince1960) {
  setenv("TZ", "XYZ-05:30", 1);
  tzset();
  double offset = 0;
  const double universal = qjzdtgmt(&offset);
  const double local = qjzdttme();
  EXPECT_EQ(offset, 5.5 * 3600);
  EXPECT_NEAR(universal + offset, local, 1);

  const std::time_t now = std::time(nullptr);
  char date[11];
  std::strftime(date, sizeof date, "%Y-%m-%d", std::localtime(&now));
  EXPECT_EQ(FormatDateTime(local, 10), date);

  char stamp[12];
  bkzGetLogTime(stamp);
  EXPECT_TRUE(std::regex_match(stamp, std::regex(R"(\[\d\d:\d\d:\d\d\] )")));
  std::int32_t hour = 0, minute = 0;
  double seconds = 0;
  qjztime(&hour, &minute, &seconds);
  EXPECT_NEAR(std::remainder(hour * 3600 + minute * 60 + seconds - local, 86400), 0, 1);
  EXPECT_LT(qjzTimeUsec(0), 1'000'000u);
  unsetenv("TZ");
  tzset();
}

}  // namespace
}  // namespace zolt
