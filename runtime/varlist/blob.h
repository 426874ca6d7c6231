// Serialization of a list of variables for files and other processes: the format in which clients send the
// columns of an uploaded table.
#pragma once

#include <array>
#include <cstddef>
#include <optional>
#include <span>
#include <vector>

#include "runtime/varlist/varlist.h"

namespace zolt {

// The writer's number format, as specified in the server's hello message; not interpreted here.
using BlobRepresentation = std::array<std::byte, 24>;

std::vector<std::byte> zqjvCreateBlobFromVarList(const qjVarList& list,
                                                 const BlobRepresentation& representation = {});

// Reads blobs of either byte order with all variables, including several with the same name. Returns nothing
// if the blob is damaged or truncated.
std::optional<qjVarList> zqjvCreateVarListFromBlob(std::span<const std::byte> blob);

}  // namespace zolt
