// Saves tables to files of the server or of the client, and loads them. Errors are thrown as by Connection.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "client/selection.h"
#include "client/tables.h"
#include "host/api/cipher.h"
#include "host/api/folder.h"

namespace zolt {

struct SaveRequest {
  std::string path;  // in the server's folder; empty: chosen by the server
  bool replace = false;
  bool compress = false;
  bool csv = false;
  Secret password{};  // empty: the default password of the server, if any
};

// The file of a saved table, and its number of rows.
struct SavedTableInfo {
  std::string path;
  std::int64_t rows;
};

SavedTableInfo AskSave(const ServerAddress& server, const Selection& rows, const SaveRequest& request);

// Loads a table from the server's folder. Returns its name, which is by default derived from that of the
// file. `passwordKind` is FileKeyHead::kind.
std::string AskLoad(const ServerAddress& server, const std::string& path, const Secret& password = {},
                    const LoadOptions& options = {}, std::int32_t passwordKind = 0,
                    const std::string& name = {});

// Creates a file for rows of a table, with the access permissions of the table. CheckWritten throws errors of
// writing it.
void BeginFile(const ServerAddress& server, const std::string& table, const std::string& path,
               Existing existing, NewFile& file);
void CheckWritten(Status status, const std::string& path);

// Whether ExportTable wrote the file, or the extension says so.
bool IsExported(const std::string& path);
// Writes a table to a file of the client. The file is created only if it is complete.
void ExportTable(const ServerAddress& server, const std::string& table, TextView where,
                 const std::string& path, Existing existing = Existing::Replace);
// Loads a file of ExportTable. `access` is that of LoadOptions, limited to users who can read the file.
void ImportTable(const ServerAddress& server, const std::string& path, std::string_view table,
                 bool mayReplace = false, unsigned access = 0);

// A computed column.
struct TableFormula {
  Text column;
  Text program;
};
// The computed columns of a table, in an order in which they can be added to a copy.
std::vector<TableFormula> AskFormulas(const ServerAddress& server, const std::string& table);

}  // namespace zolt
