/*
 * Checks the conversion of numbers to text of a limited width and back. Tables of fixed cases pin
 * down rounding, exponents, missing values and overflow. Random numbers then test properties that
 * must hold for a wide range of values: the text fits, it reads back as a finite number, and from
 * 24 characters on it reads back as the same number. The prediction of the number in a text is
 * compared with actually writing and reading that text.
 */
#include <gtest/gtest.h>

#include <cfloat>
#include <cmath>
#include <limits>
#include <random>

#include "host/api/formats.h"
#include "host/api/missing.h"

namespace zolt {
namespace {

constexpr double kInfinity = std::numeric_limits<double>::infinity();

TEST(NumberText, ShowsAsMuchAsTheWidthAllows) {
  // The plain form gives way to an exponent when it would lose digits: 0.00001234567 needs 13
  // characters, so in 12 it becomes 1.234567E-5. Halves round away from zero, and a value that
  // rounds to zero loses its sign. Asterisks mean that nothing fits: 99.5 rounds to 100, which
  // needs three characters even as 1E2. DBL_MAX is cut to 1.7E308, because 1.8E308 would be too
  // large to read back.
  const struct {
    double value;
    int width;
    const char* text;
  } cases[] = {
      {0, 12, "0"},
      {-0.0, 1, "0"},
      {1, 12, "1"},
      {1, 1, "1"},
      {0.1 + 0.2, 12, "0.3"},
      {1234567890123, 12, "1.2345679E12"},
      {999999999999.6, 12, "1E12"},
      {-1.0 / 3, 12, "-0.333333333"},
      {1.0 / 3, 12, "0.3333333333"},
      {0.0000123, 12, "0.0000123"},
      {0.00001234567, 12, "1.234567E-5"},
      {1.5e-7, 12, "0.00000015"},
      {1.5e-7, 6, "1.5E-7"},
      {123456, 5, "1.2E5"},
      {0.125, 4, "0.13"},
      {0.5, 1, "1"},
      {0.4, 2, "0"},
      {-0.4, 2, "0"},
      {99.5, 2, "**"},
      {12345, 2, "**"},
      {9.99e99, 6, "1E100"},
      {DBL_MAX, 6, "1E308"},
      {DBL_MAX, 7, "1.7E308"},
      {1e22, 30, "10000000000000000000000"},
      {5e-324, 12, "5E-324"},
      {kInfinity, 3, "inf"},
      {-kInfinity, 3, "***"},
      {-kInfinity, 12, "-inf"},
      {kMissing, 12, "."},
      {MissingOfRank(0), 12, "._"},
      {MissingOfRank(27), 2, ".Z"},
      {MissingOfRank(27), 1, "."},
  };
  for (const auto& [value, width, text] : cases) {
    EXPECT_EQ(NumberToText(value, width), text) << value << " in " << width;
    // The question marks would reveal a position that isn't written. The text must stand at the
    // right end, with blanks before it.
    std::string field(static_cast<std::size_t>(width), '?');
    NumberToText(value, field);
    EXPECT_EQ(field, std::string(field.size() - std::string(text).size(), ' ') + text);
  }
}

// Expected texts were computed independently with exact decimal arithmetic.
TEST(NumberText, AgreesWithExactArithmetic) {
  // The texts of each case below stand in the order of these widths.
  static constexpr int kWidths[] = {6, 9, 12, 16, 20};
  // Trailing zeros are dropped after rounding. 99999.99999999 takes 14 characters; in 12 only six
  // decimals remain, and they round up to 100000. Likewise 1.0000000000000002 needs 18 characters
  // and shows as 1 in 16.
  const struct {
    double value;
    const char* texts[std::size(kWidths)];
  } cases[] = {
      {0.6666666666666666, {"0.6667", "0.6666667", "0.6666666667", "0.66666666666667", "0.6666666666666666"}},
      {-0.6666666666666666,
       {"-0.667", "-0.666667", "-0.666666667", "-0.6666666666667", "-0.6666666666666666"}},
      {3.3333333333333337e-06,
       {"3.3E-6", "3.3333E-6", "3.3333333E-6", "3.33333333333E-6", "3.333333333333334E-6"}},
      {123456.789, {"123457", "123456.79", "123456.789", "123456.789", "123456.789"}},
      {0.015625, {"0.0156", "0.015625", "0.015625", "0.015625", "0.015625"}},
      {2.5, {"2.5", "2.5", "2.5", "2.5", "2.5"}},
      {1005.005, {"1005", "1005.005", "1005.005", "1005.005", "1005.005"}},
      {9.9999995, {"10", "9.9999995", "9.9999995", "9.9999995", "9.9999995"}},
      {99999.99999999, {"100000", "100000", "100000", "99999.99999999", "99999.99999999"}},
      {6.02214076e+23, {"6E23", "6.0221E23", "6.0221408E23", "6.02214076E23", "6.02214076E23"}},
      {-1.602176634e-19, {"-2E-19", "-1.6E-19", "-1.60218E-19", "-1.602176634E-19", "-1.602176634E-19"}},
      {1.7976931348623157e+308,
       {"1E308", "1.797E308", "1.797693E308", "1.7976931348E308", "1.79769313486231E308"}},
      {2.2250738585072014e-308,
       {"2E-308", "2.23E-308", "2.22507E-308", "2.225073859E-308", "2.2250738585072E-308"}},
      {142857142857142.84, {"1.4E14", "1.4286E14", "1.4285714E14", "142857142857143", "142857142857142.84"}},
      {-33333333333.333332,
       {"-3E10", "-3.333E10", "-33333333333", "-33333333333.333", "-33333333333.333332"}},
      {31415.92653589793, {"31416", "31415.927", "31415.926536", "31415.9265358979", "31415.92653589793"}},
      {1.0000000000000002, {"1", "1", "1", "1", "1.0000000000000002"}},
      {0.09999999999999999, {"0.1", "0.1", "0.1", "0.1", "0.09999999999999999"}},
      {5e-05, {"5E-5", "0.00005", "0.00005", "0.00005", "0.00005"}},
      {12345678.90625, {"1.23E7", "12345679", "12345678.906", "12345678.90625", "12345678.90625"}},
  };
  for (const auto& [value, texts] : cases) {
    for (std::size_t i = 0; i < std::size(kWidths); ++i) EXPECT_EQ(NumberToText(value, kWidths[i]), texts[i]);
  }
}

TEST(NumberText, ProgramsGetPointsForMissingValues) {
  // Unlike NumberToText, FormatNumber shows neither the letter of a missing value nor negative
  // infinity, just a point.
  EXPECT_EQ(FormatNumber(MissingOfRank(5), 12), ".");
  EXPECT_EQ(FormatNumber(-kInfinity, 12), ".");
  EXPECT_EQ(FormatNumber(-2.5, 12), "-2.5");
}

// Random bits cover all exponents; short decimals are typical of tables.
class RandomNumbers {
 public:
  double Next() {
    for (;;) {
      // Odd turns take 64 random bits as a double. Even turns shift a random integer right by 0 to
      // 63 places, which varies its size, and divide it by a power of ten from 0 to 11.
      const double value = ++turn % 2
                               ? std::bit_cast<double>(bits())
                               : static_cast<double>(static_cast<std::int64_t>(bits()) >> (bits() % 64)) /
                                     std::pow(10, static_cast<double>(bits() % 12));
      // Bit patterns of infinities and NaN are rejected, and the next turn is tried.
      if (std::isfinite(value)) return value;
    }
  }

 private:
  // The seed is fixed, so each object of this class delivers the same sequence.
  std::mt19937_64 bits{1};
  std::uint64_t turn = 0;
};

TEST(NumberText, WidthOf24ReadsBackAsTheSameNumber) {
  RandomNumbers numbers;
  for (int i = 0; i < 200000; ++i) {
    const double value = numbers.Next();
    // A sign, 17 digits, a point and an exponent such as E-308 make 24 characters, and 17
    // significant digits identify any double.
    for (const int width : {24, 32, 400}) {
      const std::string text = NumberToText(value, width);
      ASSERT_LE(text.size(), static_cast<std::size_t>(width));
      ASSERT_EQ(TextToNumber(text), value) << text;
    }
  }
}

TEST(NumberText, DecimalsHideRoundingErrors) {
  // Decimal digits stop at 15 significant places for fractions, which hides the error of 0.1 +
  // 0.2, but whole numbers such as 0x1p53 keep all theirs. DBL_MAX keeps 17 digits, since rounding
  // it to 15 would go up beyond the largest double.
  const struct {
    double value;
    const char* text;
  } cases[] = {{0.1 + 0.2, "0.3"},
               {2.2 * 3, "6.6"},
               {0.1 * 3 * 30, "9"},
               {896.15625 * (1 + 0x1p-51), "896.15625"},  // almost 896.1562500000005
               {0x1p53, "9007199254740992"},
               {-0x1p62, "-4611686018427387904"},
               {-123456.789012345, "-123456.789012345"},
               {1.0 / 3, "0.333333333333333"},
               {-2.0 / 3, "-0.666666666666667"},
               {0.00123456789012345, "0.00123456789012345"},
               {1.23456789012345e-9, "1.23456789012345E-9"},
               {-1.23456789012345e-300, "-1.23456789012345E-300"},
               {142857142857142.84, "142857142857143"},
               {1e21, "1000000000000000000000"},
               {DBL_MAX, "1.7976931348623157E308"},
               {-0.0, "0"},
               {-kInfinity, "-inf"},
               {MissingOfRank(3), ".B"}};
  for (const auto& [value, text] : cases) {
    char field[kDecimalWidth];
    NumberToText(value, field, Digits::Decimal);
    // The field is filled to its full width with blanks, so they are trimmed before the
    // comparison.
    EXPECT_EQ(TrimBlanks(std::string_view(field, sizeof field)), text);
  }
}

// Returns the number that a text would represent, without writing the text.
TEST(NumberText, PredictsTheNumberItRepresents) {
  RandomNumbers numbers;
  for (int i = 0; i < 200000; ++i) {
    const double value = numbers.Next();
    for (const int width : {6, 9, 12, 13, 17, kDecimalWidth}) {
      for (const Digits digits : {Digits::AsFit, Digits::Decimal}) {
        std::string text(static_cast<std::size_t>(width), ' ');
        NumberToText(value, text, digits);
        // The prediction must match exactly, for both kinds of digits and each width. The widths
        // start at 6, where a finite number doesn't turn into asterisks.
        ASSERT_EQ(NumberInText(value, width, digits), TextToNumber(text)) << text;
      }
    }
  }
}

TEST(NumberText, EveryNumberFitsSixCharactersAndReadsBackFinite) {
  RandomNumbers numbers;
  // The extremes test rounding next to overflow and underflow. 9.995e99 may round up to 1E100,
  // whose exponent is one digit longer.
  std::vector<double> values = {DBL_MAX, -DBL_MAX, std::nextafter(DBL_MAX, 0), DBL_MIN, -5e-324, 9.995e99};
  for (int i = 0; i < 50000; ++i) values.push_back(numbers.Next());
  for (const double value : values) {
    for (int width = 1; width < 26; ++width) {
      const std::string text = NumberToText(value, width);
      ASSERT_LE(text.size(), static_cast<std::size_t>(width));
      if (text[0] == '*') {
        // Six characters are enough for the longest short form of a large number, such as -1E308.
        ASSERT_LT(width, 6) << value;
        continue;
      }
      const auto back = TextToNumber(text);
      // Rounding up must not lead beyond the largest double, or the text would no longer read as a
      // finite number.
      ASSERT_TRUE(back && std::isfinite(*back)) << text;
      // The last digit shown has an error of at most half a unit, and 6 characters show at least one digit.
      if (width >= 6 && std::abs(value) >= 1) {
        // DBL_MAX in six characters is 1E308, which is about 0.56 of the value and so still within
        // the bound. Values below 1 are left out because they may show as 0.
        ASSERT_LE(std::abs(*back / value - 1), 0.5) << text;
      }
    }
  }
}

TEST(NumberText, ReadsNumbersOnly) {
  // Blanks around a number are allowed. A number too small for a double reads as 0, whereas 1e999
  // in the list below is refused.
  const struct {
    const char* text;
    double value;
  } numbers[] = {
      {"   1.5 ", 1.5},        {"+7", 7},     {"-.5", -0.5}, {"3.", 3},       {"1e-3", 0.001},
      {"1E+3", 1000},          {"1e-400", 0}, {"007", 7},    {".", kMissing}, {" .M ", MissingOfRank(14)},
      {"._", MissingOfRank(0)}};
  for (const auto& [text, value] : numbers) {
    const auto read = TextToNumber(text);
    ASSERT_TRUE(read) << text;
    // Bits are compared because a missing value is a NaN, which isn't equal even to itself, and
    // because the different missing values must be told apart.
    EXPECT_EQ(std::bit_cast<std::uint64_t>(*read), std::bit_cast<std::uint64_t>(value)) << text;
    EXPECT_TRUE(TextToNumber(FromAscii(text)));
  }
  // Reading is stricter than writing: "inf" can be written but isn't accepted here. The letter of
  // a missing value must be a capital, a tab doesn't count as a blank, and an exponent needs
  // digits.
  for (const char* text :
       {"01JAN1960", "M",  "inf",   "nan",  "",   "   ", "12 kg", "1,234", "1 2", "+-1", "--1",
        "-",         "1e", "1e999", "0x10", "..", ".m",  ".MM",   "-.",    "-.M", "1\t"}) {
    EXPECT_FALSE(TextToNumber(text)) << text;
  }
  // A full-width digit one is a digit in Unicode, but not in a number here.
  EXPECT_FALSE(TextToNumber(U"\uFF11"));
}

}  // namespace
}  // namespace zolt
