#include "runtime/process/named_values.h"

#include <gtest/gtest.h>

namespace zolt {
namespace {

class NamedValueTest : public testing::Test {
 protected:
  NamedValueTest() { Exported_QJHandle = host.get(); }
  ~NamedValueTest() override { Exported_QJHandle = nullptr; }

  std::vector<Text> Messages() {
    std::vector<Text> texts;
    for (const JournalLine& line : host->Journal().Drain()) texts.push_back(line.text);
    return texts;
  }

  std::unique_ptr<QJHandle> host = CreateHostHandle();
};

TEST_F(NamedValueTest, ReadsIntegersFromText) {
  const struct {
    TextView text;
    std::int64_t value;
  } cases[] = {{U"12.00 ", 12},
               {U" -7", -7},
               {U"+5", 5},
               {U"12.5", kNoInteger},
               {U"-", kNoInteger},
               {U"", kNoInteger},
               {U"1 2", kNoInteger},
               {U"9007199254740993", kLargestInteger},
               {U"99999999999999999999999999", kLargestInteger},
               {U"-9007199254740993", kNoInteger}};
  for (const auto& [text, value] : cases) EXPECT_EQ(qjnrstol(text), value);
}

TEST_F(NamedValueTest, UsesDefaultsForMissingValues) {
  EXPECT_EQ(qjnrtget(U"none"), U"");
  EXPECT_EQ(qjnrdget(U"none", 1.5), 1.5);
  EXPECT_EQ(qjnrlget(U"none", 3), 3);
  EXPECT_EQ(Messages(), std::vector<Text>());
  EXPECT_EQ(qjnrdset(U"number", 2.5), ZOLT_OK);
  EXPECT_EQ(qjnrdget(U"number", 0), 2.5);
  EXPECT_EQ(qjnrtget(U"number"), U"");  // another type: reported
  EXPECT_FALSE(Messages().empty());

  EXPECT_EQ(qjnrtset(U"text", U"41"), ZOLT_OK);
  EXPECT_EQ(qjnrlget(U"text", 0), 41);
  EXPECT_EQ(qjnrlset(U"text", 42), ZOLT_OK);
  EXPECT_EQ(qjnrtget(U"text"), U"42");
  EXPECT_EQ(qjnrtset(U"text", U"many"), ZOLT_OK);
  EXPECT_EQ(qjnrlget(U"text", 5), 5);
  EXPECT_EQ(Messages().size(), 1u);
  Exported_QJHandle = nullptr;
  EXPECT_EQ(qjnrlget(U"text", 5), 5);
}

TEST_F(NamedValueTest, CountsDownToMinusOne) {
  std::vector<std::int64_t> counts;
  for (int i = 0; i < 8; ++i) counts.push_back(qjnrlimit(U"limit", 5));
  EXPECT_EQ(counts, (std::vector<std::int64_t>{5, 4, 3, 2, 1, 0, -1, -1}));
  EXPECT_EQ(Messages(), std::vector<Text>{RenderMessage(QJRNG_E_NAMEVALUE_8CA, {U"limit"})});
}

TEST_F(NamedValueTest, FindsKeywordsInAnyCase) {
  const auto look = [] { return qjnrlook(U"level", 9, {{U"NOTE", 2}, {U"WARN", 3}}); };
  EXPECT_EQ(look(), 9);
  EXPECT_EQ(qjnrtset(U"level", U"note  "), ZOLT_OK);
  EXPECT_EQ(look(), 2);
  EXPECT_EQ(qjnrtset(U"level", U"loud"), ZOLT_OK);
  EXPECT_EQ(look(), 9);
  EXPECT_EQ(look(), 9);
  EXPECT_EQ(Messages().size(), 1u);
}

TEST_F(NamedValueTest, LogsEveryAccessOnRequest) {
  EXPECT_EQ(qjnrlset(U"OSENV.ULB_QJNR_DEBUG", 1), ZOLT_OK);
  Messages();
  EXPECT_EQ(qjnrlget(U"none", 3), 3);
  EXPECT_EQ(Messages(), std::vector<Text>{U"qjnrlget(none)=3"});
}

}  // namespace
}  // namespace zolt
