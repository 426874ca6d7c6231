// A server as the program drives that hosts it. The program loads the module, stores its handle there with
// `qjextent` and gets servers from `zolt`.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "host/api/grid.h"
#include "host/api/kernel.h"
#include "host/api/language.h"
#include "host/api/status.h"

namespace zolt {

// The action log has a line for each request. It is a file of the server's own.
struct ActionLogOptions {
  enum class Form { None, Standard, Common };  // Common: as web servers write it, without the parameters

  Form form = Form::None;
  bool keep = false;  // after the server has ended
  // Empty: ZOLT_LOG_DIR of the environment, /tmp or HOME, whichever is there first.
  Text directory;
  EncodingId encoding = kUtf8;
  // A larger file gets a number instead of its place; the numbers start again after the last one.
  std::int64_t largestFile = std::int64_t{100} << 20;
  int oldFiles = 10;
};

struct ServerOptions {
  std::uint16_t port = 0;     // 0: any free one
  int maxConcurrent = 20;     // requests that run at once
  int maxConnections = 4096;  // at once; then the strangers among them make room
  int threads = 0;            // that work for one request; 0: one for each processor
  bool pinThreads = false;    // keep each of them on a processor of its own
  EncodingId encoding = kUtf8;
  // Who else may use the server, add tables and administer it: those who could read, write and execute a file
  // with these permission bits. 0: as new files of this process, and nobody else administers.
  unsigned access = 0;
  Text directory = U"/tmp";      // of the files that tell the port and the keys
  std::uint64_t signingKey = 0;  // of signed requests; 0: none are served
  // Of the machine's memory that may be in use when rows are added; 100: no limit. Without it a grid has 75,
  // and a server of one process takes what is available.
  std::optional<double> memoryPercent{};
  std::optional<double> streamPercent{};  // the same when clients take rows from every process of a grid
  double virtualBytes = 0;                // that the process may have when rows are added; 0: no limit
  Text locale = U"en_US";                 // of requests that bring none
  // Seconds. A grid ends by itself when it is older than this and no client has come for the idle time; 0:
  // never.
  std::int64_t lifetime = 0;
  std::int64_t idleTime = 0;
  ActionLogOptions log{};
  // How many small servers beside the processes of a grid get a copy of each new table, to answer about it
  // while the grid does other things.
  int children = 0;
  // Of such a server: where its grid listens, and beside which process it stands.
  struct Parent {
    std::string host;
    std::uint16_t port = 0;  // 0: it is on its own
    int rank = 0;
  } parent{};
};

class ServerExtension {
 public:
  // Stops the server, waits for its requests and removes what it made.
  virtual ~ServerExtension() = default;

  // The server listens and answers when this returns. The host's journal is told of a failure.
  virtual Status Start() = 0;
  virtual std::uint16_t Port() const = 0;  // 0 when clients don't talk to this process
  // The rights to the server: where their keys lie, and what these are.
  struct Key {
    Text store;
    std::uint64_t value;
  };
  virtual std::vector<Key> Keys() const = 0;
  // From any thread. Requests that wait for their client end at once.
  virtual void Stop() = 0;
  // Posted when the server has ended, whoever stopped it.
  virtual QJEvent& Ended() = 0;
};

// Entries of the module, by their names there.
using HostEntry = int(QJHandle*);                                     // "qjextent"
using ServerEntry = ServerExtension*(QJGrid*, const ServerOptions*);  // "zolt"

}  // namespace zolt
