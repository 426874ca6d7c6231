#include "server/server.h"

#include <chrono>
#include <utility>

#include "runtime/host/clock.h"
#include "server/serve.h"
#include "threads/reply.h"

namespace zolt {
namespace {

using Clock = std::chrono::steady_clock;
constexpr Milliseconds kLongestPass{1000};
constexpr std::chrono::seconds kHousekeeping{5};
// How long replies that are on their way may take when the server ends.
constexpr Milliseconds kLastReplies{1000};

}  // namespace

Server::Server(QJHandle& host, QJGrid& grid, const ServerOptions& options)
    : instance(host, grid, Role::Soloist, options), admission(instance.maxConcurrent) {}

Server::~Server() {
  Stop();
  thread.reset();
}

Status Server::Start() {
  RETURN_IF_FAILED(QJListener::Listen(instance.options.port, QJListener::Reach::Everywhere, listener));
  thread = instance.host.CreateThread("SoloistThread", [this] { return SocketServer(); });
  return thread ? Status() : ZOLT_E_THREAD_START;
}

Status Server::SocketServer() {
  const std::stop_token stop = instance.end.reading.get_token();
  const std::stop_callback wake(stop, [this] { listener->Shutdown(); });
  auto lastHousekeeping = Clock::now();
  while (!stop.stop_requested()) {
    std::shared_ptr<QJSocket> socket = listener->Accept(kLongestPass);
    Reap();
    if (socket) Welcome(std::move(socket));
    if (Clock::now() - lastHousekeeping < kHousekeeping) continue;
    instance.Housekeep();
    lastHousekeeping = Clock::now();
  }
  EndRequests();
  return {};
}

void Server::Welcome(std::shared_ptr<QJSocket> socket) {
  instance.lastConnection = qjzdttme();
  socket->KeepAlive();
  auto request = instance.host.CreateThread("socketThread", [this, socket]() -> Status {
    Serve(instance, admission, socket);
    return {};
  });
  if (request) {
    requests.push_back(std::move(request));
  } else {
    Refuse(instance, std::move(socket));
  }
}

void Server::Reap() {
  requests.remove_if([](const auto& request) { return request->Exited().IsPosted(); });
}

void Server::EndRequests() {
  admission.Close();
  const auto end = Clock::now() + kLastReplies;
  for (const auto& request : requests) {
    const auto left = std::chrono::ceil<Milliseconds>(end - Clock::now());
    if (left <= kNoLimit || request->Exited().Wait(left).Failed()) break;
  }
  instance.end.writing.request_stop();
  requests.clear();
}

}  // namespace zolt
