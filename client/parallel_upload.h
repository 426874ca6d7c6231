// Parallel upload from one grid to another with the same number of processes: each process sends its rows to
// the server process with the same rank. All processes must call these functions; if one fails, all throw its
// error.
#pragma once

#include <functional>
#include <span>
#include <string>
#include <string_view>

#include "client/connection.h"
#include "client/files.h"
#include "client/tables.h"
#include "host/api/cipher.h"
#include "host/api/folder.h"
#include "host/api/grid.h"
#include "tables/saved/header.h"

namespace zolt {

using SendRows = std::function<void(std::span<const std::byte> rows)>;  // complete rows, at most 1 GiB

// `number` is the position of the first row in the table, or -1.
using SendNumbered = std::function<void(std::span<const std::byte> rows, std::int64_t number)>;

// What a process uploads: the options, and a function that sends its rows.
struct ParallelUpload {
  const qjVarList& columns;
  UploadOptions options;
  // Passes the rows of this process, which are adjacent in the table, to `send`.
  std::function<void(const SendRows& send)> sendRows;
  // Alternative for rows from several places of the table.
  std::function<void(const SendNumbered& send)> sendNumberedRows{};
};

void UploadInParallel(Communicator& grid, const ServerAddress& server, std::string_view name,
                      const ParallelUpload& table);

// Uploads a saved table from a folder that all processes can access.
using KeyOfFile = std::function<Secret(const StoredTable& file)>;  // returns the key of an encrypted file
void UploadSavedInParallel(Communicator& grid, const ServerAddress& server, std::string_view name,
                           const Folder& folder, const std::string& path, const KeyOfFile& keyOf,
                           const LoadOptions& options = {});

}  // namespace zolt
