// Server side of client/launch.h: executes the commands of the program that has launched this server.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "client/launch.h"
#include "host/api/folder.h"
#include "host/api/server.h"
#include "host/api/sockets.h"
#include "server/launch_settings.h"
#include "server/server.h"

namespace zolt {

class Launch final : public ServerExtension {
 public:
  Launch(QJHandle& theHost, QJGrid& theGrid, const ServerOptions& options)
      : host(theHost), grid(theGrid), settings(options) {}
  ~Launch() override;

  // Connects to the other program, and returns when it needs the server; false if it doesn't any more.
  bool ManageInformation(const std::string& socket);

  Status Start() override;
  std::uint16_t Port() const override { return server->Port(); }
  std::vector<Key> Keys() const override { return server->Keys(); }
  void Stop() override { server->Stop(); }
  QJEvent& Ended() override { return server->Ended(); }

 private:
  // A query that the launching program can send, and the function that answers it.
  struct Query {
    std::int32_t code;
    void (Launch::*answer)();
    bool isForServer;  // starts the server if it isn't running
  };
  // Stop callback that shuts down the connection to the launching program, which ends the wait for commands
  // when the server ends.
  struct HangUp {
    int descriptor;
    void operator()() const noexcept;
  };
  static const Query kQueries[];
  static const Query* FindQuery(std::int32_t code);

  bool IsGeneral() const { return grid.World().Rank() == grid.World().Size() - 1; }
  Status Connect(const std::string& socket);
  // Reads settings and answers queries, in all processes, until the server is needed. Returns false if it
  // isn't needed any more.
  bool IsNeeded();
  Status StartServer();
  std::string ReadCommand();
  std::shared_ptr<QJSocket> NextClient();
  bool Answer(std::int32_t code);
  void Acknowledge(std::int32_t code);

  bool Read(std::span<std::byte> words) { return channel->ReadExactly(words).status.Ok(); }
  bool ReadValues(const Setting& setting, std::string& sent);
  template <typename Word>
  bool Read(Word& word) {
    return Read(std::as_writable_bytes(std::span(&word, 1)));
  }
  // A failure shows up in the next read.
  void Write(std::span<const std::byte> words) { (void)channel->WriteAll(words); }
  template <WireRecord Word>
  void Write(const Word& word) {
    Write(std::as_bytes(std::span(&word, 1)));
  }
  template <typename Record>
  void WriteList(const std::vector<Record>& records) {
    Write(static_cast<std::int32_t>(records.size()));
    Write(std::as_bytes(std::span(records)));
  }

  void SendLevel();
  void SendProcessCount();
  void SendMachines();
  void SendMessages();
  void SendHyperthreading();
  void SendVersion();
  void Confirm();
  void Load();
  void SendKeyFile();
  void SendStart();
  void SendPorts();
  std::shared_ptr<QJSocket> TakeAction();

  QJHandle& host;
  QJGrid& grid;
  LaunchSettings settings;
  Status connectStatus;  // of the connection to the launching program
  std::vector<MachineName> machines;
  StatusLevel highest = StatusLevel::Plain;  // highest level of the messages that have been reported
  std::int32_t pending = 0;                  // the code of the query for which the server was started
  bool isStarted = false;
  std::string loaded;                 // name of the last table that was loaded
  Descriptor launcher;                // connection of the General to the launching program
  std::unique_ptr<QJSocket> channel;  // the same connection as a socket
  std::unique_ptr<ServerExtension> server;
  Server* general = nullptr;  // the same server, in the General
  std::optional<std::stop_callback<HangUp>> hangUp;
};

}  // namespace zolt
