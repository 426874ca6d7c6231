#pragma once

#include <gtest/gtest.h>

#include <bit>
#include <cstdint>

namespace zolt {

// Expects equal bits, so that kinds of missing values are distinguished.
inline void ExpectSame(double actual, double expected, const char* what) {
  EXPECT_EQ(std::bit_cast<std::uint64_t>(actual), std::bit_cast<std::uint64_t>(expected))
      << what << " gives " << actual << ", not " << expected;
}
#define EXPECT_VALUE(call, expected) ExpectSame(call, expected, #call)

}  // namespace zolt
