/*
 * Wraps the caller's words in std::atomic_ref for counters, and keeps a linked stack whose head
 * doubles as a lock. Pop sets the head's lowest bit, reads the link and stores it as the new head;
 * until then the exchanges of push and pop fail and are retried. Node addresses must therefore be
 * even.
 */
#include "exports/atomics.h"

#include <atomic>

namespace {

constexpr std::uintptr_t kIsPopping = 1;

std::uintptr_t& Link(std::uintptr_t node, std::int64_t offset) {
  return *reinterpret_cast<std::uintptr_t*>(node + static_cast<std::uintptr_t>(offset));
}

}  // namespace

std::int32_t qjAtomicInit(std::int64_t* word, std::int64_t value) {
  *word = value;
  return 0;
}
std::int32_t qjAtomicDestroy(std::int64_t* word) { return qjAtomicInit(word, 0); }

std::int32_t qjAtomicSet(std::int64_t* word, std::int64_t expected, std::int64_t value) {
  return std::atomic_ref(*word).compare_exchange_strong(expected, value);
}
std::int64_t qjAtomicAdd(std::int64_t* word, std::int64_t delta) { return std::atomic_ref(*word) += delta; }
std::int64_t qjAtomicAnd(std::int64_t* word, std::int64_t mask) { return std::atomic_ref(*word) &= mask; }
std::int64_t qjAtomicOr(std::int64_t* word, std::int64_t mask) { return std::atomic_ref(*word) |= mask; }

// While a thread removes a node no other exchange succeeds, so the node's link can be read safely.
void* qjAStackPush(std::uintptr_t* head, void* node, std::int64_t linkOffset) {
  const std::atomic_ref top(*head);
  const auto pushed = reinterpret_cast<std::uintptr_t>(node);
  std::uintptr_t before = top;
  do {
    before &= ~kIsPopping;
    // The link is set again on each attempt, because a failed exchange may have brought a
    // different top node.
    Link(pushed, linkOffset) = before;
  } while (!top.compare_exchange_weak(before, pushed));
  return reinterpret_cast<void*>(before);
}

void* qjAStackPop(std::uintptr_t* head, std::int64_t linkOffset) {
  const std::atomic_ref top(*head);
  std::uintptr_t node = top;
  do {
    node &= ~kIsPopping;
    if (node == 0) return nullptr;
  } while (!top.compare_exchange_weak(node, node | kIsPopping));
  // This store removes the node and ends the lock at once: with 0x1000 above 0x2000, the head goes
  // from 0x1000 to 0x1001 to 0x2000.
  top = Link(node, linkOffset);
  return reinterpret_cast<void*>(node);
}
