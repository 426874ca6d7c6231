// The process that talks to clients: the only one, or the General of a grid. Its threads take turns: one
// waits for the next client, the others serve theirs or wait for their turn. So a client meets a thread that
// is awake, and there are as many as there were clients at once.
#pragma once

#include <list>
#include <memory>
#include <mutex>
#include <optional>

#include "actionlog/log.h"
#include "host/api/server.h"
#include "host/api/sockets.h"
#include "request/instance.h"
#include "runtime/process/keys.h"
#include "server/admission.h"
#include "server/announcement.h"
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
  // Serves a client who has come another way than through the port.
  bool Welcome(std::shared_ptr<QJSocket> guest);

 private:
  Status Open();
  void StartLog();
  Status SocketServer();
  bool HasOutlivedItsUse() const;
  Status ServeClients(std::shared_ptr<QJSocket> guest);
  std::shared_ptr<QJSocket> NextClient();
  void NoteConnection();
  bool IsUnneeded();
  bool HasSuccessor();
  bool AddThread(std::shared_ptr<QJSocket> guest = nullptr);
  void ForgetEndedThreads();
  void RemoveNames();
  void EndThreads();

  InstanceState instance;
  const bool keepsAlive;  // so that clients whose machines have gone are noticed
  StatusBlock figures;
  Admission admission;
  PublishedKeys keys;
  std::optional<Announcement> announcement;
  std::unique_ptr<ZoltSysLog> log;
  std::unique_ptr<QJListener> listener;
  std::timed_mutex turn;  // held by the thread that waits for the next client

  std::mutex threadLock;
  int idle = 0;     // threads without a client, the waiting one included
  int serving = 0;  // the others
  std::list<std::unique_ptr<QJThread>> threads;

  std::unique_ptr<QJThread> thread;
};

}  // namespace zolt
