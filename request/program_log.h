// What the compilers say about a client's programs, and the programs themselves while they run. A client that
// asks for it gets a table of these messages with its answer.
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
  struct Line {
    std::size_t thread;
    Text text;
  };

  void Add(std::size_t thread, std::vector<JournalLine> messages);
  std::vector<Line> Take() { return std::move(lines); }  // when the threads have ended

  bool isNamedTwice = false;  // some answers end with its name, and all do

 private:
  std::mutex lock;
  std::vector<Line> lines;
};

// Begins the log of the request if its client wants one. Called in all processes before a program is
// compiled.
void CreateDebugTempTable(RequestContext& ccx);

// Moves the messages of a journal into the log; without one they stay. From any thread.
void dumpLogToTempTable(RequestContext& ccx, QJJournal& journal, std::size_t thread);

// Runs a step that compiles a program of the client. What the compiler says goes to the log, and the client
// hears what is wrong.
Status CompileProgram(RequestContext& ccx, QJJournal& journal, const std::function<Status()>& step);

// Tells the client what a program has said at last before it failed. Some say nothing, and for these stands
// `usual`.
void PassOnFailure(RequestContext& ccx, const QJJournal& journal, TextView usual);

}  // namespace zolt
