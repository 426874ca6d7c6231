/*
 * Keeps a tree of data blocks for other modules, with a block size, key type and optional
 * callbacks for each level. A level's map turns key bytes into numbers, and the inner trie links
 * only these numbers. Nodes live in blocks of their own, so pointers to them stay valid when the
 * trie is sorted. Adding leaves the order open; functions that walk in order sort first and
 * renumber the nodes. Removal marks nodes with Detach and drops them with Sweep. Save and Load
 * carry the content to another trie with matching levels, also in another process.
 */
#include "exports/tries.h"

#include <cstdlib>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <new>
#include <string>
#include <vector>

#include "exports/arguments.h"
#include "groups/serialization.h"
#include "groups/trie.h"
#include "host/api/missing.h"
#include "request/request.h"

using namespace zolt;

namespace zolt::tries {

// Payload of the trie: owns the node that other modules see.
struct HeldNode {
  // Shared so that Sort can build a second trie from the same nodes; Merge therefore takes over
  // the pointer and combines no data.
  std::shared_ptr<qjTrieNode> node;
  void Merge(const HeldNode& other) { node = other.node; }
};

// Node and data are one allocation, with the data directly behind the head. Key offsets, however,
// count from the start of the node.
char* DataOf(qjTrieNode* node) { return reinterpret_cast<char*>(node) + kNodeHead; }

// Compares the keys of a level, which are bytes, integers or doubles.
struct KeyOrder {
  QJEAVLParms keys;

  std::size_t ElementSize() const {
    return keys.keyType == QJEAVLParms::kDoubles ? 8 : keys.keyType == QJEAVLParms::kIntegers ? 4 : 1;
  }
  std::size_t Length() const { return static_cast<std::size_t>(keys.keyCount) * ElementSize(); }
  bool IsPossible(std::int32_t dataSize) const {
    const bool isKnown = keys.keyType == QJEAVLParms::kBytes || keys.keyType == QJEAVLParms::kDoubles ||
                         keys.keyType == QJEAVLParms::kIntegers;
    // The sign checks come before the conversions to unsigned sizes. Two doubles at the offset
    // `kNodeHead` + 8 need 8 + 16 = 24 bytes of data, so a level with 16 is refused.
    return isKnown && keys.keyCount > 0 && keys.keyOffset >= kNodeHead &&
           static_cast<std::size_t>(keys.keyOffset - kNodeHead) + Length() <=
               static_cast<std::size_t>(dataSize);
  }

  template <typename Element>
  static Element At(const std::string& key, std::size_t place) {
    Element element;
    std::memcpy(&element, key.data() + place, sizeof element);
    return element;
  }
  bool operator()(const std::string& a, const std::string& b) const {
    // Strings compare their bytes as unsigned values. Numbers can't be compared like that: on a
    // little-endian machine 256 starts with a zero byte and would come before 1.
    if (keys.keyType == QJEAVLParms::kBytes) return a < b;
    for (std::size_t place = 0; place < a.size(); place += ElementSize()) {
      const bool areDoubles = keys.keyType == QJEAVLParms::kDoubles;
      const int order = areDoubles ? CompareNumbers(At<double>(a, place), At<double>(b, place))
                                   : CompareNumbers(At<std::int32_t>(a, place), At<std::int32_t>(b, place));
      if (order != 0) return order < 0;
    }
    return false;
  }
};

// Properties and keys of a level.
struct Level {
  std::size_t dataSize;
  KeyOrder order;  // without keys for the root
  std::string extra{};
  qjTrieUpdateDataCB update = nullptr, merge = nullptr;
  // Must follow `order`, from which it copies its comparison. Numbers are given in the order of
  // insertion, without gaps, until Sort replaces them by the order of the keys.
  std::map<std::string, std::uint32_t, KeyOrder> keys{order};  // numbers of the keys
};

}  // namespace zolt::tries

using namespace zolt::tries;

// The trie stores key numbers, which are in the order of the keys after sorting.
struct qjTrieInstance {
  // The mutex is recursive because exported functions call each other while they hold it, as
  // qjTrieRemove calls qjTrieFind. For a trie of one thread the returned lock is empty.
  std::unique_lock<std::recursive_mutex> Lock() {
    return isShared ? std::unique_lock(lock) : std::unique_lock<std::recursive_mutex>();
  }

  bool IsLevel(std::int32_t level) const { return level >= 0 && level < std::ssize(levels); }
  qjTrieNode* Root() { return trie[kTrieRoot].node.get(); }
  qjTrieNode* At(std::int32_t level, std::int64_t number) {
    if (!IsLevel(level) || number < 0 || number >= trie.Size(static_cast<std::size_t>(level))) return nullptr;
    return trie[{static_cast<std::uint32_t>(level), static_cast<std::uint32_t>(number)}].node.get();
  }
  // Uses the node's stored number, so Renumber has to run after a step that moves nodes within
  // their level.
  static TrieNode PlaceOf(const qjTrieNode& node) {
    return {static_cast<std::uint32_t>(node.level), static_cast<std::uint32_t>(node.number)};
  }
  Level& LevelOf(const qjTrieNode& node) { return levels[static_cast<std::size_t>(node.level)]; }
  const QJEAVLParms& KeysAt(std::int32_t level) const {
    return levels[static_cast<std::size_t>(level)].order.keys;
  }

  std::shared_ptr<qjTrieNode> NewNode(qjTrieNode* parent, const void* data, std::size_t length) {
    const std::int32_t level = parent ? parent->level + 1 : 0;
    const std::size_t size = levels[static_cast<std::size_t>(level)].dataSize;
    // Zeroed memory matters: data shorter than the block leave zeros behind them, and the count of
    // children starts at 0. The deleter must be `free` to match `calloc`.
    auto* const made = static_cast<qjTrieNode*>(std::calloc(1, kNodeHead + size));
    if (!made) throw std::bad_alloc();
    std::shared_ptr<qjTrieNode> node(made, std::free);
    made->trie = this;
    made->parent = parent;
    made->level = level;
    made->weight = 1;
    made->mark = parent != nullptr;
    if (data) std::memcpy(DataOf(made), data, std::min(length, size));
    return node;
  }

  // Moves from a node to its child with the key of the data, which is added if necessary.
  Status Add(qjTrieNode*& node, const void* data, double weight, bool update, bool& isNew) {
    if (!IsLevel(node->level + 1)) return ZOLT_E_INVALID_ARGUMENT;
    Level& level = levels[static_cast<std::size_t>(node->level) + 1];
    // A complete node is made before it is known whether the key exists, because callbacks and key
    // need the block in its final layout. If the child exists, this one is freed on return.
    const std::shared_ptr<qjTrieNode> made = NewNode(node, data, level.dataSize);
    made->weight = weight;
    // Runs only for the step from the root, also if the key exists already. A result other than 0
    // refuses the data before key and child are stored.
    if (update && node == Root() && level.update &&
        level.update(DataOf(node), DataOf(made.get()), nullptr, 0)) {
      return QJ_E_SERVICE_REFUSED;
    }
    const auto* const key = reinterpret_cast<const char*>(made.get()) + level.order.keys.keyOffset;
    // With three known keys a new one gets the number 3; a known key keeps its own. Sort uses
    // these numbers as indices, so they must stay dense.
    const auto next = static_cast<std::uint32_t>(level.keys.size());
    const std::uint32_t number = level.keys.try_emplace({key, level.order.Length()}, next).first->second;
    const TrieNode place = trie.Add(PlaceOf(*node), number);
    // An empty pointer means that the trie has just made the place. Otherwise the existing node
    // stays, with its weight, and only the merge callback may change its data.
    std::shared_ptr<qjTrieNode>& there = trie[place].node;
    isNew = !there;
    if (isNew) {
      there = made;
      made->number = static_cast<std::int32_t>(place.number);
      ++node->children;
      isSorted = false;
    } else if (update && level.merge &&
               level.merge(DataOf(there.get()), DataOf(made.get()),
                           level.extra.empty() ? nullptr : level.extra.data(), 0)) {
      return QJ_E_SERVICE_REFUSED;
    }
    node = there.get();
    return {};
  }

  // `wanted` points to the key itself, while Add takes a whole data block. A key known on the
  // level may belong to another parent or to a removed node, so the second search is needed as
  // well.
  qjTrieNode* Find(qjTrieNode* node, const void* wanted) const {
    if (!IsLevel(node->level + 1)) return nullptr;
    const Level& level = levels[static_cast<std::size_t>(node->level) + 1];
    const auto key = level.keys.find({static_cast<const char*>(wanted), level.order.Length()});
    if (key == level.keys.end()) return nullptr;
    const auto found = trie.Find(PlaceOf(*node), key->second);
    return found ? trie[*found].node.get() : nullptr;
  }

  void Sort() {
    if (isSorted) return;
    // For keys added as 30, 10, 20 with the numbers 0, 1, 2 the map yields 10, 20, 30, so `places`
    // becomes 2, 0, 1: the new number for each old one.
    std::vector<std::vector<std::uint32_t>> places;
    for (const Level& level : levels) {
      std::uint32_t next = 0;
      std::vector<std::uint32_t>& ofLevel = places.emplace_back(level.keys.size());
      for (const auto& [key, number] : level.keys) ofLevel[number] = next++;
    }
    Trie<HeldNode> sorted;
    sorted.Merge(trie, [&](std::uint32_t level, std::uint32_t key) { return places[level][key]; });
    sorted.Sort();
    trie = std::move(sorted);
    // The maps change only after the merge, which still needs the old numbers as indices.
    for (Level& level : levels) {
      std::uint32_t next = 0;
      for (auto& [key, number] : level.keys) number = next++;
    }
    Renumber();
    isSorted = true;
  }
  void Renumber() {
    for (std::int32_t level = 0; level < std::ssize(levels); ++level) {
      for (std::int32_t i = 0; qjTrieNode* const node = At(level, i); ++i) node->number = i;
    }
  }

  // Removes a node from the counts of its ancestors. Sweep frees it.
  void Detach(qjTrieNode* node) {
    // The callback of the removed node's level runs for every ancestor up to the root, with 1 as
    // the last argument; Add passes 0.
    const qjTrieUpdateDataCB update = LevelOf(*node).update;
    for (qjTrieNode* above = node->parent; above && update; above = above->parent) {
      (void)update(DataOf(above), DataOf(node), nullptr, 1);  // the node is removed regardless of the result
    }
    // Needs a parent, so callers exclude the root. The number -1 is the mark that Sweep looks for.
    --node->parent->children;
    node->number = -1;
  }
  void Sweep() {
    // Level 0 is left out, so the root stays. Keys remain in their maps, which keeps the numbers
    // of the other keys valid.
    for (std::uint32_t level = 1; level <= trie.Depth(); ++level) {
      trie.KeepIf(level, [&](std::uint32_t i) { return trie[{level, i}].node->number >= 0; });
    }
    Renumber();
  }
  void Clear() {
    // Held here because the assignment below drops the old trie's reference. The root keeps its
    // address and data, so pointers to it stay valid.
    const std::shared_ptr<qjTrieNode> root = trie[kTrieRoot].node;
    root->children = 0;
    trie = {};
    trie[kTrieRoot].node = root;
    for (Level& level : levels) level.keys.clear();
    isSorted = true;
  }

  std::vector<std::byte> Save() {
    std::vector<std::byte> bytes;
    // Levels go from the root down, so parents come before their children. They are stored as
    // numbers in the level above, since addresses mean nothing to another process. Key types and
    // key numbers aren't stored.
    for (std::int32_t level = 0; At(level, 0); ++level) {
      std::vector<std::int32_t> parents;
      std::vector<double> weights;
      std::vector<char> data;
      for (std::int32_t i = 0; qjTrieNode* const node = At(level, i); ++i) {
        parents.push_back(node->parent ? node->parent->number : 0);
        weights.push_back(node->weight);
        data.insert(data.end(), DataOf(node), DataOf(node) + LevelOf(*node).dataSize);
      }
      Append(bytes, parents);
      Append(bytes, weights);
      Append(bytes, data);
    }
    return bytes;
  }
  // Fills the trie from parents to children without callbacks. Only the root survives from the old
  // content; after a failure the nodes added so far remain.
  Status Load(std::span<const std::byte> bytes) {
    Clear();
    std::vector<qjTrieNode*> above;
    for (std::int32_t level = 0; !bytes.empty(); ++level) {
      std::vector<std::int32_t> parents;
      std::vector<double> weights;
      std::vector<char> data;
      const bool isWhole = TakeValue(bytes, parents) && TakeValue(bytes, weights) && TakeValue(bytes, data);
      const std::size_t size = IsLevel(level) ? levels[static_cast<std::size_t>(level)].dataSize : 0;
      if (!isWhole || !IsLevel(level) || data.size() != parents.size() * size ||
          weights.size() != parents.size())
        return ZOLT_E_INVALID_ARGUMENT;
      std::vector<qjTrieNode*> nodes;
      for (std::size_t i = 0; i < parents.size(); ++i) {
        const char* const its = data.data() + i * size;
        if (level == 0) {
          nodes.push_back(Root());
          std::memcpy(DataOf(Root()), its, size);
          continue;
        }
        // A negative number becomes a huge unsigned one, so a single comparison refuses both ends
        // of the range.
        const auto parent = static_cast<std::size_t>(parents[i]);
        if (parent >= above.size()) return ZOLT_E_INVALID_ARGUMENT;
        bool isNew;
        // The new entry starts as the parent, and Add moves it on to the child, so `nodes` ends up
        // with the children in their stored order, ready for the next level.
        RETURN_IF_FAILED(Add(nodes.emplace_back(above[parent]), its, weights[i], false, isNew));
      }
      above.swap(nodes);
    }
    return {};
  }

  std::recursive_mutex lock;
  bool isShared = true;
  char user[64]{};
  std::vector<Level> levels;
  Trie<HeldNode> trie;
  bool isSorted = true;
};

namespace {

bool IsPossible(const qjTrieParms* parameters) {
  if (!parameters || !parameters->dataSizes || !parameters->keys || parameters->levels < 1) return false;
  if (!parameters->update != !parameters->merge) return false;
  for (std::int32_t i = 0; i < parameters->levels; ++i) {
    if (parameters->dataSizes[i] < 0) return false;
    if (i > 0 && !KeyOrder{parameters->keys[i - 1]}.IsPossible(parameters->dataSizes[i])) return false;
  }
  return true;
}

std::unique_ptr<qjTrieInstance> Make(const qjTrieParms& parameters, const void* userBlock) {
  auto made = std::make_unique<qjTrieInstance>();
  // The flag of the first key decides for the whole trie, so `keys` needs an element even if there
  // is only the root.
  made->isShared = !(parameters.keys[0].flags & QJEAVLParms::kOneThread);
  if (userBlock) std::memcpy(made->user, userBlock, sizeof made->user);
  for (std::int32_t i = 0; i < parameters.levels; ++i) {
    const KeyOrder order{i > 0 ? parameters.keys[i - 1] : QJEAVLParms{}};
    Level& level = made->levels.emplace_back(
        Level{.dataSize = static_cast<std::size_t>(parameters.dataSizes[i]), .order = order});
    if (parameters.update) level.update = parameters.update[i];
    if (parameters.merge) level.merge = parameters.merge[i];
    if (parameters.extraSizes && parameters.extraSizes[i] > 0) {
      level.extra.assign(static_cast<const char*>(parameters.extraBlocks[i]),
                         static_cast<std::size_t>(parameters.extraSizes[i]));
    }
  }
  const auto length = static_cast<std::size_t>(std::max(parameters.rootLength, 0));
  made->trie[kTrieRoot].node = made->NewNode(nullptr, length > 0 ? parameters.rootData : nullptr, length);
  return made;
}

// Runs a step while the trie is locked and sorted. Returns null if there is no trie or no memory.
template <typename Step>
qjTrieNode* FindLocked(qjTrieInstance* trie, Step step) {
  qjTrieNode* found = nullptr;
  (void)Attempt([&] {
    if (!trie) return Status();
    const auto lock = trie->Lock();
    // The step must read node numbers itself, since sorting may change them. The node is returned
    // after the lock has ended, so no other thread may remove it while the caller uses it.
    trie->Sort();
    found = step(*trie);
    return Status();
  });
  return found;
}

}  // namespace

qjTrieInstance* qjTrieCreate(RequestContext* ccx, const qjTrieParms* parameters, const void* userBlock) {
  std::unique_ptr<qjTrieInstance> made;
  const Status status = Attempt([&] {
    if (!IsPossible(parameters)) return ZOLT_E_INVALID_ARGUMENT;
    made = Make(*parameters, userBlock);
    return Status();
  });
  if (status.Failed() && ccx && !ccx->journal->HasMessages())
    (void)ccx->journal->Report(StatusLevel::Error, status);
  return status.Ok() ? made.release() : nullptr;
}

std::uint32_t qjTrieDestroy(qjTrieInstance* trie, std::uint32_t) {
  delete trie;
  return 0;
}

std::uint32_t qjTrieCopy(qjTrieInstance* target, qjTrieInstance* source, std::int8_t keepSource) {
  if (!target || !source) return ZOLT_E_INVALID_ARGUMENT.Code();
  const Status status = Attempt([&] {
    const auto mine = target->Lock(), its = source->Lock();
    return target->Load(source->Save());
  });
  // Outside the step, because the locks in it belong to mutexes inside the two tries and must be
  // released before a deletion.
  if (status.Ok() && !keepSource) delete source;
  return status.Code();
}

qjTrieNode* qjTrieAdd(qjTrieInstance* trie, qjTrieNode* start, const void* const* data, const double* weights,
                      std::int32_t count, std::int8_t update, std::uint32_t* status) {
  return qjTrieAdd2(trie, start, data, weights, count, update, status, nullptr);
}

qjTrieNode* qjTrieAdd2(qjTrieInstance* trie, qjTrieNode* start, const void* const* data,
                       const double* weights, std::int32_t count, std::int8_t update, std::uint32_t* status,
                       std::int32_t* isNew) {
  qjTrieNode* node = start;
  bool isLastNew = false;
  const Status outcome = Attempt([&]() -> Status {
    if (!trie || (start && start->trie != trie)) return ZOLT_E_INVALID_ARGUMENT;
    const auto lock = trie->Lock();
    if (!node) node = trie->Root();
    for (std::int32_t i = 0; i < count; ++i) {
      // Nodes added before a failure stay in the trie, although the result is null. `isLastNew`
      // ends up describing only the last step.
      RETURN_IF_FAILED(trie->Add(node, data[i], weights ? weights[i] : 1, update != 0, isLastNew));
    }
    return {};
  });
  Store(status, outcome.Code());
  Store(isNew, std::int32_t{isLastNew});
  return outcome.Ok() ? node : nullptr;
}

qjTrieNode* qjTrieFind(qjTrieInstance* trie, qjTrieNode* start, const void* const* keys, std::int32_t count) {
  qjTrieNode* node = nullptr;
  (void)Attempt([&] {
    if (!trie || (start && start->trie != trie)) return Status();
    const auto lock = trie->Lock();
    node = start ? start : trie->Root();
    for (std::int32_t i = 0; node && i < count; ++i) node = trie->Find(node, keys[i]);
    return Status();
  });
  return node;
}

std::int32_t qjTrieRemove(qjTrieInstance* trie, qjTrieNode* start, const void* const* keys,
                          std::int32_t count) {
  if (!trie) return 0;
  bool isRoot = false;
  const Status status = Attempt([&]() -> Status {
    const auto lock = trie->Lock();
    qjTrieNode* const node = qjTrieFind(trie, start, keys, count);
    isRoot = node && !node->parent;
    if (!node || isRoot) return ZOLT_E_INVALID_ARGUMENT;
    trie->Detach(node);
    trie->Sweep();
    return {};
  });
  // A path that ends at the root deletes the whole trie, once the lock is released. The result is
  // still 0, and the caller's pointer is no longer valid.
  if (isRoot) delete trie;
  return status.Ok();
}

qjTrieInstance* qjTrieMerge(qjTrieInstance* target, qjTrieInstance* source, std::int8_t update) {
  if (!target || !source) return target;
  const Status status = Attempt([&]() -> Status {
    const auto mine = target->Lock(), its = source->Lock();
    if (target->levels.size() != source->levels.size()) return ZOLT_E_INVALID_ARGUMENT;
    for (qjTrieNode* node = qjTrieFirst(source); node; node = qjTrieNext(source, node)) {
      // Leaves are enough, as adding a path creates its missing ancestors, which get the leaf's
      // weight.
      if (node->children > 0 || !node->parent) continue;
      std::vector<const void*> path(static_cast<std::size_t>(node->level));
      const std::vector<double> weights(path.size(), node->weight);
      // Fills the path from the back: for a leaf on level 3 its data go to index 2, those of its
      // ancestors to 1 and 0. The root is left out.
      qjTrieNode* above = node;
      for (auto data = path.rbegin(); data != path.rend(); ++data, above = above->parent)
        *data = DataOf(above);
      std::uint32_t added = 0;
      qjTrieAdd(target, nullptr, path.data(), weights.data(), node->level, update, &added);
      RETURN_IF_FAILED(Status(added));
    }
    return {};
  });
  if (status.Ok()) return target;
  // After a failure the target is gone, along with the partial merge; the source remains.
  delete target;
  return nullptr;
}

qjTrieNode* qjTrieFirst(qjTrieInstance* trie) { return qjTrieFirstAtLevel(trie, 0); }
qjTrieNode* qjTrieLast(qjTrieInstance* trie) {
  return FindLocked(trie, [](qjTrieInstance& self) {
    const std::size_t depth = self.trie.Depth();
    return self.At(static_cast<std::int32_t>(depth), std::int64_t{self.trie.Size(depth)} - 1);
  });
}
qjTrieNode* qjTrieNext(qjTrieInstance* trie, qjTrieNode* node) {
  if (!node) return qjTrieFirst(trie);
  // Walks level by level instead of by branch: behind the last node of a level comes the first of
  // the next one, and null after the deepest.
  qjTrieNode* const next = qjTrieNextAtLevel(trie, node->level, node);
  return next ? next : qjTrieFirstAtLevel(trie, node->level + 1);
}
qjTrieNode* qjTriePrev(qjTrieInstance* trie, qjTrieNode* node) {
  if (!node) return qjTrieLast(trie);
  qjTrieNode* const before = qjTriePrevAtLevel(trie, node->level, node);
  return before ? before : qjTrieLastAtLevel(trie, node->level - 1);
}

qjTrieNode* qjTrieFirstAtLevel(qjTrieInstance* trie, std::int32_t level) {
  return FindLocked(trie, [&](qjTrieInstance& self) { return self.At(level, 0); });
}
qjTrieNode* qjTrieLastAtLevel(qjTrieInstance* trie, std::int32_t level) {
  return FindLocked(
      trie, [&](qjTrieInstance& self) { return self.At(level, qjTrieNumNodesAtLevel(&self, level) - 1); });
}
qjTrieNode* qjTrieNextAtLevel(qjTrieInstance* trie, std::int32_t level, qjTrieNode* node) {
  return FindLocked(trie,
                    [&](qjTrieInstance& self) { return self.At(level, std::int64_t{node->number} + 1); });
}
qjTrieNode* qjTriePrevAtLevel(qjTrieInstance* trie, std::int32_t level, qjTrieNode* node) {
  return FindLocked(trie,
                    [&](qjTrieInstance& self) { return self.At(level, std::int64_t{node->number} - 1); });
}

std::int64_t qjTrieNumNodesAtLevel(qjTrieInstance* trie, std::int32_t level) {
  return trie && trie->IsLevel(level) ? std::int64_t{trie->trie.Size(static_cast<std::size_t>(level))} : -1;
}

std::uint32_t qjTrieCollectLevelToList(qjTrieInstance* trie, std::int32_t level, QJPool* pool,
                                       qjTrieNode*** list, std::int64_t* count, std::int8_t descending) {
  const Status status = Attempt([&] {
    Store(list, static_cast<qjTrieNode**>(nullptr));
    Store(count, std::int64_t{0});
    if (!trie) return ZOLT_E_INVALID_ARGUMENT;
    const auto lock = trie->Lock();
    trie->Sort();
    const std::int64_t nodes = std::max(qjTrieNumNodesAtLevel(trie, level), std::int64_t{0});
    // The array comes from the pool, while the nodes remain the trie's. Descending order starts at
    // the end: of 5 nodes, number 4 comes first.
    if (list && nodes > 0) {
      *list =
          static_cast<qjTrieNode**>(pool->allocate(static_cast<std::size_t>(nodes) * sizeof(qjTrieNode*)));
    }
    for (std::int64_t i = 0; list && i < nodes; ++i) {
      qjTrieNode* const node = trie->At(level, descending ? nodes - 1 - i : i);
      node->position = i;
      (*list)[i] = node;
    }
    Store(count, nodes);
    return Status();
  });
  return status.Code();
}

std::uint32_t qjTrieCollectLevelToQueue(qjTrieInstance* trie, std::int32_t level, QJQueue** queue,
                                        std::int8_t descending) {
  const Status status = Attempt([&] {
    if (!trie || !queue) return ZOLT_E_INVALID_ARGUMENT;
    const auto lock = trie->Lock();
    trie->Sort();
    // A given queue is emptied and used again. A new one is handed over only after it has been
    // filled, so a failure before that frees it.
    std::unique_ptr<QJQueue> made = *queue ? nullptr : CreateQueue();
    QJQueue& nodes = made ? *made : **queue;
    while (nodes.Dequeue()) continue;
    const std::int64_t count = qjTrieNumNodesAtLevel(trie, level);
    for (std::int64_t i = 0; i < count; ++i) nodes.Enqueue(trie->At(level, descending ? count - 1 - i : i));
    if (made) *queue = made.release();
    return Status();
  });
  return status.Code();
}

std::uint32_t qjTriePruneLevel(qjTrieInstance* trie, std::int32_t level, std::int8_t descending,
                               std::int64_t keep, std::int8_t removeEmptyParents) {
  if (!trie || level < 0 || level > std::ssize(trie->levels) || keep < 0)
    return ZOLT_E_INVALID_ARGUMENT.Code();
  const Status status = Attempt([&] {
    const auto lock = trie->Lock();
    if (keep == 0 && (level == 0 || removeEmptyParents)) return trie->Clear(), Status();
    trie->Sort();
    const std::int64_t nodes = level == 0 ? 0 : qjTrieNumNodesAtLevel(trie, level);
    std::vector<qjTrieNode*> removed;
    for (std::int64_t i = keep; i < nodes; ++i)
      removed.push_back(trie->At(level, descending ? nodes - 1 - i : i));
    for (qjTrieNode* node : removed) {
      trie->Detach(node);
      // Goes up as long as a parent has lost its last child, and stops below the root. If A has
      // two children, B has one and only the first node is kept, A still has a child, but B is
      // removed too.
      while (removeEmptyParents && node->parent->parent && node->parent->children == 0) {
        node = node->parent;
        trie->Detach(node);
      }
    }
    if (!removed.empty()) trie->Sweep();
    return Status();
  });
  return status.Code();
}

void* qjTrieNodeKey(qjTrieInstance* trie, qjTrieNode* node) {
  return qjTrieDataKey(trie, DataOf(node), node->level);
}
void* qjTrieDataKey(qjTrieInstance* trie, void* data, std::int32_t level) {
  if (level < 1 || !trie->IsLevel(level)) return nullptr;
  // The offset counts from the node, so the head is subtracted first: `kNodeHead` + 8 leads to
  // byte 8 of the data.
  return static_cast<char*>(data) - kNodeHead + trie->KeysAt(level).keyOffset;
}

std::uint32_t qjTrieSend(qjTrieInstance* trie, std::int32_t to, Communicator* grid) {
  if (to < 0 || to >= grid->Size()) return ZOLT_E_INVALID_ARGUMENT.Code();
  std::vector<std::byte> bytes;  // empty if there is no trie
  const Status status = Attempt([&] {
    if (!trie) return ZOLT_E_INVALID_ARGUMENT;
    const auto lock = trie->Lock();
    bytes = trie->Save();
    return Status();
  });
  // The length is sent even after a failure to save, as 0, because the receiver waits for it; the
  // data follow only if there are some.
  const auto length = static_cast<std::int64_t>(bytes.size());
  grid->Send(std::as_bytes(std::span(&length, 1)), to, 0);
  if (length > 0) grid->Send(bytes, to, 0);
  return status.Code();
}

std::uint32_t qjTrieRecv(qjTrieInstance* trie, std::int32_t from, Communicator* grid) {
  if (!trie || from < 0 || from >= grid->Size()) return ZOLT_E_INVALID_ARGUMENT.Code();
  const Status status = Attempt([&]() -> Status {
    std::int64_t length = 0;
    grid->Receive(std::as_writable_bytes(std::span(&length, 1)), from, 0);
    if (length == 0) return QJ_E_SERVICE_REFUSED;
    std::vector<std::byte> bytes(static_cast<std::size_t>(length));
    grid->Receive(bytes, from, 0);
    // Locked only now, so that other threads can use the trie while this one waits for the data.
    const auto lock = trie->Lock();
    return trie->Load(bytes);
  });
  return status.Code();
}

const std::int64_t size_qjTrieInstance = sizeof(qjTrieInstance), size_qjTrieNode = sizeof(qjTrieNode),
                   size_qjTrieNodePtr = sizeof(qjTrieNode*), size_qjTrieDataBlock = 3 * sizeof(void*),
                   size_qjTrieUpdateDataCB = sizeof(qjTrieUpdateDataCB);
