// Requests must stop when their clients disconnect.
#include <sys/resource.h>

#include <chrono>
#include <thread>

#include "tests/await.h"
#include "tests/server/every_action.h"
#include "tests/upload.h"

namespace zolt {
namespace {

class AbandonedRequestsTest : public EveryActionFixture {
 protected:
  // Total of all processes, which are threads of this one.
  static double ProcessorSeconds() {
    rusage used{};
    getrusage(RUSAGE_SELF, &used);
    const auto seconds = [](const timeval& time) {
      return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) * 1e-6;
    };
    return seconds(used.ru_utime) + seconds(used.ru_stime);
  }
  bool IsIdle() {
    for (std::size_t rank = 0; rank <= captains.size(); ++rank) {
      if (Process(rank).connections != Process(rank).ended) return false;
    }
    return true;
  }
};
INSTANTIATE_TEST_SUITE_P(Processes, AbandonedRequestsTest, testing::Values(1, 3));

// Evaluating the clause takes a tenth of a millisecond per row, so an action that reads all rows would take
// half a minute.
TEST_P(AbandonedRequestsTest, EndWithinASecond) {
  constexpr std::size_t kRows = 300'000;
  constexpr double kSecond = 2;  // CPU time of two threads
  std::vector<std::string> kinds(kRows, "a");
  std::vector<double> x(kRows), y(kRows);
  for (std::size_t i = 0; i < kRows; ++i) {
    kinds[i] = i % 3 == 0 ? "b" : "a";
    x[i] = static_cast<double>(i % 100);
    y[i] = static_cast<double>(i % 7);
  }
  Upload(address, "T", TestRows({{U"kind", {}, kinds}, {U"x", x}, {U"y", y}}));
  const TextView clause = U"e>0", program = U"e = x; do i = 1 to 10000; e = e + 1; end;";
  const auto words = [](TextView text) {
    return std::string(reinterpret_cast<const char*>(text.data()), text.size() * sizeof(QJChar));
  };
  const QJPLIM_COMPUTEDCOL_PARMS column{{U'e'}, static_cast<std::int32_t>(program.size()), {}};
  const RequestForm way{.flags = flag::computedColumns,
                        .whereLength = static_cast<std::int32_t>(clause.size())};
  const std::string body = words(clause) + RawBytes(column) + words(program);
  int abandoned = 0;
  for (const SmallestRequest& query : AllSmallestRequests()) {
    SCOPED_TRACE("action " + std::to_string(query.action));
    bool isAtWork = false;
    try {
      Connection connection(address);
      connection.Write(HeaderFor(query.action, way));
      connection.Write(std::as_bytes(std::span(body)));
      connection.Authenticate();
      connection.Write(std::as_bytes(std::span(query.parameters)));
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
      isAtWork = !IsIdle();
    } catch (const std::exception&) {  // the action doesn't support this table
    }
    abandoned += isAtWork;
    const double before = ProcessorSeconds();
    Await([this] { return IsIdle(); });
    EXPECT_LT(ProcessorSeconds() - before, kSecond);
  }
  EXPECT_GT(abandoned, 30);
}

}  // namespace
}  // namespace zolt
