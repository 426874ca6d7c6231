#include "runtime/process/doorkeeper.h"

#include <algorithm>
#include <chrono>
#include <utility>

namespace zolt {

Doorkeeper::Doorkeeper(QJListener& port, std::span<const std::byte> itsSecret)
    : listener(port), secret(itsSecret.begin(), itsSecret.end()) {
  (void)all.Add(listener.Descriptor());
}

std::unique_ptr<QJSocket> Doorkeeper::LetIn(Milliseconds limit) {
  using Clock = std::chrono::steady_clock;
  const auto end = Clock::now() + limit;
  for (auto left = limit; left > kNoLimit; left = std::chrono::ceil<Milliseconds>(end - Clock::now())) {
    for (const int ready : all.Wait(left)) {
      if (ready == listener.Descriptor()) {
        Greet();
      } else if (auto expected = Hear(ready)) {
        return expected;
      }
    }
  }
  return nullptr;
}

void Doorkeeper::Greet() {
  constexpr std::size_t kMost = 64;  // the expected client sends the secret before so many others can connect
  auto socket = listener.Accept(Milliseconds(1));
  if (!socket || all.Add(socket->Descriptor()).Failed()) return;
  visitors.push_back({std::move(socket)});
  if (visitors.size() > kMost) SendAway(visitors.begin());
}

void Doorkeeper::SendAway(Visitors::iterator visitor) {
  all.Remove(visitor->socket->Descriptor());
  visitors.erase(visitor);
}

// Reads from a connection. Returns it if its client has sent the secret.
std::unique_ptr<QJSocket> Doorkeeper::Hear(int descriptor) {
  const auto visitor = std::ranges::find_if(
      visitors, [&](const Visitor& each) { return each.socket->Descriptor() == descriptor; });
  if (visitor == visitors.end()) return nullptr;  // disconnected meanwhile
  std::vector<std::byte>& said = visitor->said;
  const std::size_t before = said.size();
  said.resize(secret.size());
  said.resize(before + visitor->socket->ReadAtOnce(std::span(said).subspan(before)));
  const bool isOver = said.size() == before;
  if (!isOver && said.size() < secret.size()) return nullptr;
  std::unique_ptr<QJSocket> expected;
  all.Remove(descriptor);
  if (said == secret) expected = std::move(visitor->socket);
  visitors.erase(visitor);
  return expected;
}

}  // namespace zolt
