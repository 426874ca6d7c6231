// Streams as people read them who have never heard of us.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "host/api/results.h"

namespace zolt {
namespace {

// What the reader shows of a table.
std::string ReadWithStockLibrary(const QJTable& table) {
  const auto build = std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path();
  const auto reader = build / std::filesystem::path(__FILE__).parent_path() / "arrow/read";
  const auto folder = build / "arrow";
  const auto file = std::filesystem::temp_directory_path() / ("zolt_stream_" + std::to_string(getpid()));
  {
    std::ofstream stream(file, std::ios::binary);
    TableBlob(table).Write([&](std::span<const std::byte> bytes) {
      stream.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    });
  }
  const std::string command = reader.string() + " " + folder.string() + " < " + file.string();
  const std::unique_ptr<FILE, int (*)(FILE*)> output(popen(command.c_str(), "r"), pclose);
  std::string shown;
  for (int byte; (byte = std::fgetc(output.get())) != EOF;) shown += static_cast<char>(byte);
  std::filesystem::remove(file);
  return shown;
}

TEST(ArrowStream, IsReadByAStockLibrary) {
  QJTable table(U"Größen");
  table.label = U"Wie groß?";
  table.notes = {U"First", U"Second"};
  table.AddColumns({{U"Név", CellType::Character, U"Ahogy hívják"},
                    {U"Length"},
                    {U"Weight", CellType::Numeric, U"in kg"}});
  table.AddRow(U"größer", 1.5, 1);
  table.AddRow("", kMissing, 2);
  table.AddRow("日本", skMissVal('M'), 3);
  EXPECT_EQ(ReadWithStockLibrary(table), R"({"name":"Größen","label":"Wie groß?","notes":"First\nSecond"}
["Név","Utf8",{"label":"Ahogy hívják","width":"8"},["größer","","日本"]]
["Length","Float64",{},[1.5,null,null]]
["fffffe0000000000","fffff10000000000"]
["Weight","Float64",{"label":"in kg"},[1,2,3]]
[]
)");
}

}  // namespace
}  // namespace zolt
