// A worker process of a grid. It stores a part of the rows and takes part in every request that the General
// sends, until the General ends.
#pragma once

#include <memory>
#include <vector>

#include "host/api/server.h"
#include "request/instance.h"
#include "server/announcement.h"

namespace zolt {

class Captain final : public ServerExtension {
 public:
  Captain(QJHandle& host, QJGrid& grid, const ServerOptions& options);
  ~Captain() override;

  Status Start() override;
  std::uint16_t Port() const override { return 0; }  // clients talk to the General
  std::vector<Key> Keys() const override { return {}; }
  void Stop() override;  // waits for the General, which alone can end a grid properly
  QJEvent& Ended() override { return thread->Exited(); }
  InstanceState& Instance() { return instance; }

 private:
  class RequestThread;

  Status Listen();
  void AddCommunicator();

  InstanceState instance;
  const Announcement announcement;
  std::vector<std::unique_ptr<RequestThread>> requestThreads;
  std::unique_ptr<QJThread> thread;
};

}  // namespace zolt
