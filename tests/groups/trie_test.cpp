#include "groups/trie.h"

#include <gmock/gmock.h>

#include <map>
#include <random>
#include <thread>

#include "scan/merge_objects.h"
#include "tests/thread_grid.h"

namespace zolt {
namespace {

using testing::ElementsAre;

// Data of a node.
struct Count {
  std::int64_t rows = 0;
  void Merge(const Count& other) { rows += other.rows; }
};
using Key = std::int32_t;
using Path = std::vector<Key>;
using Counts = std::map<Path, std::int64_t>;  // by path

template <typename Payload, typename Key>
std::vector<Key> PathOf(const Trie<Payload, Key>& trie, TrieNode node) {
  std::vector<Key> path(node.level);
  for (; node.level > 0; node = trie.Parent(node)) path[node.level - 1] = trie.KeyOf(node);
  return path;
}

template <typename Trie>
std::vector<TrieNode> NodesOf(const Trie& trie) {
  std::vector<TrieNode> nodes;
  for (std::uint32_t level = 0; level <= trie.Depth(); ++level) {
    for (std::uint32_t i = 0; i < trie.Size(level); ++i) nodes.push_back({level, i});
  }
  return nodes;
}

Counts CountsOf(const Trie<Count, Key>& trie) {
  Counts counts;
  for (const TrieNode node : NodesOf(trie)) counts[PathOf(trie, node)] = trie[node].rows;
  return counts;
}

// Adds paths of one to four keys, below existing or new nodes.
void AddRandomly(std::mt19937& random, int count, Trie<Count, Key>& trie, Counts& counts) {
  for (int i = 0; i < count; ++i) {
    TrieNode node = kTrieRoot;
    Path path;
    for (auto length = random() % 5; path.size() < length;) {
      path.push_back(static_cast<Key>(random() % 7) - 3);
      node = trie.Add(node, path.back());
      counts[path];
    }
    ++trie[node].rows;
    ++counts[path];
  }
}

TEST(Trie, IsAMapOfPaths) {
  std::mt19937 random(1);
  Trie<Count, Key> trie;
  Counts counts{{{}, 0}};
  for (int round = 0; round < 60; ++round) {
    AddRandomly(random, 100, trie, counts);
    Trie<Count, Key> other;
    Counts others{{{}, 0}};
    AddRandomly(random, static_cast<int>(random() % 100), other, others);
    for (const auto& [path, rows] : others) counts[path] += rows;
    if (round % 2) {
      trie.Merge(other);
    } else {
      std::vector<std::byte> bytes;
      other.Save(bytes);
      ASSERT_TRUE(trie.Merge(bytes).Ok());
    }
    ASSERT_EQ(CountsOf(trie), counts);

    const std::size_t level = 1 + random() % 4;
    const unsigned divisor = 2 + static_cast<unsigned>(random() % 9);
    const auto mustRemain = [&](const Path& path) {
      return (static_cast<unsigned>(path.back()) + path.size()) % divisor > 0;
    };
    trie.KeepIf(level, [&](std::uint32_t i) {
      return mustRemain(PathOf(trie, {static_cast<std::uint32_t>(level), i}));
    });
    std::erase_if(counts, [&](const auto& node) {
      return node.first.size() >= level &&
             !mustRemain(Path(node.first.begin(), node.first.begin() + static_cast<std::ptrdiff_t>(level)));
    });
    ASSERT_EQ(CountsOf(trie), counts);

    const Trie<Count, Key> copy = trie;
    trie.Sort();
    ASSERT_EQ(CountsOf(copy), counts);
    std::vector<Path> paths;
    std::size_t children = 0;
    for (const TrieNode node : NodesOf(trie)) {
      paths.push_back(PathOf(trie, node));
      if (node != kTrieRoot) {
        ASSERT_EQ(trie.Find(trie.Parent(node), trie.KeyOf(node)), node);
      }
      for (auto [child, end] = trie.Children(node); child < end; ++child, ++children) {
        ASSERT_EQ(trie.Parent({node.level + 1, child}), node);
      }
    }
    ASSERT_TRUE(std::ranges::is_sorted(paths, [](const Path& a, const Path& b) {
      return a.size() != b.size() ? a.size() < b.size() : a < b;
    }));
    ASSERT_EQ(paths.size(), counts.size());
    ASSERT_EQ(children, counts.size() - 1);
  }
  EXPECT_GT(counts.size(), 500u);
  EXPECT_EQ(trie.Find(kTrieRoot, 99), std::nullopt);
  EXPECT_EQ(trie.Find({static_cast<std::uint32_t>(trie.Depth()), 0}, 0), std::nullopt);
}

// Itemsets with a weight, and marks that are combined when paths are merged.
struct ItemSet {
  double weight = 0;
  std::uint8_t marks = 0;  // any bit pattern is valid
  std::vector<int> rows{};

  void Merge(const ItemSet& other) {
    weight += other.weight;
    marks |= other.marks;
    rows.insert(rows.end(), other.rows.begin(), other.rows.end());
  }
  void Save(std::vector<std::byte>& bytes) const {
    Append(bytes, weight);
    Append(bytes, marks);
    Append(bytes, rows);
  }
  Status Merge(std::span<const std::byte> bytes) {
    ItemSet other;
    const bool isWhole =
        TakeValue(bytes, other.weight) && TakeValue(bytes, other.marks) && TakeValue(bytes, other.rows);
    Merge(other);
    return isWhole ? Status() : ZOLT_E_INVALID_OPTION;
  }
};

TEST(Trie, DropsParentsWithTheirLastChildOnly) {
  // 1-1, 1-2, 2-1, 3 without children, 4-1-1
  const auto make = [] {
    Trie<Count, std::uint64_t> trie;
    for (const std::uint64_t key : {4, 3, 2, 1}) (void)trie.Add(kTrieRoot, key);
    for (const auto& [a, b] : {std::pair(4u, 1u), {2u, 1u}, {1u, 2u}, {1u, 1u}}) {
      (void)trie.Add(*trie.Find(kTrieRoot, a), b);
    }
    (void)trie.Add(*trie.Find(*trie.Find(kTrieRoot, 4), 1), 1);
    trie.Sort();
    return trie;
  };
  using Parents = Trie<Count, std::uint64_t>::Parents;
  const auto pathsLeft = [&](std::uint32_t most, Parents parents) {
    auto trie = make();
    trie.KeepIf(
        2, [=](std::uint32_t i) { return i < most; }, parents);
    std::vector<std::vector<std::uint64_t>> paths;
    for (const TrieNode node : NodesOf(trie)) paths.push_back(PathOf(trie, node));
    return paths;
  };
  using Paths = std::vector<std::vector<std::uint64_t>>;
  EXPECT_EQ(pathsLeft(2, Parents::GoWithTheLast), (Paths{{}, {1}, {3}, {1, 1}, {1, 2}}));
  EXPECT_EQ(pathsLeft(1, Parents::Stay), (Paths{{}, {1}, {2}, {3}, {4}, {1, 1}}));
  EXPECT_EQ(pathsLeft(0, Parents::GoWithTheLast), (Paths{{}, {3}}));
}

TEST(Trie, HasNoLevelsWithoutNodes) {
  Trie<Count, Key> trie;
  trie.Add(1, {}, {});  // a batch without selected rows
  EXPECT_EQ(trie.Depth(), 0u);
  std::vector<std::byte> bytes;
  trie.Save(bytes);
  EXPECT_TRUE(trie.Merge(bytes).Ok());

  trie[kTrieRoot].rows = 3;
  (void)trie.Add(trie.Add(kTrieRoot, 1), 2);
  trie.KeepIf(0, [](std::uint32_t) { return true; });
  EXPECT_EQ(trie.Depth(), 2u);
  trie.KeepIf(0, [](std::uint32_t) { return false; });
  EXPECT_EQ(CountsOf(trie), (Counts{{{}, 3}}));
}

// Each thread numbers its texts separately.
TEST(Trie, MergesTriesWithOtherKeyNumbers) {
  Trie<ItemSet> mine, theirs;
  mine[mine.Add(mine.Add(kTrieRoot, 0), 1)] = {1, 1, {1}};
  theirs[theirs.Add(theirs.Add(kTrieRoot, 5), 7)] = {2, 0, {2}};
  theirs[theirs.Add(kTrieRoot, 6)] = {4, 1, {4}};
  mine.Merge(theirs, [](std::size_t level, std::uint32_t key) { return key - (level == 1 ? 5 : 6); });
  const ItemSet& both = mine[*mine.Find(*mine.Find(kTrieRoot, 0), 1)];
  EXPECT_EQ(both.weight, 3);
  EXPECT_TRUE(both.marks);
  EXPECT_THAT(both.rows, ElementsAre(1, 2));
  EXPECT_EQ(mine[*mine.Find(kTrieRoot, 1)].weight, 4);
}

// Some tries have paths, some are empty; in the end all contain the paths of all processes.
TEST(Trie, IsMergedAndSharedByProcesses) {
  constexpr int kMembers = 5;
  std::mt19937 random(2);
  std::vector<Trie<Count, Key>> tries(kMembers);
  Counts all{{{}, 0}};
  for (const std::size_t member : {0, 2, 3}) AddRandomly(random, 300, tries[member], all);
  const auto group = std::make_shared<ThreadCommunicator::Shared>(kMembers);
  std::vector<std::jthread> members;
  for (int rank = 0; rank < kMembers; ++rank) {
    members.emplace_back([&, rank] {
      ThreadCommunicator grid(group, rank);
      Trie<Count, Key>& trie = tries[static_cast<std::size_t>(rank)];
      EXPECT_TRUE(MergeObjects(grid, trie).Ok());
      if (rank < kMembers - 1) trie = {};
      EXPECT_TRUE(BroadcastObject(grid, trie).Ok());
      EXPECT_EQ(CountsOf(trie), all);
    });
  }
}

TEST(Trie, RefusesInvalidBytes) {
  Trie<ItemSet> trie;
  trie[trie.Add(trie.Add(kTrieRoot, 1), 2)] = {1, 1, {1, 2, 3}};
  std::vector<std::byte> bytes;
  trie.Save(bytes);
  for (std::size_t length = 0; length < bytes.size(); ++length) {
    const Status status = Trie<ItemSet>().Merge(std::span(bytes).first(length));
    const bool isWhole = status.Ok();  // the end of a level is also a valid end
    EXPECT_TRUE(isWhole || status == ZOLT_E_INVALID_OPTION) << length;
  }
  std::mt19937 random(3);
  for (int i = 0; i < 2000; ++i) {
    std::vector<std::byte> others = bytes;
    others[random() % others.size()] = static_cast<std::byte>(random());
    Trie<ItemSet> broken;
    if (broken.Merge(others).Ok()) broken.Sort();
  }
}

}  // namespace
}  // namespace zolt
