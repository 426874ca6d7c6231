#include "runtime/time/date_formats.h"

#include <gtest/gtest.h>

#include "host/api/language.h"

namespace zolt {
namespace {

TEST(DateFormats, DistinguishDaysAndSeconds) {
  const struct {
    TextView name;
    DateKind kind;
  } kCases[] = {
      {U"DATE", DateKind::Dates},
      {U"DATETIME", DateKind::DateTimes},
      {U"DATEAMPM", DateKind::DateTimes},
      {U"DTMONYY", DateKind::DateTimes},
      {U"MONYY", DateKind::Dates},
      {U"YYMMDDN", DateKind::Dates},
      {U"E8601DT", DateKind::DateTimes},
      {U"YEAR", DateKind::Dates},
      {U"DAY", DateKind::Dates},
      {U"DAYS", DateKind::None},
      {U"MONEY", DateKind::None},
      {U"TIME", DateKind::None},
      {U"", DateKind::None},
  };
  for (const auto& [name, kind] : kCases) EXPECT_EQ(DatesOfFormat(name), kind) << ToUtf8(name);
}

}  // namespace
}  // namespace zolt
