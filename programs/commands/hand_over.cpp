// Tables on their way from the folder of one grid into another one.
#include <cstdio>
#include <cstdlib>

#include "actions/files/storage.h"
#include "client/hand_over.h"
#include "host/api/kernel.h"
#include "programs/commands/command.h"
#include "tables/saved/names.h"
#include "tables/saved/passwords.h"

namespace zolt {
namespace {

struct Wishes {
  std::string folder, path, table, passwordFile;
};

void Run(const ServerAddress& server, Wishes wishes) {
  setenv("QJMPI_MAPRHDFSPREFIX", wishes.folder.c_str(), true);  // where the server of the folder looks, too
  const auto host = CreateHostHandle();
  const auto grid = JoinGrid(*host);
  if (!grid) throw std::runtime_error("MPI can't be loaded.");
  SavedFile file;
  Descriptor opened = Folder(wishes.folder).Open(TableFileName(WithoutExtension(wishes.path)));
  if (!opened) throw std::runtime_error(wishes.path + " can't be read.");
  if (file.Open(std::move(opened)).Failed()) throw std::runtime_error(wishes.path + " is no saved table.");
  Secret key;
  const Secret password = ReadPassword(wishes.passwordFile);
  Secret derivationKey;
  const bool hasKey = password.IsEmpty() || (FindDerivationKey(*host, derivationKey).Ok() &&
                                             convertPwdToBinary(password, derivationKey, key).Ok());
  if (!hasKey) throw std::runtime_error("The password can't be used.");
  if (wishes.table.empty()) wishes.table = TableNameOf(WithoutExtension(wishes.path), kUtf8);
  Communicator& world = grid->World();
  HandOver(world, server, file, key, wishes.table);
  if (world.Rank() + 1 == world.Size()) std::printf("%s is loaded.\n", wishes.table.c_str());
}

}  // namespace

void AddHandOver(CLI::App& app, const ServerAddress& server) {
  const auto wishes = std::make_shared<Wishes>();
  CLI::App* command = app.add_subcommand(
      "hand-over", "Under mpiexec, with as many processes as the server has: give it a saved table");
  command->add_option("--files", wishes->folder, "The folder where the table was saved")
      ->envname("QJMPI_MAPRHDFSPREFIX")
      ->required()
      ->type_name("FOLDER");
  command->add_option("path", wishes->path, "The table's file there")->required();
  command->add_option("table", wishes->table, "The name of the new table; that of its file by default");
  AddPassword(*command, wishes->passwordFile);
  command->callback([&server, wishes] { Run(server, *wishes); });
}

}  // namespace zolt
