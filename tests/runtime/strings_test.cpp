/*
 * Checks how names are ordered and hashed, and how texts are packed into lists where a NUL ends
 * each text.
 */
#include "runtime/text/strings.h"

#include <gtest/gtest.h>

namespace zolt {
namespace {

TEST(Names, AreComparedByCharactersThenByCase) {
  // The sign tells which name comes first; 2 stands for different characters, 1 for a difference
  // in case only. Blanks at the end don't count. U+10400 and U+10428 count as different characters
  // although they are a case pair.
  const struct {
    TextView a, b;
    int order;
  } cases[] = {{U"abc", U"ABC  ", 1},
               {U"ABC", U"abc", -1},
               {U"abc", U"abd", -2},
               {U"ab", U"abc", -2},
               {U"", U"   ", 0},
               {U"B", U"a", 2},
               {U"a", U"A", 1},
               {U"a b", U"ab", -2},
               {U"\u00C4", U"\u00E4", -1},
               {U"\U00010400", U"\U00010428", -2},
               {U"aB", U"Ab", 1}};
  for (const auto& [a, b, order] : cases) {
    EXPECT_EQ(qjzsncmp(a, b), order);
    EXPECT_EQ(qjzsncmp(b, a), -order);
    // Names that differ in case only must share a hash.
    EXPECT_EQ(HashName(a) == HashName(b), std::abs(order) < 2);
  }
}

TEST(Texts, FormListsOfTerminatedTexts) {
  const std::vector<std::string> texts{"a", "", "b c"};
  const std::string list("a\0\0b c\0", 7);
  EXPECT_EQ(JoinTexts(texts), list);
  EXPECT_EQ(SplitTexts(list), texts);
  EXPECT_EQ(SplitTexts(std::string_view(list).substr(0, 6)), texts);  // without the last NUL
  EXPECT_TRUE(SplitTexts("").empty());
}

}  // namespace
}  // namespace zolt
