#pragma once

#include <gtest/gtest.h>
#include <pthread.h>

#include <functional>

namespace zolt {

// Runs the body on a stack of the same size as in the threads of a server. Sanitizers need several times as
// much.
inline void RunOnSmallStack(std::function<void()> body) {
#ifdef __SANITIZE_ADDRESS__
  constexpr std::size_t kStack = 8 << 20;
#else
  constexpr std::size_t kStack = 1 << 20;
#endif
  pthread_attr_t attributes;
  pthread_attr_init(&attributes);
  pthread_attr_setstacksize(&attributes, kStack);
  const auto run = [](void* argument) -> void* {
    (*static_cast<std::function<void()>*>(argument))();
    return nullptr;
  };
  pthread_t thread;
  ASSERT_EQ(pthread_create(&thread, &attributes, run, &body), 0);
  pthread_join(thread, nullptr);
  pthread_attr_destroy(&attributes);
}

}  // namespace zolt
