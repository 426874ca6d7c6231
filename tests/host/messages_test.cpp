/*
 * Checks the catalogue of status messages and the function that fills in their arguments. The
 * definitions are expanded into a table here, and each entry is held against the rules for
 * wording, against the lookup functions and against a second table with the number of arguments
 * per code. The remaining tests render messages with arguments that are too long, missing, surplus
 * or full of special characters.
 */
#include "host/api/messages.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <set>
#include <string>

#include "host/api/language.h"

namespace zolt {
namespace {

// A status in the catalogue of messages.
struct Entry {
  const char* name;
  std::uint32_t code;
  StatusLevel level;
  std::string_view text;
};
// Each STATUS line of the included file becomes one entry, so a new status is checked without a
// change here. The first field is the name as text, for use in failure reports.
constexpr Entry kEntries[] = {
#define STATUS(name, code, level, text) {#name, code, StatusLevel::level, text},
#include "host/api/statuses.def"
#undef STATUS
};

// Number of arguments that callers pass for each code. Codes that aren't listed have none.
struct ArgumentCount {
  std::uint32_t code;
  int count;
};
// Kept by hand and checked in both directions: a text with placeholders must have its code listed
// here, and a listed code must exist in the catalogue. Change it together with the placeholders of
// a message.
constexpr ArgumentCount kArguments[] = {
    // clang-format off
    {0x84BFC804, 1}, {0x84BFC805, 1}, {0x84BFC808, 1}, {0x84BFC80A, 2}, {0x84BFC813, 1}, {0x84BFC814, 1},
    {0x84BFC816, 1}, {0x84BFC819, 2}, {0x84BFC81A, 1}, {0x84BFC81B, 2}, {0x84BFC81C, 3}, {0x84BFC81D, 2},
    {0x84BFC821, 1}, {0x84BFC822, 2}, {0x84BFC823, 2}, {0x84BFC824, 2}, {0x84BFC827, 2}, {0x84BFC828, 2},
    {0x84BFC82C, 1}, {0x84BFC833, 1}, {0x84BFC834, 1}, {0x84BFC83D, 2}, {0x84BFC83E, 1}, {0x84BFC841, 1},
    {0x84BFC842, 1}, {0x84BFC843, 1}, {0x84BFC845, 2}, {0x84BFC846, 1}, {0x84BFC84B, 1}, {0x84BFC852, 1},
    {0x84BFC854, 2}, {0x84BFC855, 1}, {0x84BFC856, 2}, {0x84BFC85A, 2}, {0x84BFC861, 1}, {0x84BFC862, 1},
    {0x84BFC863, 1}, {0x84BFC86E, 1}, {0x84BFC86F, 1}, {0x84BFC870, 1}, {0x84BFC871, 3}, {0x84BFC875, 2},
    {0x84BFC876, 1}, {0x84BFC886, 3}, {0x84BFC887, 2}, {0x84BFC894, 1}, {0x84BFC896, 1}, {0x84BFC8A5, 2},
    {0x84BFC8B1, 1}, {0x84BFC8B2, 3}, {0x84BFC8B4, 2}, {0x84BFC8B6, 1}, {0x84BFC8B8, 1}, {0x84BFC8B9, 1},
    {0x84BFC8BA, 1}, {0x84BFC8BB, 1}, {0x84BFC8CE, 1}, {0x84BFC8CF, 2}, {0x84BFC907, 1}, {0x84BFC908, 2},
    {0x84BFC909, 1}, {0x84BFC90A, 2}, {0x84BFC912, 2}, {0x84BFC916, 2}, {0x84BFC931, 4}, {0x84BFC932, 2},
    {0x84BFC933, 1}, {0x84BFC935, 1}, {0x84BFC936, 1}, {0x84BFC939, 2}, {0x84BFC953, 2}, {0x84BFC956, 1},
    {0x84BFC95A, 1}, {0x84BFC95D, 2}, {0x84BFC97F, 2}, {0x84BFC980, 2}, {0x84BFC985, 3}, {0x84BFC986, 4}, {0x84BFC987, 2},
    {0x84BFC9A0, 2}, {0x84BFC9A1, 1}, {0x84BFC9A2, 1}, {0x84BFC9A3, 1}, {0x84BFC9A4, 1}, {0x84BFC9A5, 1},
    {0x84BFC9A6, 1}, {0x84BFC9A7, 1}, {0x84BFC9BD, 2}, {0x84BFC9BF, 2}, {0x84BFC9C1, 2}, {0x84BFC9C2, 1},
    {0x84BFC9D8, 1}, {0x84BFC9E3, 1}, {0x84BFC9E8, 1}, {0x84BFC9EA, 1}, {0x84BFC9EB, 1}, {0x84BFC9F1, 1},
    {0x84BFCA0D, 1}, {0x8C7FE817, 2}, {0x8C7FE818, 5}, {0x8C7FE819, 3}, {0x8C7FE81A, 2}, {0x8C7FE81B, 3},
    {0x8C7FE81C, 3}, {0x8C7FE828, 1}, {0x8C7FE829, 3}, {0x8C7FE82A, 5}, {0x8C7FE851, 1}, {0x8C7FE852, 2},
    {0x8C7FE8C8, 4}, {0x8C7FE8C9, 2}, {0x8C7FE8CA, 1},
    // clang-format on
};

// Converts to UTF-8 so that results can be compared with plain string literals.
std::string Rendered(Status status, MessageArguments arguments) {
  return ToUtf8(RenderMessage(status, arguments));
}

TEST(Messages, KeepTheRulesOfTheCatalogue) {
  for (const Entry& entry : kEntries) {
    // Adds the status name to each failure inside the loop.
    SCOPED_TRACE(entry.name);
    const std::string_view text = entry.text;
    // The checks of the first and last character below need a text that isn't empty, so this one
    // must stop the test.
    ASSERT_FALSE(text.empty());
    EXPECT_NE(text.front(), ' ');
    EXPECT_NE(text.back(), ' ');
    EXPECT_TRUE(std::ranges::all_of(text, [](char c) { return c >= ' ' && c <= '~'; }));
    EXPECT_EQ(GetMessageText(Status(entry.code)), text);
    EXPECT_EQ(GetMessageLevel(Status(entry.code)), entry.level);

    if (entry.level == StatusLevel::Label) {
      // Labels are short and have no closing period. Other texts are one sentence with a period,
      // except a bare %1, where the argument supplies the whole wording.
      EXPECT_LE(text.size(), 40u);
      EXPECT_NE(text.back(), '.');
    } else if (text != "%1") {
      EXPECT_EQ(text.back(), '.');
      EXPECT_EQ(text.find(". "), std::string_view::npos);  // one sentence
      EXPECT_TRUE(text[0] == '[' || (text[0] >= 'A' && text[0] <= 'Z'));
    }

    const auto known = std::ranges::find(kArguments, entry.code, &ArgumentCount::code);
    // A code that isn't found counts as having no arguments, and then its text may not contain a
    // percent sign at all.
    const int count = known == std::end(kArguments) ? 0 : known->count;
    EXPECT_EQ(text.find('%') != std::string_view::npos, count > 0);
    for (std::size_t at = text.find('%'); at != std::string_view::npos; at = text.find('%', at + 1)) {
      // Stops at a percent sign in last place, because the next lines read the character after it.
      ASSERT_LT(at + 1, text.size());
      EXPECT_GE(text[at + 1], '1');
      // With two arguments %1 and %2 are allowed, but %3 isn't. Comparing one character is enough
      // because the largest count in the table is 5.
      EXPECT_LE(text[at + 1], '0' + count);
    }
  }
  for (const auto& [code, count] : kArguments) {
    EXPECT_TRUE(std::ranges::any_of(kEntries, [wanted = code](const Entry& entry) {
      return entry.code == wanted;
    })) << code;
  }
}

TEST(Messages, StayWithinTheirLimitWithLongArguments) {
  const Text name(5000, U'x');
  for (const Entry& entry : kEntries) {
    // Five arguments cover the largest count in the table, so no placeholder goes without a long
    // value.
    const Text text = RenderMessage(Status(entry.code), {name, name, name, name, name});
    EXPECT_LE(text.size(), kLongestMessage) << entry.name;
    // The limit must not cost an error its closing period.
    EXPECT_TRUE(entry.level != StatusLevel::Error || text.ends_with(U".")) << entry.name;
  }
  // The argument is shortened and marked with dots, while the words after it survive.
  EXPECT_TRUE(Rendered(ZOLT_E_TABLE_NOT_FOUND, {name}).ends_with("x...\" was not found."));
}

TEST(Messages, AcceptMissingArguments) {
  EXPECT_EQ(Rendered(ZOLT_E_VAR_NOT_FOUND, {U"AGE", "CARS"}),
            "Column \"AGE\" was not found in table \"CARS\".");
  // Without the second argument the words around it disappear too, not just the name. A surplus
  // argument, as in the next case, is ignored.
  EXPECT_EQ(Rendered(ZOLT_E_VAR_NOT_FOUND, {U"AGE"}), "Column \"AGE\" was not found.");
  EXPECT_EQ(Rendered(ZOLT_E_VAR_NOT_FOUND, {U"AGE", U"A", U"B"}),
            "Column \"AGE\" was not found in table \"A\".");
  EXPECT_EQ(Rendered(ZOLT_E_VAR_NOT_NUMERIC, {}), "Column is not numeric.");
  // Not all messages drop the part around a missing argument: here the empty quotes remain.
  EXPECT_EQ(Rendered(ZOLT_E_TABLE_NOT_FOUND, {}), "Table \"\" was not found.");
  // Arguments may be integers, floating-point numbers, UTF-8 strings or wide texts, in any mix.
  EXPECT_EQ(Rendered(ZOLT_E_BAD_PARM_VALUE, {std::int64_t{-3}, "nbins"}),
            "The value -3 is not valid for parameter \"nbins\".");
  EXPECT_EQ(Rendered(ZOLT_E_PARAMETER_VALUE, {0.1, "gr\xC3\xBC\xC3\x9F"}),
            "The value 0.1 is not valid for parameter \"gr\xC3\xBC\xC3\x9F\".");
  // Inserted text isn't searched for placeholders again, so %1 and the bracket in the condition
  // come out unchanged.
  EXPECT_EQ(Rendered(ZOLT_E_WHERE_INVALID, {U"a like '%1[%2'"}),
            "The condition \"a like '%1[%2'\" has a syntax error.");
  // A code without a message of its own gets a general sentence, not an empty text.
  EXPECT_EQ(Rendered(Status(0x84BFCFFF), {}), "The status has no text.");
}

}  // namespace
}  // namespace zolt
