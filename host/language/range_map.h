// Finds the first of many ranges that contains a value.
#pragma once

#include <algorithm>
#include <cstddef>
#include <numeric>
#include <utility>
#include <vector>

namespace zolt {

// Both ends belong to a range. The sorted bounds divide the values into places: the bounds themselves and the
// gaps between them. The range of each place is computed in advance, so a search needs only logarithmic time.
template <typename Key, typename Less>
class RangeMap {
 public:
  struct Range {
    Key from, to;
  };

  RangeMap() = default;
  explicit RangeMap(const std::vector<Range>& ranges) {
    for (const Range& range : ranges) {
      bounds.push_back(range.from);
      bounds.push_back(range.to);
    }
    std::sort(bounds.begin(), bounds.end(), Less());
    const auto same = [](const Key& a, const Key& b) { return !Less()(a, b) && !Less()(b, a); };
    bounds.erase(std::unique(bounds.begin(), bounds.end(), same), bounds.end());

    // Disjoint sets: next[i] leads from an assigned place to the next free one, so each place is assigned
    // only once.
    places.assign(2 * bounds.size() + 1, kNone);
    std::vector<std::size_t> next(places.size() + 1);
    std::iota(next.begin(), next.end(), std::size_t{0});
    const auto firstFree = [&next](std::size_t place) {
      while (next[place] != place) place = next[place] = next[next[place]];
      return place;
    };
    for (std::size_t i = 0; i < ranges.size(); ++i) {
      if (Less()(ranges[i].to, ranges[i].from)) continue;
      const std::size_t last = PlaceOf(ranges[i].to);
      for (std::size_t at = firstFree(PlaceOf(ranges[i].from)); at <= last; at = firstFree(at)) {
        places[at] = static_cast<int>(i);
        next[at] = at + 1;
      }
    }
  }

  static constexpr int kNone = -1;

  // Returns the index of the range, or kNone.
  template <typename Value>
  int Find(const Value& value) const {
    return places.empty() ? kNone : places[PlaceOf(value)];
  }

 private:
  template <typename Value>
  std::size_t PlaceOf(const Value& value) const {
    const auto bound = std::lower_bound(bounds.begin(), bounds.end(), value, Less());
    const auto gap = static_cast<std::size_t>(bound - bounds.begin()) * 2;
    return bound != bounds.end() && !Less()(value, *bound) ? gap + 1 : gap;
  }

  std::vector<Key> bounds;
  std::vector<int> places;
};

}  // namespace zolt
