// The file of the request log. It is opened for each line, which is fast enough and lets the log continue
// after the file or its folder has been moved.
#pragma once

#include <memory>
#include <vector>

#include "host/api/files.h"
#include "host/api/server.h"

namespace zolt {

// Not thread-safe.
class LogFile {
 public:
  // The file is created with the first line and named after the server, unless another user's file has this
  // name. Only its owner can read it, since it contains clauses on private tables.
  LogFile(const QJHandle& host, const ActionLogOptions& options, TextView serverName);
  ~LogFile() { Withdraw(); }  // removes the file and its predecessors unless they are to be kept
  LogFile(const LogFile&) = delete;
  LogFile& operator=(const LogFile&) = delete;

  Text MissingFolder() const;  // the configured folder if it doesn't exist, otherwise empty
  // The first folder that exists, even if it isn't writable. Empty if there is none.
  Text Folder() const;
  void Keep() { isKept = true; }
  void Withdraw();  // like the destructor; nothing is written afterwards
  Status Append(std::string line);

 private:
  Status Open(std::unique_ptr<AppendedFile>& file);
  Text OldFile(int number) const;

  const ActionLogOptions settings;
  const Text name;
  std::vector<Text> directories;  // possible directories of the file in order of preference
  bool isKept;
  bool isWithdrawn = false;
  Text path;
  int lastOld = 0;
  bool isIncomplete = false;  // the last line may be incomplete
};

}  // namespace zolt
