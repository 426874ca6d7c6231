// The command-line client.
#include <cstdio>
#include <stdexcept>

#include "programs/commands/command.h"
#include "programs/commands/failures.h"
#include "programs/commands/help.h"
#include "programs/commands/mistakes.h"
#include "programs/commands/patience.h"
#include "programs/commands/text_table.h"
#include "programs/usual_port.h"
#include "server/version.h"

namespace {

std::string OwnVersion() {
  std::string version = "zolt ";
  for (const int part : {0, 1, 2})
    version += (part > 0 ? "." : "") + std::to_string(zolt::kServerVersion[part]);
  return version;
}

// What an earlier write has lost doesn't come back: then the last one may succeed.
bool IsOutputWhole() {
  zolt::Patience::End();
  const bool isWhole = std::ferror(stdout) == 0;
  if (std::fflush(stdout) != 0) {
    std::perror("The output can't be written");
    return false;
  }
  if (!isWhole) std::fputs("The output can't be written: a part of it is lost.\n", stderr);
  return isWhole;
}

}  // namespace

// Ends with 1 when a command has failed and with 2 when it was wrongly written.
int main(int argc, char** argv) {
  CLI::App app("Talks to a zolt server.", "zolt");
  app.formatter(std::make_shared<zolt::HelpText>());
  zolt::ServerAddress server{.port = zolt::kUsualPort};
  app.add_option("--host", server.host, "Machine of the server")->capture_default_str();
  app.add_option("--port", server.port, "Port of the server")
      ->capture_default_str()
      ->envname("ZOLT_PORT")
      ->check(CLI::Range(1, 65535).description(""));
  app.add_option("--keys", server.keys,
                 "Folder with copies of the server's keys, for a server on another machine; the keys of new "
                 "tables are stored there. Or a single copy")
      ->envname("ZOLT_KEYS")
      ->type_name("PATH");
  app.set_version_flag("--version", OwnVersion(),
                       "The version of this program; 'zolt info' has the server's");
  using Form = zolt::TextTable::Form;
  const auto addForm = [&](const char* name, Form form, const char* help) {
    return app.add_flag_callback(
        name, [form] { zolt::TextTable::form = form; }, help);
  };
  addForm("--csv", Form::Csv, "Write tables as lines for other programs")
      ->excludes(
          addForm("--arrow", Form::Arrow, "Write tables as Apache Arrow streams, one after the other"));
  app.add_option("--show", zolt::NamedTables::wanted,
                 "Which table to show where an answer has several; programs get the first one by default")
      ->type_name("NAME");
  app.fallthrough();  // these options may stand behind the command, too
  zolt::Command::AddAll(app, server, std::span(argv, static_cast<std::size_t>(argc)));
  app.failure_message(
      [&app](const CLI::App*, const CLI::Error& error) { return zolt::ExplainParsing(app, error) + '\n'; });
  app.require_subcommand(0, 1);
  app.allow_extras();  // after the commands, which take none
  app.parse_complete_callback([&] {
    zolt::CheckAreKnown(app);
    zolt::CheckWords(server, *app.get_subcommands().front());
  });
  try {
    const zolt::Patience patience;
    app.parse(argc, argv);
    if (const std::string missing = zolt::NamedTables::Missing(); !missing.empty()) {
      throw zolt::WrittenWrongly(missing);
    }
    return IsOutputWhole() ? 0 : 1;
  } catch (const CLI::ParseError& error) {
    if (app.exit(error) != 0) return 2;  // else it was a call for help
    return IsOutputWhole() ? 0 : 1;
  } catch (const zolt::WrittenWrongly& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 2;
  } catch (const zolt::AlreadyTold&) {
  } catch (const zolt::RequestFailed& failure) {
    std::fprintf(stderr, "%s\n", zolt::Explain(server, app, failure).c_str());
  } catch (const std::logic_error&) {  // of a container that the server was to fill
    std::fputs("The server sent a reply of another form than expected.\n", stderr);
  } catch (const std::bad_alloc&) {
    std::fputs("There is not enough memory here.\n", stderr);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
  }
  return 1;
}
