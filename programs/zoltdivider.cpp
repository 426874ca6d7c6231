// Partitions a graph for a server, in a process that the server can kill if the result is no longer needed.
#include <sys/prctl.h>
#include <unistd.h>

#include <csignal>
#include <vector>

#include "engines/graphs/edge_cut.h"
#include "host/api/sockets.h"
#include "runtime/process/memory_cache.h"

int main() {
  using namespace zolt;
  prctl(PR_SET_PDEATHSIG, SIGKILL);  // when the thread that waits for the result ends
  CacheFreedMemory();                // avoids repeated system calls for memory
  QJSocket server(STDIN_FILENO);
  const auto read = [&](auto values) {
    return server.ReadExactly(std::as_writable_bytes(values)).status.Ok();
  };
  CutRequest query;
  if (!read(std::span(&query, 1))) return 1;
  std::vector<std::uint32_t> begins(std::size_t{query.vertices} + 1), parts(query.vertices);
  if (!read(std::span(begins))) return 1;
  std::vector<std::uint32_t> neighbours(begins.back());
  if (!read(std::span(neighbours)) || !CutGraph(begins, neighbours, query.parts, parts)) return 1;
  return server.WriteAll(std::as_bytes(std::span(parts))).status.Failed();
}
