// Functions of programs that host a server.
#pragma once

#include <csignal>
#include <memory>
#include <string>

#include "host/api/server.h"

namespace zolt {

// The signals that end a program. They are blocked in all threads that start while this object exists, and
// handled by Await.
class EndSignals {
 public:
  EndSignals();
  // Returns after a signal, or when the server has ended.
  void Await(ServerExtension& server) const;

 private:
  sigset_t signals;
};

// Sets limits of the process for many clients and large tables. Call it before starting threads.
void PrepareProcess();

void ShowMessages(QJHandle& host);  // on stderr

// A server of the module in lib/zolt beside the folder of this program; null if this process hosts none.
// `launcher` is the socket of a program that launches the server for itself.
class HostedServer {
 public:
  HostedServer(QJHandle& host, QJGrid& grid, const ServerOptions& options, const std::string& launcher = {});

  bool HasFailed() const { return !module; }  // the error has been printed
  explicit operator bool() const { return server != nullptr; }
  ServerExtension* operator->() const { return server.get(); }
  ServerExtension& operator*() const { return *server; }

 private:
  std::unique_ptr<QJLibrary> module;
  std::unique_ptr<ServerExtension> server;
};

}  // namespace zolt
