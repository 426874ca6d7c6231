// Parallel merge of sorted runs: splitters divide the result into ranges, which different threads can merge.
#pragma once

#include <algorithm>
#include <cstddef>
#include <functional>
#include <span>
#include <utility>
#include <vector>

namespace zolt {

template <typename Entry, typename Less = std::less<>>
class RunMerger {
 public:
  // All entries must be distinct. Creates up to `most` ranges, fewer if they would be short.
  RunMerger(std::vector<std::span<const Entry>> sorted, std::size_t most, Less itsLess = {})
      : runs(std::move(sorted)), isLess(itsLess) {
    constexpr std::size_t kWorthARange = 16 * 1024;
    std::size_t count = 0;
    for (const auto& run : runs) count += run.size();
    const std::size_t ranges = std::min(count / kWorthARange + 1, most);
    std::vector<Entry> samples;
    constexpr std::size_t kSamples = 32;  // per run and range
    for (const auto& run : runs) {
      const std::size_t step = run.size() / (ranges * kSamples) + 1;
      for (std::size_t i = step / 2; i < run.size(); i += step) samples.push_back(run[i]);
    }
    std::sort(samples.begin(), samples.end(), isLess);
    ends.emplace_back(runs.size(), 0);
    for (std::size_t range = 1; range < ranges && !samples.empty(); ++range) {
      const Entry& end = samples[samples.size() * range / ranges];
      std::vector<std::size_t>& places = ends.emplace_back();
      for (const auto& run : runs) {
        places.push_back(
            static_cast<std::size_t>(std::lower_bound(run.begin(), run.end(), end, isLess) - run.begin()));
      }
    }
    std::vector<std::size_t>& last = ends.emplace_back();
    for (const auto& run : runs) last.push_back(run.size());
  }

  std::size_t Ranges() const { return ends.size() - 1; }

  // Calls take(place, entry) for each entry of a range whose position in the result is less than `end`.
  template <typename Take>
  void Merge(std::size_t range, std::size_t end, Take take) const {
    std::vector<std::span<const Entry>> left;
    std::size_t place = 0;
    for (std::size_t run = 0; run < runs.size(); ++run) {
      const std::size_t from = ends[range][run], to = ends[range + 1][run];
      place += from;
      if (from < to) left.push_back(runs[run].subspan(from, to - from));
    }
    const auto isFirst = [this](const auto& a, const auto& b) { return isLess(a.front(), b.front()); };
    for (; !left.empty() && place < end; ++place) {
      const auto first = std::min_element(left.begin(), left.end(), isFirst);
      take(place, first->front());
      *first = first->subspan(1);
      if (first->empty()) left.erase(first);
    }
  }

 private:
  const std::vector<std::span<const Entry>> runs;
  const Less isLess;
  // Begin of the first range in each run, then the ends of all ranges.
  std::vector<std::vector<std::size_t>> ends;
};

}  // namespace zolt
