#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <memory>
#include <vector>

#include "scan/scan.h"

namespace zolt {

// Rows of an unaligned number, which is the row number, and three other bytes.
inline constexpr std::size_t kRowLength = 11;
inline constexpr ValueLocation kNumber{.isText = false, .offset = 3};

// Returns a file with blocks of these numbers of rows.
inline std::unique_ptr<TableFile> MakeFile(const std::vector<std::int64_t>& blocks, bool compress) {
  static const MemoryLimit noLimit{0, 0};
  auto file = std::make_unique<TableFile>(kRowLength, noLimit, compress);
  double number = 0;
  for (const std::int64_t rows : blocks) {
    std::vector<std::byte> bytes(static_cast<std::size_t>(rows) * kRowLength);
    for (std::size_t at = 3; at < bytes.size(); at += kRowLength) {
      std::memcpy(&bytes[at], &number, sizeof number);
      ++number;
    }
    EXPECT_TRUE(file->AddBufToFile(bytes).Ok());
  }
  return file;
}

// Provides a pool of five threads for scans.
class ScanTest : public testing::Test {
 protected:
  std::unique_ptr<QJHandle> host = CreateHostHandle();
  ThreadCache cache{*host};
  ThreadPool pool{cache, 5};
};

}  // namespace zolt
