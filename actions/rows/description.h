// Layout of fetched rows, which clients get before the rows.
#pragma once

#include <span>
#include <vector>

#include "actions/rows/wire.h"
#include "request/access.h"
#include "request/client_link.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

// Maximum length of a record in bytes, because clients can repeat columns. Shorter for public tables.
inline std::size_t LongestRecord(const RequestContext& ccx) {
  return std::size_t{1} << (NeedsNoRight(ccx, TableUse::Read) ? 12 : 28);
}

class RowDescription {
 public:
  void Add(const qjVar& column, std::size_t offset, std::size_t width, bool isText) {
    (names += column.name) += U'\0';
    offsets.push_back(static_cast<std::int32_t>(offset));
    widths.push_back(static_cast<std::int32_t>(width));
    types.push_back(isText ? QJPLIM_FETCH::kCharacter : QJPLIM_FETCH::kNumeric);
  }

  void Write(ClientLink& client, std::size_t recordLength, std::int64_t from, std::int64_t mostRows,
             bool withColumns = true) const {
    QJPLIM_FETCH result{};
    result.columnCount = static_cast<std::int32_t>(offsets.size());
    result.nameChars = static_cast<std::int32_t>(names.size());
    result.recordLength = static_cast<std::int32_t>(recordLength);
    result.from = from;
    result.mostRows = mostRows;
    client.Write(result);
    if (!withColumns) return;
    client.WriteText(names);
    for (const auto* list : {&offsets, &widths, &types}) client.Write(std::as_bytes(std::span(*list)));
  }

 private:
  Text names;
  std::vector<std::int32_t> offsets, widths, types;
};

}  // namespace zolt
