// What requests take beside the rows of tables.
#include <numeric>

#include "client/distributions.h"
#include "tests/actions/actions_fixture.h"
#include "tests/failure.h"
#include "tests/record_stream.h"

namespace zolt {
namespace {

class MemoryLimitTest : public ActionsTest {};

TEST_F(MemoryLimitTest, IsAskedBeforeMuchIsTaken) {
  std::vector<double> id(200'000), group(id.size());
  std::iota(id.begin(), id.end(), 0);
  for (std::size_t i = 0; i < group.size(); ++i) group[i] = static_cast<double>(i % 10);
  AddTable("T", {{U"id", id}, {U"group", group}});
  const auto percentiles = [&] { AskPercentiles(address, {.table = "T", .by = {{U"group"}}}); };
  const auto stream = [&] { RecordStream(address, {U"id"}, {U"z"}, U"z = group;", {"T"}).Finish(); };
  for (const auto& [percent, expected] : {std::pair(100.0, Status()), {1e-6, ZOLT_E_MEMORY_LIMIT}}) {
    instance->memoryPercent = percent;
    EXPECT_EQ(FailureOf(percentiles), expected);
    EXPECT_EQ(FailureOf(stream), expected);
  }
}

}  // namespace
}  // namespace zolt
