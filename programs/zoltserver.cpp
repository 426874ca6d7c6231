// Hosts a server until it is asked to end. Under mpiexec it is a process of a grid.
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
#include "programs/hosting.h"
#include "programs/usual_port.h"
#include "tables/saved/names.h"

namespace {

using namespace zolt;

// Somebody answers there already.
bool IsTaken(std::uint16_t port) { return QJSocket::Connect("127.0.0.1", port) != nullptr; }

// Everybody writes modes in octal digits, not everybody with a 0 in front.
std::string CheckMode(std::string& mode) {
  const std::size_t digits = mode.size() - mode.starts_with('0');
  const bool isMode = digits <= 3 && mode.find_first_not_of("01234567") == std::string::npos;
  mode.insert(0, 1, '0');
  return isMode ? "" : "This is no mode of a file.";
}

// A file, as lists of processes show command lines to everybody.
std::string ReadKey(const std::string& path, std::uint64_t& key) {
  std::ifstream file(path, std::ios::binary);
  char bytes[sizeof key + 1];
  file.read(bytes, sizeof bytes);
  if (file.gcount() != sizeof key) return path + " doesn't hold 8 bytes.";
  std::memcpy(&key, bytes, sizeof key);
  return key == 0 ? path + " holds only zeros." : "";
}

// A server without one of its tables is better than none.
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
        (void)LoadCsv(server, file, table, {}, {.access = access});
      }
      std::fprintf(stderr, "%s is loaded as %s.\n", file.c_str(), table.c_str());
    } catch (const std::exception& error) {
      std::fprintf(stderr, "%s isn't loaded: %s\n", file.c_str(), error.what());
    }
  }
}

// Of the options that end a grid.
void TellWhatIsIgnored(const ServerOptions& options, const Communicator& grid) {
  if (options.lifetime == 0 && options.idleTime == 0) return;
  if (grid.Size() == 1) {
    std::fputs("--lifetime and --idle are for grids: this server stays until somebody stops it.\n", stderr);
  } else if (options.lifetime == 0 && grid.Rank() == grid.Size() - 1) {
    std::fputs("--idle says nothing without --lifetime: this grid stays until somebody stops it.\n", stderr);
  }
}

// Of several servers that begin at the same moment one gets the usual port.
std::unique_ptr<HostedServer> Begin(QJHandle& host, QJGrid& grid, ServerOptions options,
                                    const std::string& launcher, bool orAnyPort) {
  auto server = std::make_unique<HostedServer>(host, grid, options, launcher);
  if (!*server || (*server)->Start().Ok()) return server;
  server.reset();
  if (!orAnyPort) return nullptr;
  options.port = 0;
  return Begin(host, grid, options, launcher, false);
}

int Run(const ServerOptions& options, const std::vector<std::string>& files, const std::string& launcher,
        bool orAnyPort) {
  const Endings endings;
  PrepareProcess();
  const auto host = CreateHostHandle();
  ShowMessages(*host);
  const auto grid = JoinGrid(*host);
  if (!grid) return 1;
  TellWhatIsIgnored(options, grid->World());
  const auto hosted = Begin(*host, *grid, options, launcher, orAnyPort);
  if (!hosted) return 1;
  const HostedServer& server = *hosted;
  if (!server) return server.HasFailed();
  if (server->Port() != 0) {
    LoadTables(files, server->Port(), options.access);
    std::printf("port %d\n", server->Port());
  }
  std::fflush(stdout);

  endings.Await(*server);
  return 0;
}

// What the command line says beside the options of the server.
struct Start {
  std::string folder, modules, launcher;
  std::vector<std::string> files;
};

void AddLimits(CLI::App& app, ServerOptions& options) {
  app.add_option("--threads", options.threads, "Threads that work for one request; all processors by default")
      ->check(CLI::Range(0, 1024).description(""));
  app.add_flag("--pin-threads", options.pinThreads, "Keep each of them on a processor of its own");
  const auto percent = CLI::Range(0.0, 100.0).description("");
  app.add_option(
         "--memory", options.memoryPercent,
         "Maximum percentage of the machine's or container's memory in use, by all programs, when tables "
         "grow; 100: no limit. By default a server takes what is available, and a grid stops at 75")
      ->check(percent);
  app.add_option("--stream-memory", options.streamPercent,
                 "The same for clients that read rows from every process of a grid; as --memory by default")
      ->check(percent);
  app.add_option_function<double>(
         "--addresses", [&options](double mebibytes) { options.virtualBytes = mebibytes * 1024 * 1024; },
         "MiB of virtual memory up to which tables may grow in a process; no limit by default")
      ->check(CLI::Range(0.0, 1e9).description(""));
  app.add_option("--requests", options.maxConcurrent, "Requests that run at once; the others wait")
      ->capture_default_str()
      ->check(CLI::Range(1, 10'000).description(""));
  app.add_option(
         "--connections", options.maxConnections,
         "Clients that are connected at once, if the system allows so many open files; then new ones take "
         "the places of silent strangers")
      ->capture_default_str()
      ->check(CLI::Range(1, 100'000).description(""));
  app.add_option("--children", options.children,
                 "Copies of each table that a grid hands to small servers beside it, which answer for it")
      ->capture_default_str()
      ->check(CLI::Range(0, 10'000).description(""));
}

void AddRights(CLI::App& app, ServerOptions& options) {
  app.add_option("--access", options.access,
                 "Permissions, as for a file: read tables (r), add tables and change those of --load (w), "
                 "administer (x); 750, for example")
      ->transform(CLI::Validator(CheckMode, ""))
      ->type_name("MODE");
  app.add_option("--signing-key",
                 "File of the 8 bytes that sign requests; without it signed ones are refused")
      ->check([&options](const std::string& path) { return ReadKey(path, options.signingKey); })
      ->type_name("FILE");
  // On a grid the others don't need it.
  app.add_option_function<std::string>(
         "--keys",
         [&options](const std::string& path) {
           options.directory = FromUtf8(std::filesystem::absolute(path).string());
         },
         "Folder for the files of keys, by which others find their rights; /tmp by default")
      ->type_name("FOLDER");
}

void AddFiles(CLI::App& app, Start& start) {
  app.add_option("--files", start.folder, "Where a grid saves tables: a folder that all its processes reach")
      ->envname("QJMPI_MAPRHDFSPREFIX")
      ->type_name("FOLDER");
  app.add_option("--modules", start.modules, "Folder of the modules that clients may let work on rows")
      ->envname("ZOLT_MODULES")
      ->check(CLI::ExistingDirectory.description(""))
      ->type_name("FOLDER");
  app.add_option("--load", start.files,
                 "Saved tables, or CSV files, to begin with: /data/sales.csv becomes DATA.SALES")
      ->type_name("FILE");
  app.add_option("--launcher", start.launcher,
                 "Local socket of the program that starts this one: it talks to the server there, and the "
                 "server ends with it")
      ->type_name("SOCKET");
}

void AddEnd(CLI::App& app, ServerOptions& options) {
  const auto seconds = CLI::Range(0, 1'000'000'000).description("");
  app.add_option("--lifetime", options.lifetime, "Seconds after which a grid ends by itself")->check(seconds);
  app.add_option("--idle", options.idleTime, "Seconds without a client that it then waits for")
      ->check(seconds);
}

void AddLog(CLI::App& app, ServerOptions& options) {
  using Form = ActionLogOptions::Form;
  const std::map<std::string, Form> forms{
      {"standard", Form::Standard}, {"common", Form::Common}, {"none", Form::None}};
  options.log.form = Form::Standard;
  app.add_option(
         "--log", options.log.form,
         "Form of the action log, a file ZOLT.*.log in ZOLT_LOG_DIR or /tmp: standard, common or none")
      ->transform(CLI::Transformer(forms).description(""))
      ->type_name("FORM")
      ->default_str("standard");
  app.add_option_function<std::int64_t>(
         "--log-size", [&options](std::int64_t mebibytes) { options.log.largestFile = mebibytes << 20; },
         "MiB after which the log begins a new file")
      ->default_str("100")
      ->check(CLI::Range(1, 1'000'000).description(""));
  app.add_option("--old-logs", options.log.oldFiles, "How many full files of the log stay")
      ->capture_default_str()
      ->check(CLI::Range(1, 10'000).description(""));
  app.add_flag("--keep-log", options.log.keep, "Leave the log there when the server ends");
}

}  // namespace

int main(int argc, char** argv) {
  CLI::App app("Serves tables until a signal or a client ends it.", "zoltserver");
  ServerOptions options;
  Start start;
  const std::string portHelp = "Port to listen on, 0 for any free one; " + std::to_string(kUsualPort) +
                               " by default, unless somebody else has it";
  const CLI::Option* const port =
      app.add_option("--port", options.port, portHelp)->check(CLI::Range(0, 65535).description(""));
  AddLimits(app, options);
  AddRights(app, options);
  app.add_option_function<std::string>(
         "--locale", [&options](const std::string& name) { options.locale = FromUtf8(name); },
         "Language whose order of texts requests get that name none")
      ->default_str("en_US")
      ->check([](const std::string& name) {
        return CreateLocale(FromUtf8(name)) ? "" : name + " is no locale such as en_US.";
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
  const bool isUsual = port->empty() && start.launcher.empty() && !IsTaken(kUsualPort);
  if (isUsual) options.port = kUsualPort;
  // As older installations say it.
  if (!start.folder.empty()) setenv("QJMPI_MAPRHDFSPREFIX", start.folder.c_str(), true);
  if (!start.modules.empty()) setenv("ZOLT_MODULES", start.modules.c_str(), true);
  return Run(options, start.files, start.launcher, isUsual);
}
