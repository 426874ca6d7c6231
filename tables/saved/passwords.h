// Passwords of table files. What encrypts a file is made from one with a key of the installation, so that
// both are needed to read it.
#pragma once

#include <string>

#include "host/api/cipher.h"

namespace zolt {

// Of at most 64 bytes in UTF-8, and not blank.
Status convertPwdToBinary(const Secret& password, const Secret& derivationKey, Secret& key);

// The first line of a file that has no other. No password when the file can't be opened.
Status getCryptPwdFromServerConfig(const std::string& file, Secret& password);

}  // namespace zolt
