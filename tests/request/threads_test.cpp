#include <gtest/gtest.h>

#include "request/action.h"
#include "request/request.h"
#include "request/request_state.h"
#include "tables/file.h"
#include "threads/pool.h"

namespace zolt {
namespace {

// A request for an action that needs little or much time.
struct TimedRequest {
  TimedRequest(InstanceState& instance, Action::Effort effort)
      : action{.code = 1, .run = kUnknownAction.run, .effort = effort},
        link(nullptr, instance.end),
        ccx(instance, link) {
    MutableStateOf(ccx).action = &action;
    MutableStateOf(ccx).visible.file = std::make_shared<TableFile>(std::size_t{8}, MemoryLimit());
  }
  std::size_t Threads() { return ccx.Threads().Size(); }

  const Action action;
  ClientLink link;
  RequestContext ccx;
};

TEST(Threads, AreSharedByShortRequests) {
  const auto host = CreateHostHandle();
  const auto grid = CreateLocalGrid();
  InstanceState instance(*host, *grid, Role::Soloist, {.threads = 8});
  for (int i = 0; i < 10; ++i) {
    TimedRequest first(instance, Action::Effort::Little);
    TimedRequest idle(instance, Action::Effort::Little);  // doesn't need threads yet
    EXPECT_EQ(first.Threads(), 8);
    TimedRequest second(instance, Action::Effort::Little);
    EXPECT_EQ(second.Threads(), 4);
    TimedRequest longer(instance, Action::Effort::Any);
    EXPECT_EQ(longer.Threads(), 8);
  }
}

}  // namespace
}  // namespace zolt
