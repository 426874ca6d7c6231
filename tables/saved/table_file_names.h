// Conversions between the names of tables and of their files.
#pragma once

#include <string>
#include <string_view>

#include "host/api/language.h"

namespace zolt {

// Removes the extension of table files, regardless of its case.
std::string_view WithoutExtension(std::string_view path);
bool IsTableFile(std::string_view path);
std::string TableFileName(std::string_view path);

// "/data/sales" contains the table DATA.SALES, "sales" the table HADOOP.SALES.
std::string TableNameOf(std::string_view path, EncodingId encoding);

// "/data/sales.csv" also contains DATA.SALES.
std::string TableNameOfCsv(std::string_view path, EncodingId encoding);

}  // namespace zolt
