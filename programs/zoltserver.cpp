// The server. Under mpiexec, it is one process of a grid.
#include <CLI/CLI.hpp>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <map>
#include <vector>

#include "client/files.h"
#include "client/load.h"
#include "host/api/launch.h"
#include "host/api/server.h"
#include "host/api/sockets.h"
#include "programs/commands/help.h"
#include "programs/default_port.h"
#include "programs/hosting.h"
#include "programs/option_checks.h"
#include "tables/saved/table_file_names.h"

namespace {

using namespace zolt;

// Whether another program listens on the port.
bool IsTaken(std::uint16_t port) { return QJSocket::Connect("127.0.0.1", port) != nullptr; }

// Accepts octal modes with and without a leading 0.
std::string CheckMode(std::string& mode) {
  const std::size_t digits = mode.size() - mode.starts_with('0');
  const bool isMode = digits <= 3 && mode.find_first_not_of("01234567") == std::string::npos;
  mode.insert(0, 1, '0');
  return isMode ? "" : "expected an octal mode such as 750.";
}

std::string CheckFolder(const std::string& path) {
  return std::filesystem::is_directory(path) ? "" : "there is no folder " + path + ".";
}

// Reads the key from a file, as other users can see command lines.
std::string ReadKey(const std::string& path, std::uint64_t& key) {
  std::ifstream file(path, std::ios::binary);
  char bytes[sizeof key + 1];
  file.read(bytes, sizeof bytes);
  if (file.gcount() != sizeof key) return path + " must contain exactly 8 bytes.";
  std::memcpy(&key, bytes, sizeof key);
  return key == 0 ? path + " contains only zeros." : "";
}

// Loads the tables of --load. A file that can't be loaded is reported and skipped.
void LoadTables(const std::vector<std::string>& files, std::uint16_t port, unsigned access) {
  const ServerAddress server{.port = port};
  for (const std::string& file : files) {
    try {
      std::string table = TableNameOfCsv(file, kUtf8);
      if (IsTableFile(file)) {
        table = AskLoad(server, file, {}, {.access = access});
      } else if (IsExported(file)) {
        table = TableNameOf(std::filesystem::path(file).replace_extension().string(), kUtf8);
        ImportTable(server, file, table, false, access);
      } else {
        const LoadedFile loaded = LoadCsv(server, file, table, {}, {.access = access});
        if (!loaded.unclearMarks.empty() || !loaded.commaTexts.empty() || !loaded.unclearDates.empty()) {
          std::fprintf(stderr,
                       "Numbers or dates in %s are ambiguous. 'zolt load' says how they are read, and with "
                       "which options to change that.\n",
                       file.c_str());
        }
      }
      std::fprintf(stderr, "Loaded %s as table %s.\n", file.c_str(), table.c_str());
    } catch (const std::exception& error) {
      std::fprintf(stderr, "Can't load %s: %s\n", file.c_str(), error.what());
    }
  }
}

// Warns about options that have no effect.
void WarnOfIgnored(const ServerOptions& options, const Communicator& grid) {
  if (options.lifetime == 0 && options.idleTime == 0) return;
  if (grid.Size() == 1) {
    std::fputs("--lifetime and --idle only affect grids. This server runs until it is stopped.\n", stderr);
  } else if (options.lifetime == 0 && grid.Rank() == grid.Size() - 1) {
    std::fputs("--idle requires --lifetime. This grid runs until it is stopped.\n", stderr);
  }
}

// Falls back to any free port if another server has taken the default one meanwhile.
std::unique_ptr<HostedServer> Begin(QJHandle& host, QJGrid& grid, ServerOptions options,
                                    const std::string& launcher, bool orAnyPort) {
  auto server = std::make_unique<HostedServer>(host, grid, options, launcher);
  if (!*server || (*server)->Start().Ok()) return server;
  server.reset();
  if (!orAnyPort) return nullptr;
  options.port = 0;
  return Begin(host, grid, options, launcher, false);
}

// Programs read the port from stdout.
void ShowPort(std::uint16_t port, bool isUsual) {
  if (isUsual && port != kDefaultPort) {
    std::fprintf(stderr, "Port %d is in use. To use this server, type: export ZOLT_PORT=%d\n", kDefaultPort,
                 port);
  }
  std::printf("port %d\n", port);
}

int Run(const ServerOptions& options, const std::vector<std::string>& files, const std::string& launcher,
        bool orAnyPort) {
  const EndSignals endings;
  PrepareProcess();
  const auto host = CreateHostHandle();
  ShowMessages(*host);
  const auto grid = JoinGrid(*host);
  if (!grid) return 1;
  WarnOfIgnored(options, grid->World());
  const auto hosted = Begin(*host, *grid, options, launcher, orAnyPort);
  if (!hosted) return 1;
  const HostedServer& server = *hosted;
  if (!server) return server.HasFailed();
  if (server->Port() != 0) {
    LoadTables(files, server->Port(), options.access);
    ShowPort(server->Port(), orAnyPort);
  }
  std::fflush(stdout);

  endings.Await(*server);
  return 0;
}

// Options of the command line that aren't part of ServerOptions.
struct Start {
  std::string folder, modules, launcher;
  std::vector<std::string> files;
};

void AddLimits(CLI::App& app, ServerOptions& options) {
  app.add_option("--threads", options.threads,
                 "Number of threads for each request; by default one for each processor, which the worker "
                 "processes of a grid on the same machine share")
      ->check(Between(0, 1024));
  app.add_flag("--pin-threads", options.pinThreads, "Bind each thread to a processor");
  const auto percent = Between(0.0, 100.0);
  app.add_option("--memory", options.memoryPercent,
                 "Refuse requests that would bring the memory in use, by all programs of the machine or "
                 "container, above this percentage; 100: no limit. By default 75 for a grid, and all "
                 "available memory for a single process")
      ->check(percent);
  app.add_option("--stream-memory", options.streamPercent,
                 "Limit like --memory for clients that read rows from every process of a grid; by default "
                 "that of --memory")
      ->check(percent);
  app.add_option_function<double>(
         "--addresses", [&options](double mebibytes) { options.virtualBytes = mebibytes * 1024 * 1024; },
         "Maximum virtual memory of a process in MiB; unlimited by default")
      ->check(Between(0.0, 1e9));
  app.add_option("--requests", options.maxConcurrent,
                 "Maximum number of concurrent requests; further ones wait")
      ->capture_default_str()
      ->check(Between(1, 10'000));
  app.add_option("--connections", options.maxConnections,
                 "Maximum number of connections; when it is reached, idle clients that have not "
                 "authenticated are dropped")
      ->capture_default_str()
      ->check(Between(1, 100'000));
  app.add_option(
         "--replicas,--children", options.replicaCount,
         "Number of read replicas of each table, which a grid keeps in separate processes for small queries")
      ->capture_default_str()
      ->check(Between(0, 10'000));
}

void AddRights(CLI::App& app, ServerOptions& options) {
  app.add_option("--access", options.access,
                 "Permissions of owner, group and others, as for a file, such as 750. Read: query tables of "
                 "--load; write: add tables and change those of --load; execute: administer the server")
      ->transform(CLI::Validator(CheckMode, ""))
      ->type_name("MODE");
  app.add_option(
         "--signing-key",
         "File with an 8-byte secret key. Applications with the same key can sign requests that give their "
         "users access to some rows and columns; without the option, signed requests are refused")
      ->check([&options](const std::string& path) { return ReadKey(path, options.signingKey); })
      ->type_name("FILE");
  // Not checked here, as only one process of a grid needs the folder.
  app.add_option_function<std::string>(
         "--keys",
         [&options](const std::string& path) {
           options.directory = FromUtf8(std::filesystem::absolute(path).string());
         },
         "Folder for access keys, which clients read to authenticate; /tmp by default")
      ->type_name("FOLDER");
}

void AddFiles(CLI::App& app, Start& start) {
  app.add_option("--files", start.folder,
                 "Folder in which a grid saves the tables of 'zolt save --on-server'; all its processes must "
                 "have access to it")
      ->envname("QJMPI_MAPRHDFSPREFIX")
      ->type_name("FOLDER");
  app.add_option("--modules", start.modules, "Folder of modules that clients can run ('zolt help external')")
      ->envname("ZOLT_MODULES")
      ->check(CheckFolder)
      ->type_name("FOLDER");
  app.add_option("--load", start.files,
                 "Saved tables or CSV files to load at the start; /data/sales.csv becomes DATA.SALES")
      ->type_name("FILE");
  app.add_option("--launcher", start.launcher,
                 "Unix socket of the program that launches this server for itself; the server ends with it")
      ->type_name("SOCKET");
}

void AddEnd(CLI::App& app, ServerOptions& options) {
  const auto seconds = Between(0, 1'000'000'000);
  app.add_option("--lifetime", options.lifetime, "Seconds after which a grid ends")->check(seconds);
  app.add_option("--idle", options.idleTime,
                 "With --lifetime, let the grid run on until no client has connected for so many seconds")
      ->check(seconds);
}

void AddLog(CLI::App& app, ServerOptions& options) {
  using Form = ActionLogOptions::Form;
  const std::map<std::string, Form> forms{
      {"standard", Form::Standard}, {"common", Form::Common}, {"none", Form::None}};
  options.log.form = Form::Standard;
  app.add_option(
         "--log", options.log.form,
         "Format of the request log, a file ZOLT.*.log in ZOLT_LOG_DIR or /tmp: standard, common or none")
      ->transform(ValueOf(forms))
      ->type_name("FORM")
      ->default_str("standard");
  app.add_option_function<std::int64_t>(
         "--log-size", [&options](std::int64_t mebibytes) { options.log.largestFile = mebibytes << 20; },
         "Maximum size of a log file in MiB; then a new one is started")
      ->default_str("100")
      ->check(Between(1, 1'000'000));
  app.add_option("--old-logs", options.log.oldFiles, "Number of full log files to keep")
      ->capture_default_str()
      ->check(Between(1, 10'000));
  app.add_flag("--keep-log", options.log.keep, "Keep the log when the server ends");
}

}  // namespace

int main(int argc, char** argv) {
  CLI::App app("In-memory analytics server. It runs until it gets a signal or 'zolt stop'.", "zoltserver");
  app.formatter(std::make_shared<HelpText>());
  ServerOptions options;
  Start start;
  const std::string portHelp = "Port to listen on; 0 chooses a free one. " + std::to_string(kDefaultPort) +
                               " by default, or a free port if that is taken";
  const CLI::Option* const port = app.add_option("--port", options.port, portHelp)->check(Between(0, 65535));
  AddLimits(app, options);
  AddRights(app, options);
  app.add_option_function<std::string>(
         "--locale", [&options](const std::string& name) { options.locale = FromUtf8(name); },
         "Default locale for sorting texts")
      ->default_str("en_US")
      ->check([](const std::string& name) {
        return CreateLocale(FromUtf8(name)) ? "" : name + " isn't a known locale. Use a name such as en_US.";
      })
      ->type_name("NAME");
  AddFiles(app, start);
  AddEnd(app, options);
  AddLog(app, options);
  try {
    app.parse(argc, argv);
  } catch (const CLI::ParseError& error) {
    return app.exit(error) == 0 ? 0 : 2;
  }
  const bool isUsual = port->empty() && start.launcher.empty();
  if (isUsual && !IsTaken(kDefaultPort)) options.port = kDefaultPort;
  // Modules of the server read these variables.
  if (!start.folder.empty()) setenv("QJMPI_MAPRHDFSPREFIX", start.folder.c_str(), true);
  if (!start.modules.empty()) setenv("ZOLT_MODULES", start.modules.c_str(), true);
  return Run(options, start.files, start.launcher, isUsual);
}
