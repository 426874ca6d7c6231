// Puts the rows of a file into a table of the server.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "client/connection.h"
#include "client/tables.h"

namespace zolt {

struct LoadedFile {
  std::int64_t rows;  // that the table has taken
  std::size_t columns;
};

// `progress` is told how much of the file has been read and is on its way, from 0 to 1.
LoadedFile LoadCsv(const ServerAddress& server, const std::string& path, std::string_view table,
                   const std::function<void(double)>& progress = {}, const LoadOptions& options = {});

// Adds the rows of a file to a table that has columns of these names: all at once, or none of them.
LoadedFile AppendCsv(const ServerAddress& server, const std::string& path, const std::string& table);

}  // namespace zolt
