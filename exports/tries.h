// Paths of keys for other modules: groups/trie.h with nodes that have addresses. Code inside the module uses
// that.
//
// Each level has a size of data, and its keys are a part of these. How the keys below a level compare is said
// with that level, as if the data stood behind the head of a node: a key at their begin has the offset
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

struct QJEAVLParms {
  enum KeyType : std::int32_t { kBytes = 1, kDoubles = 8, kIntegers = 9 };  // of 32 bits
  static constexpr std::int32_t kOneThread = 1;  // in the flags of the first level: the trie needs no lock

  std::int32_t keyCount;  // of such elements
  std::int32_t keyOffset;
  std::int32_t keyType;
  std::int32_t flags;
  void* comparators;  // not supported
  void* context;
};

struct qjTrieInstance;

struct qjTrieNode {
  void* reserved1[2];
  qjTrieInstance* trie;
  qjTrieNode* parent;  // null for the root
  std::int32_t level;
  double weight;
  std::int8_t mark;  // 1 for all but the root
  void* reserved2[2];
  std::int32_t number;    // among the nodes of its level
  std::int32_t children;  // how many there are
  std::int32_t reserved3[4];
  std::int64_t position;  // in the last list of its level
  // The data follow.
};
inline constexpr std::int32_t kNodeHead = 104;
static_assert(sizeof(qjTrieNode) == kNodeHead);
static_assert(offsetof(qjTrieNode, weight) == 40);
static_assert(offsetof(qjTrieNode, position) == 96);

// Gives the data of `target` what those of `source` bring (mode 0) or take away with them (mode 1). All but 0
// refuses a node that is to come.
using qjTrieUpdateDataCB = std::int32_t (*)(void* target, void* source, void* extra, std::int32_t mode);

struct qjTrieParms {
  std::int32_t levels;  // with that of the root
  const std::int32_t* dataSizes;
  const QJEAVLParms* keys;
  const std::int32_t* extraSizes;    // or null, like all below; the blocks are copied
  const void* const* extraBlocks;    // for the merges of a level
  const qjTrieUpdateDataCB* update;  // of the root when a node comes below it, of all above one that goes
  const qjTrieUpdateDataCB* merge;   // of a node whose key comes again
  const void* rootData;
  std::int32_t rootLength;
  std::int32_t nodesPerBlock;  // nodes have blocks of their own
  std::int64_t mostNodes;      // for the user of the trie
};

// Null, with a message in the request's journal, when the parameters are none. The user block has 64 bytes.
ZOLT_EXPORT qjTrieInstance* qjTrieCreate(zolt::RequestContext* ccx, const qjTrieParms* parameters,
                                         const void* userBlock);
ZOLT_EXPORT std::uint32_t qjTrieDestroy(qjTrieInstance* trie, std::uint32_t status);
// Both have the same levels. The source goes unless it is kept.
ZOLT_EXPORT std::uint32_t qjTrieCopy(qjTrieInstance* target, qjTrieInstance* source, std::int8_t keepSource);

// A path below `start`, or below the root for null: the data of each node. Weights are 1 without a list of
// them. Gives the last node, or null with a status.
ZOLT_EXPORT qjTrieNode* qjTrieAdd(qjTrieInstance* trie, qjTrieNode* start, const void* const* data,
                                  const double* weights, std::int32_t count, std::int8_t update,
                                  std::uint32_t* status);
// Tells also whether the last node is new.
ZOLT_EXPORT qjTrieNode* qjTrieAdd2(qjTrieInstance* trie, qjTrieNode* start, const void* const* data,
                                   const double* weights, std::int32_t count, std::int8_t update,
                                   std::uint32_t* status, std::int32_t* isNew);
// These take keys alone.
ZOLT_EXPORT qjTrieNode* qjTrieFind(qjTrieInstance* trie, qjTrieNode* start, const void* const* keys,
                                   std::int32_t count);
// 1 when a node went, with all below it. With the root the trie goes itself, and the answer is 0.
ZOLT_EXPORT std::int32_t qjTrieRemove(qjTrieInstance* trie, qjTrieNode* start, const void* const* keys,
                                      std::int32_t count);
// Adds the paths of the source. Gives the target, or null when that failed and the target has gone.
ZOLT_EXPORT qjTrieInstance* qjTrieMerge(qjTrieInstance* target, qjTrieInstance* source, std::int8_t update);

// All nodes, the root first; null begins, and ends.
ZOLT_EXPORT qjTrieNode* qjTrieFirst(qjTrieInstance* trie);
ZOLT_EXPORT qjTrieNode* qjTrieLast(qjTrieInstance* trie);
ZOLT_EXPORT qjTrieNode* qjTrieNext(qjTrieInstance* trie, qjTrieNode* node);
ZOLT_EXPORT qjTrieNode* qjTriePrev(qjTrieInstance* trie, qjTrieNode* node);
// Those of a level in the order of their paths.
ZOLT_EXPORT qjTrieNode* qjTrieFirstAtLevel(qjTrieInstance* trie, std::int32_t level);
ZOLT_EXPORT qjTrieNode* qjTrieLastAtLevel(qjTrieInstance* trie, std::int32_t level);
ZOLT_EXPORT qjTrieNode* qjTrieNextAtLevel(qjTrieInstance* trie, std::int32_t level, qjTrieNode* node);
ZOLT_EXPORT qjTrieNode* qjTriePrevAtLevel(qjTrieInstance* trie, std::int32_t level, qjTrieNode* node);
ZOLT_EXPORT std::int64_t qjTrieNumNodesAtLevel(qjTrieInstance* trie,
                                               std::int32_t level);  // -1 without such a level
// The list is a block of the pool; null when nobody wants it or the level is empty.
ZOLT_EXPORT std::uint32_t qjTrieCollectLevelToList(qjTrieInstance* trie, std::int32_t level,
                                                   zolt::QJPool* pool, qjTrieNode*** list,
                                                   std::int64_t* count, std::int8_t descending);
// Into the caller's queue, which loses what it had, or a new one that the caller deletes.
ZOLT_EXPORT std::uint32_t qjTrieCollectLevelToQueue(qjTrieInstance* trie, std::int32_t level,
                                                    zolt::QJQueue** queue, std::int8_t descending);
// Leaves the first `keep` nodes of a level; nodes above that lose all of theirs go with them, if that is
// wanted.
ZOLT_EXPORT std::uint32_t qjTriePruneLevel(qjTrieInstance* trie, std::int32_t level, std::int8_t descending,
                                           std::int64_t keep, std::int8_t removeEmptyParents);

// Null for the root, which has no key.
ZOLT_EXPORT void* qjTrieNodeKey(qjTrieInstance* trie, qjTrieNode* node);
ZOLT_EXPORT void* qjTrieDataKey(qjTrieInstance* trie, void* data, std::int32_t level);

// From one process of a grid to another, whose trie has the same levels and loses what it had.
ZOLT_EXPORT std::uint32_t qjTrieSend(qjTrieInstance* trie, std::int32_t to, zolt::Communicator* grid);
ZOLT_EXPORT std::uint32_t qjTrieRecv(qjTrieInstance* trie, std::int32_t from, zolt::Communicator* grid);

extern "C" {
// For those who know the records only by their sizes.
extern __attribute__((visibility("default"))) const std::int64_t size_qjTrieInstance, size_qjTrieNode,
    size_qjTrieNodePtr, size_qjTrieDataBlock, size_qjTrieUpdateDataCB;
}
