/*
 * Builds a table of description and value rows for the size of a table, with sizes and ratio
 * formatted as short texts.
 */
#include "results/compress.h"

#include "host/api/formats.h"
#include "results/layout.h"
#include "tables/table.h"

namespace zolt {
namespace {

constexpr int kWidth = 4;  // enough for any size and ratio with three digits

std::string SizeText(std::int64_t bytes) {
  double size = static_cast<double>(bytes) / 1024;
  const char* unit = "KB";
  for (const char* larger : {"MB", "GB"}) {
    // Exactly 1024 stays in the smaller unit: 1048576 bytes give 1024 KB, while 3145728 bytes are
    // 3072 KB and become 3 MB. Beyond GB the number just grows.
    if (size <= 1024) break;
    size /= 1024;
    unit = larger;
  }
  return NumberToText(size, kWidth) + unit;
}

std::string RatioText(const TableSize& size) {
  return NumberToText(static_cast<double>(size.plain) / static_cast<double>(size.compressed), kWidth);
}

}  // namespace

QJTable CompressTable(const RequestContext& ccx, TextView written, const TableSize& size) {
  QJTable table = MakeQJTab(ccx, U"Compress");
  table.AddColumns(
      {{U"Descr", CellType::Character, U"Description"}, {U"Value", CellType::Character, U"Value"}});
  table.AddRow(ZOLT_T_RESULTTAB_8DD, ccx.visible.table->wideName);
  table.AddRow(ZOLT_T_RESULTTAB_9DE, written);
  table.AddRow(ZOLT_T_RESULTTAB_9E0, SizeText(size.plain));
  // Without a compressed size both texts are a dot, which also keeps RatioText() from dividing by
  // zero.
  const bool isKnown = size.compressed > 0;
  table.AddRow(ZOLT_T_RESULTTAB_9DF, isKnown ? SizeText(size.compressed) : ".");
  table.AddRow(ZOLT_T_RESULTTAB_9E1, isKnown ? RatioText(size) : ".");
  return table;
}

}  // namespace zolt
