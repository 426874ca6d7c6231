// Where the server keeps table files, and how it finds their keys.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "host/api/cipher.h"
#include "host/api/folder.h"
#include "request/request.h"

namespace zolt {

// The folder that all processes of the server share; none when it keeps its files in Hadoop.
Status FindFolder(RequestContext& ccx, std::optional<Folder>& folder);

// For a process that lacks a file which another one has: journals why and returns the status.
Status TellOfOtherFolder(RequestContext& ccx, Status status);

// What encrypts a file.
struct FileKey {
  Secret secret;  // none: nothing does
  Salt salt{};    // of a password, for the file to hold; zeros: the key of the installation was used
};

// That of a file with this salt. Without one it takes the key of the installation, too: the one that its
// settings name, or that lies with older files.
enum class KeyFor { Reading, Writing };
Status FindFileKey(QJHandle& host, KeyFor use, const Secret& password, const Salt& salt, Secret& key);

// What a client sends to encrypt a file, or to read one. Without it the server's own password counts, if
// there is one. Collective.
class SentKey {
 public:
  Status Receive(RequestContext& ccx);
  Status Refuse(RequestContext& ccx);  // for files that can't be encrypted

  // All processes get the key.
  Status ToWrite(RequestContext& ccx, bool mayHaveSalt, FileKey& key);
  // For encrypted files. None when the client has sent nothing and the server's own is of no use.
  Status ToRead(RequestContext& ccx, const Salt& salt, Secret& key);

 private:
  Status Find(QJHandle& host, KeyFor use, const Salt& salt, FileKey& key);

  std::int32_t kind = 0;  // see FileKeyHead
  Secret sent;
};

// A file that all processes write together. Nobody else sees it before KeepTogether has put it into its
// place. Collective.
Status CreateTogether(RequestContext& ccx, const Folder& folder, const std::string& name,
                      Folder::Existing existing, NewFile& file);
// What each process has of it. When the file can't be written the client is told why.
Status WriteTogether(RequestContext& ccx, const std::function<Status()>& write);
Status KeepTogether(RequestContext& ccx, NewFile& file);

}  // namespace zolt
