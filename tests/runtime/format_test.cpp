#include "runtime/text/format.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <limits>
#include <string>

#include "host/api/language.h"
#include "host/api/missing.h"

namespace zolt {
namespace {

std::string Formatted(std::string_view pattern, MessageArguments arguments) {
  return ToUtf8(qjzFormat(pattern, arguments));
}

TEST(Format, MatchesPrintf) {
  char expected[512];
  for (const char* pattern : {"%lld", "%15lld", "%-5lld|", "%05lld", "%llx", "%8llX", "a%%b%lldc"}) {
    for (const std::int64_t value :
         {std::int64_t{0}, std::int64_t{-42}, std::numeric_limits<std::int64_t>::min()}) {
      std::snprintf(expected, sizeof expected, pattern, static_cast<long long>(value));
      EXPECT_EQ(Formatted(pattern, {value}), expected) << pattern;
    }
  }
  for (const char* pattern : {"%g", "%15.3g", "%f", "%12.2f", "%-12.2f|", "%010.1f", "%.0f", "%e", "%.15g"}) {
    for (const double value : {0.0, -1.5, 1234567.891, 1e300, -1e-300}) {
      std::snprintf(expected, sizeof expected, pattern, value);
      EXPECT_EQ(Formatted(pattern, {value}), expected) << pattern;
    }
  }
}

TEST(Format, ConvertsArgumentTypes) {
  EXPECT_EQ(Formatted("%.*s%d.%d", {U"BEST", 12, 0}), "BEST12.0");
  EXPECT_EQ(Formatted("%.*hs.%lu.%d.ulbzolt", {"/tmp/zolt", 99, 7}), "/tmp/zolt.99.7.ulbzolt");
  EXPECT_EQ(Formatted("_%s_%s_", {U"gr\u00FC\u00DF", "gr\xC3\xBC\xC3\x9F"}),
            "_gr\xC3\xBC\xC3\x9F_gr\xC3\xBC\xC3\x9F_");
  EXPECT_EQ(Formatted("%3s|%-3s|%.1s", {U"ab", U"ab", U"ab"}), " ab|ab |a");
  EXPECT_EQ(Formatted("%0*d|%.*s", {4, 7, 2, U"abc"}), "0007|ab");
  EXPECT_EQ(Formatted("%.g %.g", {0.1 + 0.2, 100.0}), "0.30000000000000004 100");
  EXPECT_EQ(Formatted("%g", {kMissing}), ".");

  EXPECT_EQ(Formatted("%d %s %s", {U"text", 5}), "text 5 ");
  EXPECT_EQ(Formatted("%", {1}), "1");
  EXPECT_EQ(Formatted("%.", {}), "");
  EXPECT_EQ(Formatted("%99999999999d", {1}).size(), 1000u);
}

}  // namespace
}  // namespace zolt
