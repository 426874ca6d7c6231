// What follows the header of a request, as it came.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "host/api/language.h"
#include "host/api/text.h"
#include "request/order_by.h"
#include "request/wire.h"

namespace zolt {

// Columns that live as long as the request: one expression under a name, or a program and what it computes.
struct TemporaryColumns {
  Text name;
  Text expression;
  std::vector<Text> names;
};

struct FurtherTables {
  QJPLIM_MULTITABLE parameters;
  Text formatNames;
  std::vector<std::string> names;  // in upper case, as tables are known
};

struct GroupSelection {
  GroupBySpec specification;
  std::string lowerKey;  // a value for each group-by variable, each ended by a NUL
  std::string upperKey;
  std::string tableName;
};

struct RequestBody {
  RepresentationDescriptor representation{};  // all zero when the client's is the server's
  std::string comment;
  std::string signature;
  std::optional<Locale> locale;
  Text groupNames;  // each ended by a NUL
  Text secondList;
  OrderBy orderBy;
  Text formatCatalog;
  std::string partitionKey;
  std::optional<TemporaryColumns> columns;
  std::optional<FurtherTables> tables;
  std::optional<GroupSelection> groups;
};

}  // namespace zolt
