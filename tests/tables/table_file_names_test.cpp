/*
 * Checks how table names are made from paths: the last folder and the file name in capitals,
 * joined by a dot.
 */
#include "tables/saved/table_file_names.h"

#include <gtest/gtest.h>

namespace zolt {
namespace {

TEST(TableNames, AreDerivedFromFileNames) {
  const struct {
    const char *path, *name;
  } saved[] = {{"/data/sales", "DATA.SALES"},
               {"sales.ULBHDAT", "HADOOP.SALES"},
               {"x/y", "HADOOP.Y"},
               {"x/y/größe.ulbhdat", "Y.GRÖßE"}},
    texts[] = {{"/data/sales.csv", "DATA.SALES"},
               {"data/Sales.Csv", "DATA.SALES"},
               {"./sales.csv", "SALES"},
               {"sales.csv.txt", "SALES.CSV.TXT"},
               {"/.csv", ".CSV"}};
  for (const auto& [path, name] : saved) EXPECT_EQ(TableNameOf(WithoutExtension(path), kUtf8), name);
  for (const auto& [path, name] : texts) EXPECT_EQ(TableNameOfCsv(path, kUtf8), name);
}

}  // namespace
}  // namespace zolt
