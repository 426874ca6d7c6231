#include "client/tables.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "client/column_field.h"
#include "host/api/compression.h"
#include "host/api/fast_compression.h"
#include "host/api/files.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "request/wire.h"
#include "runtime/process/keys.h"
#include "runtime/varlist/blob.h"
#include "tables/file.h"

namespace zolt {
namespace {

TableDescription ReadTable(Connection& connection) {
  TableDescription table;
  table.info = connection.Read<QJPLIM_TABLEINFO>();
  table.name = FieldText(table.info.name);
  table.label = connection.Read<Text>(table.info.labelLength);
  table.partitionBy = connection.Read<Text>(table.info.partitionByLength);
  table.orderBy = connection.Read<Text>(table.info.orderByLength);
  return table;
}

// Stores a key in the file that the server chose. Never overwrites a file with other contents, nor creates
// one with another ending: the server may belong to another user, and this one may be root.
Status StoreKey(const ProtectionEntry& entry, int right, unsigned access, uid_t serverUser) {
  if (!entry.name.ends_with(U".ulbzolt")) return ZOLT_E_KEY_FILES;
  std::int64_t bytes = 0;
  const bool isTaken = GetFileSize(entry.name, bytes).Ok() && bytes > 0;
  if (!isTaken) return WriteKey(entry, right, access, Item(kServerUser, serverUser));
  return getKeyFromStore(entry.name) == entry.key
             ? Status()
             : ZOLT_E_KEY_FILES;  // the key may have been received before
}

ProtectionEntry ReadKeyEntry(Connection& connection) {
  const Status code = connection.ReadCode();  // or the length of the name, which is positive
  const auto length = static_cast<std::int32_t>(code.Code());
  if (length < 0) throw RequestFailed(connection.ReadMessage(code));
  ProtectionEntry entry;
  entry.name = connection.Read<Text>(length);
  entry.key = connection.Read<std::uint64_t>();
  return entry;
}

void WriteText(Connection& connection, TextView text) {
  connection.Write(static_cast<std::int32_t>(text.size()));
  connection.WriteText(text);
}

}  // namespace

UploadOptions MakeUpload(const LoadOptions& options, const qjVarList& columns, std::size_t recordLength) {
  const bool isRead = options.readWhere && !options.where.empty();
  return {.recordLength = static_cast<std::int32_t>(recordLength),
          .compress = options.compress,
          .withLevels = options.withLevels,
          .label = options.label,
          .where = isRead ? options.readWhere(columns) : options.where,
          .access = options.access,
          .mayReplace = options.mayReplace};
}

void WriteLoad(Connection& connection, QJPLIM_ACTION header, const LoadOptions& options) {
  if (!options.withLevels) header.flags |= upload::plainTexts;
  header.mayReplace = options.mayReplace;
  header.whereLength = static_cast<std::int32_t>(options.where.size());
  header.keyAccess = static_cast<std::int16_t>(options.access);
  connection.Write(header);
  connection.WriteText(options.where);
}

Status ReceiveKeys(Connection& connection, unsigned access, std::vector<Text>* copies) {
  Status status;
  const uid_t serverUser = connection.ServerUser();
  const bool isForAll = (access ? access : DefaultAccess()) & 0004;
  for (int right = 0; right < 3; ++right) {
    ProtectionEntry entry = ReadKeyEntry(connection);
    if (entry.name.empty()) continue;
    const Text store = std::exchange(entry.name, connection.OwnStore(entry.name));
    if (!entry.name.empty()) {
      KeepFirst(status, StoreKey(entry, right, access, serverUser));
      if (copies && entry.name != store) copies->push_back(entry.name);
    } else if (!isForAll) {
      KeepFirst(status, ZOLT_E_KEY_FILES);  // the server would use default permissions
    }
  }
  return status;
}

void DeleteKeyFiles(Connection& connection) {
  for (int right = 0; right < 3; ++right) {
    const auto [store, key] = ReadKeyEntry(connection);
    if (store.empty() || key == ProtectionEntry::kNoKey) continue;
    const Text path = connection.OwnStore(store);
    const bool isCopy = path != store;  // else the server deletes the file when no table uses it any more
    if (isCopy && !path.empty() && getKeyFromStore(path) == key) (void)RemovePath(path);
  }
}

std::vector<TableDescription> AskTables(const ServerAddress& server) {
  Connection connection(server);
  connection.Write(MakeHeader(action::tableInfo));
  const auto count = connection.Read<std::int32_t>();  // or a status, which is negative
  const Status status(static_cast<std::uint32_t>(count));
  if (status == ZOLT_E_NO_TABLES) return {};  // the server has no tables
  if (count < 0) throw RequestFailed(connection.ReadMessage(status));
  std::vector<TableDescription> tables;
  for (std::int32_t i = 0; i < count; ++i) tables.push_back(ReadTable(connection));
  return tables;
}

TableDescription AskTable(const ServerAddress& server, std::string_view name) {
  Connection connection(server);
  connection.Write(MakeHeader(action::tableInfo, name));
  connection.Authenticate();
  connection.Expect();
  (void)connection.Read<std::int32_t>();  // number of tables
  TableDescription table = ReadTable(connection);
  if (!connection.HasEnded()) table.deletedRows = connection.Read<std::int64_t>();
  return table;
}

const Transcoder& AskEncoding(const ServerAddress& server, std::string_view table) {
  const Text name(FieldText(AskTable(server, table).info.encodingName));
  for (const EncodingId known : {kUtf8, kLatin1, kWindows1252}) {
    const Transcoder& encoding = *CreateTranscoder(known);
    if (name == FromAscii(encoding.Name())) return encoding;
  }
  throw std::runtime_error("Table " + std::string(table) + " has an unknown encoding: " + ToUtf8(name) + ".");
}

mode_t PermissionsToCopy(const ServerAddress& server, std::string_view table, gid_t group) {
  constexpr std::int32_t kToRead = 1;
  QJPLIM_ACTION header = MakeHeader(action::checkWritePerm, table);
  header.subAction = kToRead;
  Connection connection(server);
  connection.Write(header);
  connection.Authenticate();
  return connection.PermissionsToCopy(group);
}

void AskDrop(const ServerAddress& server, std::string_view name) {
  Connection connection(server);
  connection.Write(MakeHeader(action::dropTable, name));
  connection.Authenticate();
  connection.Expect();
  DeleteKeyFiles(connection);
}

void AskDropWhenIdle(const ServerAddress& server, std::string_view name, std::chrono::seconds idle) {
  QJPLIM_ACTION header = MakeHeader(action::setTableLifetime, name);
  header.value1 = -static_cast<double>(idle.count());
  Connection connection(server);
  connection.Write(header);
  connection.Authenticate();
  connection.Expect();
}

bool HasTable(const ServerAddress& server, std::string_view name) {
  const auto hasName = [wantedName = FromUtf8(name)](const TableDescription& table) {
    return IsSameName(FromUtf8(table.name), wantedName);
  };
  return std::ranges::any_of(AskTables(server), hasName);
}

void CheckMayChange(const ServerAddress& server, std::string_view name) {
  Connection connection(server);
  connection.Write(MakeHeader(action::checkWritePerm, name));
  try {
    connection.Authenticate();
  } catch (const RequestFailed& failure) {
    if (failure.reply.status != ZOLT_E_TABLE_NOT_FOUND) throw;
  }
}

void RenameTemporary(const ServerAddress& server, std::string_view temporary, std::string_view name) {
  RenameTemporaries(server, {{std::string(temporary), std::string(name)}});
}

void RenameTemporaries(const ServerAddress& server,
                       const std::vector<std::pair<std::string, std::string>>& namesByTemporary,
                       bool mayReplace) {
  std::size_t renamedCount = 0;
  try {
    for (; renamedCount < namesByTemporary.size(); ++renamedCount) {
      const auto& [temporary, name] = namesByTemporary[renamedCount];
      AskRename(server, temporary, name, {.mayReplace = mayReplace});
    }
  } catch (const std::exception& failure) {
    const bool startsOver = dynamic_cast<const TableChanged*>(&failure) != nullptr;
    if (mayReplace && renamedCount > 0 && !startsOver) {
      const auto& [temporary, name] = namesByTemporary[renamedCount];
      if (server.snapshot) std::erase(server.snapshot->temporaries, temporary);  // so that it stays
      throw std::runtime_error(std::string(failure.what()) +
                               " The new table is available for ten minutes as " + temporary + ", not as " +
                               name + ".");
    }
    for (std::size_t i = mayReplace ? renamedCount : 0; i < namesByTemporary.size(); ++i) {
      AskDrop(server, i < renamedCount ? namesByTemporary[i].second : namesByTemporary[i].first);
    }
    throw;
  }
}

void AskAddColumn(const ServerAddress& server, std::string_view table, TextView name, TextView program,
                  bool mayReplace, bool containsOldProgram) {
  QJPLIM_ACTION header = MakeHeader(action::computedColumn, table);
  header.mayReplace = mayReplace;
  if (mayReplace && containsOldProgram) header.mayReplace = header.kReplaceUnchanged;
  Connection connection(server);
  connection.Write(header);
  connection.Authenticate();
  QJPLIM_COMPUTEDCOL_PARMS parameters{};
  FillField(parameters.name, name);
  parameters.expressionLength = static_cast<std::int32_t>(program.size());
  connection.Write(parameters);
  connection.WriteText(program);
  connection.Expect();
}

void AskRemoveColumn(const ServerAddress& server, std::string_view table, TextView name) {
  QJPLIM_ACTION header = MakeHeader(action::removeTable, table);
  header.subAction = action::computedColumn;
  FillColumn(header.firstColumn, name);
  Connection connection(server);
  connection.Write(header);
  connection.Authenticate();
  connection.Expect();
}

namespace {

void Rename(const ServerAddress& server, std::string_view temporary, std::string_view name,
            const NamingOptions& namingOptions) {
  QJPLIM_ACTION header = MakeHeader(action::promote, temporary);
  AddNewName(header, name);
  header.flags2 |= flag2::handOverKeys;  // the table belongs to this user
  header.subAction = kRenameLasting;
  header.keyAccess = static_cast<std::int16_t>(namingOptions.access);
  header.mayReplace = namingOptions.mayReplace;
  Connection connection(server);
  connection.Write(header);
  connection.Authenticate();
  connection.Authenticate();  // permission to add tables
  std::vector<Text> copies;
  connection.Write(ReceiveKeys(connection, namingOptions.access, &copies).Code());
  try {
    connection.Expect();
  } catch (const ConnectionLost&) {
    throw;  // the table may have its new name
  } catch (const std::exception&) {
    for (const Text& copy : copies) (void)RemovePath(copy);
    throw;
  }
  if (namingOptions.mayReplace) DeleteKeyFiles(connection);
}

}  // namespace

bool AdmitFewerUsers(const RequestFailed& failure, unsigned& access) {
  constexpr unsigned kOthersChange = 0022, kOthers = 0077;
  if (failure.reply.status != ZOLT_E_KEY_FILES || !(access & kOthers)) return false;
  access &= access & kOthersChange ? ~kOthersChange : ~kOthers;
  return true;
}

// If users who may read or change the new table couldn't do so with all source tables, and the owner would
// need the keys of these, the server refuses the name. Then fewer users get access.
void AskRename(const ServerAddress& server, std::string_view temporary, std::string_view name,
               const NamingOptions& namingOptions) {
  const TableSnapshot before = server.snapshot ? *server.snapshot : TableSnapshot();
  NamingOptions options = namingOptions;
  if (options.access == 0) options.access = DefaultAccess();
  for (;;) {
    try {
      return Rename(server, temporary, name, options);
    } catch (const RequestFailed& failure) {
      if (!AdmitFewerUsers(failure, options.access)) throw;
    }
    if (server.snapshot) *server.snapshot = before;
  }
}

void DescribeTable(Connection& connection, const qjVarList& columns, const UploadOptions& options) {
  const std::vector<std::byte> list = zqjvCreateBlobFromVarList(columns);
  connection.Write(static_cast<std::int64_t>(list.size()));
  connection.Write(std::span(list));
  connection.Write(std::int64_t{0});  // length of an optional second list
  connection.Write(options.encoding);
  connection.Write(options.recordLength);
  connection.Write((options.compress ? upload::compress : 0u) |
                   (options.partitionBy.empty() ? 0u : upload::partitioned) |
                   (options.orderBy.empty() ? 0u : upload::ordered) | options.flags);
  WriteText(connection, options.label);
  WriteText(connection, options.formatCatalog);
  if (!options.partitionBy.empty()) WriteText(connection, options.partitionBy);
  if (!options.orderBy.empty()) WriteText(connection, options.orderBy);
}

std::vector<std::byte> CompressRows(std::span<const std::byte> rows, std::size_t rowLength) {
  const std::size_t blockSize = std::max(TableFile::kMostPacked / rowLength, std::size_t{1}) * rowLength;
  const std::size_t bufferSize = CompressBound(std::min(blockSize, rows.size()));
  const auto buffer = std::make_unique_for_overwrite<std::byte[]>(bufferSize);
  std::vector<std::byte> blocks;
  for (; !rows.empty(); rows = rows.subspan(std::min(blockSize, rows.size()))) {
    const std::span block = rows.first(std::min(blockSize, rows.size()));
    std::size_t size = CompressPadding(block, {buffer.get(), bufferSize});
    if (size == 0) size = Compress(block, {buffer.get(), bufferSize});
    const std::span stream(buffer.get(), size);
    for (const std::int64_t length : {std::ssize(stream), std::ssize(block)}) {
      const auto bytes = std::as_bytes(std::span(&length, 1));
      blocks.insert(blocks.end(), bytes.begin(), bytes.end());
    }
    blocks.insert(blocks.end(), stream.begin(), stream.end());
  }
  return blocks;
}

TableUpload::TableUpload(const ServerAddress& server, std::string_view name, const qjVarList& columns,
                         const UploadOptions& options)
    : connection(server), mayReplace(options.mayReplace) {
  LoadOptions load{.where = options.where, .withLevels = options.withLevels, .access = options.access};
  load.mayReplace = mayReplace;
  WriteLoad(connection, MakeHeader(action::addTable, name), load);
  connection.Authenticate();
  connection.Write(ReceiveKeys(connection, options.access).Code());
  DescribeTable(connection, columns, options);
  if (!options.partitionBy.empty()) connection.Expect();
}

void TableUpload::Send(std::span<const std::byte> rows) {
  constexpr std::size_t kMinBlockSize = 256 * 1024;  // bytes
  if (small.size() + rows.size() >= kMinBlockSize) {
    SendBlock(small);
    small.clear();
  }
  if (rows.size() >= kMinBlockSize) return SendBlock(rows);
  small.insert(small.end(), rows.begin(), rows.end());
}

void TableUpload::SendBlock(std::span<const std::byte> rows) {
  if (rows.empty()) return;                         // an empty block would terminate the table
  if (connection.HasAnswer()) connection.Expect();  // the server has sent an error
  connection.Write(static_cast<std::int64_t>(rows.size()));
  connection.Write(rows);
}

void TableUpload::SendCompressed(std::span<const std::byte> blocks) {
  if (connection.HasAnswer()) connection.Expect();  // the server has sent an error
  connection.Write(blocks);
}

void TableUpload::Finish() {
  SendBlock(small);
  connection.Write(std::int64_t{0});
  connection.Write(std::int32_t{0});  // status of this side
  connection.Expect();
  if (mayReplace) DeleteKeyFiles(connection);
  connection.EndWriting();  // otherwise the server waits until this object is destroyed
}

}  // namespace zolt
