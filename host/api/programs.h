// Programs that run beside this process and speak with it.
#pragma once

#include <sys/types.h>

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "host/api/sockets.h"

namespace zolt {

// It reads what is written to its stream, and what it prints is read there.
class QJProgram {
 public:
  // The first word is the file of the program, which gets the others as they are: no shell looks at them.
  // Null when the system can't start it. It has the environment of this process, with these variables, each
  // as NAME=VALUE, in the place of others of their names.
  static std::unique_ptr<QJProgram> Start(const std::vector<std::string>& words,
                                          const std::vector<std::string>& variables = {});

  // The file of a program that lies beside that of this process.
  static std::string Beside(std::string_view name);

  QJProgram(pid_t started, int stream) : process(started), socket(stream) {}
  // Lets it read the end and waits for it, if it hasn't been let go. One that doesn't end by itself within
  // seconds is killed.
  ~QJProgram();
  QJProgram(const QJProgram&) = delete;
  QJProgram& operator=(const QJProgram&) = delete;

  QJSocket& Stream() { return socket; }
  pid_t Process() const { return process; }
  void LetGo() { isOurs = false; }  // it may outlive this process

 private:
  const pid_t process;
  QJSocket socket;
  bool isOurs = true;
};

}  // namespace zolt
