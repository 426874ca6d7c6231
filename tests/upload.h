#pragma once

#include <string>

#include "client/tables.h"
#include "tests/test_rows.h"

namespace zolt {

// Uploads the rows in several blocks, so that each process of a grid gets some.
inline void Upload(const ServerAddress& server, const std::string& name, const TestRows& rows) {
  const auto length = static_cast<std::int32_t>(rows.Layout().RowLength());
  TableUpload upload(server, name, *rows.Layout().Columns(), {.recordLength = length});
  const std::size_t most = rows.Count() / 16 + 1;
  for (std::size_t i = 0; i < rows.Count(); i += most) upload.Send(rows.Bytes(i, i + most));
  upload.Finish();
}

}  // namespace zolt
