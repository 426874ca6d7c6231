#include "tables/file.h"

#include <gtest/gtest.h>

#include <cstring>
#include <numeric>
#include <random>
#include <thread>

namespace zolt {
namespace {

const MemoryLimit noLimit{.percent = 100};

std::vector<std::byte> MakeRows(std::size_t rowLength, std::int64_t count, std::int64_t first) {
  std::vector<std::byte> rows(rowLength * static_cast<std::size_t>(count));
  for (std::int64_t row = 0; row < count; ++row) {
    const std::int64_t value = first + row;
    std::memcpy(rows.data() + static_cast<std::size_t>(row) * rowLength, &value, sizeof value);
  }
  return rows;
}

std::int64_t ValueAt(const std::byte* row) {
  std::int64_t value;
  std::memcpy(&value, row, sizeof value);
  return value;
}

TEST(TableFile, GivesBackWhatWasStoredPlainOrCompressed) {
  for (const bool compressed : {false, true}) {
    TableFile file(24, noLimit, compressed);
    ASSERT_TRUE(file.AddBufToFile(MakeRows(24, 1000, 0)).Ok());
    auto unfinishedRow = MakeRows(24, 3, 1000);
    unfinishedRow.pop_back();
    ASSERT_TRUE(file.AddBufToFile(unfinishedRow).Ok());
    EXPECT_TRUE(file.AddBufToFile(std::span(unfinishedRow).first(23)).Ok());

    EXPECT_EQ(file.LocalRows(), 1002);
    ASSERT_EQ(file.Blocks().size(), 2u);
    EXPECT_EQ(file.Blocks()[1].firstRow, 1000);
    BlockReader reader;
    for (const auto& [block, firstRow] : file.Blocks()) {
      const std::byte* rows = reader.ResolveView(*block);
      ASSERT_NE(rows, nullptr);
      for (std::int64_t row = 0; row < block->rows; ++row)
        EXPECT_EQ(ValueAt(rows + row * 24), firstRow + row);
    }
  }
}

TEST(TableFile, KeepsRowsThatDoNotCompress) {
  std::vector<std::byte> noise(std::size_t{1} << 20);
  std::mt19937 random(1);
  for (auto& byte : noise) byte = static_cast<std::byte>(random());
  TableFile file(16, noLimit, true);
  ASSERT_TRUE(file.AddBufToFile(noise).Ok());
  BlockReader reader;
  EXPECT_EQ(std::memcmp(reader.ResolveView(*file.Blocks()[0].block), noise.data(), noise.size()), 0);
}

TEST(TableFile, RefusesStreamsThatLieAboutTheirLength) {
  TableFile source(8, noLimit, true);
  ASSERT_TRUE(source.AddBufToFile(MakeRows(8, 100, 0)).Ok());
  const FileBlock& block = *source.Blocks()[0].block;
  const std::span stream(block.stored.data(), block.stored.size());

  for (const bool compressed : {false, true}) {
    TableFile file(8, noLimit, compressed);
    for (const std::size_t claimed : {0, 792, 808, 801, 1 << 30}) {
      EXPECT_TRUE(file.AddCompressedBufToFile(stream, claimed).Failed()) << claimed;
    }
    EXPECT_TRUE(file.AddCompressedBufToFile(stream.first(stream.size() - 1), 800).Failed());
    EXPECT_EQ(file.LocalRows(), 0);
    ASSERT_TRUE(file.AddCompressedBufToFile(stream, 800).Ok());
    EXPECT_EQ(file.Blocks()[0].block->compressed, compressed);
    EXPECT_EQ(file.LocalRows(), 100);
  }
}

TEST(TableFile, TakesRowsFromManyThreads) {
  TableFile file(8, noLimit);
  std::vector<std::thread> threads;
  for (int thread = 0; thread < 8; ++thread) {
    threads.emplace_back([&file, thread] {
      for (int part = 0; part < 50; ++part) {
        EXPECT_TRUE(file.AddBufToFile(MakeRows(8, 10, (thread * 50 + part) * 10)).Ok());
      }
    });
  }
  for (auto& thread : threads) thread.join();

  std::vector<std::int64_t> values;
  std::int64_t nextRow = 0;
  for (const auto& [block, firstRow] : file.Blocks()) {
    EXPECT_EQ(firstRow, nextRow);
    nextRow += block->rows;
    for (std::int64_t row = 0; row < block->rows; ++row)
      values.push_back(ValueAt(block->stored.data() + row * 8));
  }
  std::sort(values.begin(), values.end());
  std::vector<std::int64_t> expected(4000);
  std::iota(expected.begin(), expected.end(), 0);
  EXPECT_EQ(values, expected);
}

TEST(RowBlockCache, KeepsTheRowsOfFiveBlocksReadable) {
  TableFile file(8, noLimit, true);
  for (int part = 0; part < 7; ++part) ASSERT_TRUE(file.AddBufToFile(MakeRows(8, 10, part * 10)).Ok());
  RowBlockCache cache;
  const auto row = [&](int part, int number) {
    return cache.ResolveViewRow(file, *file.Blocks()[part].block, number);
  };
  for (int round = 0; round < 3; ++round) {
    const std::byte* held = row(6, 9);
    for (int part = 0; part < 4; ++part) EXPECT_EQ(ValueAt(row(part, part)), part * 11);
    EXPECT_EQ(ValueAt(held), 69);
  }
}

TEST(MemoryLimit, RefusesWhatWouldPassALimit) {
  EXPECT_TRUE(noLimit.CheckMemLimit(1e18).Ok());
  EXPECT_TRUE(MemoryLimit{.percent = 0}.CheckMemLimit(1e18).Ok());
  EXPECT_EQ(MemoryLimit{.percent = 99.9}.CheckMemLimit(1e18), ZOLT_E_MEMORY_LIMIT);
  EXPECT_EQ(MemoryLimit{.percent = 1e-9}.CheckMemLimit(1), ZOLT_E_MEMORY_LIMIT);
  EXPECT_TRUE((MemoryLimit{.percent = 100, .virtualBytes = 1e15}.CheckMemLimit(1e12).Ok()));
  EXPECT_EQ((MemoryLimit{.percent = 100, .virtualBytes = 1e15}.CheckMemLimit(1e15)), ZOLT_E_MEMORY_LIMIT);

  TableFile file(8, MemoryLimit{.percent = 1e-9});
  EXPECT_EQ(file.AddBufToFile(MakeRows(8, 10, 0)), ZOLT_E_MEMORY_LIMIT);
  EXPECT_EQ(file.LocalRows(), 0);
}

TEST(TableFile, DropsPurgedRowsAndLeavesTheOldFileAsItWas) {
  for (const bool compressed : {false, true}) {
    TableFile file(8, noLimit, compressed);
    for (const std::int64_t first : {0, 10, 20}) ASSERT_TRUE(file.AddBufToFile(MakeRows(8, 10, first)).Ok());
    RowMark* const marks = file.MakeMarks();
    for (const int row : {3, 7, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29}) marks[row] = RowMark::Purged;
    marks[9] = marks[15] = RowMark::Deleted;

    std::shared_ptr<TableFile> kept;
    ASSERT_TRUE(DropPurgedRows(file, noLimit, kept).Ok());
    ASSERT_EQ(kept->Blocks().size(), 2u);
    EXPECT_EQ(kept->LocalRows(), 18);
    EXPECT_EQ(kept->Blocks()[1].block, file.Blocks()[1].block);
    BlockReader reader;
    const std::byte* const rows = reader.ResolveView(*kept->Blocks()[0].block);
    const std::int64_t expected[] = {0, 1, 2, 4, 5, 6, 8, 9};
    for (std::size_t row = 0; row < 8; ++row) EXPECT_EQ(ValueAt(rows + row * 8), expected[row]);
    EXPECT_EQ(std::count(kept->Marks(), kept->Marks() + 18, RowMark::Deleted), 2);
    EXPECT_EQ(kept->Marks()[7], RowMark::Deleted);
    EXPECT_EQ(kept->Marks()[13], RowMark::Deleted);
    EXPECT_EQ(file.LocalRows(), 30);

    RowMark* const left = kept->MakeMarks();
    left[7] = left[13] = RowMark::Live;
    ASSERT_TRUE(DropPurgedRows(*kept, noLimit, kept).Ok());
    EXPECT_EQ(kept->Marks(), nullptr);
  }
}

}  // namespace
}  // namespace zolt
