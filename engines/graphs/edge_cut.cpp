#include "engines/graphs/edge_cut.h"

#include <metis.h>

#include <mutex>

namespace zolt {

bool CutGraph(std::span<const std::uint32_t> begins, std::span<const std::uint32_t> neighbours,
              std::uint32_t count, std::span<std::uint32_t> parts) {
  static_assert(sizeof(idx_t) == sizeof(std::uint32_t));
  // The library only reads these arrays.
  const auto numbers = [](std::span<const std::uint32_t> list) {
    return const_cast<idx_t*>(reinterpret_cast<const idx_t*>(list.data()));
  };
  auto size = static_cast<idx_t>(parts.size()), wanted = static_cast<idx_t>(count);
  idx_t constraints = 1, cut = 0;
  // The k-way method is faster and cuts fewer edges, but leaves small parts empty.
  constexpr std::size_t kLargePart = 1000;
  const auto divide = parts.size() / count >= kLargePart ? METIS_PartGraphKway : METIS_PartGraphRecursive;
  // The library has global random numbers and signal handlers.
  static std::mutex oneAtATime;
  const std::scoped_lock lock(oneAtATime);
  return divide(&size, &constraints, numbers(begins), numbers(neighbours), nullptr, nullptr, nullptr, &wanted,
                nullptr, nullptr, nullptr, &cut, reinterpret_cast<idx_t*>(parts.data())) == METIS_OK;
}

}  // namespace zolt
