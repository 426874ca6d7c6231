// Unrolled linked list of numbers in insertion order. Many lists can grow in turn, and no number is ever
// copied to make space for more.
#pragma once

#include <algorithm>
#include <cstdint>
#include <new>
#include <span>
#include <vector>

#include "groups/list_arena.h"
#include "runtime/process/memory_cache.h"

namespace zolt {

class NumberChain {
 public:
  // Whether the next number fits without Extend.
  bool HasRoom() const { return next != end; }
  // Makes space for more numbers: as many as there are, or `coming` if that is more.
  void Extend(ListArena& room, std::size_t coming) {
    constexpr std::size_t kFewest = 5, kMost = 1000;
    const std::size_t size = Size();
    Link* link = last ? last->after : nullptr;
    if (!link) {
      const std::size_t count = std::clamp(std::max(size, coming), kFewest, kMost);
      link = new (room.Take(sizeof(Link) + count * sizeof(double))) Link{.room = count};
      (last ? last->after : first) = link;
    }
    link->before = size;
    ContinueAt(link);
  }
  void Add(double number) { *next++ = number; }
  // Adds as many as fit. Returns the rest.
  std::span<const double> Add(std::span<const double> numbers) {
    const std::size_t count = std::min(numbers.size(), static_cast<std::size_t>(end - next));
    next = std::copy_n(numbers.data(), count, next);
    return numbers.subspan(count);
  }

  std::size_t Size() const {
    return last ? last->before + static_cast<std::size_t>(next - last->Numbers()) : 0;
  }
  // Calls visit(numbers) for each consecutive span, starting at number `begin`.
  template <typename Visit>
  void ForEach(Visit visit, std::size_t begin = 0) const {
    for (Link* link = first; link; link = link == last ? nullptr : link->after) {
      const std::size_t count = link == last ? static_cast<std::size_t>(next - link->Numbers()) : link->room;
      const std::size_t skipped = begin > link->before ? std::min(begin - link->before, count) : 0;
      visit(std::span<const double>(link->Numbers() + skipped, count - skipped));
    }
  }
  using Numbers = AreaVector<double>;
  Numbers All() const {
    Numbers all;
    ReserveMemory(all, Size());
    ForEach([&](std::span<const double> some) { all.insert(all.end(), some.begin(), some.end()); });
    return all;
  }
  // Prefetches the first numbers.
  void Prefetch() const {
    constexpr std::size_t kMost = 1024, kLine = 64;  // bytes
    const auto* const begin = reinterpret_cast<const char*>(first);
    const auto size = first == last ? static_cast<std::size_t>(reinterpret_cast<char*>(next) - begin) : kLine;
    for (std::size_t at = 0; at < std::min(size, kMost); at += kLine) __builtin_prefetch(begin + at);
  }
  // Keeps the memory for new numbers.
  void Clear() {
    if (first) ContinueAt(first);
  }

 private:
  struct Link {
    std::size_t room;
    std::size_t before = 0;  // numbers in the links before this one
    Link* after = nullptr;

    double* Numbers() { return reinterpret_cast<double*>(this + 1); }
  };

  void ContinueAt(Link* link) {
    last = link;
    next = link->Numbers();
    end = next + link->room;
  }

  Link* first = nullptr;
  Link* last = nullptr;  // the last link with numbers
  double* next = nullptr;
  double* end = nullptr;
};

}  // namespace zolt
