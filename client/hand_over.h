// Gives a table to a grid that runs already, from another grid of as many processes: each sends the rows that
// it has to the server process of its own rank. All processes make the same calls, and when one fails all
// throw what is wrong.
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

using SendRows = std::function<void(std::span<const std::byte> rows)>;  // whole ones, at most 1 GiB

// The same with the number in the table that the first one has, or -1.
using SendNumbered = std::function<void(std::span<const std::byte> rows, std::int64_t number)>;

struct TableInParts {
  const qjVarList& columns;
  UploadOptions options;
  std::function<void(const SendRows& send)> give;  // what this process has, in one piece of the table
  std::function<void(const SendNumbered& send)> giveNumbered{};  // or rows from anywhere
};

void HandOver(Communicator& grid, const ServerAddress& server, std::string_view name,
              const TableInParts& table);

// A table file in a folder that all processes reach, though the server needn't.
using KeyOfFile = std::function<Secret(const StoredTable& file)>;  // for an encrypted one
void HandOverSaved(Communicator& grid, const ServerAddress& server, std::string_view name,
                   const Folder& folder, const std::string& path, const KeyOfFile& keyOf,
                   const LoadOptions& options = {});

}  // namespace zolt
