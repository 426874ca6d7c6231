// Lists, creates, renames and drops tables. Errors are thrown as by Connection.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "client/connection.h"
#include "request/table_info.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

// Properties of a table.
struct TableDescription {
  QJPLIM_TABLEINFO info;
  std::string name;
  Text label;
  Text partitionBy;
  Text orderBy;
  std::int64_t deletedRows = 0;  // which can be restored; only from AskTable, and not from previous servers
};

std::vector<TableDescription> AskTables(const ServerAddress& server);
TableDescription AskTable(const ServerAddress& server, std::string_view name);
// The encoding of the texts of a table.
const Transcoder& AskEncoding(const ServerAddress& server, std::string_view table);
// Permissions for a file or table with rows of the table: 0, the default, if all users can read that. `group`
// is the one of the copy, which gets access only if it is known.
mode_t PermissionsToCopy(const ServerAddress& server, std::string_view table,
                         gid_t group = static_cast<gid_t>(-1));
void AskDrop(const ServerAddress& server, std::string_view name);
// Lets the server drop the table if it isn't used for this time.
void AskDropWhenIdle(const ServerAddress& server, std::string_view name, std::chrono::seconds idle);
bool HasTable(const ServerAddress& server, std::string_view name);
// Throws if the table exists and this user can't change it.
void CheckMayChange(const ServerAddress& server, std::string_view name);

// Whether the server refused a new table because its keys admit too many users, and fewer can get access.
// Removes them from `access`: first those who could change the table.
bool AdmitFewerUsers(const RequestFailed& failure, unsigned& access);

struct NamingOptions {
  unsigned access = 0;      // as in LoadOptions
  bool mayReplace = false;  // replaces a table of this name atomically
};
// Renames a table. A temporary table becomes permanent.
void AskRename(const ServerAddress& server, std::string_view temporary, std::string_view name,
               const NamingOptions& namingOptions = {});
// The same for a temporary table that only the caller knows: drops it if it can't be renamed.
void RenameTemporary(const ServerAddress& server, std::string_view temporary, std::string_view name);
// The same for several tables: drops all of them if one can't be renamed, unless another table has already
// been replaced.
void RenameTemporaries(const ServerAddress& server,
                       const std::vector<std::pair<std::string, std::string>>& namesByTemporary,
                       bool mayReplace = false);

// Adds a column that is computed by a program such as `ratio = a / b`. Can replace a computed column. If the
// program contains the old one, the server refuses it when another client has changed a formula of the table.
void AskAddColumn(const ServerAddress& server, std::string_view table, TextView name, TextView program,
                  bool mayReplace = false, bool containsOldProgram = false);
void AskRemoveColumn(const ServerAddress& server, std::string_view table, TextView name);

// Receives the keys of a new table and stores them in the files that the server names. `access` is that of
// LoadOptions. `copies` receives the paths of files that the server doesn't know.
Status ReceiveKeys(Connection& connection, unsigned access = 0, std::vector<Text>* copies = nullptr);

// Deletes this client's copies of the keys of a dropped table; the server deletes its own files. Call it
// after the reply to requests that drop or replace a table.
void DeleteKeyFiles(Connection& connection);

// Options for loading rows into a new table.
struct LoadOptions {
  Text where{};  // condition; empty: all rows
  // Translates the condition for the columns of a file once their types are known. Those without values have
  // the length 0.
  std::function<Text(const qjVarList& columns)> readWhere{};
  bool withLevels = false;  // stores the distinct values of text columns; rows can't be appended then
  bool compress = false;
  Text label{};
  unsigned access = 0;  // permissions as for a file; 0: the default of this process
  // Columns of a file to read as dates, optionally with :dmy or :mdy, as text, and as numbers, where other
  // texts are missing values.
  std::vector<std::string> dates{}, texts{}, numbers{};
  char decimalMark = 0;     // of the numbers in a file; 0: detected
  bool mayReplace = false;  // replaces a table of this name when the new one is complete
};

// Options for a table whose rows the client sends.
struct UploadOptions {
  std::int32_t recordLength;    // bytes of a row; the columns contain their offsets
  EncodingId encoding = kUtf8;  // of texts, which are padded with spaces
  bool compress = false;
  bool withLevels = false;
  Text label{};
  Text partitionBy{};  // column names, each terminated by NUL
  Text orderBy{};      // the same; "-" before a name sorts in descending order
  Text where{};        // condition; empty: all rows
  unsigned access = 0;
  Text formatCatalog{};
  std::uint32_t flags = 0;  // further flags of `upload`
  bool mayReplace = false;  // as in LoadOptions
};

UploadOptions MakeUpload(const LoadOptions& options, const qjVarList& columns, std::size_t recordLength);

// Writes the header and the condition of a request that loads rows into a new table.
void WriteLoad(Connection& connection, QJPLIM_ACTION header, const LoadOptions& options);

// Writes the columns and options of a new table, which precede its rows.
void DescribeTable(Connection& connection, const qjVarList& columns, const UploadOptions& options);

// Compresses complete rows into blocks for SendCompressed. Several threads can do this at the same time,
// whereas the server uses one thread for each connection.
std::vector<std::byte> CompressRows(std::span<const std::byte> rows, std::size_t rowLength);

// Uploads a table, which becomes visible when it is complete. Without Finish, it is discarded.
class TableUpload {
 public:
  TableUpload(const ServerAddress& server, std::string_view name, const qjVarList& columns,
              const UploadOptions& options);

  void Send(std::span<const std::byte> rows);  // complete rows, at most 1 GiB
  // For tables whose flags announce compressed rows.
  void SendCompressed(std::span<const std::byte> blocks);
  void Finish();

 private:
  void SendBlock(std::span<const std::byte> rows);

  Connection connection;
  const bool mayReplace;
  std::vector<std::byte> small;  // collects small numbers of rows
};

}  // namespace zolt
