// Passwords of encrypted table files. The encryption key is derived from the password and a salt that is
// stored in the file, so the password is enough to read the file. If the installation has a derivation key,
// that is used instead of the salt and is needed, too.
#pragma once

#include <string>

#include "host/api/cipher.h"

namespace zolt {

// Derive the encryption key. Passwords have at most 64 bytes in UTF-8 and must not be blank.
Status convertPwdToBinary(const Secret& password, const Secret& derivationKey, Secret& key);
Status convertPwdToBinary(const Secret& password, const Salt& salt, Secret& key);

// Reads the password from a file with a single line. Returns no password if the file can't be opened.
Status getCryptPwdFromServerConfig(const std::string& file, Secret& password);

}  // namespace zolt
