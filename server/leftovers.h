#pragma once

#include <sys/types.h>

#include "host/api/folder.h"
#include "host/api/text.h"

namespace zolt {

// Also when nobody has taken note of it yet, as happens to processes whose parent was killed with them.
bool HasEnded(pid_t process);

// As long as a server holds the file of one of its keys, nobody takes its files for leftovers.
Descriptor HoldKey(TextView path);

// Removes what servers of this user have left that were killed: the files of their keys in the directory,
// their figures in shared memory, names of modules, and what joined the processes of a grid. Their logs stay,
// since they tell what was asked last.
void ClearLeftovers(TextView directory);

}  // namespace zolt
