/*
 * Checks the exported trie functions with a trie of three levels: a root with a total, customers
 * by name and their purchases by number. The fixture holds the parameters, in which a test may set
 * callbacks before Create, and Create must run before Add. Add puts in one customer with one
 * purchase, and Paths lists the purchases in trie order as texts, which tests compare after
 * changes. Further tests collect nodes into a list or queue and send a trie between two threads.
 */
#include <gmock/gmock.h>

#include <array>
#include <map>
#include <random>
#include <thread>

#include "exports/tries.h"
#include "tests/thread_grid.h"

namespace zolt {
namespace {

using testing::ElementsAre;

// Customers by name, and their purchases by number.
struct Customer {
  char name[4];
  std::int32_t units;
};
struct Bought {
  // The key must come first, since the fixture's key descriptions look for it directly behind the
  // node's head.
  double product;
  std::int32_t units;
};

// Data of the root.
struct Total {
  std::int32_t units;
};

template <typename Data>
Data& DataOf(qjTrieNode* node) {
  // A node's data starts kNodeHead bytes after the node. The caller must name the type that
  // belongs to the node's level.
  return *reinterpret_cast<Data*>(reinterpret_cast<char*>(node) + kNodeHead);
}

class ExportedTrie : public testing::Test {
 protected:
  ExportedTrie() {
    parameters.levels = 3;
    parameters.dataSizes = sizes.data();
    parameters.keys = keys.data();
  }
  ~ExportedTrie() override { ::qjTrieDestroy(trie, 0); }

  void Create() { ASSERT_NE(trie = ::qjTrieCreate(nullptr, &parameters, nullptr), nullptr); }
  qjTrieNode* Add(const char (&name)[4], double product, std::int32_t units, std::int32_t* isNew = nullptr) {
    Customer customer{{}, units};
    std::memcpy(customer.name, name, sizeof customer.name);
    const Bought bought{product, units};
    // The path leaves out the root. The units go into both the customer and the purchase, since
    // callbacks may use either.
    const std::array<const void*, 2> path{&customer, &bought};
    // Starts at 1, so that the check fails if the call doesn't set it.
    std::uint32_t status = 1;
    qjTrieNode* const added = ::qjTrieAdd2(trie, nullptr, path.data(), nullptr, 2, 1, &status, isNew);
    EXPECT_EQ(status, 0u);
    return added;
  }
  static std::vector<std::string> Paths(qjTrieInstance* of) {
    std::vector<std::string> paths;
    for (qjTrieNode* node = ::qjTrieFirstAtLevel(of, 2); node; node = ::qjTrieNextAtLevel(of, 2, node)) {
      paths.push_back(std::string(DataOf<Customer>(node->parent).name) + " " +
                      std::to_string(static_cast<int>(DataOf<Bought>(node).product)) + " " +
                      std::to_string(DataOf<Bought>(node).units));
    }
    return paths;
  }

  std::array<std::int32_t, 3> sizes{sizeof(Total), sizeof(Customer), sizeof(Bought)};
  // Each entry describes the keys of the next level: four bytes for names with their null, then
  // one double. The last level has no children.
  std::array<QJEAVLParms, 3> keys{QJEAVLParms{4, kNodeHead, QJEAVLParms::kBytes, 0, nullptr, nullptr},
                                  QJEAVLParms{1, kNodeHead, QJEAVLParms::kDoubles, 0, nullptr, nullptr},
                                  QJEAVLParms{}};
  qjTrieParms parameters{};
  qjTrieInstance* trie = nullptr;
};

TEST_F(ExportedTrie, SortsPathsByKey) {
  // Mode 0 adds the units of a customer to the total; any other takes them off.
  const auto addTotal = [](void* target, void* source, void*, std::int32_t mode) {
    static_cast<Total*>(target)->units += (mode == 0 ? 1 : -1) * static_cast<Customer*>(source)->units;
    return 0;
  };
  const auto addBought = [](void* target, void* source, void*, std::int32_t) {
    static_cast<Bought*>(target)->units += static_cast<Bought*>(source)->units;
    return 0;
  };
  const std::array<qjTrieUpdateDataCB, 3> update{nullptr, addTotal, nullptr},
      merge{nullptr, nullptr, addBought};
  parameters.update = update.data();
  EXPECT_EQ(::qjTrieCreate(nullptr, &parameters, nullptr), nullptr);  // the options exclude each other
  // With update functions alone no trie was created. With merge functions too, the same parameters
  // are accepted.
  parameters.merge = merge.data();
  Create();
  std::int32_t isNew = 0;
  qjTrieNode* const first = Add("Eve", 10, 1, &isNew);
  EXPECT_EQ(isNew, 1);
  // The path exists, so its node is returned and addBought makes its units 1 + 2 = 3.
  EXPECT_EQ(Add("Eve", 10, 2, &isNew), first);
  EXPECT_EQ(isNew, 0);
  for (const double product : {9.0, -1.0}) Add("Ann", product, 1);
  Add("Eve", 2, 5);
  Add("Bob", 7, 1);
  EXPECT_THAT(Paths(trie), ElementsAre("Ann -1 1", "Ann 9 1", "Bob 7 1", "Eve 2 5", "Eve 10 3"));
  // Each call of Add counts, also the one that repeated a path: 1 + 2 + 1 + 1 + 5 + 1 = 11.
  EXPECT_EQ(DataOf<Total>(::qjTrieFirst(trie)).units, 11);
  EXPECT_EQ(*static_cast<double*>(::qjTrieNodeKey(trie, first)), 10);
  EXPECT_EQ(::qjTrieNodeKey(trie, ::qjTrieFirst(trie)), nullptr);
  int nodes = 0;
  // A null node starts the walk at either end. Both directions must meet the same number of nodes.
  for (qjTrieNode* node = nullptr; (node = ::qjTrieNext(trie, node)) != nullptr;) ++nodes;
  for (qjTrieNode* node = nullptr; (node = ::qjTriePrev(trie, node)) != nullptr;) --nodes;
  EXPECT_EQ(nodes, 0);

  const double ten = 10;
  const std::array<const void*, 2> eve{"Eve", &ten}, none{"Zoe", &ten};
  EXPECT_EQ(::qjTrieFind(trie, nullptr, eve.data(), 2), first);
  EXPECT_EQ(::qjTrieFind(trie, first->parent, eve.data() + 1, 1), first);
  EXPECT_EQ(::qjTrieFind(trie, nullptr, none.data(), 2), nullptr);
  EXPECT_EQ(::qjTrieRemove(trie, nullptr, none.data(), 1), 0);
  // Eve's customer data kept the 1 unit of her first path, since level 1 has no merge function.
  // Removing her therefore takes 1 from the 11, not the 8 of her purchases.
  EXPECT_EQ(::qjTrieRemove(trie, nullptr, eve.data(), 1), 1);
  EXPECT_EQ(DataOf<Total>(::qjTrieFirst(trie)).units, 10);  // without the amount of the removed path
  EXPECT_THAT(Paths(trie), ElementsAre("Ann -1 1", "Ann 9 1", "Bob 7 1"));
  EXPECT_EQ(::qjTrieNumNodesAtLevel(trie, 1), 2);
  EXPECT_EQ(::qjTrieNumNodesAtLevel(trie, 3), -1);
}

TEST_F(ExportedTrie, IsMergedCopiedAndPruned) {
  Create();
  Add("Ann", 1, 1);
  Add("Bob", 1, 1);
  qjTrieInstance* const other = ::qjTrieCreate(nullptr, &parameters, nullptr);
  EXPECT_EQ(::qjTrieCopy(other, trie, 1), 0u);
  EXPECT_EQ(Paths(other), Paths(trie));
  Add("Ann", 2, 1);
  Add("Cat", 3, 1);
  EXPECT_EQ(::qjTrieMerge(other, trie, 0), other);
  EXPECT_THAT(Paths(other), ElementsAre("Ann 1 1", "Ann 2 1", "Bob 1 1", "Cat 3 1"));

  const auto pool = CreateHostHandle()->CreatePool("list");
  qjTrieNode** list = nullptr;
  std::int64_t count = 0;
  EXPECT_EQ(::qjTrieCollectLevelToList(other, 2, pool.get(), &list, &count, 1), 0u);
  ASSERT_EQ(count, 4);
  // The list was collected in reverse order, so Cat's purchase comes first.
  EXPECT_EQ(DataOf<Bought>(list[0]).product, 3);
  EXPECT_EQ(list[3]->position, 3);

  // Here the last three of four purchases stay, and the next call keeps the first of these. Bob
  // and Cat then have none left and disappear as well.
  EXPECT_EQ(::qjTriePruneLevel(other, 2, 1, 3, 0), 0u);
  EXPECT_THAT(Paths(other), ElementsAre("Ann 2 1", "Bob 1 1", "Cat 3 1"));
  EXPECT_EQ(::qjTriePruneLevel(other, 2, 0, 1, 1), 0u);
  EXPECT_THAT(Paths(other), ElementsAre("Ann 2 1"));
  EXPECT_EQ(::qjTrieNumNodesAtLevel(other, 1), 1);
  EXPECT_EQ(::qjTriePruneLevel(other, 5, 0, 1, 1), 0x84BFC869u);
  EXPECT_EQ(::qjTriePruneLevel(other, 0, 0, 0, 0), 0u);
  EXPECT_EQ(::qjTrieLast(other), ::qjTrieFirst(other));
  ::qjTrieDestroy(other, 0);
}

TEST_F(ExportedTrie, ReturnsNodesInAQueue) {
  Create();
  for (const double product : {3.0, 1.0}) Add("Bob", product, 1);
  Add("Ann", 2, 1);
  QJQueue* queue = nullptr;
  const auto drain = [&] {
    std::vector<double> products;
    while (void* const node = queue->Dequeue()) {
      products.push_back(DataOf<Bought>(static_cast<qjTrieNode*>(node)).product);
    }
    return products;
  };
  EXPECT_EQ(::qjTrieCollectLevelToQueue(trie, 2, &queue, 0), 0u);
  ASSERT_NE(queue, nullptr);
  const std::unique_ptr<QJQueue> owned(queue);
  EXPECT_THAT(drain(), ElementsAre(2, 1, 3));
  queue->Enqueue(&parameters);  // left over from an earlier use
  // The leftover must be dropped, or drain would take it for a node. The queue itself is reused,
  // so owned stays its owner.
  EXPECT_EQ(::qjTrieCollectLevelToQueue(trie, 2, &queue, 1), 0u);
  EXPECT_EQ(queue, owned.get());
  EXPECT_THAT(drain(), ElementsAre(3, 1, 2));
  EXPECT_EQ(::qjTrieCollectLevelToQueue(trie, 0, &queue, 0), 0u);
  EXPECT_EQ(queue->QueueCount(), 1u);
  EXPECT_EQ(queue->Dequeue(), ::qjTrieFirst(trie));
  EXPECT_EQ(::qjTrieCollectLevelToQueue(nullptr, 0, &queue, 0), 0x84BFC869u);
}

TEST_F(ExportedTrie, CanBeSentToAnotherProcess) {
  Create();
  Add("Bob", 2, 1);
  Add("Bob", 1, 4);
  Add("Ann", 5, 1);
  qjTrieInstance* const there = ::qjTrieCreate(nullptr, &parameters, nullptr);
  const auto group = std::make_shared<ThreadCommunicator::Shared>(2);
  ThreadGrid mine(group, 0), theirs(group, 1);
  // Receives twice: the second call must end with an error when the sender is given a null trie,
  // instead of waiting forever.
  std::jthread receiver([&] {
    EXPECT_EQ(::qjTrieRecv(there, 0, &theirs.World()), 0u);
    EXPECT_EQ(::qjTrieRecv(there, 0, &theirs.World()), 0x803FC009u);
  });
  EXPECT_EQ(::qjTrieSend(trie, 1, &mine.World()), 0u);
  EXPECT_EQ(::qjTrieSend(nullptr, 1, &mine.World()), 0x84BFC869u);
  // The group has only the ranks 0 and 1.
  EXPECT_EQ(::qjTrieSend(trie, 2, &mine.World()), 0x84BFC869u);
  receiver.join();
  EXPECT_EQ(Paths(there), Paths(trie));
  ::qjTrieDestroy(there, 0);
}

}  // namespace
}  // namespace zolt
