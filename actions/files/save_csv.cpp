#include <algorithm>
#include <atomic>
#include <functional>
#include <numeric>
#include <vector>

#include "actions/files/save_rows.h"
#include "actions/files/storage.h"
#include "engines/hadoop/table_part.h"
#include "scan/visible_rows.h"
#include "tables/saved/csv_lines.h"
#include "tables/table.h"
#include "threads/pool.h"

namespace zolt {
namespace {

// The rows of this process as CSV text, in chunks: the column names, then rows. The text is generated anew
// for each pass, because it can take more memory than the table.
class CsvText {
 public:
  // Called concurrently.
  using Sink = std::function<Status(std::size_t chunk, const std::string& text)>;

  CsvText(RequestContext& request, bool isLoadable)
      : ccx(request),
        outputEncoding(isLoadable ? *CreateTranscoder(kUtf8) : *ccx.visible.table->encoding),
        lines(*ccx.visible.table->columns,
              isLoadable ? CsvRowWriter::Dates::AsDates : CsvRowWriter::Dates::AsNumbers) {}

  // Computes the offset of each chunk, then the end.
  Status Measure(std::vector<std::int64_t>& offsets) {
    RETURN_IF_FAILED(OpenVisibleRows(ccx, source));
    if (ccx.instance.role == Role::Captain) rowRanges = SplitBlocks(*source.file);
    offsets.assign(Chunks() + 1, 0);
    RETURN_IF_FAILED(Write([&](std::size_t chunk, const std::string& text) {
      offsets[chunk + 1] = static_cast<std::int64_t>(text.size());
      return Status();
    }));
    std::partial_sum(offsets.begin(), offsets.end(), offsets.begin());
    return {};
  }

  Status Write(const Sink& sink) {
    std::atomic<std::size_t> next = 0;
    rows = 0;
    return ccx.Threads().Run([&](PoolThread& thread) -> Status {
      RowReader reader(source);
      std::string text;
      for (std::size_t chunk; (chunk = next++) < Chunks() && !thread.MustStop();) {
        text.clear();
        if (chunk > 0) {
          RETURN_IF_FAILED(AddRows(reader, rowRanges[chunk - 1], text));
        } else if (ccx.Grid().Rank() == 0) {
          lines.AddNames(outputEncoding, text);
        }
        RETURN_IF_FAILED(sink(chunk, text));
      }
      return {};
    });
  }

  std::int64_t Rows() const { return rows; }  // written in the last pass

 private:
  std::size_t Chunks() const { return rowRanges.size() + 1; }
  Status AddRows(RowReader& reader, const BlockRowRange& rowRange, std::string& text) {
    const Transcoder& stored = *ccx.visible.table->encoding;
    RETURN_IF_FAILED(reader.Open(rowRange));
    while (const SelectedRows* some = reader.Next()) {
      const std::size_t begin = text.size();
      for (std::size_t i = 0; i < some->Size(); ++i) lines.AddRow(some->Row(i), text);
      if (stored.Id() != outputEncoding.Id()) {
        text.replace(begin, text.npos,
                     outputEncoding.Encode(stored.Decode(std::string_view(text).substr(begin))));
      }
      rows += static_cast<std::int64_t>(some->Size());
    }
    return {};
  }

  RequestContext& ccx;
  const Transcoder& outputEncoding;
  const CsvRowWriter lines;
  RowSource source;
  std::vector<BlockRowRange> rowRanges;
  std::atomic<std::int64_t> rows = 0;
};

// Returns the offsets of the processes' texts, which follow each other.
std::vector<std::int64_t> FindOffsets(Communicator& grid, std::int64_t ownLength) {
  std::vector<std::int64_t> lengths = GatherOverGrid(grid, ownLength);
  std::exclusive_scan(lengths.begin(), lengths.end(), lengths.begin(), std::int64_t{0});
  return lengths;
}

Status WriteIntoFolder(RequestContext& ccx, const Folder& folder, const SaveOptions& options, CsvText& text) {
  NewFile file;
  RETURN_IF_FAILED(CreateCollectively(ccx, folder, options.path, options.existing, file));
  std::vector<std::int64_t> offsets;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return text.Measure(offsets); }));
  const std::int64_t begin =
      FindOffsets(ccx.Grid(), offsets.back())[static_cast<std::size_t>(ccx.Grid().Rank())];
  RETURN_IF_FAILED(WriteCollectively(ccx, [&] {
    return text.Write([&](std::size_t chunk, const std::string& newText) {
      return file.File().WriteAt(begin + offsets[chunk], std::as_bytes(std::span(newText)));
    });
  }));
  return PublishTogether(ccx, file);
}

// Determines which part of the text each process writes. Hadoop can only concatenate parts of whole blocks,
// except for the last one. So a process whose text ends within a block gets the rest of the block from the
// following processes, which may have nothing left to write then.
class TextRanges {
 public:
  TextRanges(std::vector<std::int64_t> itsBegins, std::int64_t itsBlock)
      : begins(std::move(itsBegins)), block(itsBlock) {}

  // Beginning of the text that a process writes.
  std::int64_t Begin(std::size_t rank) const {
    if (rank == 0) return 0;
    return std::min((begins[rank] / block + 1) * block, begins.back());
  }
  // Number of bytes that a process has, but an earlier one writes.
  std::size_t HandedOver(std::size_t rank) const {
    return static_cast<std::size_t>(std::min(Begin(rank), begins[rank + 1]) - begins[rank]);
  }
  std::size_t ReceiverOf(std::size_t rank) const {
    std::size_t writer = 0;
    while (writer + 1 < rank && Begin(writer + 1) <= begins[rank]) ++writer;
    return writer;
  }

 private:
  const std::vector<std::int64_t> begins;
  const std::int64_t block;
};

// Writes the part of the file that belongs to this process.
class PartWriter {
 public:
  PartWriter(RequestContext& request, const HadoopFile& itsFile) : ccx(request), file(itsFile) {}

  Status Put(std::size_t chunk, std::string text) {
    return chunks.Add(static_cast<std::int64_t>(chunk), std::move(text));
  }
  Status Send(const std::string& text) {
    if (text.empty()) return {};
    if (!channel) {
      RETURN_IF_FAILED(HadoopChannel::Open(ccx, channel));
      const Status status = BeginText(*channel, file);
      if (status.Failed()) return status == ZOLT_E_FILE_NOT_CREATED ? ZOLT_E_FILE_HEADER_REFUSED : status;
    }
    return SendText(*channel, text);
  }
  Status End(HadoopPart& part) { return channel ? EndPart(*channel, part) : Status(); }

 private:
  RequestContext& ccx;
  const HadoopFile& file;
  std::unique_ptr<HadoopChannel> channel;  // since the first text
  ReorderBuffer<std::string> chunks{[this](std::string& text) { return Send(text); }};
};

// Sends texts to the processes that write them. Returns the texts for this process, by the rank of their
// origin.
std::vector<std::string> ExchangeHandedOver(Communicator& grid, const TextRanges& ranges,
                                            const std::string& handedOver) {
  const auto size = static_cast<std::size_t>(grid.Size()), own = static_cast<std::size_t>(grid.Rank());
  std::vector<std::string> received(size);
  std::vector<Communicator::Bytes> out(size);
  std::vector<Communicator::Room> in(size);
  if (!handedOver.empty()) out[ranges.ReceiverOf(own)] = std::as_bytes(std::span(handedOver));
  for (std::size_t rank = own + 1; rank + 1 < size; ++rank) {
    if (ranges.ReceiverOf(rank) == own) received[rank].resize(ranges.HandedOver(rank));
    in[rank] = std::as_writable_bytes(std::span(received[rank]));
  }
  grid.AllToAll(out, in);
  return received;
}

Status WriteIntoHadoop(RequestContext& ccx, const SaveOptions& options, CsvText& text) {
  const HadoopFile file = FileToMake(options);
  std::vector<std::int64_t> offsets;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return text.Measure(offsets); }));
  const TextRanges ranges(FindOffsets(ccx.Grid(), offsets.back()), options.blockSize);
  PartWriter part(ccx, file);
  std::string handedOver;
  const auto write = [&]() -> Status {
    if (ccx.instance.TalksToClients()) return {};
    handedOver.resize(ranges.HandedOver(static_cast<std::size_t>(ccx.Grid().Rank())));
    return text.Write([&](std::size_t chunk, const std::string& newText) {
      const std::size_t begin = std::min(static_cast<std::size_t>(offsets[chunk]), handedOver.size());
      const std::size_t count = std::min(newText.size(), handedOver.size() - begin);
      newText.copy(handedOver.data() + begin, count);
      return part.Put(chunk, newText.substr(count));
    });
  };
  HadoopPart written;
  Status status = Agreed(ccx, write);
  if (status.Ok()) {
    const std::vector<std::string> rest = ExchangeHandedOver(ccx.Grid(), ranges, handedOver);
    status = Attempt([&]() -> Status {
      for (const std::string& some : rest) RETURN_IF_FAILED(part.Send(some));
      return part.End(written);
    });
  }
  return JoinOrDelete(ccx, file, file.isReplaced, status, written);
}

}  // namespace

Status SaveCsv(RequestContext& ccx, const std::optional<Folder>& folder, SaveOptions& options,
               std::int64_t& rows) {
  constexpr std::int64_t kUsualBlock = 2 << 20;
  if (options.blockSize == 0) options.blockSize = kUsualBlock;
  CsvText text(ccx, options.isLoadable);
  RETURN_IF_FAILED(folder ? WriteIntoFolder(ccx, *folder, options, text)
                          : WriteIntoHadoop(ccx, options, text));
  rows = ccx.Grid().Sum(text.Rows());
  return {};
}

}  // namespace zolt
