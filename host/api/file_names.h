// Names for new files in folders to which other users can write.
#pragma once

#include <string>
#include <string_view>

namespace zolt {

// "STEM.NUMBER.PROCESS.ulbzolt". The number is random, so that other users can't create the file before its
// owner does.
std::string NewFileName(std::string_view stem);

}  // namespace zolt
