/*
 * Checks how numbers, dates and texts are shown in fields of a fixed width. Most tests are tables:
 * StripFormat splits a text such as F8.2 into name, width and decimals, a Formatter looks up the
 * format by name and decimals, and Write fills a field whose size is the width. Catalogues in XML
 * add formats with labels for ranges; they must be added before the lookup and don't override
 * built-in formats. The remaining tests cover FormatDateTime, default widths and StripFormat
 * itself.
 */
#include "host/api/formats.h"

#include <gtest/gtest.h>

#include <thread>

#include "host/api/calendar.h"
#include "host/api/missing.h"

namespace zolt {
namespace {

const Transcoder& utf8 = *CreateTranscoder(kUtf8);

// Expected result of a format text such as F8.2 for a value.
template <typename Value>
struct Case {
  const char* format;
  Value value;
  std::string field;
};

template <typename Value, std::size_t count>
void ExpectFields(const Formatter& formatter, const Case<Value> (&cases)[count]) {
  for (const auto& [formatText, value, expected] : cases) {
    SCOPED_TRACE(testing::Message() << formatText << " " << value);
    // The flag decides what a text without a name means: 8 is F for numbers but $ for texts.
    const auto parts = StripFormat(FromAscii(formatText), std::is_same_v<Value, double>);
    const auto format = formatter.GetFormat(parts->name, parts->decimals);
    ASSERT_TRUE(format);
    EXPECT_EQ(format->IsNumeric(), formatText[0] != '$');
    // Question marks reveal bytes that Write leaves unset. Widths count UTF-8 bytes, so "Größe"
    // takes 7.
    std::string field(static_cast<std::size_t>(parts->width), '?');
    format->Write(value, field);
    EXPECT_EQ(field, expected);
  }
}

// Rounding follows the decimal digits: 1.005 is stored slightly below its value, yet F8.2 shows
// 1.01. A negative number that rounds to zero loses its sign. BEST22.15 hides the binary error of
// 1.1 * 1.1, while BEST22.2 shows all 17 digits.
TEST(Format, ShowsNumbers) {
  // Too narrow a field first costs decimals, then leads to an exponent and at last to asterisks:
  // 12345.678 becomes 12346 in F5.2, 1E4 in F4.2 and ** in F2. COMMA gives up its commas before
  // its decimals, as with 12 places for -1,234,567.89, which needs 13. Rounding comes before the
  // check of the width: 999999.5 has 7 digits in COMMA6.
  const Case<double> numbers[] = {
      {"BEST12.", 0.1 + 0.2, "         0.3"},
      {"best4", 2, "   2"},
      {"BEST22.15", 1.1 * 1.1, "                  1.21"},
      {"BEST22.2", 1.1 * 1.1, "    1.2100000000000002"},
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
      {"F400.390", 0.5, std::string(8, ' ') + "0.5" + std::string(389, '0')},
      {"$4.", 5, "****"},
  };
  ExpectFields(Formatter(utf8), numbers);
}

// Dates count days and date-times count seconds from 1 January 1960; fractions of a day are
// rounded down, so -0.5 is 31 December. Dates outside the supported range give asterisks: 6589335
// is the last day of the year 20000, and one more is refused. Missing values show their letter
// instead.
TEST(Format, ShowsDatesAndTimes) {
  // Date-times without decimals drop the fraction, so 59.999 stays at second 59, but with three
  // decimals 59.9996 carries into the next minute. TIME8. rounds instead: -0.5 gives -0:00:01.
  // Where the width is short, whole parts are left out: E8601DT22.3 lacks one place for its
  // decimals and shows none of them. Weeks follow ISO 8601, which puts 1 January 1960 into week 53
  // of 1959.
  const Case<double> numbers[] = {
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
      {"E8601DA10.", 59, "1960-02-29"},
      {"E8601DT19.", 86461, "1960-01-02T00:01:01"},
      {"E8601DT23.3", 86461.25, "1960-01-02T00:01:01.250"},
      {"E8601DT26.6", 2147483647.000001, "2028-01-19T03:14:07.000001"},
      {"E8601DT24.3", -0.0001, " 1960-01-01T00:00:00.000"},
      {"E8601DT22.3", 0.25, "   1960-01-01T00:00:00"},
      {"E8601DT16.", 86461, "1960-01-02T00:01"},
      {"E8601DT13.", 86461, "1960-01-02T00"},
      {"E8601DT10.", 86461, "1960-01-02"},
      {"DATETIME22.3", 59.9994, "01JAN1960:00:00:59.999"},
      {"DATETIME20.3", 59.9996, "01JAN60:00:01:00.000"},
      {"DATE9.2", 0.5, "01JAN1960"},
      {"YYMMD7.", 59, "1960-02"},
      {"DTYYMMD5.", 86400, "60-01"},
      {"MONYY7.", 0, "JAN1960"},
      {"DTMONYY5.", -1, "DEC59"},
      {"YYQ6.", 366, "1961Q1"},
      {"DTYYQ4.", 0, "60Q1"},
      {"YYQC6.", 366, "1961:1"},
      {"DTYYQC4.", 0, "60:1"},
      {"YEAR4.", 0, "1960"},
      {"YEAR2.", 14610, "00"},
      {"WEEKV9.", 0, " 1959-W53"},
      {"WEEKV7.", 0, "1959W53"},
      // 31 December 9999 is in a week of the year 10000.
      {"WEEKV8.", 2936547, "10000W01"},
      {"DTWEEKV7.", 2936547 * 86400.0, "*******"},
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
      {"TIME11.2", 3661.25, " 1:01:01.25"},
      {"TIME8.2", 3661.25, " 1:01:01"},
      {"TIME11.2", -0.5, "-0:00:00.50"},
      {"TIME11.2", -0.001, " 0:00:00.00"},
      {"MMSS7.1", 59.96, " 1:00.0"},
      {"HHMM5.", 3661, " 1:01"},
      {"HHMM5.", -59, " 0:00"},
      {"MMSS5.", 3661, "61:01"},
      {"HOUR3.", 90000, " 25"},
  };
  ExpectFields(Formatter(utf8), numbers);
}

// Formats without a width, as in put(at, DATETIME.).
TEST(Format, HasADefaultWidth) {
  Formatter formatter(utf8);
  formatter.AddFormatCatalog(
      U"<formats><format name=\"SIZE\" type=\"number\"><range to=\"9\" label=\"Größe\"/>"
      U"<other label=\"-\"/></format></formats>");
  // The comparison checks the usual width as well, because the field has exactly that size. It
  // grows with the decimals, from 18 for DATETIME. to 20 for DATETIME.1, and is 7 bytes for SIZE,
  // as long as its longest label.
  const struct {
    TextView format;
    double value;
    std::string text;
  } cases[] = {
      {U"DATE.", 0, "01JAN1960"},
      {U"DATETIME.", 59.96, "01JAN1960:00:00:59"},
      {U"DATETIME.1", 59.96, "01JAN1960:00:01:00.0"},
      {U"E8601DT.", 0, "1960-01-01T00:00:00"},
      {U"YYMMD.", 0, "1960-01"},
      {U"TIME.2", 36000.5, "10:00:00.50"},
      {U"SIZE.", 3, "Größe"},
      {U"F.2", 1234567.25, "  1234567.25"},
  };
  for (const auto& [text, value, expected] : cases) {
    const auto parts = StripFormat(text, true);
    const auto format = formatter.GetFormat(parts->name, parts->decimals);
    std::string field(static_cast<std::size_t>(format->UsualWidth()), '?');
    format->Write(value, field);
    EXPECT_EQ(field, expected) << ToUtf8(text);
  }
}

// The é takes two bytes. After "abc" just one of four is left, so a blank fills it. A text shown
// with a number format gives asterisks.
TEST(Format, AlignsTextsLeft) {
  const Case<std::string_view> texts[] = {
      {"$4.", "ab", "ab  "}, {"$4.", "abcdé", "abcd"}, {"$4.", "abcé", "abc "},  // characters aren't split
      {"$1.", "", " "},      {"F4.", "ab", "****"},
  };
  ExpectFields(Formatter(utf8), texts);
}

// Date and time take 19 characters, or 20 in the year 20000. With less room the date stands alone,
// and if its 10 or 11 characters don't fit either, or the value is missing, there is no text.
TEST(FormatDateTime, DropsTheTimeWhereItDoesNotFit) {
  const struct {
    double value;
    int width;
    std::optional<std::string> text;
  } cases[] = {
      {-1, 128, "1959-12-31 23:59:59"},
      {0, 18, "1960-01-01"},
      {0, 9, {}},
      {kMissing, 128, {}},
      {kLastDay * 86400.0, 20, "20000-12-31 00:00:00"},
      {kLastDay * 86400.0, 19, "20000-12-31"},
      {kLastDay * 86400.0, 10, {}},
  };
  for (const auto& [value, width, text] : cases) EXPECT_EQ(FormatDateTime(value, width), text) << value;
}

// The ranges overlap on purpose of order: 17 is in both of the first two and 18 in the second and
// the last. The final four formats must stay unused: BEST is built in, and the others have a name
// or a limit that doesn't suit them.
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
  <range to="F" label="to F"/>
  <range from="n" to="q" label="n to q"/>
  <other label="?"/>
 </format>
 <format name="BEST" type="number"><other label="mine"/></format>
 <format name="DIGIT8" type="number"><other label="mine"/></format>
 <format name="$NUMBER" type="number"><other label="mine"/></format>
 <format name="BADEND" type="number"><range from="1" to="x" label="mine"/></format>
</formats>)";

TEST(FormatCatalog, UsesTheFirstMatchingRange) {
  Formatter formatter(utf8);
  formatter.AddFormatCatalog(utf8.Decode(kCatalog));
  // Without a matching range or an other label, -1 is shown as a plain number. The .A range stands
  // before the one from 18 but doesn't catch 1e300.
  const Case<double> numbers[] = {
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
  };
  ExpectFields(formatter, numbers);
  // Trailing blanks don't count in comparisons, but case does. "qu" sorts after "q" and so falls
  // outside n to q.
  const Case<std::string_view> texts[] = {
      {"$sex6.", "M  ", "Male  "}, {"$SEX6.", "m", "?     "},
      {"$SEX6.", "", "?     "},  // missing, which is in no open range
      {"$SEX6.", "E", "to F  "},   {"$SEX6.", "otto", "n to q"},
      {"$SEX6.", "qu", "?     "},  {"$SEX6.", "q ", "n to q"},
  };
  ExpectFields(formatter, texts);
}

TEST(FormatCatalog, PrefersTheFirstAndIgnoresDamagedCatalogues) {
  // Both arguments are inserted unescaped, so they can carry a document type or a stray "<" into
  // the XML.
  const auto catalog = [](const char* prolog, const char* label) {
    return FromAscii(std::string(prolog) + "<formats><format name=\"X\" type=\"number\"><other label=\"" +
                     label + "\"/></format></formats>");
  };
  Formatter formatter(utf8);
  formatter.AddFormatCatalog(catalog("<!DOCTYPE formats [<!ENTITY a \"aa\">]>", "&a;"));
  formatter.AddFormatCatalog(catalog("", "1<2"));
  formatter.AddFormatCatalog(U"");
  formatter.AddFormatCatalog(utf8.Decode(kCatalog));
  for (const TextView name : {U"X", U"DIGIT8", U"$NUMBER", U"BADEND", U"NOSUCH"}) {
    EXPECT_EQ(formatter.GetFormat(name), nullptr) << utf8.Encode(name);
  }
  // The damaged catalogues above must not have reserved the name X: the first valid definition
  // wins.
  formatter.AddFormatCatalog(catalog("", "first"));
  formatter.AddFormatCatalog(catalog("", "second"));
  const Case<double> numbers[] = {{"X5.", 1, "first"}};
  ExpectFields(formatter, numbers);
}

// Each thread has its own Formatter; what they share is the transcoder. The field has no
// terminating zero, hence the explicit length 5.
TEST(FormatCatalog, IsThreadSafe) {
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

// Digits at the end are the width, while those within B8601DA belong to the name. Names become
// upper case, except for "best", which has neither width nor period. Widths are capped at 32767,
// and 0 stands for none given.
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
