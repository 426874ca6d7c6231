#include "engines/graphs/division.h"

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

// Asks meanwhile whether to go on. False when the other end has gone.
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

// The same as CutFewEdges by the program zoltdivider, which ends with this call, whatever it does.
bool CutBeside(QJProgram& divider, const CutQuestion& question, std::span<const std::uint32_t> begins,
               std::span<const std::uint32_t> neighbours, std::span<std::uint32_t> parts) {
  const struct End {
    const pid_t process;
    ~End() { kill(process, SIGKILL); }
  } end{divider.Process()};
  const auto write = [&](std::span<const std::byte> bytes) {
    return MoveAll(divider.Stream(), &QJSocket::Write, bytes);
  };
  return write(std::as_bytes(std::span(&question, 1))) && write(std::as_bytes(begins)) &&
         write(std::as_bytes(neighbours)) &&
         MoveAll(divider.Stream(), &QJSocket::Read, std::as_writable_bytes(parts));
}

// In huge pages: it takes all memory for the first time, which would be a third of its work.
std::unique_ptr<QJProgram> StartDivider() {
  return QJProgram::Start({QJProgram::Beside("zoltdivider")}, {"GLIBC_TUNABLES=glibc.malloc.hugetlb=1"});
}

// Of about the same size. `parts` may have gaps in their numbers.
Status CutIntoParts(const GraphView& graph, std::uint32_t count, std::span<std::uint32_t> parts) {
  constexpr std::size_t kLong = 100'000;  // vertices and ends of edges, for a tenth of a second
  if (graph.Ends() > std::numeric_limits<std::int32_t>::max()) return ZOLT_E_NO_MEMORY;
  CheckInterruption();  // from here on nobody is asked, and each end of an edge takes about 60 bytes
  AskForRoom(std::vector<std::uint64_t>(), 4 * graph.Ends());
  std::vector<std::uint32_t> begins;
  AskForRoom(begins, std::size_t{graph.size} + 1);
  for (std::uint32_t i = 0; i <= graph.size; ++i) {
    begins.push_back(static_cast<std::uint32_t>(graph.begins[i] - graph.begins[0]));
  }
  const std::span neighbours(graph.neighbours + graph.begins[0], graph.Ends());
  const auto divider = graph.size + graph.Ends() >= kLong ? StartDivider() : nullptr;
  const bool isDone = divider ? CutBeside(*divider, {graph.size, count}, begins, neighbours, parts)
                              : CutFewEdges(begins, neighbours, count, parts);
  return isDone ? Status() : ZOLT_E_NO_MEMORY;
}

// Takes vertices into the border until no edge leads past it, those first that have most such edges.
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

Status DivideGraph(const GraphView& graph, std::uint32_t most, Border border,
                   std::span<std::uint32_t> parts) {
  const bool hasBorder = border == Border::OfVertices && most > 2;
  const std::uint32_t count = std::clamp(most - hasBorder, 1u, graph.size);
  // Neighbours mostly follow each other. There may be a million graphs of a few vertices.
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
