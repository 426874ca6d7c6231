#pragma once

#include <sys/types.h>

#include "host/api/folder.h"
#include "host/api/text.h"

namespace zolt {

// Whether a process has ended, even if its parent hasn't noticed yet, for example because both were killed.
bool HasEnded(pid_t process);

// Holds a key file open, so that other servers don't remove the files of this server as leftovers.
Descriptor HoldKey(TextView path);
// Renews the time of a key file now and then. Systems remove files from /tmp that haven't been used for days,
// and another user could then create a file in its place.
void KeepYoung(const Descriptor& key);

// Removes what killed servers of this user have left: key files in the directory, statistics in shared
// memory, names of modules, and files of MPI. Logs stay, since they show the last requests.
void ClearLeftovers(TextView directory);

}  // namespace zolt
