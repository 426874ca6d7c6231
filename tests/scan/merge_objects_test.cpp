/*
 * Runs a group of processes as threads that merge their objects and then share the result. After a
 * merge, the last rank has the total, which a broadcast hands to the others. A failure in one
 * process has to reach every process that would otherwise wait for it, and must leave the group
 * usable.
 */
#include "scan/merge_objects.h"

#include <gtest/gtest.h>

#include <map>
#include <thread>

#include "host/api/interruption.h"
#include "tests/thread_grid.h"

namespace zolt {
namespace {

// Word counts.
struct Words {
  // Writes a word as often as it was counted, each time with its NUL: a count of 2 for "a" gives
  // "a\0a\0".
  void Save(std::vector<std::byte>& bytes) const {
    for (const auto& [word, count] : counts) {
      for (int i = 0; i < count; ++i) {
        const auto text = std::as_bytes(std::span(word.c_str(), word.size() + 1));
        bytes.insert(bytes.end(), text.begin(), text.end());
      }
    }
  }
  Status Merge(std::span<const std::byte> bytes) {
    const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    // Relies on the NUL that Save writes after each word: the search finds it, and the next word
    // starts one byte later. Empty input adds nothing.
    for (std::size_t at = 0; at < text.size(); at = text.find('\0', at) + 1) ++counts[text.data() + at];
    return counts.contains("bad") ? ZOLT_E_INVALID_OPTION : Status();
  }
  std::map<std::string, int> counts;
};

// Each process has the words of its rank; all must return `status`.
void MergeAndShare(int size, const std::vector<Words>& words, const Words& all, Status status) {
  const auto group = std::make_shared<ThreadCommunicator::Shared>(size);
  // The threads are joined when this is destroyed, before `group` and the parameters they refer to
  // go away.
  std::vector<std::jthread> members;
  for (int rank = 0; rank < size; ++rank) {
    members.emplace_back([&, rank] {
      ThreadCommunicator grid(group, rank);
      Words found = words[static_cast<std::size_t>(rank)];
      EXPECT_EQ(MergeObjects(grid, found), status);
      if (status.Failed()) return;
      // Clears all but the last rank's object, so the others can get the words only from the
      // broadcast.
      if (rank < size - 1) found = {};
      EXPECT_TRUE(BroadcastObject(grid, found).Ok());
      EXPECT_EQ(found.counts, all.counts);
    });
  }
}

TEST(MergedObjects, ContainTheResultsOfAllProcesses) {
  // The sizes include powers of two and others. With 4 processes, rank 1 has no words, so "all" is
  // counted 3 times.
  for (int size = 1; size <= 9; ++size) {
    std::vector<Words> words;
    Words all;
    for (int rank = 0; rank < size; ++rank) {
      Words& own = words.emplace_back();
      // The others have none.
      if (rank % 3 != 1) own.counts = {{"all", 1}, {"word" + std::to_string(rank), rank + 1}};
      for (const auto& [word, count] : own.counts) all.counts[word] += count;
    }
    MergeAndShare(size, words, all, {});
  }
}

TEST(MergedObjects, FailInAllProcesses) {
  std::vector<Words> words(5);
  words[2].counts["bad"] = 1;
  MergeAndShare(5, words, {}, ZOLT_E_INVALID_OPTION);
}

// If a process can't allocate an object, no other must wait for it, and the next messages must arrive.
TEST(MergedObjects, FailInAllProcessesWhenOneLacksMemory) {
  constexpr int kMembers = 4;
  const Words large{{{std::string(2 << 20, 'x'), 1}}};
  for (int refusing = 0; refusing < kMembers; ++refusing) {
    // Only odd ranks receive objects in a merge of four, as the counts at the end show; a refusal
    // by an even rank goes unnoticed there.
    const bool receives = refusing % 2 == 1;  // fails while objects are merged
    const auto group = std::make_shared<ThreadCommunicator::Shared>(kMembers);
    std::vector<std::jthread> members;
    for (int rank = 0; rank < kMembers; ++rank) {
      members.emplace_back([&, rank] {
        ThreadCommunicator grid(group, rank);
        Words found = large;
        const auto refuse = [&](std::size_t bytes) {
          return rank == refusing && bytes > 0 ? ZOLT_E_NO_MEMORY : Status();
        };
        {
          const Interruption asked(refuse);
          EXPECT_EQ(MergeObjects(grid, found), receives ? ZOLT_E_NO_MEMORY : Status());
          found = rank == kMembers - 1 ? large : Words();
          // The last rank sends, so the broadcast fails only if one of the other three refuses.
          EXPECT_EQ(BroadcastObject(grid, found), refusing < kMembers - 1 ? ZOLT_E_NO_MEMORY : Status());
        }
        // `asked` is gone by now, so memory is granted again. Leftovers of the failed exchanges
        // would spoil these counts, which are 1, 2, 1 and 4 for ranks 0 to 3.
        found = {{{"small", 1}}};
        EXPECT_TRUE(MergeObjects(grid, found).Ok());
        EXPECT_EQ(found.counts.at("small"), rank == kMembers - 1 ? kMembers : rank % 2 + 1);
      });
    }
  }
}

}  // namespace
}  // namespace zolt
