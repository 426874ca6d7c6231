// Clients on their way from a grid to a child on the machine of its General. The child answers over the
// client's own connection, so that no word of the answer passes through the grid.
//
// A way to a child is a local socket, which is kept for the next client. Over it the grid sends the client's
// connection with all that he has said so far, and hears when the child has answered him, or that it won't.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <stop_token>
#include <vector>

#include "host/api/folder.h"
#include "host/api/sockets.h"
#include "request/instance.h"
#include "request/request.h"

namespace zolt {

enum class Passed : std::uint32_t {
  Nowhere,  // there is no such way, or what he says is too long for it
  Lost,     // the child has ended before it could answer
  Broken,   // the same, and nobody knows what he has asked
  // What the child tells:
  Asked,     // he has heard only that he may go on, and this is his question
  Refused,   // he has heard nothing from it
  Answered,  // he may still be speaking
  Ended,     // he has nothing more to say
};

// Returns when the child needs neither this process nor the client any more. `status` tells how the request
// has ended there, if it has. `question` is what a child that is lost has read of the client.
Passed PassToChild(RequestContext& ccx, std::uint16_t port, const QJSocket& client,
                   std::span<const std::byte> said, std::vector<std::byte>& question, Status& status);

// Whether a client comes over a local socket, as guests of the server do: they hear its status last.
bool IsGuest(const QJSocket& client);

class WaysToChildren final : public KeptState {
 public:
  explicit WaysToChildren(InstanceState& /*instance*/) {}
  void Housekeep() override;  // ends those that haven't been used since the last time

  std::unique_ptr<QJSocket> Take(std::uint16_t port);  // null when nobody of ours listens there
  void Keep(std::uint16_t port, std::unique_ptr<QJSocket> way);

 private:
  struct Idle {
    std::vector<std::unique_ptr<QJSocket>> ways;  // the last one is taken first
    std::size_t unused = 0;
  };

  std::mutex lock;
  std::map<std::uint16_t, Idle> all;
};

// The child's side.
class VisitorsOfGrid {
 public:
  // Begins to say what is for the client, as he says what is for this server.
  using Welcome = std::function<void(ClientLink& client)>;
  // Serves a request up to its end, of which this has been said already.
  using Serve = std::function<Status(std::vector<std::byte> said, const Welcome& welcome)>;

  explicit VisitorsOfGrid(InstanceState& instance);
  explicit operator bool() const { return static_cast<bool>(listener); }

  std::shared_ptr<QJSocket> NextWay() const;  // null when none has come for long
  void ServeAll(QJSocket& way, const Serve& serve) const;

 private:
  InstanceState& server;
  const Descriptor listener;
  const std::stop_callback<std::function<void()>> end;
};

}  // namespace zolt
