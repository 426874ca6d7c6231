// A list of variables as bytes, for files and other processes: the form in which a client sends the columns
// of a table that it uploads.
#pragma once

#include <array>
#include <cstddef>
#include <optional>
#include <span>
#include <vector>

#include "runtime/varlist/varlist.h"

namespace zolt {

// How the writer writes numbers, as the server's hello tells it; only passed on here.
using BlobRepresentation = std::array<std::byte, 24>;

std::vector<std::byte> zqjvCreateBlobFromVarList(const qjVarList& list,
                                                 const BlobRepresentation& representation = {});

// Reads blobs of either byte order, and all their variables, namesakes too. Nothing for a blob that is
// damaged or longer than the bytes that are there.
std::optional<qjVarList> zqjvCreateVarListFromBlob(std::span<const std::byte> blob);

}  // namespace zolt
