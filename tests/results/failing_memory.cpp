/*
 * Replaces the global allocation functions so that one chosen allocation of a thread throws.
 * FailingMemory sets a counter of its thread, Allocate counts it down, and HasFailed reads it.
 */
#include "tests/results/failing_memory.h"

#include <cstdlib>
#include <new>

namespace {

thread_local int left = -1;  // allocations before the failure; -1: none will fail

void* Allocate(std::size_t bytes) {
  // With left at 2, two allocations succeed and the third throws. That leaves -1, so later ones
  // succeed again.
  if (left >= 0 && left-- == 0) throw std::bad_alloc();
  if (void* memory = std::malloc(bytes)) return memory;
  throw std::bad_alloc();
}

}  // namespace

void* operator new(std::size_t bytes) { return Allocate(bytes); }
void* operator new[](std::size_t bytes) { return Allocate(bytes); }
// For callers that can do without memory, such as sorting.
void* operator new(std::size_t bytes, const std::nothrow_t&) noexcept { return std::malloc(bytes); }
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete[](void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }
void operator delete[](void* memory, std::size_t) noexcept { std::free(memory); }

namespace zolt {

FailingMemory::FailingMemory(int successes) { left = successes; }
FailingMemory::~FailingMemory() { left = -1; }
// Also true once the destructor has run, so it must be asked while the object lives.
bool FailingMemory::HasFailed() { return left < 0; }

}  // namespace zolt
