// Other users of this machine. Only root can take their place.
#pragma once

#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <thread>
#include <utility>

namespace zolt {

inline constexpr uid_t kOtherUser = 60'001;

// What a thread does for a user. The system call changes this thread alone, and those that it starts.
template <typename Step>
std::jthread As(uid_t user, Step step) {
  return std::jthread([user, step = std::move(step)] {
    ASSERT_EQ(syscall(SYS_setresuid, -1, user, -1), 0);
    step();
  });
}

}  // namespace zolt
