#include "runtime/process/secret_listener.h"

#include <algorithm>
#include <chrono>
#include <utility>

namespace zolt {

SecretListener::SecretListener(QJListener& port, std::span<const std::byte> itsSecret)
    : listener(port), secret(itsSecret.begin(), itsSecret.end()) {
  (void)all.Add(listener.Descriptor());
}

std::unique_ptr<QJSocket> SecretListener::AcceptExpected(Milliseconds limit) {
  using Clock = std::chrono::steady_clock;
  const auto end = Clock::now() + limit;
  for (auto left = limit; left > kNoLimit; left = std::chrono::ceil<Milliseconds>(end - Clock::now())) {
    for (const int ready : all.Wait(left)) {
      if (ready == listener.Descriptor()) {
        AcceptClients();
      } else if (auto expected = ReadSecret(ready)) {
        return expected;
      }
    }
  }
  return nullptr;
}

void SecretListener::AcceptClients() {
  constexpr std::size_t kMost = 64;  // the expected client sends the secret before so many others can connect
  auto socket = listener.Accept(Milliseconds(1));
  if (!socket || all.Add(socket->Descriptor()).Failed()) return;
  clients.push_back({std::move(socket)});
  if (clients.size() > kMost) Disconnect(clients.begin());
}

void SecretListener::Disconnect(Clients::iterator client) {
  all.Remove(client->socket->Descriptor());
  clients.erase(client);
}

// Reads from a connection. Returns it if its client has sent the secret.
std::unique_ptr<QJSocket> SecretListener::ReadSecret(int descriptor) {
  const auto client = std::ranges::find_if(
      clients, [&](const Client& each) { return each.socket->Descriptor() == descriptor; });
  if (client == clients.end()) return nullptr;  // disconnected meanwhile
  std::vector<std::byte>& received = client->received;
  const std::size_t before = received.size();
  received.resize(secret.size());
  received.resize(before + client->socket->ReadAtOnce(std::span(received).subspan(before)));
  const bool isOver = received.size() == before;
  if (!isOver && received.size() < secret.size()) return nullptr;
  std::unique_ptr<QJSocket> expected;
  all.Remove(descriptor);
  if (received == secret) expected = std::move(client->socket);
  clients.erase(client);
  return expected;
}

}  // namespace zolt
