#include "host/api/file_memory.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <functional>
#include <thread>

#include "tests/await.h"

namespace zolt {
namespace {

class FileMemories : public testing::Test {
 protected:
  FileMemories() {
    for (std::size_t i = 0; i < text.size(); ++i) text[i] = static_cast<char>('a' + i * i % 26);
    std::ofstream(path) << text;
  }
  ~FileMemories() override { std::filesystem::remove(path); }

  std::shared_ptr<const FileMemory> Hold(bool hasRoom = true) const {
    return FileMemory::Map(OpenFile(path), kBegin, kSize, [hasRoom](std::size_t) { return hasRoom; });
  }
  bool IsWhole(const FileMemory& memory) const {
    return std::ranges::equal(memory.Bytes(), std::as_bytes(std::span(text)).subspan(kBegin, kSize));
  }

  static constexpr std::size_t kBegin = 5000, kSize = 900'000;
  std::string text = std::string(1'000'000, ' ');
  // On tmpfs, which always supports leases.
  const std::string path = "/dev/shm/zolt_file_memory_" + std::to_string(getpid());
};

TEST_F(FileMemories, StayUnchangedWhenTheFileChanges) {
  const std::function<void()> changes[] = {
      [&] { std::filesystem::resize_file(path, 10); },
      [&] { std::ofstream(path) << "another text"; },
      [&] { std::ofstream(path, std::ios::in) << std::string(text.size(), '-'); },
      [&] { std::filesystem::remove(path); },
  };
  for (const auto& change : changes) {
    std::ofstream(path) << text;
    const auto first = Hold(), second = Hold();
    ASSERT_TRUE(first && second);
    std::atomic<bool> isChanged = false;
    std::jthread reader([&] {
      do EXPECT_TRUE(IsWhole(*first));
      while (!isChanged);
    });
    change();
    isChanged = true;
    reader.join();
    EXPECT_TRUE(IsWhole(*first) && IsWhole(*second));
    EXPECT_FALSE(first->IsLost() || second->IsLost());
  }
}

// When memory is needed, a server may release other mapped files, or even this one.
TEST_F(FileMemories, CanBeReleasedToFreeMemory) {
  std::shared_ptr<const FileMemory> first, second = Hold();
  first = FileMemory::Map(OpenFile(path), kBegin, kSize, [&](std::size_t) {
    second = nullptr;
    first = nullptr;
    return true;
  });
  const auto third = Hold();
  ASSERT_TRUE(first && second && third);
  std::ofstream(path) << "another text";
  EXPECT_FALSE(first || second);
  EXPECT_TRUE(IsWhole(*third));
}

TEST_F(FileMemories, AreNotMappedWhileTheFileIsWritten) {
  const std::ofstream writer(path, std::ios::in);
  EXPECT_FALSE(Hold());
}

TEST_F(FileMemories, AreLostIfTheFileChangesWithoutMemoryForACopy) {
  const auto memory = Hold(false);
  ASSERT_TRUE(memory);
  EXPECT_EQ(open(path.c_str(), O_WRONLY | O_NONBLOCK), -1);
  EXPECT_EQ(errno, EWOULDBLOCK);
  Await([&] { return memory->IsLost(); });
  EXPECT_TRUE(IsWhole(*memory));  // while the lease is being broken
}

}  // namespace
}  // namespace zolt
