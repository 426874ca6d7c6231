// The file of a module. Its owner may overwrite or replace it at any time, so the server reads it as a whole
// and loads a copy.
#pragma once

#include <cstddef>
#include <filesystem>
#include <memory>
#include <span>
#include <vector>

#include "host/api/kernel.h"

namespace zolt {

// Waits while a linker or another program writes the file. Of one that is a program itself, the code is only
// what IsProgram needs. Fails with ZOLT_E_MODULE_NOT_LOADED.
Status ReadModule(const std::filesystem::path& file, std::vector<std::byte>& code);

// Whether the code is a program or a script, which runs in a process of its own.
bool IsProgram(std::span<const std::byte> code);

// Loads the code with variables of its own, so that no request finds those of another one. `file` tells where
// the module comes from and finds the libraries beside it. Null when the code is no module.
std::unique_ptr<QJLibrary> LoadModule(QJHandle& host, std::span<const std::byte> code,
                                      const std::filesystem::path& file);

}  // namespace zolt
