#include <algorithm>
#include <atomic>
#include <functional>
#include <numeric>
#include <vector>

#include "actions/files/save_rows.h"
#include "actions/files/storage.h"
#include "scan/computed.h"
#include "tables/saved/csv_lines.h"
#include "tables/table.h"
#include "workers/pool.h"

namespace zolt {
namespace {

// The text of this process, piece by piece: the names of the columns, then rows. It is made anew whenever
// somebody wants it, as all of it may take more memory than the table.
class CsvText {
 public:
  // Called by any number of threads at once.
  using Take = std::function<Status(std::size_t piece, const std::string& text)>;

  explicit CsvText(RequestContext& request) : ccx(request), lines(*ccx.work.table->columns) {}

  // Where each piece begins and the last one ends.
  Status Measure(std::vector<std::int64_t>& places) {
    RETURN_IF_FAILED(FindRows(ccx, source));
    if (ccx.instance.role == Role::Captain) runs = CutBlocks(*source.file);
    places.assign(Pieces() + 1, 0);
    RETURN_IF_FAILED(Write([&](std::size_t piece, const std::string& text) {
      places[piece + 1] = static_cast<std::int64_t>(text.size());
      return Status();
    }));
    std::partial_sum(places.begin(), places.end(), places.begin());
    return {};
  }

  Status Write(const Take& take) {
    std::atomic<std::size_t> next = 0;
    rows = 0;
    return ccx.Workers().Run([&](Worker& worker) -> Status {
      RowReader reader(source);
      std::string text;
      for (std::size_t piece; (piece = next++) < Pieces() && !worker.MustStop();) {
        text.clear();
        if (piece > 0) {
          RETURN_IF_FAILED(AddRows(reader, runs[piece - 1], text));
        } else if (ccx.Grid().Rank() == 0) {
          lines.AddNames(*ccx.work.table->encoding, text);
        }
        RETURN_IF_FAILED(take(piece, text));
      }
      return {};
    });
  }

  std::int64_t Rows() const { return rows; }  // that were written last

 private:
  std::size_t Pieces() const { return runs.size() + 1; }
  Status AddRows(RowReader& reader, const RowRun& run, std::string& text) {
    RETURN_IF_FAILED(reader.Open(run));
    while (const SelectedRows* some = reader.Next()) {
      for (std::size_t i = 0; i < some->Size(); ++i) lines.AddRow(some->Row(i), text);
      rows += static_cast<std::int64_t>(some->Size());
    }
    return {};
  }

  RequestContext& ccx;
  const CsvLines lines;
  RowSource source;
  std::vector<RowRun> runs;
  std::atomic<std::int64_t> rows = 0;
};

// How many bytes the processes before this one write.
std::int64_t FindBegin(Communicator& grid, std::int64_t mine) {
  std::vector<std::int64_t> lengths(static_cast<std::size_t>(grid.Size()));
  grid.AllGather(std::as_bytes(std::span(&mine, 1)), std::as_writable_bytes(std::span(lengths)));
  return std::accumulate(lengths.begin(), lengths.begin() + grid.Rank(), std::int64_t{0});
}

}  // namespace

Status SaveCsv(RequestContext& ccx, const Folder& folder, const std::string& name, const SaveOptions& options,
               std::int64_t& rows) {
  NewFile file;
  RETURN_IF_FAILED(CreateTogether(ccx, folder, name, options.existing, file));
  CsvText text(ccx);
  std::vector<std::int64_t> places;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return text.Measure(places); }));
  const std::int64_t begin = FindBegin(ccx.Grid(), places.back());
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    return text.Write([&](std::size_t piece, const std::string& made) {
      const std::span bytes = std::as_bytes(std::span(made));
      return file.File().WriteAt(begin + places[piece], bytes).Ok() ? Status() : ZOLT_E_CLIENT_IO;
    });
  }));
  rows = ccx.Grid().Sum(text.Rows());
  return KeepTogether(ccx, file);
}

}  // namespace zolt
