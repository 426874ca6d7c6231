// The server's side of client/launch.h: what the program that has started it wants.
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
#include "server/launch_terms.h"
#include "server/server.h"

namespace zolt {

class Launch final : public ServerExtension {
 public:
  Launch(QJHandle& theHost, QJGrid& theGrid, const ServerOptions& options) : host(theHost), grid(theGrid) {
    terms.options = options;
  }
  ~Launch() override;

  // Takes settings, in all processes, until the server is needed. False when nobody wants it any more.
  bool ManageInformation(const std::string& socket);

  Status Start() override;
  std::uint16_t Port() const override { return server->Port(); }
  std::vector<Key> Keys() const override { return server->Keys(); }
  void Stop() override { server->Stop(); }
  QJEvent& Ended() override { return server->Ended(); }

 private:
  struct Question {
    std::int32_t code;
    void (Launch::*answer)();
    bool isForServer;
  };
  // So that nobody waits for the other program's words when the server ends.
  struct HangUp {
    int descriptor;
    void operator()() const noexcept;
  };
  static const Question kQuestions[];
  static const Question* FindQuestion(std::int32_t code);

  bool IsGeneral() const { return grid.World().Rank() == grid.World().Size() - 1; }
  Status Connect(const std::string& socket);
  std::string HearOrder();
  std::shared_ptr<QJSocket> NextGuest();
  bool Answer(std::int32_t code);
  void Acknowledge(std::int32_t code);

  bool Read(std::span<std::byte> words) { return channel->ReadExactly(words).status.Ok(); }
  bool ReadWords(const Setting& setting, std::string& said);
  template <typename Word>
  bool Read(Word& word) {
    return Read(std::as_writable_bytes(std::span(&word, 1)));
  }
  void Write(std::span<const std::byte> words) { (void)channel->WriteAll(words); }  // the next read tells
  template <WireRecord Word>
  void Write(const Word& word) {
    Write(std::as_bytes(std::span(&word, 1)));
  }
  template <typename Record>
  void WriteList(const std::vector<Record>& records) {
    Write(static_cast<std::int32_t>(records.size()));
    Write(std::as_bytes(std::span(records)));
  }

  void TellLevel();
  void TellProcesses();
  void TellMachines();
  void TellMessages();
  void TellTwins();
  void TellVersion();
  void Confirm();
  void Load();
  void TellKeyFile();
  void TellStart();
  void TellPorts();
  std::shared_ptr<QJSocket> TakeAction();

  QJHandle& host;
  QJGrid& grid;
  LaunchTerms terms;
  Status reached;  // the program that has started this one
  std::vector<MachineName> machines;
  StatusLevel highest = StatusLevel::Plain;  // of the messages that have been told
  std::int32_t pending = 0;                  // the code for which the server was needed
  bool isStarted = false;
  std::string loaded;                 // the table of the latest file
  Descriptor line;                    // of the General to the program that has started it
  std::unique_ptr<QJSocket> channel;  // the same
  std::unique_ptr<ServerExtension> server;
  Server* general = nullptr;  // the same, in its process
  std::optional<std::stop_callback<HangUp>> hangUp;
};

}  // namespace zolt
