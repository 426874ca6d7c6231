// Tables that are there to be listed, found and dropped.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "client/tables.h"
#include "tables/columns/row_layout.h"

namespace zolt {

template <typename Call>
Status FailureOf(Call call) {
  try {
    call();
  } catch (const RequestFailed& failed) {
    return failed.reply.status;
  }
  return {};
}

// Of a fixture that knows the address of a server.
template <typename Fixture>
class SmallTables : public Fixture {
 protected:
  SmallTables() {
    layout.AddNumVar(U"id");
    layout.AddChrVar(U"name", 5);
  }

  TableUpload Begin(std::string_view name) {
    return {this->address, name, *layout.Columns(), {.recordLength = kRecordLength}};
  }
  void Load(std::string_view name) {
    TableUpload upload = Begin(name);
    upload.Send(std::vector<std::byte>(10 * kRecordLength));
    upload.Finish();
  }
  std::vector<std::string> Names() const {
    std::vector<std::string> names;
    for (const TableDescription& table : AskTables(this->address)) names.push_back(table.name);
    return names;
  }

  static constexpr std::int32_t kRecordLength = 16;
  RowLayout layout;
};

}  // namespace zolt
