#include "engines/graphs/partitioning.h"

#include <algorithm>
#include <csignal>
#include <functional>
#include <limits>
#include <memory>
#include <numeric>
#include <vector>

#include "engines/graphs/edge_cut.h"
#include "host/api/interruption.h"
#include "host/api/programs.h"

namespace zolt {
namespace {

// Transfers all bytes and checks for interruptions meanwhile. Returns false if the other end has closed the
// connection.
template <typename Byte>
bool MoveAll(QJSocket& socket, Transfer (QJSocket::*move)(std::span<Byte>, Milliseconds),
             std::span<Byte> bytes) {
  constexpr Milliseconds kLook{50};
  while (!bytes.empty()) {
    const auto [moved, status] = (socket.*move)(bytes, kLook);
    CheckInterruption();
    if (moved == 0 && status != QJ_E_WAIT_TIMEOUT) return false;
    bytes = bytes.subspan(moved);
  }
  return true;
}

// Runs CutGraph in the program zoltdivider, which is killed when this function returns or throws.
bool CutInSeparateProcess(QJProgram& divider, const CutRequest& query, std::span<const std::uint32_t> begins,
                          std::span<const std::uint32_t> neighbours, std::span<std::uint32_t> parts) {
  const struct End {
    const pid_t process;
    ~End() { kill(process, SIGKILL); }
  } end{divider.Process()};
  const auto write = [&](std::span<const std::byte> bytes) {
    return MoveAll(divider.Stream(), &QJSocket::Write, bytes);
  };
  return write(std::as_bytes(std::span(&query, 1))) && write(std::as_bytes(begins)) &&
         write(std::as_bytes(neighbours)) &&
         MoveAll(divider.Stream(), &QJSocket::Read, std::as_writable_bytes(parts));
}

// Uses huge pages: page faults would otherwise take a third of the time.
std::unique_ptr<QJProgram> StartDivider() {
  return QJProgram::Start({QJProgram::Beside("zoltdivider")}, {"GLIBC_TUNABLES=glibc.malloc.hugetlb=1"});
}

// Finds parts of about the same size. Their numbers may have gaps.
Status CutIntoParts(const GraphView& graph, std::uint32_t count, std::span<std::uint32_t> parts) {
  constexpr std::size_t kLong = 100'000;  // vertices and edge ends that take about a tenth of a second
  if (graph.Ends() > std::numeric_limits<std::int32_t>::max()) return ZOLT_E_NO_MEMORY;
  CheckInterruption();  // the library can't be interrupted, and needs about 60 bytes for each edge end
  CheckCapacity(std::vector<std::uint64_t>(), 4 * graph.Ends());
  std::vector<std::uint32_t> begins;
  CheckCapacity(begins, std::size_t{graph.size} + 1);
  for (std::uint32_t i = 0; i <= graph.size; ++i) {
    begins.push_back(static_cast<std::uint32_t>(graph.begins[i] - graph.begins[0]));
  }
  const std::span neighbours(graph.neighbours + graph.begins[0], graph.Ends());
  const auto divider = graph.size + graph.Ends() >= kLong ? StartDivider() : nullptr;
  const bool isDone = divider ? CutInSeparateProcess(*divider, {graph.size, count}, begins, neighbours, parts)
                              : CutGraph(begins, neighbours, count, parts);
  return isDone ? Status() : ZOLT_E_NO_MEMORY;
}

// Moves vertices into the border until no edge connects two other parts, starting with those that have most
// such edges.
void FindBorder(const GraphView& graph, std::uint32_t border, std::span<std::uint32_t> parts) {
  std::vector<std::uint32_t> outside(graph.size), order;
  const auto countOutside = [&](std::uint32_t vertex) {
    return static_cast<std::uint32_t>(std::ranges::count_if(graph[vertex], [&](std::uint32_t neighbour) {
      return parts[neighbour] != border && parts[neighbour] != parts[vertex];
    }));
  };
  for (std::uint32_t vertex = 0; vertex < graph.size; ++vertex) {
    if ((outside[vertex] = countOutside(vertex)) > 0) order.push_back(vertex);
  }
  std::ranges::stable_sort(order, std::greater(), [&](std::uint32_t vertex) { return outside[vertex]; });
  for (const std::uint32_t vertex : order) {
    if (countOutside(vertex) > 0) parts[vertex] = border;
  }
}

}  // namespace

Status PartitionGraph(const GraphView& graph, std::uint32_t most, Border border,
                      std::span<std::uint32_t> parts) {
  const bool hasBorder = border == Border::OfVertices && most > 2;
  const std::uint32_t count = std::clamp(most - hasBorder, 1u, graph.size);
  // Neighbours usually have similar numbers. There may be a million graphs with few vertices.
  constexpr std::uint32_t kFew = 32;
  if (count == 1 || graph.size < kFew) {
    for (std::uint32_t i = 0; i < graph.size; ++i) parts[i] = i * count / graph.size;
  } else {
    RETURN_IF_FAILED(CutIntoParts(graph, count, parts));
  }
  if (hasBorder) FindBorder(graph, count, parts);
  std::vector<std::uint32_t> numbers(std::size_t{count} + 1);
  for (const std::uint32_t part : parts) numbers[part] = 1;
  std::exclusive_scan(numbers.begin(), numbers.end(), numbers.begin(), 0u);
  for (std::uint32_t& part : parts) part = numbers[part];
  return {};
}

}  // namespace zolt
