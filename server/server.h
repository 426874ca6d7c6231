// The server of one process: accepts clients and gives each a thread.
#pragma once

#include <list>
#include <memory>

#include "host/api/server.h"
#include "host/api/sockets.h"
#include "server/admission.h"
#include "threads/instance.h"

namespace zolt {

class Server final : public ServerExtension {
 public:
  Server(QJHandle& host, QJGrid& grid, const ServerOptions& options);
  ~Server() override;

  Status Start() override;
  std::uint16_t Port() const override { return listener->Port(); }
  void Stop() override { instance.end.reading.request_stop(); }
  QJEvent& Ended() override { return thread->Exited(); }

 private:
  Status SocketServer();
  void Welcome(std::shared_ptr<QJSocket> socket);
  void Reap();
  void EndRequests();

  InstanceState instance;
  Admission admission;
  std::unique_ptr<QJListener> listener;
  std::list<std::unique_ptr<QJThread>> requests;
  std::unique_ptr<QJThread> thread;
};

}  // namespace zolt
