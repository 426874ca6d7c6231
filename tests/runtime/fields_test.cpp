#include <gtest/gtest.h>

#include "exports/numbers.h"
#include "exports/strings.h"

namespace zolt {
namespace {

TEST(Fields, TruncateTexts) {
  const struct {
    TextView source;
    std::int64_t capacity, copied;
    TextView target;
  } cases[] = {
      {U"AB", 4, 2, U"AB  ##"}, {U"ABCDE", -4, 3, {U"ABC\0##", 6}}, {U"ABCDE", 3, 3, U"ABC###"},
      {{}, 3, 0, U"   ###"},    {{}, -3, 0, {U"\0#####", 6}},
  };
  for (const auto& expected : cases) {
    Text target(6, U'#');
    EXPECT_EQ(qjzsmov(expected.source.data(), static_cast<std::int64_t>(expected.source.size()),
                      target.data(), expected.capacity),
              expected.copied);
    EXPECT_EQ(target, expected.target);
  }
}

TEST(Fields, ReadNumbersWithoutATerminator) {
  for (const std::int32_t value : {-305, 0, INT32_MIN, INT32_MAX}) {
    Text target(12, U'#');
    const auto length = static_cast<std::size_t>(qjzitos(value, target.data()));
    EXPECT_EQ(target.substr(0, length), FromAscii(std::to_string(value)));
    EXPECT_EQ(target[length], U'#');
  }
}

}  // namespace
}  // namespace zolt
