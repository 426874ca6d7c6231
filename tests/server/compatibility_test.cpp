#include "server/compatibility.h"

#include <cstring>

#include "tests/server/grid_fixture.h"

namespace zolt {
namespace {

TEST_F(GridTest, NamesTheMachineThatDiffers) {
  Start();
  Machine alpha = DescribeMachine(general->Instance()), beta = alpha;
  EXPECT_NE(alpha.build, Machine{}.build);
  std::strcpy(alpha.name, "alpha");
  std::strcpy(beta.name, "beta");
  const struct {
    void (*change)(Machine&);
    const char* difference;
  } cases[] = {
      {[](Machine&) {}, ""},
      {[](Machine& one) { ++one.build[3]; }, "beta has another build of this program than alpha."},
      {[](Machine& one) { one.byteOrder = 0x04030201; }, "beta has another byte order than alpha."},
      {[](Machine& one) { ++one.collationVersion[0]; },
       "beta has another version of ICU, which orders texts, than alpha."},
      {[](Machine& one) {
         one.locale = {'d', 'e'};
       },
       "beta has another locale than alpha."},
  };
  for (const auto& [change, difference] : cases) {
    Machine other = beta;
    change(other);
    EXPECT_EQ(FindDifference(std::array{alpha, other, alpha}), difference);
  }
}

}  // namespace
}  // namespace zolt
