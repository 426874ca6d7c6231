// What programs share that host a server.
#pragma once

#include <csignal>
#include <memory>
#include <string>

#include "host/api/server.h"

namespace zolt {

// The signals that ask a program to end. They are blocked in all threads that begin while this lives, and
// wait for Await.
class Endings {
 public:
  Endings();
  // Returns when one has come or the server has ended.
  void Await(ServerExtension& server) const;

 private:
  sigset_t signals;
};

// Room for many clients and large tables. Before threads begin.
void PrepareProcess();

void ShowMessages(QJHandle& host);  // on the standard error stream

// A server of the module that stands beside the folder of this program, null when there is nothing to serve.
// A program that launches it for itself tells where it talks to it.
class HostedServer {
 public:
  HostedServer(QJHandle& host, QJGrid& grid, const ServerOptions& options, const std::string& launcher = {});

  bool HasFailed() const { return !module; }  // which has been shown
  explicit operator bool() const { return server != nullptr; }
  ServerExtension* operator->() const { return server.get(); }
  ServerExtension& operator*() const { return *server; }

 private:
  std::unique_ptr<QJLibrary> module;
  std::unique_ptr<ServerExtension> server;
};

}  // namespace zolt
