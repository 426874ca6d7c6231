// Child processes with which this process communicates.
#pragma once

#include <sys/types.h>

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "host/api/sockets.h"

namespace zolt {

// A child process. The stream is connected to its standard input and output.
class QJProgram {
 public:
  // The first word is the path of the program, the others are its arguments, which no shell interprets.
  // `variables` are NAME=VALUE pairs that are added to the environment of this process or replace variables
  // in it. Returns null if the program can't be started.
  static std::unique_ptr<QJProgram> Start(const std::vector<std::string>& words,
                                          const std::vector<std::string>& variables = {});

  // Path of a program in the directory of this process's program.
  static std::string Beside(std::string_view name);

  QJProgram(pid_t started, int stream) : process(started), socket(stream) {}
  // Closes its input and waits for the program to end, unless it has been detached. Kills it if it doesn't
  // end within seconds.
  ~QJProgram();
  QJProgram(const QJProgram&) = delete;
  QJProgram& operator=(const QJProgram&) = delete;

  QJSocket& Stream() { return socket; }
  pid_t Process() const { return process; }
  void Detach() { isOurs = false; }  // it may outlive this process

 private:
  const pid_t process;
  QJSocket socket;
  bool isOurs = true;
};

}  // namespace zolt
