// Loads CSV files with arbitrary contents.
#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>
#include <optional>
#include <stdexcept>
#include <vector>

#include "client/csv.h"

namespace {

using namespace zolt;

// Like the loader, writes to buffers of the exact size.
void FillAll(const CsvFile& file) {
  std::vector<std::size_t> offsets;
  std::size_t rowLength = 0;
  for (const CsvColumn& column : file.Columns()) {
    offsets.push_back(rowLength);
    rowLength += column.isNumeric ? sizeof(double) : column.width;
  }
  for (const CsvFile::Chunk& chunk : file.Chunks()) {
    if (chunk.rows * rowLength > std::size_t{1} << 26) std::abort();
    std::vector<std::byte> rows(chunk.rows * rowLength);
    file.Fill(chunk, offsets, rowLength, rows.data());
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const int file = memfd_create("csv", 0);
  static const std::string path = "/proc/self/fd/" + std::to_string(file);
  static const auto threads = CreatePuddle(1);
  if (ftruncate(file, 0) != 0 || pwrite(file, data, size, 0) != static_cast<ssize_t>(size)) std::abort();
  std::optional<CsvFile> csv;
  try {
    csv.emplace(path, *threads);
  } catch (const std::runtime_error&) {  // reports an invalid file
    return 0;
  }
  FillAll(*csv);  // can't fail any more
  return 0;
}
