// Tries of key paths for other modules: groups/trie.h with nodes that have stable addresses. Code inside the
// module uses groups/trie.h.
//
// Each level has data of fixed size, which include the key. The position and type of the keys are defined for
// each level as if the data followed the head of a node: a key at the beginning of the data has the offset
// kNodeHead.
#pragma once

#include <cstddef>
#include <cstdint>

#include "host/api/export.h"
#include "host/api/grid.h"
#include "host/api/kernel.h"
#include "host/api/queues.h"

namespace zolt {
class RequestContext;
}

// The keys of one level.
struct QJEAVLParms {
  enum KeyType : std::int32_t { kBytes = 1, kDoubles = 8, kIntegers = 9 };  // of 32 bits
  // Flag of the first level: the trie is used by one thread and needs no lock.
  static constexpr std::int32_t kOneThread = 1;

  std::int32_t keyCount;  // number of elements of this type
  std::int32_t keyOffset;
  std::int32_t keyType;
  std::int32_t flags;
  void* comparators;  // not supported
  void* context;
};

struct qjTrieInstance;

// A node as other modules see it.
struct qjTrieNode {
  void* reserved1[2];
  qjTrieInstance* trie;
  qjTrieNode* parent;  // null for the root
  std::int32_t level;
  double weight;
  std::int8_t mark;  // 1 for all but the root
  void* reserved2[2];
  std::int32_t number;    // index among the nodes of its level
  std::int32_t children;  // number of child nodes
  std::int32_t reserved3[4];
  std::int64_t position;  // index in the last list of its level
  // The data follow.
};
inline constexpr std::int32_t kNodeHead = 104;
static_assert(sizeof(qjTrieNode) == kNodeHead);
static_assert(offsetof(qjTrieNode, weight) == 40);
static_assert(offsetof(qjTrieNode, position) == 96);

// Updates the data of `target` when `source` is added (mode 0) or removed (mode 1). A result other than 0
// refuses a new node.
using qjTrieUpdateDataCB = std::int32_t (*)(void* target, void* source, void* extra, std::int32_t mode);

// The levels and callbacks of a new trie.
struct qjTrieParms {
  std::int32_t levels;  // including the root
  const std::int32_t* dataSizes;
  const QJEAVLParms* keys;
  const std::int32_t* extraSizes;  // may be null, like all following pointers; the blocks are copied
  const void* const* extraBlocks;  // passed to `merge`
  // Called for the root when a node is added below it, and for all ancestors of a removed node.
  const qjTrieUpdateDataCB* update;
  const qjTrieUpdateDataCB* merge;  // called for a node whose key is added again
  const void* rootData;
  std::int32_t rootLength;
  std::int32_t nodesPerBlock;  // ignored: nodes are allocated separately
  std::int64_t mostNodes;      // for the caller
};

// Returns null for invalid parameters, with a message in the request's journal. The user block has 64 bytes.
ZOLT_EXPORT qjTrieInstance* qjTrieCreate(zolt::RequestContext* ccx, const qjTrieParms* parameters,
                                         const void* userBlock);
ZOLT_EXPORT std::uint32_t qjTrieDestroy(qjTrieInstance* trie, std::uint32_t status);
// Both tries must have the same levels. The source is destroyed unless `keepSource` is set.
ZOLT_EXPORT std::uint32_t qjTrieCopy(qjTrieInstance* target, qjTrieInstance* source, std::int8_t keepSource);

// Adds a path below `start`, or below the root if that is null; `data` has the data of each node. Without
// `weights` all weights are 1. Returns the last node, or null and a status.
ZOLT_EXPORT qjTrieNode* qjTrieAdd(qjTrieInstance* trie, qjTrieNode* start, const void* const* data,
                                  const double* weights, std::int32_t count, std::int8_t update,
                                  std::uint32_t* status);
// Also returns whether the last node is new.
ZOLT_EXPORT qjTrieNode* qjTrieAdd2(qjTrieInstance* trie, qjTrieNode* start, const void* const* data,
                                   const double* weights, std::int32_t count, std::int8_t update,
                                   std::uint32_t* status, std::int32_t* isNew);
// The following functions expect only keys.
ZOLT_EXPORT qjTrieNode* qjTrieFind(qjTrieInstance* trie, qjTrieNode* start, const void* const* keys,
                                   std::int32_t count);
// Removes a node and everything below it, and returns 1. Removing the root destroys the trie and returns 0.
ZOLT_EXPORT std::int32_t qjTrieRemove(qjTrieInstance* trie, qjTrieNode* start, const void* const* keys,
                                      std::int32_t count);
// Adds the paths of `source` to `target`. Returns `target`, or null if that failed, in which case `target` is
// destroyed.
ZOLT_EXPORT qjTrieInstance* qjTrieMerge(qjTrieInstance* target, qjTrieInstance* source, std::int8_t update);

// Iterate over all nodes, starting with the root. Null starts and ends the iteration.
ZOLT_EXPORT qjTrieNode* qjTrieFirst(qjTrieInstance* trie);
ZOLT_EXPORT qjTrieNode* qjTrieLast(qjTrieInstance* trie);
ZOLT_EXPORT qjTrieNode* qjTrieNext(qjTrieInstance* trie, qjTrieNode* node);
ZOLT_EXPORT qjTrieNode* qjTriePrev(qjTrieInstance* trie, qjTrieNode* node);
// Iterate over the nodes of a level in the order of their paths.
ZOLT_EXPORT qjTrieNode* qjTrieFirstAtLevel(qjTrieInstance* trie, std::int32_t level);
ZOLT_EXPORT qjTrieNode* qjTrieLastAtLevel(qjTrieInstance* trie, std::int32_t level);
ZOLT_EXPORT qjTrieNode* qjTrieNextAtLevel(qjTrieInstance* trie, std::int32_t level, qjTrieNode* node);
ZOLT_EXPORT qjTrieNode* qjTriePrevAtLevel(qjTrieInstance* trie, std::int32_t level, qjTrieNode* node);
// Returns -1 if there is no such level.
ZOLT_EXPORT std::int64_t qjTrieNumNodesAtLevel(qjTrieInstance* trie, std::int32_t level);
// The list is allocated in the pool. It is null if `list` is null or the level is empty.
ZOLT_EXPORT std::uint32_t qjTrieCollectLevelToList(qjTrieInstance* trie, std::int32_t level,
                                                   zolt::QJPool* pool, qjTrieNode*** list,
                                                   std::int64_t* count, std::int8_t descending);
// Replaces the content of the caller's queue, or creates a queue that the caller deletes.
ZOLT_EXPORT std::uint32_t qjTrieCollectLevelToQueue(qjTrieInstance* trie, std::int32_t level,
                                                    zolt::QJQueue** queue, std::int8_t descending);
// Keeps the first `keep` nodes of a level. With `removeEmptyParents`, ancestors that lose all their nodes are
// removed, too.
ZOLT_EXPORT std::uint32_t qjTriePruneLevel(qjTrieInstance* trie, std::int32_t level, std::int8_t descending,
                                           std::int64_t keep, std::int8_t removeEmptyParents);

// Null for the root, which has no key.
ZOLT_EXPORT void* qjTrieNodeKey(qjTrieInstance* trie, qjTrieNode* node);
ZOLT_EXPORT void* qjTrieDataKey(qjTrieInstance* trie, void* data, std::int32_t level);

// Send a trie from one process of a grid to another, where it replaces the content of a trie with the same
// levels.
ZOLT_EXPORT std::uint32_t qjTrieSend(qjTrieInstance* trie, std::int32_t to, zolt::Communicator* grid);
ZOLT_EXPORT std::uint32_t qjTrieRecv(qjTrieInstance* trie, std::int32_t from, zolt::Communicator* grid);

extern "C" {
// For modules that know these types only by their sizes.
extern __attribute__((visibility("default"))) const std::int64_t size_qjTrieInstance, size_qjTrieNode,
    size_qjTrieNodePtr, size_qjTrieDataBlock, size_qjTrieUpdateDataCB;
}
