#include "host/api/formats.h"

#include <gtest/gtest.h>

#include <thread>

#include "host/api/calendar.h"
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
      {"F4.3", -0.0001, "0.00"},
      {"NLBEST5.", 0.25, " 0.25"},
      {"COMMA10.2", 1234.5, "  1,234.50"},
      {"COMMA12.2", -1234567.891, " -1234567.89"},
      {"COMMA13.2", -1234567.891, "-1,234,567.89"},
      {"COMMA6.", 999999.5, "   1E6"},
      {"COMMA7.", 999999.5, "1000000"},
      {"PERCENT8.1", 0.256, "   25.6%"},
      {"PERCENT8.1", 0.0005, "    0.1%"},
      {"PERCENT4.1", -0.256, "-26%"},
      {"PERCENT3.1", 12.5, " 13"},
      {"PERCENT6.", 0, "    0%"},
      {"E10.", 12345, "  1.2345E4"},
      {"E7.", -0.00012345, "-1.2E-4"},
      {"E10.", 0, "         0"},
  };
  for (const auto& [format, value, field] : cases) {
    EXPECT_EQ(Shown(formatter, format, value), field) << format << " " << value;
  }
  EXPECT_EQ(Shown(formatter, "F400.390", 0.5), std::string(8, ' ') + "0.5" + std::string(389, '0'));
  EXPECT_EQ(formatter.GetFormat(U"NOSUCH"), nullptr);
}

TEST(Format, ShowsDatesAndTimes) {
  const Formatter formatter(utf8);
  const struct {
    const char* format;
    double value;
    const char* field;
  } cases[] = {
      {"DATE9.", 0, "01JAN1960"},
      {"DATE12.", 0, " 01-JAN-1960"},
      {"DATE8.", 0, " 01JAN60"},
      {"DATE5.", -0.5, "31DEC"},
      {"DATE4.", 0, "****"},
      {"DATE9.", 6589335, "  31DEC00"},
      {"DATE10.", 6589335, "31DEC20000"},
      {"DATE9.", 6589336, "*********"},
      {"DATE9.", -138062, "*********"},
      {"DATE9.", 1e300, "*********"},
      {"DATE9.", MissingOfRank(2), "       .A"},
      {"DTDATE7.", 86399.9, "01JAN60"},
      {"B8601DA10.", 59, "  19600229"},
      {"MONYY7.", 0, "JAN1960"},
      {"DTMONYY5.", -1, "DEC59"},
      {"YYQC6.", 366, "1961:1"},
      {"DTYYQC4.", 0, "60:1"},
      {"YEAR4.", 0, "1960"},
      {"YEAR2.", 14610, "00"},
      {"WEEKV9.", 0, " 1959-W53"},
      {"WEEKV7.", 0, "1959W53"},
      {"WEEKDATX17.", 0, "  Fri, 1 Jan 1960"},
      {"DTWKDATX15.", 0, "  Fri, 1 Jan 60"},
      {"DATETIME18.", 0, "01JAN1960:00:00:00"},
      {"DATETIME16.", -1, "31DEC59:23:59:59"},
      {"DATETIME16.", 59.999, "01JAN60:00:00:59"},
      {"DATETIME13.", 0, "01JAN60:00:00"},
      {"DATETIME10.", 86400, "02JAN60:00"},
      {"TIME8.", 3661, " 1:01:01"},
      {"TIME7.", 36000, "  10:00"},
      {"TIME8.", -0.5, "-0:00:01"},
      {"TIME3.", 360000, "100"},
      {"TIME2.", 360000, "**"},
      {"HHMM5.", 3661, " 1:01"},
      {"HHMM5.", -59, " 0:00"},
      {"MMSS5.", 3661, "61:01"},
      {"HOUR3.", 90000, " 25"},
  };
  for (const auto& [format, value, field] : cases) {
    EXPECT_EQ(Shown(formatter, format, value), field) << format << " " << value;
  }
}

TEST(FormatDateTime, DropsTheTimeWhereItDoesNotFit) {
  EXPECT_EQ(FormatDateTime(-1, 128), "1959-12-31 23:59:59");
  EXPECT_EQ(FormatDateTime(0, 18), "1960-01-01");
  EXPECT_EQ(FormatDateTime(0, 9), std::nullopt);
  EXPECT_EQ(FormatDateTime(kMissing, 128), std::nullopt);
  EXPECT_EQ(FormatDateTime(kLastDay * 86400.0, 19), "20000-12-31");
  EXPECT_EQ(FormatDateTime(kLastDay * 86400.0, 10), std::nullopt);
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

constexpr char kCatalog[] = R"(<?xml version="1.0"?>
<formats>
 <format name="agegrp" type="number">
  <range from="0" to="17" label="Child"/>
  <range from="10" to="18" label="Teen"/>
  <range from=".A" label="Refused"/>
  <range from="18" label="Größe &amp; more"/>
  <missing label="Unknown"/>
 </format>
 <format name="$SEX" type="text">
  <range from="M" label="Male"/>
  <range from="n" to="q" label="n to q"/>
  <other label="?"/>
 </format>
 <format name="BEST" type="number"><other label="mine"/></format>
 <format name="DIGIT8" type="number"><other label="mine"/></format>
 <format name="$NUMBER" type="number"><other label="mine"/></format>
 <format name="BADEND" type="number"><range from="1" to="x" label="mine"/></format>
</formats>)";

TEST(FormatCatalog, LabelsTheFirstRangeThatHoldsAValue) {
  Formatter formatter(utf8);
  formatter.AddFormatCatalog(utf8.Decode(kCatalog));
  const struct {
    const char* format;
    double value;
    const char* field;
  } numbers[] = {
      {"AgeGrp8.", 0, "Child   "},
      {"AGEGRP8.", 17, "Child   "},
      {"AGEGRP8.", 17.5, "Teen    "},
      {"AGEGRP8.", 18, "Teen    "},
      {"AGEGRP8.", 1e300, "Größe "},
      {"AGEGRP2.", 5, "Ch"},
      {"AGEGRP8.", -1, "      -1"},
      {"AGEGRP8.", kMissing, "Unknown "},
      {"AGEGRP8.", MissingOfRank(2), "Refused "},
      {"BEST4.", 7, "   7"},
      {"DIGIT8.", 7, "no format"},
      {"$NUMBER8.", 7, "no format"},
      {"BADEND8.", 7, "no format"},
  };
  for (const auto& [format, value, field] : numbers) {
    EXPECT_EQ(Shown(formatter, format, value), field) << format << " " << value;
  }

  const auto sex = formatter.GetFormat(U"$sex");
  const std::pair<const char*, const char*> texts[] = {{"M  ", "Male  "}, {"m", "?     "},
                                                       {"", "?     "},    {"otto", "n to q"},
                                                       {"qu", "?     "},  {"q ", "n to q"}};
  for (const auto& [value, field] : texts) {
    std::string shown(6, '?');
    sex->Write(value, shown);
    EXPECT_EQ(shown, field) << value;
  }
}

TEST(FormatCatalog, TheFirstCatalogueWinsAndADamagedOneHasNoNames) {
  const auto catalog = [](const char* prolog, const char* label) {
    return FromAscii(std::string(prolog) + "<formats><format name=\"X\" type=\"number\"><other label=\"" +
                     label + "\"/></format></formats>");
  };
  Formatter formatter(utf8);
  formatter.AddFormatCatalog(catalog("<!DOCTYPE formats [<!ENTITY a \"aa\">]>", "&a;"));
  formatter.AddFormatCatalog(catalog("", "1<2"));
  formatter.AddFormatCatalog(U"");
  EXPECT_EQ(formatter.GetFormat(U"X"), nullptr);
  formatter.AddFormatCatalog(catalog("", "first"));
  formatter.AddFormatCatalog(catalog("", "second"));
  EXPECT_EQ(Shown(formatter, "X5.", 1), "first");
}

TEST(FormatCatalog, ServesManyThreadsAtOnce) {
  const auto work = [] {
    Formatter formatter(utf8);
    formatter.AddFormatCatalog(utf8.Decode(kCatalog));
    const auto format = formatter.GetFormat(U"AGEGRP");
    for (int age = 0; age < 10; ++age) {
      char field[5];
      format->Write(age, field);
      EXPECT_EQ(std::string_view(field, 5), "Child");
    }
  };
  std::vector<std::jthread> threads;
  for (int i = 0; i < 8; ++i) threads.emplace_back(work);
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
