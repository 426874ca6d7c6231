// Interface between the server and its host program. The program loads the module, passes its handle to
// `qjextent` and creates servers with `zolt`.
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

// The request log: a file with a line for each request.
struct ActionLogOptions {
  enum class Form { None, Standard, Common };  // Common: the format of web servers, without parameters

  Form form = Form::None;
  bool keep = false;  // after the server has ended
  // If empty: ZOLT_LOG_DIR of the environment, /tmp or HOME, whichever exists first.
  Text directory;
  EncodingId encoding = kUtf8;
  // When the file is larger it is renamed with a number. Numbers start again after `oldFiles`.
  std::int64_t largestFile = std::int64_t{100} << 20;
  int oldFiles = 10;
};

// For groupings by numbers.
struct LevelLimits {
  std::int32_t levels = 0;  // a column with at least as many levels is divided into bins; 0: none is
  std::int32_t bins = 0;    // 0: depends on `levels`
};

struct ServerOptions {
  std::uint16_t port = 0;     // 0: any free port
  int maxConcurrent = 20;     // maximum number of concurrent requests
  int maxConnections = 4096;  // maximum; when it is reached, unauthenticated clients are disconnected
  int threads = 0;            // per request; 0: one for each processor, which worker processes share
  LevelLimits levelLimits{};  // for requests that don't set them
  bool pinThreads = false;    // bind each thread to a processor
  EncodingId encoding = kUtf8;
  // Permissions of other users: those who could read, write or execute a file with these permission bits may
  // use the server, add tables or administer it. 0: like new files of this process, and only its user can
  // administer the server.
  unsigned access = 0;
  Text directory = U"/tmp";      // for the files with the port and the keys
  std::uint64_t signingKey = 0;  // for signed requests; 0: they are refused
  // Percentage of the machine's memory that may be in use when rows are added; 100: no limit. By default 75
  // for a grid, and what is available for a server with a single process.
  std::optional<double> memoryPercent{};
  std::optional<double> streamPercent{};  // the same while clients receive rows from every process of a grid
  double virtualBytes = 0;  // limit for the address space of the process when rows are added; 0: no limit
  Text locale = U"en_US";   // for requests without a locale
  // In seconds. A grid ends when it is older than `lifetime` and no client has connected for `idleTime`; 0:
  // never.
  std::int64_t lifetime = 0;
  std::int64_t idleTime = 0;
  ActionLogOptions log{};
  // Number of read replicas beside the processes of a grid that get a copy of each new table, to answer
  // queries while the grid is busy.
  int replicaCount = 0;
  // In a read replica: the address of its grid, and the process beside which it runs.
  struct Parent {
    std::string host;
    std::uint16_t port = 0;  // 0: not a replica
    int rank = 0;
  } parent{};
};

// A server that runs in this process.
class ServerExtension {
 public:
  // Stops the server, waits for its requests and removes its files.
  virtual ~ServerExtension() = default;

  // Returns when the server is ready for clients. Failures are reported in the host's journal.
  virtual Status Start() = 0;
  virtual std::uint16_t Port() const = 0;  // 0 if clients don't connect to this process
  // The rights to the server, with the path of the key file and the key.
  struct Key {
    Text store;
    std::uint64_t value;
  };
  virtual std::vector<Key> Keys() const = 0;
  // Thread-safe. Requests that wait for their clients end immediately.
  virtual void Stop() = 0;
  // Posted when the server has ended for any reason.
  virtual QJEvent& Ended() = 0;
};

// Functions of the module by name.
using HostEntry = int(QJHandle*);                                     // "qjextent"
using ServerEntry = ServerExtension*(QJGrid*, const ServerOptions*);  // "zolt"

}  // namespace zolt
