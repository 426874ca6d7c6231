/*
 * Every process of the program takes part in an upload over its own connection to the server
 * process of the same rank. The process with the last rank is the coordinator: it makes the
 * request, then broadcasts the token, ports and machines that the others need to connect. Next
 * come the condition, authentication and keys, and finally each process sends its rows and a
 * closing status. Steps that can fail run collectively, so that an error in one process stops all
 * of them instead of leaving some waiting. Uploading a saved file adds a source of rows to the
 * same path.
 */
#include "client/parallel_upload.h"

#include <exception>
#include <optional>
#include <vector>

#include "actions/tables/wire.h"
#include "client/administration.h"
#include "client/collective_steps.h"
#include "host/api/messages.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"
#include "runtime/process/process_items.h"
#include "tables/saved/saved_file.h"
#include "tables/saved/table_file_names.h"

namespace zolt {
namespace {

// Throws an error. Worker processes return no messages, so a condition is inserted here.
void Check(Status status, TextView where = {}) {
  if (status.Failed()) throw RequestFailed({.status = status, .message = RenderMessage(status, {where})});
}

// What the other processes need for connecting to the processes of the server.
struct ServerProcesses {
  std::uint64_t token = 0;
  std::vector<std::int32_t> ports;
  std::vector<std::string> machines;
};

// The coordinator sends the request and reads the ports for the other processes.
Connection RequestUpload(const ServerAddress& server, std::string_view name, const UploadOptions& options,
                         ServerProcesses& serverProcesses) {
  // On entry, `ports` has one element for each process of this program, and its size is the only
  // record of that number. It must be saved before the ports of the server replace it.
  std::vector<std::int32_t>& ports = serverProcesses.ports;
  serverProcesses.machines = AskServer(server).machines;
  QJPLIM_ACTION header = MakeHeader(action::addTable, name);
  serverProcesses.token = DrawToken(header);
  header.flags = options.withLevels ? 0 : upload::plainTexts;
  header.whereLength = static_cast<std::int32_t>(options.where.size());
  header.keyAccess = static_cast<std::int16_t>(options.access);
  header.mayReplace = options.mayReplace;
  Connection connection(server);
  connection.Write(header);
  const std::size_t programSize = ports.size();
  ports = connection.ReadPorts();
  // Equal sizes are needed beyond this point: ranks are used as indexes of the ports, and the
  // other processes have already sized their buffers for the broadcast.
  if (ports.size() == programSize) return connection;
  throw std::runtime_error("The server has " + std::to_string(ports.size()) +
                           " processes, but this program has " + std::to_string(programSize) +
                           ". Start the same number with mpiexec -n.");
}

// Broadcasts must be made by all processes in the same order and number. Resizing `machines` to
// the number of ports gives each process the same number of iterations, as the others start with
// an empty list. The ports are sent as raw bytes into buffers that already have the right size.
void BroadcastProcesses(Communicator& grid, ServerProcesses& serverProcesses) {
  const int coordinator = grid.Size() - 1;
  grid.Broadcast(serverProcesses.token, coordinator);
  grid.Broadcast(std::as_writable_bytes(std::span(serverProcesses.ports)), coordinator);
  serverProcesses.machines.resize(serverProcesses.ports.size());
  for (std::string& machine : serverProcesses.machines) BroadcastWhole(grid, coordinator, machine);
}

// After a failure, the server is informed, too: it waits for the final status of each process before it drops
// the table.
void SendTable(Connection& connection, const ParallelUpload& table) {
  // The flag goes into a copy, before the table is described, because it tells the server that a
  // row number follows the length of each block.
  UploadOptions options = table.options;
  if (table.sendNumberedRows) options.flags |= upload::numbered;
  DescribeTable(connection, table.columns, options);
  const auto send = [&](std::span<const std::byte> rows, std::int64_t number) {
    if (rows.empty()) return;  // an empty block would terminate the table
    connection.Write(static_cast<std::int64_t>(rows.size()));
    if (table.sendNumberedRows) connection.Write(number);
    connection.Write(rows);
  };
  std::exception_ptr failure;
  try {
    // Rows without numbers use the same function. Their -1 is just a placeholder that isn't
    // written, since the numbered flag isn't set either.
    table.sendNumberedRows ? table.sendNumberedRows(send)
                           : table.sendRows([&](std::span<const std::byte> rows) { send(rows, -1); });
  } catch (...) {
    failure = std::current_exception();
  }
  // The zero length ends the blocks and the status tells whether the rows are complete, so both
  // are sent after a failure too. If this exchange then fails as well, its error is dropped in
  // favor of the first one, which names the real cause.
  try {
    connection.Write(std::int64_t{0});
    connection.Write(failure ? ZOLT_E_DATA_SOURCE : Status());
    Check(connection.ReadCode(), table.options.where);
  } catch (const std::exception&) {
    if (!failure) throw;
  }
  if (failure) std::rethrow_exception(failure);
}

}  // namespace

void UploadInParallel(Communicator& grid, const ServerAddress& server, std::string_view name,
                      const ParallelUpload& table) {
  // In a grid of 4 processes, the coordinator has rank 3.
  const int coordinator = grid.Size() - 1;
  const bool isCoordinator = grid.Rank() == coordinator;
  std::optional<Connection> connection;  // to the server process with the same rank
  ServerProcesses serverProcesses;
  serverProcesses.ports.resize(static_cast<std::size_t>(grid.Size()));
  // The other processes do nothing here but take part, so that they learn of a failed request
  // before they enter the broadcast.
  RunCollectively(grid, [&] {
    if (!isCoordinator) return;
    connection = RequestUpload(server, name, table.options, serverProcesses);
  });
  BroadcastProcesses(grid, serverProcesses);
  RunCollectively(grid, [&] {
    const auto own = static_cast<std::size_t>(grid.Rank());
    const std::string host = HostsOfProcesses(server, serverProcesses.machines).at(own);
    const auto port = static_cast<std::uint16_t>(serverProcesses.ports[own]);
    // The coordinator keeps the connection on which it made the request. The others open theirs
    // with the token, which ties them to that request.
    if (!isCoordinator) connection = Connection::ToWorkerProcess({host, port}, serverProcesses.token);
    connection->WriteText(table.options.where);
    isCoordinator ? connection->Authenticate() : Check(connection->Read<Status>());
  });
  Status keys;
  RunCollectively(grid, [&] {
    if (isCoordinator) return void(keys = ReceiveKeys(*connection, table.options.access));
    // The other processes get three pairs of length and key as well. They must be read and
    // discarded, or the next reads would take them for a status.
    for (int right = 0; right < 3; ++right) {
      (void)connection->Read<std::int32_t>();  // length of an empty name
      (void)connection->Read<std::uint64_t>();
    }
  });
  // Only the coordinator knows whether the keys were accepted. After this call, all processes have
  // the same status.
  keys = ReconcileStatus(grid, keys);
  RunCollectively(grid, [&] {
    // The code is written before it is checked, so that the server processes hear of a failure,
    // too.
    connection->Write(keys.Code());
    Check(keys);
    SendTable(*connection, table);
    if (isCoordinator && table.options.mayReplace) DeleteKeyFiles(*connection);
  });
}

void UploadSavedInParallel(Communicator& grid, const ServerAddress& server, std::string_view name,
                           const Folder& folder, const std::string& path, const KeyOfFile& keyOf,
                           const LoadOptions& loadOptions) {
  SavedFile file;
  Secret key;
  // Each process opens the file itself. `key` remains empty unless the table is encrypted, and a
  // wrong key is found here, before anything is requested from the server.
  RunCollectively(grid, [&] {
    Descriptor opened = folder.Open(TableFileName(WithoutExtension(path)));
    if (!opened)
      throw std::runtime_error(path + " can't be read. Names are relative to the folder of --files.");
    if (file.Open(std::move(opened)).Failed()) throw std::runtime_error(path + " isn't a saved table.");
    if (file.Table().Has(BlockHead::kEncrypted)) key = keyOf(file.Table());
    Check(file.CheckSecret(key));
  });
  // The same path could lead to different files on different machines, and the table would then be
  // a mixture of their blocks.
  CheckIsSameFile(grid, file.File().Identity());
  const StoredTable& stored = file.Table();
  const auto sendRows = [&](const SendNumbered& send) {
    // Each process reads its own range of blocks, and holds the rows of one chunk at a time.
    const ItemRange blocks = ItemsOfProcess(grid, file.BlockCount());
    for (std::size_t block = blocks.begin; block < blocks.end; ++block) {
      std::vector<StoredChunk> chunks;
      Check(file.FindChunks(block, key, Sums::Check, {}, chunks));
      for (const StoredChunk& chunk : chunks) {
        TableFile rows(stored.recordLength, {});
        Check(chunk.Read(rows));
        for (const TableFile::Place& place : rows.Blocks()) {
          // A chunk's number is the position of its first row: a place that starts at row 250 of
          // chunk 1000 is sent as 1250. A negative number means that the position is unknown, and
          // stays -1 for all places.
          const std::int64_t number = chunk.number < 0 ? -1 : chunk.number + place.firstRow;
          send(std::span<const std::byte>(place.block->stored.data(), place.block->bytes), number);
        }
      }
    }
  };
  // Tables that arrive over several connections can't be partitioned.
  UploadOptions options = MakeUpload(loadOptions, stored.columns, stored.recordLength);
  // The encoding is that of the file, whatever the options say, because the rows are sent as
  // stored. Compression is kept if either side asks for it, and the label of the file is used only
  // if none was given.
  options.encoding = stored.encoding;
  options.compress |= stored.Has(BlockHead::kCompressed);
  if (options.label.empty()) options.label = stored.label;
  UploadInParallel(grid, server, name, {stored.columns, options, {}, sendRows});
}

}  // namespace zolt
