#include "server/status_block.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <optional>

namespace zolt {
namespace {

const std::string kName = StatusBlock().Name();

// Creates the shared object as a process outside the server does, and reads it as long as it exists.
class Reader {
 public:
  explicit Reader(std::int32_t port) {
    const int made = shm_open(kName.c_str(), O_RDWR | O_CREAT | O_EXCL, 0644);
    RuntimeStatusBlock block{};
    block.reserved1[2] = 3;
    block.port = port;
    EXPECT_EQ(write(made, &block, sizeof block), ssize_t{sizeof block});
    close(made);
  }
  ~Reader() { shm_unlink(kName.c_str()); }

  static std::optional<RuntimeStatusBlock> Read() {
    const int shared = shm_open(kName.c_str(), O_RDONLY, 0);
    RuntimeStatusBlock block{};
    const bool isThere = read(shared, &block, sizeof block) == ssize_t{sizeof block};
    close(shared);
    return isThere ? std::optional(block) : std::nullopt;
  }
};

TEST(StatusBlockTest, IsWrittenToTheObjectOfAWaitingReader) {
  const Reader reader(0);
  {
    StatusBlock block;
    block.Set(&RuntimeStatusBlock::port, 7000);
    block.Count(&RuntimeStatusBlock::completed);
  }
  const auto last = Reader::Read();
  ASSERT_TRUE(last);
  EXPECT_EQ(last->reserved1[2], 3);
  EXPECT_EQ(last->port, 7000);
  EXPECT_EQ(last->completed, 1);
}

TEST(StatusBlockTest, ReplacesThatOfAnEarlierProcess) {
  const Reader earlier(7000);
  {
    const StatusBlock block;
    const auto fresh = Reader::Read();
    ASSERT_TRUE(fresh);
    EXPECT_EQ(fresh->port, 0);
  }
  EXPECT_FALSE(Reader::Read());
}

}  // namespace
}  // namespace zolt
