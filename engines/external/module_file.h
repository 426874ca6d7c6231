// Module files. Their owners may overwrite or replace a file at any time, so the server reads it as a whole
// and loads a copy.
#pragma once

#include <cstddef>
#include <filesystem>
#include <memory>
#include <span>
#include <vector>

#include "host/api/kernel.h"

namespace zolt {

// Waits while a linker or another program is writing the file. If the file is a program itself, reads only as
// much as IsProgram needs. Fails with ZOLT_E_MODULE_NOT_LOADED.
Status ReadModule(const std::filesystem::path& file, std::vector<std::byte>& code);

// Whether the code is a program or a script, which runs in its own process.
bool IsProgram(std::span<const std::byte> code);

// Loads a copy of the code with its own global variables, so that requests don't share any. `file` is used to
// report errors and to find libraries in the same directory. Returns null if the code isn't a valid module.
std::unique_ptr<QJLibrary> LoadModule(QJHandle& host, std::span<const std::byte> code,
                                      const std::filesystem::path& file);

}  // namespace zolt
