// A server for fuzzers, which send requests through a socket pair.
#pragma once

#include <sys/socket.h>

#include <array>
#include <cstdlib>
#include <memory>
#include <span>

#include "host/api/sockets.h"
#include "request/request.h"
#include "server/serve.h"

namespace zolt {

struct FuzzedServer {
  FuzzedServer() {
    instance.log = [](const RequestContext&, Status status) {
      // The server converts hardware faults to statuses. For a fuzzer they are still failures.
      for (const Status fault : {ZOLT_E_EXCEPTION, ZOLT_E_EXCEPTION_1, ZOLT_E_EXCEPTION_2, ZOLT_E_EXCEPTION_3,
                                 ZOLT_E_EXCEPTION_6}) {
        if (status == fault) std::abort();
      }
    };
  }

  // Processes a request that consists of these chunks, and of zeros to complete a truncated record.
  void Answer(std::initializer_list<std::span<const std::byte>> chunks) {
    // The last input may have stopped the server.
    instance.end.reading = {};
    instance.end.writing = {};
    instance.end.isUrgent = false;
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM, 0, ends) != 0) std::abort();
    QJSocket client(ends[0]);
    for (const auto chunk : chunks) (void)client.WriteAll(chunk);
    (void)client.WriteAll(std::array<std::byte, 2048>{});
    (void)client.ShutdownWrite();
    Serve(instance, admission, std::make_shared<QJSocket>(ends[1]), false);
  }

  std::unique_ptr<QJHandle> host = CreateHostHandle();
  std::unique_ptr<QJGrid> grid = CreateLocalGrid();
  InstanceState instance{*host, *grid, Role::Soloist, {.memoryPercent = 100}};
  StatusBlock figures;
  Admission admission{instance.maxConcurrent, figures};
};

}  // namespace zolt
