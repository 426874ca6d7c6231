// Arrow streams, read by an independent reader.
#include <gtest/gtest.h>

#include "host/api/results.h"
#include "tests/arrow_reader.h"

namespace zolt {
namespace {

TEST(ArrowStream, IsReadableByAnIndependentReader) {
  QJTable table(U"Größen");
  table.label = U"Wie groß?";
  table.notes = {U"First", U"Second"};
  table.AddColumns({{U"Név", CellType::Character, U"Ahogy hívják"},
                    {U"Length"},
                    {U"Weight", CellType::Numeric, U"in kg"}});
  table.AddRow(U"größer", 1.5, 1);
  // Both missing values are shown as null, but their bits are kept behind it: fffffe0000000000 for
  // kMissing, fffff10000000000 for skMissVal('M').
  table.AddRow("", kMissing, 2);
  table.AddRow("日本", skMissVal('M'), 3);
  std::vector<std::byte> stream;
  TableBlob(table).Write(
      [&](std::span<const std::byte> bytes) { stream.insert(stream.end(), bytes.begin(), bytes.end()); });
  // The width counts bytes of UTF-8: two of the six letters of "größer" take two bytes, which
  // makes 8. The two notes arrive as one, joined by a line break.
  EXPECT_EQ(ArrowReader(stream).Shown(), R"({name:Größen;label:Wie groß?;notes:First
Second;}
["Név",Utf8{label:Ahogy hívják;width:8;} "größer" "" "日本"]
["Length",Float64{} 1.5 null null] fffffe0000000000 fffff10000000000
["Weight",Float64{label:in kg;} 1 2 3]
)");
}

}  // namespace
}  // namespace zolt
