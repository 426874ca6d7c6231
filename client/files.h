// Tables that a server keeps in files, and tables that its clients keep. Failures are thrown, as by a
// connection.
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
  std::string path;  // in the server's folder; empty: the server chooses one
  bool replace = false;
  bool compress = false;
  bool csv = false;
  Secret password{};  // none: the server's own, if it has one
};

struct SavedTableInfo {
  std::string path;
  std::int64_t rows;
};

SavedTableInfo AskSave(const ServerAddress& server, const Selection& rows, const SaveRequest& request);

// Returns the name of the table, which follows from that of the file.
std::string AskLoad(const ServerAddress& server, const std::string& path, const Secret& password = {},
                    const LoadOptions& options = {});

// A file of the client for rows of the table, whose readers may read it. CheckWritten judges what becomes of
// it.
void BeginFile(const ServerAddress& server, const std::string& table, const std::string& path,
               Existing existing, NewFile& file);
void CheckWritten(Status status, const std::string& path);

// Whether a file is one that ExportTable has written, or was meant to be one.
bool IsExported(const std::string& path);
// The table as a file of the client, whole or not at all.
void ExportTable(const ServerAddress& server, const std::string& table, TextView where,
                 const std::string& path, Existing existing = Existing::Replace);
// May replace a table that has the name. `access` is that of LoadOptions; nobody who can't read the file may
// use the table.
void ImportTable(const ServerAddress& server, const std::string& path, std::string_view table,
                 bool mayReplace = false, unsigned access = 0);

struct TableFormula {
  Text column;
  Text program;
};
// Of its computed columns, in the order in which they can be added to a copy.
std::vector<TableFormula> AskFormulas(const ServerAddress& server, const std::string& table);

}  // namespace zolt
