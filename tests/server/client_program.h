// Fixture that runs the command-line client as users do, with a server that all its tests share.
#pragma once

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "client/tables.h"
#include "tests/server_program.h"

namespace zolt {

class ClientProgram : public testing::Test {
 protected:
  // Result of a command.
  struct Answer {
    int exitCode;
    std::string text;  // including errors
  };

  ClientProgram() { std::ofstream(file) << "n,größe\n1,\"日\n本\"\n2,\n"; }
  ~ClientProgram() override {
    std::filesystem::remove(file);
    DropAll();
  }
  void DropAll() const {
    for (const TableDescription& table : AskTables(address)) AskDrop(address, table.name);
  }

  // Runs commands in a shell with the program's path and the server's port. Leak detection is disabled, since
  // it would take a third more time and the program exits immediately anyway.
  Answer Run(const std::string& commands) const {
    const std::string folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    const std::string port = std::to_string(address.port);
    const std::string line = "exec 2>&1; export LC_ALL=C.UTF-8 PATH='" + folder +
                             "':$PATH ZOLT_PORT=" + port + " ASAN_OPTIONS=detect_leaks=0; " + commands;
    std::FILE* const output = popen(line.c_str(), "r");
    std::string text;
    for (int byte; (byte = std::fgetc(output)) != EOF;) text += static_cast<char>(byte);
    return {WEXITSTATUS(pclose(output)), text};
  }

  const std::string file =
      std::filesystem::temp_directory_path() / ("client_" + std::to_string(getpid()) + ".csv");
  const ServerAddress address = Server().Address();

 private:
  // Shared by all tests of a process.
  static const ServerProgram& Server() {
    static const ServerProgram server;
    return server;
  }
};

}  // namespace zolt
