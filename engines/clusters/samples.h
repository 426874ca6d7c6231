// The points that are nearest to another one or farthest from it.
#pragma once

#include <algorithm>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "groups/serialization.h"

namespace zolt {

struct Sample {
  double distance;
  std::vector<double> point;
  // Equal distances are ordered by coordinates, so that the result doesn't depend on the distribution of
  // rows.
  friend auto operator<=>(const Sample&, const Sample&) = default;
};

inline void Save(const std::vector<Sample>& samples, std::vector<std::byte>& bytes) {
  Append(bytes, std::uint64_t{samples.size()});
  for (const Sample& sample : samples) Append(bytes, sample.distance), Append(bytes, sample.point);
}
inline bool LoadSamples(std::span<const std::byte>& bytes, std::vector<Sample>& samples) {
  std::uint64_t count;
  bool isWhole = TakeValue(bytes, count);
  for (; isWhole && count > 0; --count) {
    Sample& sample = samples.emplace_back();
    isWhole = TakeValue(bytes, sample.distance) && TakeValue(bytes, sample.point);
  }
  return isWhole;
}

class Samples {
 public:
  enum class Which { Nearest, Farthest };

  Samples(std::size_t itsMost, Which which) : most(itsMost), sign(which == Which::Nearest ? 1 : -1) {}

  // `copy(point)` fills the vector. It is called only if the point is among the samples.
  template <typename Copy>
  void Offer(double distance, Copy copy) {
    if (most == 0 || (heap.size() == most && sign * distance > heap.front().distance)) return;
    Sample sample{sign * distance, {}};
    copy(sample.point);
    Add(std::move(sample));
  }
  void Merge(const Samples& other) {
    for (const Sample& sample : other.heap) Add(sample);
  }
  // Serialization for MergeObjects.
  void Save(std::vector<std::byte>& bytes) const { zolt::Save(heap, bytes); }
  bool Merge(std::span<const std::byte>& bytes) {
    std::vector<Sample> its;
    if (!LoadSamples(bytes, its)) return false;
    for (Sample& sample : its) Add(std::move(sample));
    return true;
  }

  // Returns the samples sorted by distance.
  std::vector<Sample> Take() {
    std::ranges::sort_heap(heap);
    for (Sample& sample : heap) sample.distance *= sign;
    return std::move(heap);
  }

 private:
  void Add(Sample sample) {
    if (most == 0) return;
    if (heap.size() == most) {
      if (sample >= heap.front()) return;
      std::ranges::pop_heap(heap);
      heap.back() = std::move(sample);
    } else {
      heap.push_back(std::move(sample));
    }
    std::ranges::push_heap(heap);
  }

  std::size_t most;
  double sign;
  std::vector<Sample> heap;  // worst one first
};

}  // namespace zolt
