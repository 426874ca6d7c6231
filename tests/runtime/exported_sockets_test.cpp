#include "exports/sockets.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

#include <array>
#include <string>
#include <thread>

#include "request/flags.h"
#include "tests/thread_grid.h"

namespace zolt {
namespace {

// Both ends of a connection.
struct Ends {
  Ends() : Ends(Open()) {}
  explicit Ends(std::array<int, 2> both) : client(both[0]), server(both[1]) {}
  static std::array<int, 2> Open() {
    std::array<int, 2> both;
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, both.data()), 0);
    return both;
  }
  QJSocket client, server;
};

// Return value of an exported read function, and the text that it has read.
struct ReadResult {
  std::uint32_t result;
  std::string text;
  friend bool operator==(const ReadResult&, const ReadResult&) = default;
};

template <typename Read>
ReadResult Take(std::uint64_t length, Read read) {
  std::string text(length, '.');
  const std::uint32_t result = read(text.data(), &length);
  return {result, text.substr(0, length)};
}

constexpr std::uint32_t kOver = 0xFFFFFFFF;

TEST(ExportedSockets, TransferAllBytesOrReturnTheirNumber) {
  Ends ends;
  std::uint32_t detail;
  const auto read = [&](void* buffer, std::uint64_t* length) {
    return ::safeRead(&ends.server, buffer, length, &detail);
  };
  std::jthread writer([&] {
    for (const char* const text : {"ab", "cde", "f"}) {
      std::uint64_t length = std::string_view(text).size();
      EXPECT_EQ(::safeWrite(&ends.client, text, &length, &detail), 0u);
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    (void)ends.client.ShutdownWrite();
  });
  EXPECT_EQ(Take(4, read), (ReadResult{0, "abcd"}));
  EXPECT_EQ(Take(0, read), (ReadResult{0, ""}));
  EXPECT_EQ(Take(4, read), (ReadResult{kOver, "ef"}));
  std::uint64_t length = 5;
  EXPECT_EQ(::safeWrite(nullptr, "abcde", &length, &detail), 0u);
}

TEST(ExportedSockets, CombineSmallWrites) {
  Ends ends;
  const auto stage = std::make_unique<WriteStage>();
  const std::string some(20'000, 'x');
  const auto write = [&](std::uint64_t length) {
    EXPECT_EQ(::safeWriteBuffered(stage.get(), &ends.client, some.data(), &length, nullptr), 0u);
    return std::pair<std::size_t, int>(ends.server.BytesAvailable(), stage->used);
  };
  EXPECT_EQ(write(16'000), std::pair(std::size_t{0}, 16'000));
  EXPECT_EQ(write(383), std::pair(std::size_t{0}, 16'383));
  EXPECT_EQ(write(10), std::pair(std::size_t{16'383}, 10));
  EXPECT_EQ(write(20'000), std::pair(std::size_t{36'393}, 0));
  EXPECT_EQ(::safeWriteFlush(stage.get(), &ends.client), 0u);
  EXPECT_EQ(ends.server.BytesAvailable(), 36'393u);
}

TEST(ExportedSockets, BroadcastWhatOneProcessReads) {
  Ends ends;
  ASSERT_EQ(ends.client.WriteAll(std::as_bytes(std::span("abcdef", 6))).moved, 6u);
  RunInGrid(3, [&](Communicator& grid) {
    const bool reads = grid.Rank() == 2;
    QJSocket* const socket = reads ? &ends.server : nullptr;
    QJSelector selector;
    const auto read = [&](void* buffer, std::uint64_t* length) {
      return ::safeReadWithBcast(socket, buffer, length, nullptr, &grid, flag::readByGeneral);
    };
    const auto readSoon = [&](void* buffer, std::uint64_t* length) {
      return ::safeReadWithBcastTO(socket, &selector, buffer, length, 20, nullptr, &grid,
                                   flag::readByGeneral);
    };
    EXPECT_EQ(Take(3, read), (ReadResult{0, "abc"}));
    EXPECT_EQ(Take(2, readSoon), (ReadResult{0, "de"}));
    EXPECT_EQ(Take(2, readSoon), (ReadResult{kOver, reads ? "f" : ""}));
    grid.Barrier();
    if (reads) ends.client.Shutdown();
    EXPECT_EQ(Take(2, read), (ReadResult{kOver, ""}));
  });
}

}  // namespace
}  // namespace zolt
