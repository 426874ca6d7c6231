// Loads files from several processes under mpiexec.
#include "programs/commands/parallel_load.h"

#include <cstdio>
#include <cstdlib>

#include "actions/files/storage.h"
#include "client/collective_steps.h"
#include "client/parallel_upload.h"
#include "host/api/kernel.h"
#include "programs/commands/error_messages.h"
#include "programs/commands/input_checks.h"
#include "programs/commands/new_tables.h"
#include "programs/commands/progress.h"
#include "programs/commands/row_notes.h"
#include "tables/saved/table_file_names.h"

namespace zolt {
namespace {

constexpr const char* kUsualFolder = "QJMPI_MAPRHDFSPREFIX";  // the server uses the same variable

// The terminal of the user, as mpiexec redirects the output of its processes. Null if it isn't in the
// foreground.
std::FILE* OpenTerminal() {
  std::FILE* const terminal = std::fopen("/dev/tty", "w");
  if (!terminal || tcgetpgrp(fileno(terminal)) == getpgid(getppid())) return terminal;
  std::fclose(terminal);
  return nullptr;
}

Secret KeyOf(QJHandle& host, const StoredTable& file, const std::string& passwordFile) {
  Secret key;
  const Secret password = ReadPassword(passwordFile);
  if (password.IsEmpty()) return key;
  if (FindFileKey(host, KeyFor::Reading, password, file.passwordSalt, key).Ok()) return key;
  throw std::runtime_error("The password is wrong.");
}

bool IsGeneral(const Communicator& world) { return world.Rank() + 1 == world.Size(); }

void CheckName(Communicator& world, const ServerAddress& server, const std::string& table) {
  RunCollectively(world, [&] {
    if (IsGeneral(world)) NewTableNames::Check(server, {table});
  });
}

void UploadSavedInParallel(QJHandle& host, Communicator& world, const ServerAddress& server,
                           const FileToLoad& arguments) {
  const char* const folder = std::getenv(kUsualFolder);
  if (!folder) throw std::runtime_error("The folder of saved tables is missing. Use --files FOLDER.");
  const std::string table =
      arguments.table.empty() ? TableNameOf(WithoutExtension(arguments.path), kUtf8) : arguments.table;
  CheckName(world, server, table);
  UploadSavedInParallel(
      world, server, table, Folder(folder), arguments.path,
      [&](const StoredTable& file) { return KeyOf(host, file, arguments.passwordFile); },
      arguments.Options());
  if (!IsGeneral(world)) return;
  std::printf("%s is loaded.\n", table.c_str());
  DescribeIfKept([&] { PrintMissingKeys(server, table); });
}

void HandOverText(Communicator& world, const ServerAddress& server, const FileToLoad& arguments) {
  const std::string table = arguments.TableName(arguments.path);
  CheckName(world, server, table);
  LoadedFile loaded;
  {
    Progress progress(world.Rank() == 0 ? OpenTerminal() : nullptr);
    const auto show = [&](double part) { progress.Show(part); };
    loaded = LoadCsvInParallel(world, server, arguments.path, table, show, arguments.Options());
  }
  world.Barrier();  // waits until the progress has been erased
  if (!IsGeneral(world)) return;
  PrintLoaded(table, loaded, arguments.compress);
  DescribeIfKept([&] {
    PrintNotes(server, table, arguments.where);
    PrintMissingKeys(server, table);
    PrintRenamedColumns(table, AskRenamedColumns(server, table));
  });
}

}  // namespace

// Variables that MPI launchers set for their processes.
bool IsUnderMpi() {
  const char* const open = std::getenv("OMPI_COMM_WORLD_SIZE");
  const char* const others = std::getenv("PMI_SIZE");
  return std::atoi(open ? open : others ? others : "1") > 1;
}

void LoadInParallel(const ServerAddress& server, const FileToLoad& arguments) {
  if (!arguments.folder.empty()) setenv(kUsualFolder, arguments.folder.c_str(), true);
  const auto host = CreateHostHandle();  // reads the environment when it is created
  const auto grid = JoinGrid(*host);
  if (!grid) {
    throw std::runtime_error(
        "MPI can't be loaded: install its library (libmpi), or load the file without mpiexec.");
  }
  Communicator& world = grid->World();
  try {
    const bool isSaved = !arguments.folder.empty() || IsTableFile(arguments.path);
    isSaved ? UploadSavedInParallel(*host, world, server, arguments) : HandOverText(world, server, arguments);
  } catch (const std::exception& error) {
    // All processes have the error; one prints it while mpiexec still waits.
    const auto* const refused = dynamic_cast<const RequestFailed*>(&error);
    const std::string message = refused ? WithAdviceOnKeys(*refused, error.what()) : error.what();
    if (IsGeneral(world)) std::fprintf(stderr, "%s\n", message.c_str());
    throw AlreadyReported();
  }
}

}  // namespace zolt
