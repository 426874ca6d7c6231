// Creates a table from a data cube, with a row for each cell.
#include <algorithm>
#include <optional>
#include <vector>

#include "actions/files/cube.h"
#include "actions/files/storage.h"
#include "request/authentication.h"
#include "request/finish_table.h"
#include "request/reply.h"
#include "request/saved_files.h"
#include "request/table_keys.h"
#include "request/tables.h"
#include "request/wire.h"
#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

// The host name without its domain.
std::string_view ShortName(std::string_view host) { return host.substr(0, host.find('.')); }

// Each process reads the first file on its machine. If several processes run on a machine, the last one reads
// it.
std::optional<std::size_t> FileOf(const Cube& cube, std::string_view host) {
  for (std::size_t file = 0; file < cube.files.size(); ++file) {
    if (ShortName(FieldText(cube.files[file].host)) == ShortName(host)) return file;
  }
  return {};
}

Status FindReaders(const RequestContext& ccx, const Cube& cube, std::vector<int>& readers) {
  readers.assign(cube.files.size(), -1);
  for (int rank = 0; rank < std::ssize(ccx.instance.hosts); ++rank) {
    const std::optional file = FileOf(cube, ccx.instance.hosts[static_cast<std::size_t>(rank)]);
    if (file) readers[*file] = rank;
  }
  return std::ranges::count(readers, -1) == 0 ? Status() : ZOLT_E_CUBE_FILES;
}

// Distributes cells from the processes that read files to those that store rows.
class CubeLoader {
 public:
  CubeLoader(RequestContext& request, const Cube& itsCube, TableFile& target)
      : ccx(request), grid(ccx.Grid()), cube(itsCube), table(target) {}

  Status Load() {
    RETURN_IF_FAILED(FindReaders(ccx, cube, readers));
    RETURN_IF_FAILED(Agreed(ccx, [&] { return OpenFile(); }));
    const bool isPrivate = grid.Maximum(own && !file.IsForAll() ? 1 : 0) > 0;
    if (isPrivate) RETURN_IF_FAILED(Agreed(ccx, [&] { return LoadPrivate(ccx); }));
    const std::int64_t cellCount = grid.Maximum(own ? file.Cells() : 0);
    if (grid.Minimum(own ? file.Cells() : cellCount) != cellCount) return ZOLT_E_CUBE_FILES;
    cells = cellCount;
    const std::int64_t step = std::max(kBytesAtOnce / cube.RecordLength() / RowProcesses(), std::int64_t{1});
    for (std::int64_t begin = 0; begin < CellsOf(0).size; begin += step) {
      RETURN_IF_FAILED(checkSocketConnection(ccx));
      RETURN_IF_FAILED(Transfer(begin, step));
    }
    return {};
  }

 private:
  static constexpr std::int64_t kBytesAtOnce = std::int64_t{64} << 20;

  // Number of processes that store rows.
  std::int64_t RowProcesses() const { return std::max(grid.Size() - 1, 1); }
  EvenPart CellsOf(int rank) const { return {cells, RowProcesses(), rank}; }
  // Number of a process's cells that are transferred in the current step.
  std::int64_t CountOf(int rank, std::int64_t begin, std::int64_t step) const {
    return rank < RowProcesses() ? std::clamp(CellsOf(rank).size - begin, std::int64_t{0}, step) : 0;
  }

  Status OpenFile() {
    for (std::size_t number = 0; number < readers.size(); ++number) {
      if (readers[number] == grid.Rank()) own = number;
    }
    if (!own) return {};
    std::optional<Folder> folder;
    RETURN_IF_FAILED(FindFolder(ccx, folder));
    return folder ? file.Open(*folder, cube, *own) : ZOLT_E_CUBE_FILES;
  }

  // Data of some cells from one file for one process: their values and, from the last file, their members.
  struct CellData {
    std::vector<double> values;
    std::vector<std::int32_t> members;

    void Resize(const Cube& whole, std::size_t number, std::int64_t count) {
      values.resize(static_cast<std::size_t>(count * whole.ValuesOf(number)));
      const bool hasMembers = whole.HasBases(number);
      members.resize(hasMembers ? static_cast<std::size_t>(count * whole.dimensionCount) : 0);
    }
  };

  Status Read(std::int64_t begin, std::int64_t step, std::vector<CellData>& ofProcesses) {
    for (int rank = 0; own && rank < RowProcesses(); ++rank) {
      CellData& cellData = ofProcesses[static_cast<std::size_t>(rank)];
      const std::int64_t first = CellsOf(rank).begin + begin, count = CountOf(rank, begin, step);
      cellData.Resize(cube, *own, count);
      if (count == 0) continue;
      RETURN_IF_FAILED(file.ReadValues(first, count, cellData.values.data()));
      if (!cellData.members.empty())
        RETURN_IF_FAILED(file.ReadMembers(first, count, cellData.members.data()));
    }
    return {};
  }

  template <typename Value>
  void Exchange(std::vector<CellData>& sent, std::vector<CellData>& received,
                std::vector<Value> CellData::*part) {
    std::vector<Communicator::Bytes> out(static_cast<std::size_t>(grid.Size()));
    std::vector<Communicator::Room> in(out.size());
    for (std::size_t rank = 0; rank < out.size(); ++rank)
      out[rank] = std::as_bytes(std::span(sent[rank].*part));
    for (std::size_t number = 0; number < readers.size(); ++number) {
      in[static_cast<std::size_t>(readers[number])] =
          std::as_writable_bytes(std::span(received[number].*part));
    }
    grid.AllToAll(out, in);
  }

  Status Transfer(std::int64_t begin, std::int64_t step) {
    std::vector<CellData> sent(static_cast<std::size_t>(grid.Size())), received(cube.files.size());
    const std::int64_t count = CountOf(grid.Rank(), begin, step);
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      for (std::size_t number = 0; number < received.size(); ++number) {
        received[number].Resize(cube, number, count);
      }
      return Read(begin, step, sent);
    }));
    Exchange(sent, received, &CellData::values);
    Exchange(sent, received, &CellData::members);
    return Agreed(ccx, [&] { return AddRows(received, count); });
  }

  Status AddRows(const std::vector<CellData>& received, std::int64_t count) {
    if (count == 0) return {};
    const std::size_t length = table.RowLength(), bytes = static_cast<std::size_t>(count) * length;
    RowMemory rows;
    RETURN_IF_FAILED(table.Limit().Take(bytes, rows));
    std::fill_n(rows.data(), bytes, std::byte{0});
    for (std::int64_t cell = 0; cell < count; ++cell) {
      std::byte* const row = rows.data() + static_cast<std::size_t>(cell) * length;
      for (std::size_t number = 0; number < received.size(); ++number) {
        cube.PlaceValues(number, received[number].values.data() + cell * cube.ValuesOf(number), row);
      }
      const std::int32_t* const members = received.back().members.data() + cell * cube.dimensionCount;
      if (!cube.PlaceMembers(members, row)) return ZOLT_E_CUBE_FILES;
    }
    return table.AddBlockToFile(std::move(rows), bytes);
  }

  RequestContext& ccx;
  Communicator& grid;
  const Cube& cube;
  TableFile& table;
  std::vector<int> readers;  // by file
  std::optional<std::size_t> own;
  CubeFile file;
  std::int64_t cells = 0;
};

Status Define(RequestContext& ccx, const Cube& cube, ServerTable& table) {
  const std::int64_t length = cube.RecordLength();
  table.columns = std::make_shared<const qjVarList>(cube.Columns(ccx.instance.transcoder));
  table.file = std::make_shared<TableFile>(static_cast<std::size_t>(length), TablesOf(ccx).Limit());
  return FitInto(*table.columns, length) ? Status() : ZOLT_E_INVALID_OPTION;
}

Status SendKeys(RequestContext& ccx, ServerTable& table) {
  const ClientLink::LocalReads localReads(ccx.client);
  return ccx.instance.TalksToClients() ? HandOverKeys(ccx, table) : Status();
}

Status MakeTable(RequestContext& ccx, const Cube& cube, TableList::Reservation& name, ServerTable& table) {
  RETURN_IF_FAILED(ReserveName(ccx, ccx.header.TableName(), name));
  RETURN_IF_FAILED(Agreed(ccx, [&] { return Define(ccx, cube, table); }));
  RETURN_IF_FAILED(CubeLoader(ccx, cube, *table.file).Load());
  FinishTable(ccx, table);
  return Agreed(ccx, [&] { return MakeKeys(ccx, table); });
}

}  // namespace

// The client reads the status of its right by itself, before that of the request.
Status RequestRightToLoadCube(RequestContext& ccx) {
  const ProtectionEntry& right = ccx.instance.protection[InstanceState::kAddTables];
  const Status status = Challenge(ccx, right, ZOLT_E_PERMISSION_VALUE);
  if (ccx.instance.TalksToClients()) ccx.client.Write(status.Code());
  return status;
}

Status LoadCube(RequestContext& ccx) {
  Cube cube{};
  RETURN_IF_FAILED(cube.Read(ccx.client));
  TableList::Reservation name;
  auto table = std::make_shared<ServerTable>(NewTable(ccx.instance, ccx.header.TableName()));
  const Status made = MakeTable(ccx, cube, name, *table);
  if (made.Failed()) {
    (void)SendStatus(ccx, made);
    ccx.answered = false;  // the client reads the status of the request, too
    return made;
  }
  ccx.client.Write(std::int32_t{0});
  RETURN_IF_FAILED(Agreed(ccx, [&] { return SendKeys(ccx, *table); }));
  PublishTable(ccx, std::move(name), std::move(table));
  return {};
}

}  // namespace zolt
