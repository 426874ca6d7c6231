#include "scan/stream_rows.h"

#include <algorithm>
#include <utility>

namespace zolt {

Status StreamRows(const RowSource& source,
                  const std::function<Status(std::span<const std::byte> rows)>& take) {
  const MemoryLimit& limit = source.file->Limit();
  RowReader reader(source);
  BlockReader blocks;
  RowMemory buffer;
  std::size_t waiting = 0;  // bytes in `buffer`
  const auto pass = [&take](std::span<const std::byte> rows) { return rows.empty() ? Status() : take(rows); };
  for (const TableFile::Place& place : source.file->Blocks()) {
    const std::size_t bytes = place.block->bytes;
    if (waiting + bytes > buffer.size()) {
      RETURN_IF_FAILED(pass({buffer.data(), std::exchange(waiting, 0)}));
      if (bytes >= kStreamChunkBytes && !source.where && !place.marks) {
        const std::byte* const rows = blocks.ResolveView(*place.block, limit);
        RETURN_IF_FAILED(rows ? pass({rows, bytes}) : ZOLT_E_NO_MEMORY);
        continue;
      }
      RETURN_IF_FAILED(limit.Enlarge(buffer, std::max(bytes, kStreamChunkBytes)));
    }
    std::byte* end = buffer.data() + waiting;
    RETURN_IF_FAILED(reader.Open({&place, 0, place.block->rows}));
    while (const SelectedRows* some = reader.Next()) end = some->Copy(end);
    waiting = static_cast<std::size_t>(end - buffer.data());
  }
  return pass({buffer.data(), waiting});
}

}  // namespace zolt
