// Aggregation by pairs of keys, compared with a simple loop over the same rows.
#include "sparse/key_pairs.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <set>
#include <thread>

#include "tables/columns/row_layout.h"
#include "tests/thread_grid.h"

namespace zolt {
namespace {

// The offsets repeat the layout that Write builds: 8 bytes of text, then two numbers of 8 bytes
// each. Changing one without the other makes Read take keys from the wrong bytes.
constexpr ValueLocation kUser{.isText = true, .offset = 0, .length = 8}, kItem{.isText = false, .offset = 8},
    kRating{.isText = false, .offset = 16};
const PairColumns kPairs{{.place = kUser, .width = 8}, {.place = kItem}, kRating};

using Ratings = std::map<std::pair<std::string, std::string>, double>;

// Multiples of 50 give a blank name, and Write expects no pair for those rows.
std::string UserText(unsigned user) { return user % 50 ? "u" + std::to_string(user) : ""; }  // some are blank
std::string ItemText(unsigned item) { return std::to_string(item); }
// Some numbers are missing, and others differ by less than their texts show.
double ItemValue(unsigned item, bool isAbove) {
  // Multiples of 50, including 0, are missing. With isAbove, item 7 becomes about
  // 7.000000000000008: another double, but the test still expects its ratings under "7".
  return item % 50 ? item * (isAbove ? 1 + 1e-15 : 1) : kMissing;
}

class KeyPairsTest : public testing::Test {
 protected:
  // Compares the ratings that processes with the given numbers of rows have found together.
  void Compare(const std::vector<int>& rowsOf, std::size_t threadCount, GroupsAt where,
               bool areDistributed = false, bool isTurned = false,
               KeyOwners owners = KeyOwners::WorkerProcesses) {
    // Each simulated process is a thread with its own rank, and the last rank plays the General.
    const auto members = static_cast<int>(rowsOf.size());
    const auto group = std::make_shared<ThreadCommunicator::Shared>(members);
    // One slot for each rank, so the threads write their results without a lock.
    std::vector<Ratings> expected(rowsOf.size()), found(rowsOf.size());
    std::vector<std::vector<std::string>> users(rowsOf.size());
    std::vector<std::jthread> threads;
    for (int rank = 0; rank < members; ++rank) {
      threads.emplace_back([&, rank, place = static_cast<std::size_t>(rank)] {
        ThreadCommunicator grid(group, rank);
        ThreadPool pool(cache, threadCount);
        // The rank is the seed, so processes have different rows, but each run repeats them.
        // Without rows the file is null, and Read must accept that.
        const auto file = Write(rowsOf[place], static_cast<unsigned>(rank), expected[place]);
        PairColumns columns = kPairs;
        if (isTurned) std::swap(columns.row, columns.column);
        columns.distributeRows = areDistributed;
        columns.owners = owners;
        KeyPairs<double> pairs(pool);
        const auto add = [](double& sum, double next) { sum += next; };
        ASSERT_TRUE(pairs.Read(grid, RowSource{file.get()}, columns, where, add).Ok());
        // The key of a row is recorded even if the row has no entries in this process, which the
        // comparisons of `users` below rely on.
        for (std::uint32_t row = 0; row < pairs.matrix.Rows(); ++row) {
          const std::string user(pairs.rows->All()[row].text);
          users[place].push_back(user);
          const auto [items, values] = pairs.matrix[row];
          EXPECT_TRUE(std::ranges::is_sorted(items));
          for (std::size_t i = 0; i < items.size(); ++i) {
            const std::string item(TrimLeft(pairs.columns->All()[items[i]].text));
            // If turned, the variable `user` holds the text of an item and `item` holds a user, so
            // they are swapped back to match the keys of `expected`. This assigns rather than
            // adds: two columns with the same text would lose a rating and fail the test.
            found[place][isTurned ? std::pair(item, std::string(TrimLeft(user))) : std::pair(user, item)] =
                values[i];
          }
        }
      });
    }
    // Joins the threads. The results of all ranks may be read only after this.
    threads.clear();
    Ratings all, together;
    for (const Ratings& its : expected) {
      for (const auto& [pair, rating] : its) all[pair] += rating;
    }
    // The insertion hides a pair that two processes report with the same sum, but the count does
    // not: it would be 2 for one pair in `together`.
    std::size_t count = 0;
    for (const Ratings& its : found) {
      together.insert(its.begin(), its.end());
      count += its.size();
    }
    EXPECT_EQ(together, all);
    EXPECT_EQ(count, all.size());  // each pair is in one process
    if (where == GroupsAt::General) {
      EXPECT_EQ(found.back(), all);
    }
    if (areDistributed) {
      std::vector<std::string> inOrder;
      // Joined in the order of ranks, the rows must be sorted, so each process has a consecutive
      // range of the keys.
      for (const auto& its : users) inOrder.insert(inOrder.end(), its.begin(), its.end());
      EXPECT_TRUE(std::ranges::is_sorted(inOrder));
      if (members > 1 && count > 100) {
        // The General has no rows if only worker processes own keys, and some if all do. With few
        // pairs it might get none in either case, hence the limit of 100.
        EXPECT_EQ(users.back().empty(), owners == KeyOwners::WorkerProcesses);
      }
      return;
    }
    // Rows that are not distributed have the same keys in the same order everywhere, even where a
    // process has no entries for them.
    for (const auto& its : users) EXPECT_EQ(its, users.front());
  }

 private:
  static std::string_view TrimLeft(std::string_view text) {
    // A blank text has no such position, and substr would throw for npos. The minimum turns that
    // into an empty text.
    return text.substr(std::min(text.find_first_not_of(' '), text.size()));
  }
  std::unique_ptr<TableFile> Write(int count, unsigned seed, Ratings& expected) {
    if (count == 0) return nullptr;
    RowLayout layout;
    layout.AddChrVar(U"user", 8);
    layout.AddNumVar(U"item");
    layout.AddNumVar(U"rating");
    static const MemoryLimit noLimit{0, 0};
    auto file = std::make_unique<TableFile>(layout.RowLength(), noLimit);
    RowWriter writer(layout);
    std::mt19937 random(seed);
    for (int i = 0; i < count; ++i) {
      const bool isPlain = areWhole || i < count / 2;  // as most keys are
      const unsigned user = random() % 1000, rating = random() % 5;
      // Plain items are 1 to 49 times the step. The others also include 0 and 50 times the step,
      // which are missing values.
      const unsigned item = step * (isPlain ? 1 + random() % 49 : random() % 70);
      writer.Add(UserText(user))
          .Add(ItemValue(item, !isPlain && random() % 2))
          .Add(static_cast<double>(rating));
      // A rating of 0 still creates the pair, as the matrix is expected to have an entry for it.
      if (!UserText(user).empty() && item % 50) expected[{UserText(user), ItemText(item)}] += rating;
    }
    EXPECT_TRUE(file->AddBufToFile(writer.Take()).Ok());
    return file;
  }

  // Must be declared before the cache, which is initialized with it and destroyed first.
  const std::unique_ptr<QJHandle> host = CreateHostHandle();
  ThreadCache cache{*host};

 protected:
  bool areWhole = false;  // all item numbers are integers
  unsigned step = 1;      // distance between item numbers
};

TEST_F(KeyPairsTest, MatchASimpleLoop) {
  Compare({20'000}, 3, GroupsAt::General);
  Compare({0}, 1, GroupsAt::General);
  for (const GroupsAt where : {GroupsAt::General, GroupsAt::Owners}) {
    Compare({9000, 0}, 2, where);
    Compare({9000, 0, 3, 5000, 0}, 3, where);
    Compare({0, 0, 0}, 1, where);
  }
  // Some processes have fewer entries than there are keys.
  for (const std::vector<int>& rowsOf :
       {std::vector{20'000}, {9000, 0}, {9000, 0, 3, 5000, 0}, {300, 200, 0}, {1, 0, 0}, {0, 0, 0}}) {
    Compare(rowsOf, 2, GroupsAt::Owners, true);
    Compare(rowsOf, 2, GroupsAt::Owners, true, true);  // several numbers have the same text
    Compare(rowsOf, 2, GroupsAt::Owners, true, false, KeyOwners::All);
  }
}

// Integers are used as keys directly if their range is small in all processes.
TEST_F(KeyPairsTest, MatchASimpleLoopForIntegers) {
  areWhole = true;
  // The largest items are 49, 343 and 980'539, so narrow and wide ranges both occur. No step
  // shares a factor with 50, so no item is missing here.
  for (const unsigned distance : {1, 7, 20'011}) {
    step = distance;
    for (const bool isTurned : {false, true}) {
      Compare({20'000}, 3, GroupsAt::General, false, isTurned);
      Compare({9000, 0, 3, 5000, 0}, 3, GroupsAt::General, false, isTurned);
      Compare({9000, 0, 3, 5000, 0}, 3, GroupsAt::Owners, true, isTurned);
      Compare({300, 200, 0}, 2, GroupsAt::Owners, true, isTurned, KeyOwners::All);
      Compare({1, 0, 0}, 1, GroupsAt::Owners, true, isTurned, KeyOwners::All);
    }
  }
}

}  // namespace
}  // namespace zolt
