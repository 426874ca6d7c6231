// Messages of the compiler about a client's programs, and of these programs while they run. On request the
// client gets a table of them with its reply.
#pragma once

#include <cstddef>
#include <functional>
#include <mutex>
#include <utility>
#include <vector>

#include "request/request.h"

namespace zolt {

class ProgramLog {
 public:
  // A message and the thread that reported it.
  struct Line {
    std::size_t thread;
    Text text;
  };

  void Add(std::size_t thread, std::vector<JournalLine> messages);
  std::vector<Line> Take() { return std::move(lines); }  // after the threads have ended

  // Some replies end with the name of the table in addition to the one that all end with.
  bool isNamedTwice = false;

 private:
  std::mutex lock;
  std::vector<Line> lines;
};

// Creates the log if the client wants one. Called in all processes before a program is compiled.
void CreateDebugTempTable(RequestContext& ccx);

// Moves the messages of a journal into the log; without a log they stay. Thread-safe.
void dumpLogToTempTable(RequestContext& ccx, QJJournal& journal, std::size_t thread);

// Runs a step that compiles a program of the client. Messages of the compiler go to the log, and its first
// error to the client.
Status CompileProgram(RequestContext& ccx, QJJournal& journal, const std::function<Status()>& step);

// Sends the client the last error message that a program wrote before it failed, or `usual` if there is none.
void PassOnFailure(RequestContext& ccx, const QJJournal& journal, TextView usual);

}  // namespace zolt
