// How table files and their tables are named after each other.
#pragma once

#include <string>
#include <string_view>

#include "host/api/language.h"

namespace zolt {

// A path up to the extension of table files, in any case.
std::string_view WithoutExtension(std::string_view path);
bool IsTableFile(std::string_view path);
std::string TableFileName(std::string_view path);

// The table of "/data/sales" is DATA.SALES, that of "sales" HADOOP.SALES.
std::string TableNameOf(std::string_view path, EncodingId encoding);

// That of "/data/sales.csv" is DATA.SALES, too.
std::string TableNameOfCsv(std::string_view path, EncodingId encoding);

}  // namespace zolt
