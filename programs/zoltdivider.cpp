// Partitions a graph for a server, in a process that the server can kill if the result is no longer needed.
#include <sys/prctl.h>
#include <unistd.h>

#include <csignal>
#include <vector>

#include "engines/graphs/edge_cut.h"
#include "host/api/sockets.h"
#include "runtime/process/heap.h"

int main() {
  using namespace zolt;
  prctl(PR_SET_PDEATHSIG, SIGKILL);  // when the thread that waits for the result ends
  KeepMemoryAtHand();                // avoids repeated system calls for memory
  QJSocket server(STDIN_FILENO);
  const auto read = [&](auto values) {
    return server.ReadExactly(std::as_writable_bytes(values)).status.Ok();
  };
  CutQuestion question;
  if (!read(std::span(&question, 1))) return 1;
  std::vector<std::uint32_t> begins(std::size_t{question.vertices} + 1), parts(question.vertices);
  if (!read(std::span(begins))) return 1;
  std::vector<std::uint32_t> neighbours(begins.back());
  if (!read(std::span(neighbours)) || !CutFewEdges(begins, neighbours, question.parts, parts)) return 1;
  return server.WriteAll(std::as_bytes(std::span(parts))).status.Failed();
}
