#include "tables/file.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <new>

#include "host/api/compression.h"

namespace zolt {
namespace {

// Nothing when the stream isn't shorter than the rows.
RowMemory Pack(std::span<const std::byte> rows) {
  RowMemory room(rows.size());
  RowMemory stream(Compress(rows, {room.data(), room.size() - 1}));
  if (stream) std::memcpy(stream.data(), room.data(), stream.size());
  return stream;
}

// Steps that allocate, as a status.
template <typename Step>
Status WithMemory(Step step) {
  try {
    return step();
  } catch (const std::bad_alloc&) {
    return ZOLT_E_NO_MEMORY;
  }
}

Status CopyKeptRows(const FileBlock& block, std::span<const RowMark> marks, TableFile& target) {
  BlockReader reader;
  const std::byte* row = reader.ResolveView(block);
  if (!row) return ZOLT_E_NO_MEMORY;
  const std::size_t rowLength = target.RowLength();
  const auto purged = static_cast<std::size_t>(std::ranges::count(marks, RowMark::Purged));
  const std::size_t bytes = (marks.size() - purged) * rowLength;
  RowMemory kept(bytes);
  std::byte* next = kept.data();
  for (const RowMark mark : marks) {
    if (mark != RowMark::Purged) next = std::copy_n(row, rowLength, next);
    row += rowLength;
  }
  return target.AddBlockToFile(std::move(kept), bytes);
}

}  // namespace

TableFile::~TableFile() {
  const std::size_t count = blocks.size();
  blocks.clear();
  GiveBackPieces(count);
}

Status TableFile::AddBufToFile(std::span<const std::byte> rows) {
  return WithMemory([&] {
    RETURN_IF_FAILED(limit.CheckMemLimit(static_cast<double>(rows.size())));
    if (auto block = MakeBlock(rows)) ShareBlock(std::move(block));
    return Status();
  });
}

Status TableFile::AddBlockToFile(RowMemory rows, std::size_t bytes) {
  bytes -= bytes % rowLength;
  if (compress) return AddBufToFile({rows.data(), bytes});
  if (bytes == 0) return {};
  return WithMemory([&] { return Link({std::move(rows), 0, bytes, false}); });
}

std::shared_ptr<const FileBlock> TableFile::MakeBlock(std::span<const std::byte> rows) const {
  const std::size_t count = rows.size() / rowLength;
  if (count == 0) return nullptr;
  FileBlock block{{}, static_cast<std::int64_t>(count), count * rowLength, false};
  if (compress) block.stored = Pack(rows.first(block.bytes));
  block.compressed = static_cast<bool>(block.stored);
  if (!block.compressed) {
    block.stored = RowMemory(block.bytes);
    std::memcpy(block.stored.data(), rows.data(), block.bytes);
  }
  return std::make_shared<const FileBlock>(std::move(block));
}

Status TableFile::AddCompressedBufToFile(std::span<const std::byte> stream, std::size_t plainBytes) {
  if (plainBytes == 0 || plainBytes % rowLength != 0) return ZOLT_E_INVALID_OPTION;
  return WithMemory([&] {
    RETURN_IF_FAILED(limit.CheckMemLimit(static_cast<double>(std::max(stream.size(), plainBytes))));
    RowMemory rows(plainBytes);
    if (!Uncompress(stream, {rows.data(), plainBytes})) return ZOLT_E_INVALID_OPTION;
    const bool isShorter = stream.size() < plainBytes;
    if (!compress || !isShorter) return Link({std::move(rows), 0, plainBytes, false});
    RowMemory copy(stream.size());
    std::memcpy(copy.data(), stream.data(), stream.size());
    return Link({std::move(copy), 0, plainBytes, true});
  });
}

void TableFile::ShareBlock(std::shared_ptr<const FileBlock> block) {
  const std::lock_guard lock(fileLock);
  blocks.push_back({block, localRows});
  localRows += block->rows;
  storedBytes += block->compressed ? block->stored.size() : block->bytes;  // without room that is left
}

Status TableFile::Link(FileBlock block) {
  block.rows = static_cast<std::int64_t>(block.bytes / rowLength);
  ShareBlock(std::make_shared<const FileBlock>(std::move(block)));
  return {};
}

RowMark* TableFile::MakeMarks() {
  if (!marks) {
    marks = std::make_unique_for_overwrite<RowMark[]>(static_cast<std::size_t>(localRows));
    std::fill_n(marks.get(), localRows, RowMark::Live);
  }
  return marks.get();
}

Status DropPurgedRows(const TableFile& file, const MemoryLimit& limit, std::shared_ptr<TableFile>& kept) {
  auto left = std::make_shared<TableFile>(file.RowLength(), limit, file.IsCompressed());
  std::vector<RowMark> marks;
  for (const auto& [block, firstRow] : file.Blocks()) {
    const auto rows = static_cast<std::size_t>(file.Marks() ? block->rows : 0);
    const std::span old(file.Marks() ? file.Marks() + firstRow : nullptr, rows);
    if (std::ranges::find(old, RowMark::Purged) == old.end()) {
      left->ShareBlock(block);
    } else {
      RETURN_IF_FAILED(WithMemory([&, &source = *block] { return CopyKeptRows(source, old, *left); }));
    }
    std::ranges::remove_copy(old, std::back_inserter(marks), RowMark::Purged);
  }
  const auto isLive = [](RowMark mark) { return mark == RowMark::Live; };
  if (!std::ranges::all_of(marks, isLive)) std::ranges::copy(marks, left->MakeMarks());
  kept = std::move(left);
  return {};
}

const std::byte* BlockReader::ResolveView(const FileBlock& block) {
  if (!block.compressed) return block.stored.data();
  const auto inflate = [&]() -> Status {
    if (inflated.size() < block.bytes) {
      inflated = RowMemory();
      inflated = RowMemory(block.bytes);
    }
    const std::span stream(block.stored.data(), block.stored.size());
    return Uncompress(stream, {inflated.data(), block.bytes}) ? Status() : ZOLT_E_HDFS_9DC;
  };
  return WithMemory(inflate).Ok() ? inflated.data() : nullptr;
}

const std::byte* RowBlockCache::ResolveViewRow(const TableFile& file, const FileBlock& block,
                                               std::int64_t row) {
  const std::size_t offset = static_cast<std::size_t>(row) * file.RowLength();
  if (!block.compressed) return block.stored.data() + offset;

  const auto isBlock = [&](const Entry& entry) { return entry.block == &block; };
  auto entry = std::find_if(entries.begin(), entries.end(), isBlock);
  if (entry == entries.end()) {
    entry = std::min_element(entries.begin(), entries.end(),
                             [](const Entry& a, const Entry& b) { return a.lastUse < b.lastUse; });
    entry->block = nullptr;
    entry->rows = entry->reader.ResolveView(block);
    if (entry->rows == nullptr) return nullptr;
    entry->block = &block;
  }
  entry->lastUse = ++uses;
  return entry->rows + offset;
}

}  // namespace zolt
