// The process that talks to clients: the only one, or the General of a grid. Its threads take turns: one
// waits for the next client, the others serve theirs or wait for their turn. So a client meets a thread that
// is awake, and there are as many as there were clients at once.
#pragma once

#include <atomic>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <optional>

#include "actionlog/log.h"
#include "host/api/folder.h"
#include "host/api/server.h"
#include "host/api/sockets.h"
#include "request/instance.h"
#include "runtime/process/clock.h"
#include "runtime/process/keys.h"
#include "server/admission.h"
#include "server/announcement.h"
#include "server/children/passing.h"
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
  // Where clients come from. Null when nobody has come for long, or comes any more.
  using NextClient = std::function<std::shared_ptr<QJSocket>()>;
  using ServeClient = std::function<void(std::shared_ptr<QJSocket> client)>;
  // Serves clients who don't come through the port, as guests unless somebody else says how. Until somebody
  // ends the server or closes the door.
  bool OpenSideDoor(NextClient next, ServeClient serve = {});
  void CloseSideDoor() { sideDoor.isClosed = true; }

 private:
  Status Open();
  void StartLog();
  Status SocketServer();
  bool HasOutlivedItsUse() const;
  // Each has threads of its own, of which one waits for the next client.
  struct Door {
    NextClient next;
    ServeClient serve;
    std::timed_mutex turn{};  // held by the thread that waits
    std::atomic<bool> isClosed = false;
    std::atomic<int> idle = 0;  // threads without a client, the waiting one included
  };

  std::shared_ptr<QJSocket> AcceptClient();
  void ServeOne(std::shared_ptr<QJSocket> client, bool isGuest);
  void ServeVisitors();
  Status ServeClients(Door& door);
  std::shared_ptr<QJSocket> WaitForClient(Door& door);
  bool IsUnneeded(Door& door);
  bool HasSuccessor(Door& door);
  bool AddThread(Door& door);
  void ForgetEndedThreads();
  void RemoveNames();
  void EndThreads();

  InstanceState instance;
  StatusBlock figures;
  Admission admission;
  PublishedKeys keys;
  Descriptor heldKey;
  std::optional<Announcement> announcement;
  std::unique_ptr<ZoltSysLog> log;
  std::unique_ptr<QJListener> listener;
  Door frontDoor{[this] { return AcceptClient(); },
                 [this](std::shared_ptr<QJSocket> client) { ServeOne(std::move(client), false); }};
  Door sideDoor{};
  std::unique_ptr<VisitorsOfGrid> visitors;  // of a child

  std::atomic<int> serving = 0;  // threads with a client
  const int mostClients;
  const double start = SteadyTime();
  std::atomic<double> lastClient = start;
  std::mutex threadLock;
  std::list<std::unique_ptr<QJThread>> threads;

  std::unique_ptr<QJThread> thread;
};

}  // namespace zolt
