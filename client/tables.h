// The tables of a server: what it holds, and the way to put more into it. Failures are thrown, as by a
// connection.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "client/connection.h"
#include "request/table_info.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

struct TableDescription {
  QJPLIM_TABLEINFO info;
  std::string name;
  Text label;
  Text partitionBy;
  Text orderBy;
};

std::vector<TableDescription> AskTables(const ServerAddress& server);
TableDescription AskTable(const ServerAddress& server, std::string_view name);
// Of the texts that a table has.
const Transcoder& AskEncoding(const ServerAddress& server, std::string_view table);
// The permissions of a file that gets rows of the table: 0, the usual ones, if everybody may read that.
mode_t RightsToCopy(const ServerAddress& server, std::string_view table);
void AskDrop(const ServerAddress& server, std::string_view name);
// The server drops it by itself when nobody has used it for so long.
void AskDropWhenIdle(const ServerAddress& server, std::string_view name, std::chrono::seconds idle);
bool HasTable(const ServerAddress& server, std::string_view name);
// Fails if there is such a table that this user may not change.
void CheckMayChange(const ServerAddress& server, std::string_view name);

struct NamingOptions {
  unsigned access = 0;      // as in LoadOptions
  bool mayReplace = false;  // the table that has the name; other clients find one of the two at any time
};
// Makes a temporary table a lasting one, or gives a lasting one another name.
void AskPromote(const ServerAddress& server, std::string_view temporary, std::string_view name,
                const NamingOptions& wishes = {});
// The same for one that nobody else knows of: it is dropped when it can't have the name.
void KeepTable(const ServerAddress& server, std::string_view temporary, std::string_view name);
// The same for several: all of them are dropped when one can't. Once one of them has replaced another table,
// nothing new is dropped.
void KeepTables(const ServerAddress& server,
                const std::vector<std::pair<std::string, std::string>>& namesByTemporary,
                bool mayReplace = false);

// A column that the table works out from its others by a program such as `ratio = a / b`.
void AskAddColumn(const ServerAddress& server, std::string_view table, TextView name, TextView program);
void AskRemoveColumn(const ServerAddress& server, std::string_view table, TextView name);

// Keeps the keys of a new table where their names tell others to look for them. `access` is that of
// LoadOptions.
Status ReceiveKeys(Connection& connection, unsigned access = 0);

// Deletes this client's copies of the keys of a table that is gone; the server deletes its own files.
// Follows the answer to requests that drop a table or may replace one.
void DeleteKeyFiles(Connection& connection);

// What becomes of the rows that come.
struct LoadOptions {
  Text where{};             // which the table takes; all of them without a clause
  bool withLevels = false;  // of texts, which the table then keeps; it takes no more rows
  bool compress = false;
  Text label{};
  unsigned access = 0;  // to the table, as for a file; 0: what this process gives its files
  // Columns of a file that must be dates, with :dmy or :mdy where that can't be seen, and those that stay as
  // they are written.
  std::vector<std::string> dates{}, texts{};
  bool mayReplace = false;  // a table that has the name, once the new one is complete
};

struct UploadOptions {
  std::int32_t recordLength;    // bytes a row; columns say where their values lie
  EncodingId encoding = kUtf8;  // of texts, which are padded with blanks
  bool compress = false;
  bool withLevels = false;
  Text label{};
  Text partitionBy{};  // names of columns, each ended by a NUL
  Text orderBy{};      // the same, of rows in a partition; "-" in front of a name turns it round
  Text where{};        // which rows the table takes
  unsigned access = 0;
  Text formatCatalog{};
  std::uint32_t flags = 0;  // further ones of `upload`
  bool mayReplace = false;  // as in LoadOptions
};

UploadOptions MakeUpload(const LoadOptions& options, std::size_t recordLength);

// The header of a request that loads rows into a new table, and its clause.
void WriteLoad(Connection& connection, QJPLIM_ACTION header, const LoadOptions& options);

// What a server hears of a new table before the rows.
void DescribeTable(Connection& connection, const qjVarList& columns, const UploadOptions& options);

// Whole rows in the blocks of a table that keeps them compressed, as SendPacked takes them. Several threads
// can make these at once, while a server would pack what comes by one connection with one.
std::vector<std::byte> PackRows(std::span<const std::byte> rows, std::size_t rowLength);

// A table on its way into the server, which shows it to others when it is complete. Without Finish nothing of
// it stays.
class TableUpload {
 public:
  TableUpload(const ServerAddress& server, std::string_view name, const qjVarList& columns,
              const UploadOptions& options);

  void Send(std::span<const std::byte> rows);  // whole ones, at most 1 GiB
  // For a table whose flags tell that its rows come compressed.
  void SendPacked(std::span<const std::byte> blocks);
  void Finish();

 private:
  void SendBlock(std::span<const std::byte> rows);

  Connection connection;
  const bool mayReplace;
  std::vector<std::byte> small;  // rows that came a few at a time
};

}  // namespace zolt
