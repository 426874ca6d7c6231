// Tables that one grid gives to another one.
#include "programs/commands/hand_over.h"

#include <cstdio>
#include <cstdlib>

#include "actions/files/storage.h"
#include "client/hand_over.h"
#include "client/together.h"
#include "host/api/kernel.h"
#include "programs/commands/made_tables.h"
#include "programs/commands/progress.h"
#include "tables/saved/names.h"

namespace zolt {
namespace {

constexpr const char* kUsualFolder = "QJMPI_MAPRHDFSPREFIX";  // where the server of the folder looks, too

// Of whoever waits for mpiexec, which has taken the streams of its processes.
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
  if (FindFileKey(host, KeyFor::Reading, password, file.ofPassword, key).Ok()) return key;
  throw std::runtime_error("The password can't be used.");
}

bool IsGeneral(const Communicator& world) { return world.Rank() + 1 == world.Size(); }

void CheckName(Communicator& world, const ServerAddress& server, const std::string& table) {
  Together(world, [&] {
    if (IsGeneral(world)) NewNames::Check(server, {table});
  });
}

void HandOverSaved(QJHandle& host, Communicator& world, const ServerAddress& server,
                   const FileToLoad& wishes) {
  const char* const folder = std::getenv(kUsualFolder);
  if (!folder) throw std::runtime_error("Where was the table saved? Tell it with --files.");
  const std::string table =
      wishes.table.empty() ? TableNameOf(WithoutExtension(wishes.path), kUtf8) : wishes.table;
  CheckName(world, server, table);
  HandOverSaved(
      world, server, table, Folder(folder), wishes.path,
      [&](const StoredTable& file) { return KeyOf(host, file, wishes.passwordFile); }, wishes.Options());
  if (IsGeneral(world)) std::printf("%s is loaded.\n", table.c_str());
}

void HandOverText(Communicator& world, const ServerAddress& server, const FileToLoad& wishes) {
  const std::string table = wishes.TableName(wishes.path);
  CheckName(world, server, table);
  LoadedFile loaded;
  {
    Progress progress(world.Rank() == 0 ? OpenTerminal() : nullptr);
    const auto show = [&](double part) { progress.Show(part); };
    loaded = HandOverCsv(world, server, wishes.path, table, show, wishes.Options());
  }
  world.Barrier();  // the line of the progress is gone
  if (!IsGeneral(world)) return;
  PrintLoaded(table, loaded, wishes.compress);
  TellNames(server, table);
}

}  // namespace

// As its launchers say it to their processes.
bool IsUnderMpi() {
  const char* const open = std::getenv("OMPI_COMM_WORLD_SIZE");
  const char* const others = std::getenv("PMI_SIZE");
  return std::atoi(open ? open : others ? others : "1") > 1;
}

void HandOver(const ServerAddress& server, const FileToLoad& wishes) {
  if (!wishes.folder.empty()) setenv(kUsualFolder, wishes.folder.c_str(), true);
  const auto host = CreateHostHandle();  // which knows the environment of this moment
  const auto grid = JoinGrid(*host);
  if (!grid) throw std::runtime_error("MPI can't be loaded.");
  Communicator& world = grid->World();
  try {
    const bool isSaved = !wishes.folder.empty() || IsTableFile(wishes.path);
    isSaved ? HandOverSaved(*host, world, server, wishes) : HandOverText(world, server, wishes);
  } catch (const std::exception& error) {
    // All know it. One tells it while mpiexec still waits for the others.
    if (IsGeneral(world)) std::fprintf(stderr, "%s\n", error.what());
    throw AlreadyTold();
  }
}

}  // namespace zolt
