// Forwards clients from a grid to a replica on the machine of its General. The replica replies over the
// client's own connection, so the reply doesn't pass through the grid.
//
// Grid and replica communicate over local sockets, which are reused. The grid sends the file descriptor of
// the client's connection with all data that the client has sent so far, and the replica reports when it has
// replied, or that it refuses the request.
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

// What has become of a client that was forwarded.
enum class ForwardingResult : std::uint32_t {
  Nowhere,  // there is no connection to the replica, or the client's data is too long
  Lost,     // the replica has ended before it could reply
  Broken,   // the same, and the client's parameters are lost
  // Reported by the replica:
  Asked,     // the client has only been told to continue, and these are its parameters
  Refused,   // the client has received nothing
  Answered,  // the client may still be sending
  Ended,     // the client has sent everything
};

// Forwards a client to a replica. Returns when the replica has finished with the client. `status` is that of
// the request, if there is one. `request` contains the parameters that a lost replica has read from the
// client.
ForwardingResult ForwardToReplica(RequestContext& ccx, std::uint16_t port, const QJSocket& client,
                                  std::span<const std::byte> received, std::vector<std::byte>& request,
                                  Status& status);

// Whether a client is connected by a local socket. Such clients get the status after the reply.
bool IsLocalClient(const QJSocket& client);

// The local sockets to replicas. They are reused: each request takes one and returns it.
class ReplicaChannels final : public InstanceData {
 public:
  explicit ReplicaChannels(InstanceState& /*instance*/) {}
  void Housekeep() override;  // closes connections that haven't been used since the last call

  std::unique_ptr<QJSocket> Take(std::uint16_t port);  // null if no replica of this user listens there
  void Keep(std::uint16_t port, std::unique_ptr<QJSocket> channel);

 private:
  // Idle connections to one replica.
  struct Idle {
    std::vector<std::unique_ptr<QJSocket>> channels;  // the last one is used first
    std::size_t unused = 0;
  };

  std::mutex lock;
  std::map<std::uint16_t, Idle> all;
};

// In a replica: receives the clients that the grid forwards.
class ForwardedClients {
 public:
  // Called when the client may receive data: connects it to the request.
  using OnAccepted = std::function<void(ClientLink& client)>;
  // Runs a request, of which `received` has been read already, to its end.
  using Serve = std::function<Status(std::vector<std::byte> received, const OnAccepted& onAccepted)>;

  explicit ForwardedClients(InstanceState& instance);
  explicit operator bool() const { return static_cast<bool>(listener); }

  std::shared_ptr<QJSocket> NextChannel() const;  // null if there was none for some time
  // Serves the clients that arrive on a channel, one after the other, until the channel is closed.
  void ServeAll(QJSocket& channel, const Serve& serve) const;

 private:
  InstanceState& server;
  const Descriptor listener;
  const std::stop_callback<std::function<void()>> end;
};

}  // namespace zolt
