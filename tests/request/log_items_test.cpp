#include "request/log_items.h"

#include <gtest/gtest.h>

#include <limits>

#include "host/api/missing.h"

namespace zolt {
namespace {

using std::literals::operator""sv;

template <typename Value>
std::string Show(const Value& value) {
  LogItems items(*CreateTranscoder(kUtf8));
  items.Add("k=", value);
  return ToUtf8(items.Take());
}

TEST(LogItemsTest, ShowsEachKindOfValueInItsWay) {
  EXPECT_EQ(Show(U"a\0b\0"sv), " \"k=a,b\"");
  EXPECT_EQ(Show(U"\0\0"sv), "");
  EXPECT_EQ(Show(std::vector<Text>{U"a", U"b"}), " \"k=a,b\"");
  EXPECT_EQ(Show(std::int64_t{5'000'000'000}), " \"k=5000000000\"");
  EXPECT_EQ(Show(0x80000000u), " \"k=-2147483648\"");
  EXPECT_EQ(Show(0), "");
  EXPECT_EQ(Show(0.0), " \"k=0\"");
  EXPECT_EQ(Show(1234567.25), " \"k=1234567.25\"");
  EXPECT_EQ(Show(kMissing), "");
  EXPECT_EQ(Show(std::vector{1.5, kMissing, 0.0}), " \"k=1.5,.,0\"");
  EXPECT_EQ(Show(std::vector<double>()), "");
}

TEST(LogItemsTest, ListsNamesInFields) {
  LogFields fields;
  fields.Add("a=", "x\0y\0"sv);
  fields.Add("b=", "\0"sv);
  fields.Add("c=", std::vector{0, 1});
  EXPECT_EQ(Show(fields), " \"k=a=x,y c=0,1\"");
}

TEST(LogItemsTest, PutsOptionsOfScoreCodeIntoOneItem) {
  const auto show = [](const CodeGenOptions& options) {
    LogItems items(*CreateTranscoder(kUtf8));
    SaveCodeGenParamToZoltLog(items, options);
    return items.Take();
  };
  EXPECT_EQ(show({1, 80, 0, 2}), U" \"scoringCodeOptions=flags=1 lineSize=80 indentSize=2\"");
  EXPECT_EQ(show({0, 80, 0, 0}), U" \"scoringCodeOptions= lineSize=80\"");
  EXPECT_EQ(show({0, 0, 0, 0}), U"");
}

// A client may send a gigabyte.
TEST(LogItemsTest, TruncatesLongTexts) {
  EXPECT_EQ(Show("é" + std::string(1000, 'x')), " \"k=é" + std::string(255, 'x') + "\"");
  EXPECT_LT(Show(Text(10'000'000, U'x')).size(), 100'000u);
  LogFields many;
  for (int i = 0; i < 100; ++i) many.Add("each=", 1);
  EXPECT_EQ(Show(many).size(), 704u);  // whole
}

}  // namespace
}  // namespace zolt
