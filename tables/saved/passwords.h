// Passwords of table files. What encrypts a file is made from one and from a salt that the file holds, so
// that the two of them are enough to read it. Where the installation has a key of its own, that is needed,
// too, and the file has no salt.
#pragma once

#include <string>

#include "host/api/cipher.h"

namespace zolt {

// Of at most 64 bytes in UTF-8, and not blank.
Status convertPwdToBinary(const Secret& password, const Secret& derivationKey, Secret& key);
Status convertPwdToBinary(const Secret& password, const Salt& salt, Secret& key);

// The first line of a file that has no other. No password when the file can't be opened.
Status getCryptPwdFromServerConfig(const std::string& file, Secret& password);

}  // namespace zolt
