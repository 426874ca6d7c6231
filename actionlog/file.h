// The file of the action log. It is opened for each line, which costs little and makes the log go on when
// somebody moves the file or its folder away.
#pragma once

#include <memory>
#include <vector>

#include "host/api/files.h"
#include "host/api/server.h"

namespace zolt {

// Used by one thread at a time.
class LogFile {
 public:
  // Named after the server. Nothing is made before the first line. Only its owner may read it, as it has
  // clauses on private tables.
  LogFile(const QJHandle& host, const ActionLogOptions& options, TextView serverName);
  ~LogFile() { Withdraw(); }  // removes the file and its predecessors unless they are to be kept
  LogFile(const LogFile&) = delete;
  LogFile& operator=(const LogFile&) = delete;

  Text MissingFolder() const;  // that the owner has named for it; empty when all is well
  void Keep() { isKept = true; }
  void Withdraw();  // as at the end; nothing is written from now on
  Status Append(std::string line);

 private:
  Status Open(std::unique_ptr<AppendedFile>& file);
  Status CheckZoltLogPath();
  Text OldFile(int number) const;

  const ActionLogOptions settings;
  const Text name;
  std::vector<Text> directories;  // where the file may lie, the best first
  bool isKept;
  bool isWithdrawn = false;
  Text path;
  int lastOld = 0;
  bool isTorn = false;  // the last line may have no end
};

}  // namespace zolt
