// Storage of table files, and their encryption keys.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "host/api/cipher.h"
#include "host/api/folder.h"
#include "request/request.h"

namespace zolt {

// Returns the folder that all processes of the server share; none if the server stores files in Hadoop.
Status FindFolder(RequestContext& ccx, std::optional<Folder>& folder);

// For a process that can't find a file which another process has: writes the reason to the journal and
// returns the status.
Status ReportOtherFolder(RequestContext& ccx, Status status);

// The encryption key of a file.
struct FileKey {
  Secret secret;  // empty: no encryption
  Salt salt{};    // of a password, stored in the file; zeros: the installation's key was used
};

enum class KeyFor { Reading, Writing };

// Derives the key of a file with this salt. Without a salt, the derivation also uses the key of the
// installation, from the file that the settings name or from the folder of older files.
Status FindFileKey(QJHandle& host, KeyFor use, const Secret& password, const Salt& salt, Secret& key);

// The key that a client sends to encrypt or read a file. Without one, the server's own password is used, if
// it has one. Collective.
class SentKey {
 public:
  Status Receive(RequestContext& ccx);
  Status Refuse(RequestContext& ccx);  // for files that can't be encrypted

  // All processes get the key.
  Status ToWrite(RequestContext& ccx, bool mayHaveSalt, FileKey& key);
  // For encrypted files. Returns no key if the client has sent none and the server's password doesn't fit.
  Status ToRead(RequestContext& ccx, const Salt& salt, Secret& key);

 private:
  Status Find(QJHandle& host, KeyFor use, const Salt& salt, FileKey& key);

  std::int32_t kind = 0;  // see FileKeyHead
  Secret sent;
};

// Creates a file that all processes write together. It stays invisible until PublishTogether moves it to its
// final name. Collective.
Status CreateCollectively(RequestContext& ccx, const Folder& folder, const std::string& name,
                          Folder::Existing existing, NewFile& file);
// Lets each process write its part. On failure, the client gets the reason.
Status WriteCollectively(RequestContext& ccx, const std::function<Status()>& write);
Status PublishTogether(RequestContext& ccx, NewFile& file);

}  // namespace zolt
