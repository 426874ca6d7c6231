#include "host/api/files.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <random>
#include <sstream>
#include <utility>
#include <vector>

#include "host/api/check_sum.h"
#include "host/api/compression.h"
#include "host/api/fast_compression.h"
#include "host/api/items.h"
#include "tests/host/bytes.h"

namespace zolt {
namespace {

class Files : public testing::Test {
 protected:
  Files() {
    std::string name = (std::filesystem::temp_directory_path() / "zolt-test-XXXXXX").string();
    directory = FromAscii(mkdtemp(name.data())) + U"/";
  }
  ~Files() override { std::filesystem::remove_all(directory); }

  static std::string Content(TextView path) {
    std::ostringstream content;
    content << std::ifstream(ToSystemPath(path)).rdbuf();
    return content.str();
  }

  Text directory;
};

using ItemStores = Files;

TEST_F(Files, MissingFilesAndDirectoriesDiffer) {
  EXPECT_EQ(CheckPath(directory), ZOLT_OK);
  EXPECT_EQ(CheckPath(directory + U"none"), QJ_E_FILE_NOT_FOUND);
  EXPECT_EQ(CheckPath(directory + U"none/"), QJ_E_PATH_NOT_FOUND);
  EXPECT_EQ(CheckPath(directory + U"none/log"), QJ_E_PATH_NOT_FOUND);
  EXPECT_EQ(RemovePath(directory + U"none"), QJ_E_FILE_NOT_FOUND);
  EXPECT_EQ(RenamePath(directory + U"none", directory + U"other"), QJ_E_FILE_NOT_FOUND);
}

TEST_F(Files, GrowAndAreReplaced) {
  const Text log = directory + U"gr\u00FC\u00DFe.log";
  const Text old = directory + U"old";
  std::unique_ptr<AppendedFile> first, second;
  ASSERT_EQ(AppendedFile::Open(log, first), ZOLT_OK);
  ASSERT_EQ(AppendedFile::Open(log, second), ZOLT_OK);
  ASSERT_EQ(AppendedFile::Open(old, second), ZOLT_OK);
  ASSERT_EQ(second->Append("old"), ZOLT_OK);
  ASSERT_EQ(AppendedFile::Open(log, second), ZOLT_OK);
  EXPECT_EQ(first->Append("one\n"), ZOLT_OK);
  EXPECT_EQ(second->Append("two\n"), ZOLT_OK);
  EXPECT_EQ(first->Append("three\n"), ZOLT_OK);
  std::int64_t size = 0;
  EXPECT_EQ(GetFileSize(log, size), ZOLT_OK);
  EXPECT_EQ(size, 14);
  EXPECT_EQ(RenamePath(log, old), ZOLT_OK);
  EXPECT_EQ(Content(old), "one\ntwo\nthree\n");
  EXPECT_EQ(CheckPath(log), QJ_E_FILE_NOT_FOUND);
  EXPECT_EQ(RemovePath(old), ZOLT_OK);
}

TEST_F(ItemStores, AreReadBackAndProtectedByPermissions) {
  const Text path = directory + U"ports";
  const std::int32_t port = 10031;
  const std::uint64_t key = 0x0123456789ABCDEF;
  struct stat found {};
  EXPECT_EQ(ItemStore(path).Owner(), static_cast<uid_t>(-1));

  ASSERT_EQ(CreateItemStore(path), ZOLT_OK);
  EXPECT_EQ(CreateItemStore(path), QJ_E_SERVICE_MISSING);
  ASSERT_EQ(stat(ToSystemPath(path).c_str(), &found), 0);
  EXPECT_EQ(found.st_mode & 0777, 0600u);

  ASSERT_EQ(WriteItemStore(path, 0744, {{"PortNumber", port}, {"Key", key}}), ZOLT_OK);
  ASSERT_EQ(stat(ToSystemPath(path).c_str(), &found), 0);
  EXPECT_EQ(found.st_mode & 0777, 0744u);
  EXPECT_EQ(Content(path), "PortNumber\t2f270000\nKey\tefcdab8967452301\n");

  std::int32_t readPort = 0;
  std::uint64_t readKey = 0;
  const ItemStore store(path);
  EXPECT_EQ(store.Owner(), geteuid());
  EXPECT_EQ(store.Read("PortNumber", readPort), ZOLT_OK);
  EXPECT_EQ(store.Read("Key", readKey), ZOLT_OK);
  EXPECT_EQ(readPort, port);
  EXPECT_EQ(readKey, key);
  EXPECT_EQ(store.Read("Key", readPort), QJ_E_SERVICE_MISSING);  // another size
  EXPECT_EQ(store.Read("Ke", readKey), QJ_E_SERVICE_MISSING);
}

// Created with another implementation of the format.
constexpr char kRows[] =
    "\x78\xDA\x2B\xCA\x2F\x57\x28\x22\x02\x33\x30\x32\x31\xB3\xB0\xB2\xB1\x73\x70\x72\x71\xF3\xF0\xF2\xF1\x0B"
    "\x08\x0A\x09\x03\x00\x5D\x0A\x0F\x6F";

TEST(Compression, ReadsOnlyTheZlibFormat) {
  const std::string_view packed(kRows, sizeof kRows - 1);
  std::vector<std::byte> rows(60);
  ASSERT_TRUE(Uncompress(Bytes(packed), rows));
  EXPECT_EQ(std::memcmp(rows.data(), "row row ", 8), 0);
  EXPECT_EQ(rows[59], std::byte{19});

  EXPECT_FALSE(Uncompress(Bytes(packed), std::span(rows).first(59)));
  rows.resize(61);
  EXPECT_FALSE(Uncompress(Bytes(packed), rows));
  rows.resize(60);
  EXPECT_FALSE(Uncompress(Bytes(packed.substr(0, packed.size() - 1)), rows));
  EXPECT_FALSE(Uncompress(Bytes(std::string(packed) + "x"), rows));
  std::string damaged(packed);
  damaged[20] ^= 1;
  EXPECT_FALSE(Uncompress(Bytes(damaged), rows));
}

TEST(Compression, BoundHoldsForAnyData) {
  std::mt19937 random(1);
  for (const std::size_t size : {0, 1, 100, 65536, 1000000}) {
    for (const std::size_t run : {1, 1000}) {  // maximum distance between random bytes
      std::vector<std::byte> data(size);
      for (std::size_t i = 0; i < size; i += run) data[i] = static_cast<std::byte>(random());
      std::vector<std::byte> packed(CompressBound(size));
      const std::size_t length = Compress(data, packed);
      ASSERT_GT(length, 0u);
      std::vector<std::byte> back(size);
      EXPECT_TRUE(Uncompress(std::span(packed).first(length), back));
      EXPECT_EQ(back, data);
      EXPECT_EQ(Compress(data, std::span(packed).first(length - 1)), 0u);
    }
  }
}

// Typical of tables in which one long text widens all rows.
TEST(Compression, CompressesLongRunsWell) {
  std::mt19937 random(1);
  for (const std::size_t most : {10'000, 100'000, 1'000'000}) {  // maximum length of a run in bytes
    // Maximum number of other bytes in between.
    for (const std::size_t others : {std::size_t{1}, std::size_t{30}, most / 200}) {
      std::vector<std::byte> data;
      for (int i = 0; i < 50; ++i) {
        for (std::size_t count = random() % (others + 1); count > 0; --count) {
          data.push_back(static_cast<std::byte>(random()));
        }
        const auto byte = static_cast<std::byte>(i % 3 ? ' ' : random());
        data.insert(data.end(), most - random() % 1000, byte);
      }
      std::vector<std::byte> packed(CompressBound(data.size()));
      const std::size_t length = Compress(data, packed);
      EXPECT_LT(length, 50 * (others + most / 500 + 150));
      std::vector<std::byte> back(data.size());
      EXPECT_TRUE(Uncompress(std::span(packed).first(length), back));
      EXPECT_EQ(back, data);
    }
  }
}

// Typical of tables with many columns, most of which are empty in each row.
TEST(Compression, CompressesMostlyEmptyColumnsWell) {
  std::mt19937_64 random(1);
  // The bytes of some values are so unequally frequent that some codes would have too many bits.
  std::vector<std::uint8_t> unequal;
  for (std::size_t byte = 0, count = 1, next = 1; byte < 25; ++byte) {
    unequal.insert(unequal.end(), count, static_cast<std::uint8_t>(byte));
    count = std::exchange(next, count + next);
  }
  std::ranges::shuffle(unequal, random);
  for (const std::size_t columns : {100, 700, 5000}) {  // matches can't be as far away as the longest rows
    for (const std::size_t kinds : {1, 2, 1000, 0}) {   // of values; 0: the unequal bytes
      std::vector<std::uint64_t> words;
      std::size_t next = 0;
      for (std::size_t i = 0; i < 100'000; ++i) {
        const bool isEmpty = i % columns > columns / 10;
        std::uint64_t& word = words.emplace_back(isEmpty     ? i % columns / 500 + 1
                                                 : kinds > 0 ? random() % kinds
                                                             : 0);
        word *= 0x0123456789ABCDEF;
        if (isEmpty || kinds > 0) continue;
        std::memcpy(&word, &unequal[next], sizeof word);
        next = (next + sizeof word) % (unequal.size() - sizeof word);
      }
      const std::span data = std::as_bytes(std::span(words)).first(8 * words.size() - columns % 8);
      std::vector<std::byte> packed(CompressBound(data.size())), back(data.size());
      const std::size_t length = CompressEmptyColumns(data, packed);
      EXPECT_LT(length, data.size() / 10) << columns << ' ' << kinds;
      EXPECT_TRUE(Uncompress(std::span(packed).first(length), back)) << columns << ' ' << kinds;
      EXPECT_TRUE(std::ranges::equal(back, data)) << columns << ' ' << kinds;
    }
  }
}

// Rows that are long because of a single text.
TEST(Compression, CompressesPaddingWell) {
  std::mt19937 random(1);
  for (const std::size_t length : {300, 5000, 200'000}) {
    std::vector<std::byte> data;
    while (data.size() < 2'000'000) {
      for (int i = 0; i < 30; ++i) data.push_back(static_cast<std::byte>('a' + random() % 26));
      data.resize(data.size() + length - 30, std::byte{' '});
    }
    std::vector<std::byte> packed(CompressBound(data.size())), back(data.size());
    const std::size_t size = CompressPadding(data, packed);
    EXPECT_GT(size, 0u) << length;
    EXPECT_LT(size, data.size() / length * 60 + data.size() / 100) << length;
    EXPECT_TRUE(Uncompress(std::span(packed).first(size), back)) << length;
    EXPECT_TRUE(back == data) << length;
    EXPECT_EQ(CompressPadding(std::span(packed).first(size), back), 0u) << length;  // no padding
  }
}

// Serial numbers beside the empty columns differ in a few bytes from those of the row before.
TEST(Compression, CompressesSerialNumbersWell) {
  std::vector<double> numbers;
  for (int i = 0; i < 100'000; ++i) numbers.push_back(i % 80 < 20 ? i / 80 * 20 + i % 80 : 0.1);
  const std::span data = std::as_bytes(std::span(numbers));
  std::vector<std::byte> packed(CompressBound(data.size()));
  EXPECT_LT(Compress(data, packed), data.size() / 10);
}

// The buffer keeps the blanks of the last stream, while the next one has texts and runs at other offsets.
TEST(Compression, ReadsOrRefusesConsecutiveStreams) {
  std::mt19937 random(1);
  Uncompressor uncompressor;
  std::vector<std::byte> room(2'000'000);
  for (int time = 0; time < 300; ++time) {
    std::vector<std::byte> data;
    const std::size_t others = time % 10 == 0 ? 5000 : 20;  // too many to be encoded as runs
    for (std::size_t runs = 1 + random() % 20; runs > 0; --runs) {
      for (std::size_t i = random() % others; i > 0; --i) data.push_back(static_cast<std::byte>(random()));
      data.insert(data.end(), 2000 + random() % 80'000,
                  static_cast<std::byte>(random() % 4 ? ' ' : random()));
    }
    std::vector<std::byte> packed(CompressBound(data.size()));
    packed.resize(Compress(data, packed));
    const std::span target = std::span(room).first(data.size());
    if (time % 3 == 0) {
      std::vector<std::byte> damaged = packed, scratch(data.size());
      damaged[random() % damaged.size()] ^= std::byte(1 << random() % 8);
      if (time % 2 == 0) damaged.resize(random() % damaged.size());
      ASSERT_EQ(uncompressor.Uncompress(damaged, target), Uncompress(damaged, scratch)) << time;
    }
    ASSERT_TRUE(uncompressor.Uncompress(packed, target)) << time;
    ASSERT_TRUE(std::ranges::equal(target, data)) << time;
  }
}

TEST(CheckSums, AreCorrectAndCanBeCombined) {
  constexpr std::string_view kText = "123456789";
  EXPECT_EQ(CheckSum(Bytes(kText)), 0xCBF43926);  // published check value
  for (std::size_t first = 0; first <= kText.size(); ++first) {
    const std::uint32_t before = CheckSum(Bytes(kText.substr(0, first)));
    const std::uint32_t after = CheckSum(Bytes(kText.substr(first)));
    EXPECT_EQ(after ^ ChecksumInWhole(before, kText.size() - first), 0xCBF43926);
    EXPECT_EQ(CheckSum(Bytes(kText.substr(first)), before), 0xCBF43926);
  }
}

}  // namespace
}  // namespace zolt
