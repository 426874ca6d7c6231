#include "host/api/formats.h"

#include <gtest/gtest.h>

#include "host/api/missing.h"

namespace zolt {
namespace {

const Transcoder& utf8 = *CreateTranscoder(kUtf8);

// The field that a format text such as F8.2 makes of a number.
std::string Shown(const Formatter& formatter, const char* formatText, double value) {
  const auto parts = StripFormat(FromAscii(formatText), true);
  const auto format = formatter.GetFormat(parts->name, parts->decimals);
  if (!format) return "no format";
  std::string field(static_cast<std::size_t>(parts->width), '?');
  format->Write(value, field);
  return field;
}

TEST(Format, ShowsNumbers) {
  const Formatter formatter(utf8);
  const struct {
    const char* format;
    double value;
    const char* field;
  } cases[] = {
      {"BEST12.", 0.1 + 0.2, "         0.3"},
      {"best4", 2, "   2"},
      {"8.2", 1234.5, " 1234.50"},
      {"F8.2", -0.001, "    0.00"},
      {"F8.2", 1.005, "    1.01"},
      {"F6.2", 999.996, "1000.0"},
      {"F5.2", 12345.678, "12346"},
      {"F4.2", 12345.678, " 1E4"},
      {"F2.", 12345.678, "**"},
      {"F5.2", kMissing, "    ."},
      {"NLBEST5.", 0.25, " 0.25"},
  };
  for (const auto& [format, value, field] : cases) {
    EXPECT_EQ(Shown(formatter, format, value), field) << format << " " << value;
  }
  EXPECT_EQ(formatter.GetFormat(U"NOSUCH"), nullptr);
}

TEST(Format, ShowsTextsAtTheLeft) {
  const auto format = Formatter(utf8).GetFormat(U"$ ");
  ASSERT_TRUE(format);
  EXPECT_FALSE(format->IsNumeric());
  std::string field = "????";
  format->Write("ab", field);
  EXPECT_EQ(field, "ab  ");
  format->Write("abcé", field);
  EXPECT_EQ(field, "abc ");
  format->Write(5.0, field);
  EXPECT_EQ(field, "****");
}

TEST(StripFormat, SplitsNameWidthAndDecimals) {
  const struct {
    const char* text;
    const char32_t* name;
    int width, decimals;
  } cases[] = {
      {"best12.", U"BEST", 12, 0}, {"COMMA10.2", U"COMMA", 10, 2},
      {"$8.", U"$", 8, 0},         {"8.2", U"F", 8, 2},
      {".3", U"", 0, 3},           {"B8601DA10.", U"B8601DA", 10, 0},
      {"best", U"best", 0, 0},     {"F99999999999.", U"F", 32767, 0},
      {"DATE.", U"DATE", 0, 0},
  };
  for (const auto& [text, name, width, decimals] : cases) {
    const auto parts = StripFormat(FromAscii(text), true);
    ASSERT_TRUE(parts) << text;
    EXPECT_EQ(parts->name, name) << text;
    EXPECT_EQ(parts->width, width) << text;
    EXPECT_EQ(parts->decimals, decimals) << text;
  }
  EXPECT_EQ(StripFormat(U"8", false)->name, U"$");
  for (const char* text : {"", "BEST12.x", "8x", "F8.2.1"})
    EXPECT_FALSE(StripFormat(FromAscii(text), true)) << text;
}

}  // namespace
}  // namespace zolt
