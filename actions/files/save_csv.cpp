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

// The CSV text of this process in chunks: the column names, then rows. It is generated anew for each pass,
// because the whole text can take more memory than the table.
class CsvText {
 public:
  // Called concurrently.
  using Take = std::function<Status(std::size_t chunk, const std::string& text)>;

  CsvText(RequestContext& request, bool isLoadable)
      : ccx(request),
        written(isLoadable ? *CreateTranscoder(kUtf8) : *ccx.visible.table->encoding),
        lines(*ccx.visible.table->columns,
              isLoadable ? CsvRowWriter::Dates::AsDates : CsvRowWriter::Dates::AsNumbers) {}

  // Computes the offset of each chunk, then the end.
  Status Measure(std::vector<std::int64_t>& places) {
    RETURN_IF_FAILED(OpenVisibleRows(ccx, source));
    if (ccx.instance.role == Role::Captain) runs = SplitBlocks(*source.file);
    places.assign(Chunks() + 1, 0);
    RETURN_IF_FAILED(Write([&](std::size_t chunk, const std::string& text) {
      places[chunk + 1] = static_cast<std::int64_t>(text.size());
      return Status();
    }));
    std::partial_sum(places.begin(), places.end(), places.begin());
    return {};
  }

  Status Write(const Take& take) {
    std::atomic<std::size_t> next = 0;
    rows = 0;
    return ccx.Threads().Run([&](PoolThread& thread) -> Status {
      RowReader reader(source);
      std::string text;
      for (std::size_t chunk; (chunk = next++) < Chunks() && !thread.MustStop();) {
        text.clear();
        if (chunk > 0) {
          RETURN_IF_FAILED(AddRows(reader, runs[chunk - 1], text));
        } else if (ccx.Grid().Rank() == 0) {
          lines.AddNames(written, text);
        }
        RETURN_IF_FAILED(take(chunk, text));
      }
      return {};
    });
  }

  std::int64_t Rows() const { return rows; }  // written in the last pass

 private:
  std::size_t Chunks() const { return runs.size() + 1; }
  Status AddRows(RowReader& reader, const BlockRowRange& run, std::string& text) {
    const Transcoder& stored = *ccx.visible.table->encoding;
    RETURN_IF_FAILED(reader.Open(run));
    while (const SelectedRows* some = reader.Next()) {
      const std::size_t begin = text.size();
      for (std::size_t i = 0; i < some->Size(); ++i) lines.AddRow(some->Row(i), text);
      if (stored.Id() != written.Id()) {
        text.replace(begin, text.npos, written.Encode(stored.Decode(std::string_view(text).substr(begin))));
      }
      rows += static_cast<std::int64_t>(some->Size());
    }
    return {};
  }

  RequestContext& ccx;
  const Transcoder& written;
  const CsvRowWriter lines;
  RowSource source;
  std::vector<BlockRowRange> runs;
  std::atomic<std::int64_t> rows = 0;
};

// Returns the offsets of the processes' texts, which follow each other.
std::vector<std::int64_t> FindBegins(Communicator& grid, std::int64_t mine) {
  std::vector<std::int64_t> lengths = GatherOverGrid(grid, mine);
  std::exclusive_scan(lengths.begin(), lengths.end(), lengths.begin(), std::int64_t{0});
  return lengths;
}

Status WriteIntoFolder(RequestContext& ccx, const Folder& folder, const SaveOptions& options, CsvText& text) {
  NewFile file;
  RETURN_IF_FAILED(CreateCollectively(ccx, folder, options.path, options.existing, file));
  std::vector<std::int64_t> places;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return text.Measure(places); }));
  const std::int64_t begin =
      FindBegins(ccx.Grid(), places.back())[static_cast<std::size_t>(ccx.Grid().Rank())];
  RETURN_IF_FAILED(WriteCollectively(ccx, [&] {
    return text.Write([&](std::size_t chunk, const std::string& made) {
      return file.File().WriteAt(begin + places[chunk], std::as_bytes(std::span(made)));
    });
  }));
  return PublishTogether(ccx, file);
}

// Hadoop can only concatenate parts of whole blocks, except for the last one. So a process whose text ends
// within a block gets the rest of the block from the following processes, which may have nothing left to
// write then.
class TextShares {
 public:
  TextShares(std::vector<std::int64_t> itsBegins, std::int64_t itsBlock)
      : begins(std::move(itsBegins)), block(itsBlock) {}

  // Beginning of the text that a process has, and of the text that it writes.
  std::int64_t TextBegin(std::size_t worker) const { return begins[worker]; }
  std::int64_t Begin(std::size_t worker) const {
    if (worker == 0) return 0;
    return std::min((begins[worker] / block + 1) * block, begins.back());
  }
  // Number of bytes that a process has, but an earlier one writes.
  std::size_t Given(std::size_t worker) const {
    return static_cast<std::size_t>(std::min(Begin(worker), begins[worker + 1]) - begins[worker]);
  }
  std::size_t WriterOfGiven(std::size_t worker) const {
    std::size_t writer = 0;
    while (writer + 1 < worker && Begin(writer + 1) <= begins[worker]) ++writer;
    return writer;
  }

 private:
  const std::vector<std::int64_t> begins;
  const std::int64_t block;
};

// The text that one process writes.
class TextPart {
 public:
  TextPart(RequestContext& request, const HadoopFile& itsFile) : ccx(request), file(itsFile) {}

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

// Sends each process the texts of others that it writes.
std::vector<std::string> ExchangeGiven(Communicator& grid, const TextShares& shares,
                                       const std::string& given) {
  const auto size = static_cast<std::size_t>(grid.Size()), own = static_cast<std::size_t>(grid.Rank());
  std::vector<std::string> taken(size);
  std::vector<Communicator::Bytes> out(size);
  std::vector<Communicator::Room> in(size);
  if (!given.empty()) out[shares.WriterOfGiven(own)] = std::as_bytes(std::span(given));
  for (std::size_t worker = own + 1; worker + 1 < size; ++worker) {
    if (shares.WriterOfGiven(worker) == own) taken[worker].resize(shares.Given(worker));
    in[worker] = std::as_writable_bytes(std::span(taken[worker]));
  }
  grid.AllToAll(out, in);
  return taken;
}

Status WriteIntoHadoop(RequestContext& ccx, const SaveOptions& options, CsvText& text) {
  const HadoopFile file = FileToMake(options);
  std::vector<std::int64_t> places;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return text.Measure(places); }));
  const TextShares shares(FindBegins(ccx.Grid(), places.back()), options.blockSize);
  TextPart part(ccx, file);
  std::string given;
  const auto write = [&]() -> Status {
    if (ccx.instance.TalksToClients()) return {};
    given.resize(shares.Given(static_cast<std::size_t>(ccx.Grid().Rank())));
    return text.Write([&](std::size_t chunk, const std::string& made) {
      const std::size_t begin = std::min(static_cast<std::size_t>(places[chunk]), given.size());
      const std::size_t count = std::min(made.size(), given.size() - begin);
      made.copy(given.data() + begin, count);
      return part.Put(chunk, made.substr(count));
    });
  };
  HadoopPart written;
  Status status = Agreed(ccx, write);
  if (status.Ok()) {
    const std::vector<std::string> rest = ExchangeGiven(ccx.Grid(), shares, given);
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
