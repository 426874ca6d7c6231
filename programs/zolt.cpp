// The command-line client.
#include <stdio_ext.h>

#include <cstdio>
#include <filesystem>
#include <stdexcept>
#include <system_error>

#include "client/tables.h"
#include "programs/commands/command.h"
#include "programs/commands/elapsed_time.h"
#include "programs/commands/error_messages.h"
#include "programs/commands/help.h"
#include "programs/commands/input_checks.h"
#include "programs/commands/messages.h"
#include "programs/commands/new_tables.h"
#include "programs/commands/omitted_rows.h"
#include "programs/commands/parallel_load.h"
#include "programs/commands/result_tables.h"
#include "programs/commands/text_table.h"
#include "programs/default_port.h"
#include "programs/option_checks.h"
#include "runtime/process/clock.h"
#include "server/version.h"

namespace {

std::string OwnVersion() {
  std::string version = "zolt ";
  for (const int part : {0, 1, 2})
    version += (part > 0 ? "." : "") + std::to_string(zolt::kServerVersion[part]);
  return version;
}

// Reports failed writes. An error of an earlier write must be checked separately, since the last flush may
// succeed.
bool IsOutputWhole() {
  zolt::ElapsedTime::End();
  const bool isWhole = std::ferror(stdout) == 0;
  if (std::fflush(stdout) != 0) {
    std::perror("The output can't be written");
    return false;
  }
  if (!isWhole) std::fputs("The output can't be written: part of it was lost.\n", stderr);
  return isWhole;
}

// Drops the temporary tables of a failed command, except those that its message offers to the user. The
// command may have dropped or renamed some of them itself.
void DropTemporaries(const zolt::ServerAddress& server) {
  for (const std::string& table : server.snapshot->temporaries) {
    try {
      AskDrop(server, table);
    } catch (const zolt::ConnectionLost&) {
      return;
    } catch (const std::exception&) {
    }
  }
}

// Exit status: 1 if a command failed, 2 if the command line is invalid. Throws TableChanged if the command
// should start over, unless this is its last attempt. At most, it has replaced tables that it hadn't read.
int Run(int argc, char** argv, bool isLast, bool mayRowsChange) {
  const std::span<const char* const> words(argv, static_cast<std::size_t>(argc));
  CLI::App app(
      "Command-line client of zolt, an in-memory analytics server. 'zolt help COMMAND' explains a command.",
      "zolt");
  app.formatter(std::make_shared<zolt::HelpText>());
  zolt::TableSnapshot snapshot;
  snapshot.mayRowsChange = mayRowsChange;
  zolt::ServerAddress server{.port = zolt::kDefaultPort, .snapshot = &snapshot};
  app.add_option("--host", server.host, "Host name or address of the server")->capture_default_str();
  app.add_option("--port", server.port, "Port of the server")
      ->capture_default_str()
      ->envname("ZOLT_PORT")
      ->check(zolt::Between(1, 65535));
  app.add_option("--keys", server.keys,
                 "Access keys for a server on another machine: a copy of its key folder, to which the keys "
                 "of new tables are added, or a single key file")
      ->envname("ZOLT_KEYS")
      ->type_name("PATH");
  app.set_version_flag("--version", OwnVersion(),
                       "Print the version of this program ('zolt info' prints that of the server)");
  using Form = zolt::TextTable::Form;
  const auto addForm = [&](const char* name, Form form, const char* help) {
    return app.add_flag_callback(
        name, [form] { zolt::TextTable::form = form; }, help);
  };
  addForm("--csv", Form::Csv, "Print tables as CSV")
      ->excludes(addForm("--arrow", Form::Arrow, "Print tables as Apache Arrow streams"));
  app.add_option("--show", zolt::NamedTables::wanted,
                 "Print only the result table with this name. By default all are printed, but only the first "
                 "with --csv or --arrow")
      ->type_name("NAME");
  app.fallthrough();  // these options can also follow the command
  zolt::Command::AddAll(app, server, words);
  app.failure_message([&](const CLI::App*, const CLI::Error& error) {
    return zolt::ExplainParsing(app, words, error) + '\n';
  });
  app.require_subcommand(0, 1);
  app.allow_extras();  // after the commands, which have no extra arguments
  std::vector<std::string> omitted;
  app.parse_complete_callback([&] {
    zolt::CheckAreKnown(app, words);
    // Under mpiexec, some machines may have no keys.
    std::error_code ignored;
    const bool hasKeys = server.keys.empty() || std::filesystem::exists(server.keys, ignored);
    if (!hasKeys && !zolt::IsUnderMpi()) {
      throw zolt::InvalidCommand("There are no access keys at " + server.keys + " (--keys or ZOLT_KEYS).");
    }
    CLI::App& command = *app.get_subcommands().front();
    zolt::CheckArguments(server, command);
    omitted = zolt::DescribeOmitted(server, command);
  });
  try {
    const zolt::ElapsedTime counter;
    zolt::CheckIsQuoted(words);
    try {
      app.parse(argc, argv);
    } catch (...) {
      DropTemporaries(server);
      throw;
    }
    const std::string missing = zolt::NamedTables::Missing(app.get_subcommands().front()->get_name());
    if (!missing.empty()) throw zolt::InvalidCommand(missing);
    for (const std::string& rows : omitted) zolt::PrintInfo(rows);
    if (!IsOutputWhole()) return 1;
    // Commands such as `append` only read the columns.
    const bool hasResult = !snapshot.isOver || !snapshot.temporaries.empty();
    if (snapshot.haveRowsChanged && hasResult) {
      std::fputs(
          "Rows changed while they were being read, so parts of the result may differ in their rows.\n",
          stderr);
    }
    return 0;
  } catch (const CLI::ParseError& error) {
    if (app.exit(error) != 0) return 2;  // otherwise help was requested
    return IsOutputWhole() ? 0 : 1;
  } catch (const zolt::InvalidCommand& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 2;
  } catch (const zolt::TableChanged& changed) {
    if (!isLast) throw;
    std::fprintf(stderr, "%s The same happened in further attempts. Try again later.\n",
                 zolt::Explain(server, app, words, changed.failure).c_str());
  } catch (const zolt::AlreadyReported&) {
  } catch (const zolt::RequestFailed& failure) {
    std::fprintf(stderr, "%s\n", zolt::Explain(server, app, words, failure).c_str());
  } catch (const std::logic_error&) {  // the reply lacks what the client has accessed
    std::fputs("The server sent a reply in an unexpected format.\n", stderr);
  } catch (const std::bad_alloc&) {
    std::fputs("Out of memory on this machine.\n", stderr);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
  }
  return 1;
}

}  // namespace

int main(int argc, char** argv) {
  // Holds the result back until the command ends, and the counter of seconds has been erased.
  static char result[std::size_t{1} << 16];
  std::setvbuf(stdout, result, _IOFBF, sizeof result);
  constexpr int kAttempts = 4;  // starts over three times
  constexpr double kShort = 1;  // second; longer commands start over only once for changed rows
  const double begin = zolt::SteadyTime();
  for (int attempt = 1;; ++attempt) {
    const bool isLast = attempt == kAttempts, isLong = zolt::SteadyTime() - begin > kShort;
    try {
      return Run(argc, argv, isLast, isLast || isLong);
    } catch (const zolt::TableChanged&) {
      __fpurge(stdout);  // what the attempt has printed
      zolt::NamedTables::Clear();
      zolt::NewTableNames::Clear();
    }
  }
}
