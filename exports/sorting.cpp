#include "exports/sorting.h"

#include <algorithm>
#include <cstddef>

namespace {

// Places start at 1; the children of a node are at twice its place and the one after that. The comparison
// function may count or log its calls, so their number and order must not change.
struct Heap {
  std::byte* base;
  std::int64_t elementSize;
  Compare* compare;
  void* context;

  std::byte* At(std::int64_t place) const { return base + (place - 1) * elementSize; }
  bool IsLess(std::int64_t a, std::int64_t b) const { return compare(At(a), At(b), context) < 0; }
  void Exchange(std::int64_t a, std::int64_t b) const { std::swap_ranges(At(a), At(a) + elementSize, At(b)); }
  void Sift(std::int64_t place, std::int64_t size) const {
    for (std::int64_t child = 2 * place; child <= size; child = 2 * place) {
      if (child < size && IsLess(child, child + 1)) ++child;
      if (IsLess(place, child)) Exchange(place, child);
      place = child;
    }
  }
};

}  // namespace

std::int32_t zarsort(void* base, std::int64_t count, std::int32_t elementSize, Compare* compare,
                     void* context) {
  const Heap heap{static_cast<std::byte*>(base), elementSize, compare, context};
  for (std::int64_t place = count / 2; place >= 1; --place) heap.Sift(place, count);
  for (std::int64_t left = count - 1; left >= 1; --left) {
    heap.Exchange(1, left + 1);
    if (left > 1) heap.Sift(1, left);
  }
  return 0;
}
