#include "scan/task_group.h"

namespace zolt {

void TaskGroup::ReduceScatter(std::span<double> numbers, std::span<const std::size_t> begins) const {
  if (!grid) return;
  // Numbers per process and exchange; they fit the cache.
  constexpr std::size_t kAtOnce = std::size_t{1} << 16;
  const auto size = static_cast<std::size_t>(Size()), mine = static_cast<std::size_t>(Rank());
  std::size_t most = 0;
  for (std::size_t i = 0; i < size; ++i) most = std::max(most, begins[i + 1] - begins[i]);
  std::vector<double> all(size * std::min(begins[mine + 1] - begins[mine], kAtOnce));
  for (std::size_t done = 0; done < most; done += kAtOnce) {
    const auto chunkOf = [&](std::size_t owner) {
      const std::size_t begin = std::min(begins[owner] + done, begins[owner + 1]);
      return numbers.subspan(begin, std::min(kAtOnce, begins[owner + 1] - begin));
    };
    const std::span<double> own = chunkOf(mine);
    std::vector<Communicator::Bytes> out;
    std::vector<Communicator::Room> in;
    for (std::size_t i = 0; i < size; ++i) {
      out.push_back(std::as_bytes(chunkOf(i)));
      in.push_back(std::as_writable_bytes(std::span(all).subspan(i * own.size(), own.size())));
    }
    grid->AllToAll(out, in);
    // Summation in rank order, as everywhere else.
    std::ranges::copy(std::span(all).first(own.size()), own.begin());
    for (std::size_t i = 1; i < size; ++i) {
      const double* const its = all.data() + i * own.size();
      for (std::size_t k = 0; k < own.size(); ++k) own[k] += its[k];
    }
  }
}

}  // namespace zolt
