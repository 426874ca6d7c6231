// The process that talks to clients: the only process, or the General of a grid. One of its threads waits for
// the next client, the other threads serve clients or wait for their turn. So each client is accepted by a
// thread that is awake, and there are as many threads as there were concurrent clients.
#pragma once

#include <atomic>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "actionlog/log.h"
#include "host/api/folder.h"
#include "host/api/server.h"
#include "host/api/sockets.h"
#include "request/instance.h"
#include "runtime/process/clock.h"
#include "runtime/process/keys.h"
#include "server/admission.h"
#include "server/announcement.h"
#include "server/replicas/forwarding.h"
#include "server/status_block.h"

namespace zolt {

class Server final : public ServerExtension {
 public:
  Server(QJHandle& host, QJGrid& grid, const ServerOptions& options);
  ~Server() override;

  Status Start() override;
  std::uint16_t Port() const override { return listener->Port(); }
  std::vector<Key> Keys() const override;
  void Stop() override { instance.end.reading.request_stop(); }
  QJEvent& Ended() override { return thread->Exited(); }
  InstanceState& Instance() { return instance; }
  // Returns the next client. Null if none has come for some time, or none can come any more.
  using NextClient = std::function<std::shared_ptr<QJSocket>()>;
  using ServeClient = std::function<void(std::shared_ptr<QJSocket> client)>;
  // Serves clients from a second source besides the port, by default as local clients; see Serve. Lasts until
  // the server ends or CloseClientSource is called.
  bool AddClientSource(NextClient next, ServeClient serve = {});
  void CloseClientSource() { otherClients.isClosed = true; }

 private:
  Status Open();
  void StartLog();
  Status SocketServer();
  bool IsExpired() const;
  // A source of clients with threads of its own, one of which waits for the next client.
  struct ClientSource {
    NextClient next;
    ServeClient serve;
    std::timed_mutex turn{};  // held by the waiting thread
    std::atomic<bool> isClosed = false;
    std::atomic<int> idle = 0;  // threads without a client, including the waiting one
  };

  std::shared_ptr<QJSocket> AcceptClient();
  void ServeOne(std::shared_ptr<QJSocket> client, bool isLocalClient);
  void ServeForwardedClients();
  Status ServeClients(ClientSource& source);
  std::shared_ptr<QJSocket> WaitForClient(ClientSource& source);
  bool IsUnneeded(ClientSource& source);
  bool HasSuccessor(ClientSource& source);
  bool AddThread(ClientSource& source);
  void RemoveEndedThreads();
  void RemoveNames();
  void EndThreads();

  InstanceState instance;
  StatusBlock figures;
  Admission admission;
  PublishedKeys keys;
  std::vector<Descriptor> heldKeys;
  std::optional<Announcement> announcement;
  std::unique_ptr<ZoltSysLog> log;
  std::unique_ptr<QJListener> listener;
  ClientSource portClients{[this] { return AcceptClient(); },
                           [this](std::shared_ptr<QJSocket> client) { ServeOne(std::move(client), false); }};
  ClientSource otherClients{};
  std::unique_ptr<ForwardedClients> forwardedClients;  // in a replica

  std::atomic<int> serving = 0;  // number of threads with a client
  const int mostClients;
  const double start = SteadyTime();
  std::atomic<double> lastClient = start;
  std::mutex threadLock;
  std::list<std::unique_ptr<QJThread>> threads;

  std::unique_ptr<QJThread> thread;
};

}  // namespace zolt
