// The people for whom processes run and files lie there.
#pragma once

#include <sys/types.h>

#include <string>

namespace zolt {

// Empty for a user whom the system doesn't know.
std::string UserName(uid_t user);

}  // namespace zolt
