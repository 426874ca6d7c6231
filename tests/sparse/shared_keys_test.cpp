// Keys that threads and processes number consistently.
#include "sparse/shared_keys.h"

#include <gmock/gmock.h>

#include <random>
#include <set>
#include <thread>

#include "tests/thread_grid.h"

namespace zolt {
namespace {

using Plain = std::pair<std::string, std::uint32_t>;

// Lists the keys in the order of their numbers, and checks that Find returns the number under
// which each key is stored.
std::vector<Plain> PlainKeys(const TextKeys& keys) {
  std::vector<Plain> all;
  for (std::uint32_t i = 0; i < keys.Size(); ++i) {
    EXPECT_EQ(keys.Find(keys[i]), i);
    all.emplace_back(keys[i].text, keys[i].kind);
  }
  return all;
}

TEST(TextKeys, DistinguishAllDifferences) {
  // The position in this list is the number that a key must get. The text with a null character
  // needs its length, since the literal alone would end at "a".
  const std::vector<Plain> plain{{"", 0},   {"a", 0},        {"a", 1},         {"a ", 0},
                                 {"ab", 0}, {"abcdefgh", 0}, {"abcdefghi", 0}, {std::string("a\0", 2), 0},
                                 {"b", 0},  {"\xc3\xa4", 0}, {"", 1}};
  TextKeys keys, copy;
  // The first round adds the keys, the second must find them again under the same numbers.
  for (int round = 0; round < 2; ++round) {
    for (std::uint32_t i = 0; i < plain.size(); ++i)
      EXPECT_EQ(keys.FindOrAdd({plain[i].first, plain[i].second}), i);
  }
  EXPECT_EQ(keys.Find({"c"}), TextKeys::kNone);
  EXPECT_EQ(PlainKeys(keys), plain);

  std::vector<std::byte> bytes;
  keys.Save(bytes);
  EXPECT_TRUE(copy.Merge(bytes).Ok());
  EXPECT_EQ(PlainKeys(copy), plain);
  // Any shorter part of the saved bytes must be refused, even an empty one. Each attempt starts
  // with new keys, so that none depends on what an earlier one has left.
  for (std::size_t length = 0; length < bytes.size(); ++length) {
    EXPECT_EQ(TextKeys().Merge(std::span(bytes).first(length)), ZOLT_E_INVALID_OPTION) << length;
  }
}

// Each process finds some of the keys, on some of its threads and in its own order. Some find nothing.
void Agree(int members, std::size_t threadCount, unsigned count, const std::string& beginning) {
  const std::unique_ptr<QJHandle> host = CreateHostHandle();
  ThreadCache cache(*host);
  const auto group = std::make_shared<ThreadCommunicator::Shared>(members);
  std::vector<std::vector<Plain>> all(static_cast<std::size_t>(members));
  std::vector<std::set<Plain>> found(static_cast<std::size_t>(members));
  std::vector<std::jthread> threads;
  for (int rank = 0; rank < members; ++rank) {
    threads.emplace_back([&, rank, place = static_cast<std::size_t>(rank)] {
      ThreadCommunicator grid(group, rank);
      ThreadPool pool(cache, threadCount);
      SharedKeys keys(pool);
      std::vector<std::vector<Plain>> own(threadCount);
      EXPECT_TRUE(
          pool.Run([&](PoolThread& thread) {
                // Differs between all threads of all processes, as long as a process has at most
                // 100 threads.
                std::mt19937 random(static_cast<unsigned>(rank * 100) +
                                    static_cast<unsigned>(thread.Index()));
                // Ranks 1 and 4 add nothing. If count is 0 the loop doesn't run, so the remainder
                // below never divides by zero.
                for (unsigned i = 0; rank % 3 != 1 && i < count; ++i) {
                  const Plain key{beginning + std::to_string(random() % count), random() % 2};
                  // A thread numbers its keys in the order in which it first sees them. A new key
                  // therefore gets the number of keys so far, and `own` lists the keys by these
                  // local numbers.
                  if (keys.Of(thread).FindOrAdd({key.first, key.second}) == own[thread.Index()].size()) {
                    own[thread.Index()].push_back(key);
                  }
                }
                return Status();
              })
              .Ok());
      // Needs the keys of all threads, so it follows the end of Run. All ranks must call it,
      // including those without keys.
      EXPECT_TRUE(keys.Agree(grid).Ok());
      all[place] = PlainKeys(keys.All());
      for (std::size_t thread = 0; thread < threadCount; ++thread) {
        ASSERT_EQ(keys.NumbersOf(thread).size(), own[thread].size());
        for (std::size_t i = 0; i < own[thread].size(); ++i) {
          // NumbersOf translates local numbers to common ones: if a thread's third key has the
          // common number 7, entry 2 is 7.
          EXPECT_EQ(all[place][keys.NumbersOf(thread)[i]], own[thread][i]);
        }
        found[place].insert(own[thread].begin(), own[thread].end());
      }
    });
  }
  // Joins the threads before their results are compared.
  threads.clear();
  std::set<Plain> expected;
  for (const std::set<Plain>& its : found) expected.insert(its.begin(), its.end());
  for (const std::vector<Plain>& its : all) {
    // The set is sorted by text, then kind, so common numbers must follow that order, not the
    // order of discovery: "10" comes before "9". Processes that found nothing must know all keys,
    // too.
    EXPECT_EQ(its, std::vector<Plain>(expected.begin(), expected.end()));
  }
}

// With the longer beginning, keys differ only after their first 16 characters.
TEST(SharedKeys, HaveTheSameNumbersInAllThreadsAndProcesses) {
  for (const int members : {1, 2, 5}) {
    for (const std::size_t threadCount : {1, 3}) {
      for (const unsigned count : {0, 1, 100, 30'000}) {
        for (const char* const beginning : {"", "customer number "})
          Agree(members, threadCount, count, beginning);
      }
    }
  }
}

}  // namespace
}  // namespace zolt
