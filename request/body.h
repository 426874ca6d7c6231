// The optional parts of a request that follow its header, as received.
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

// Computed columns that exist only during the request, and the expression or program that computes them.
struct TemporaryColumns {
  std::vector<Text> names;
  Text expression;
};

// The tables that a request names in addition to the one in its header.
struct FurtherTables {
  QJPLIM_MULTITABLE parameters;
  Text formatNames;
  std::vector<std::string> names;  // in upper case, as the server stores names of tables
};

// Criteria by which the client selects groups: from the table of groups `tableName`, if there is one.
struct GroupSelection {
  GroupBySpec specification;
  std::string lowerKey;  // a value for each group-by variable, each terminated by NUL
  std::string upperKey;
  std::string tableName;
};

// All parts. Those that the client has not sent are empty.
struct RequestBody {
  RepresentationDescriptor representation{};  // all zero if client and server use the same
  std::string comment;
  std::string signature;
  std::optional<Locale> locale;
  Text groupNames;  // each terminated by NUL
  Text secondList;  // formats of these variables, likewise
  OrderBy orderBy;
  Text formatCatalog;
  std::string partitionKey;
  std::optional<TemporaryColumns> columns;
  std::optional<FurtherTables> tables;
  std::optional<GroupSelection> groups;
};

}  // namespace zolt
