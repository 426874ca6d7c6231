/*
 * Finds the cluster of each row, batch by batch, and reports it as a table of rows or as counts
 * for each level of columns. Both ways ask the MemberFinder of a Membership, which picks the
 * nearest centre or looks into a ready list, and returns a negative number for a row without a
 * cluster. For the table, AddColumns fixes the layout first, and MemberWriter then writes its
 * values in exactly that order. For the counts, LevelCounter fills a flat array, and partial
 * arrays are added up over threads and processes.
 */
#include "engines/clusters/members.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "engines/new_tables/scored_table.h"
#include "host/api/missing.h"
#include "request/tables.h"
#include "scan/scan.h"
#include "tables/columns/derived_format.h"

namespace zolt {

NearestMembers::NearestMembers(const Centres& centres) : nearest(centres), dimension(centres.Dimension()) {
  // Done once here, because Find is const and threads may call it at the same time.
  nearest.PrepareForSparseRows();
}

void NearestMembers::Find(const SelectedRows& rows, PointReader& reader, std::int32_t* clusters) const {
  std::uint32_t found[SelectedRows::kMost];
  double squares[SelectedRows::kMost];
  bool arePoints[SelectedRows::kMost];
  // Points with terms are read as sparse rows. These have an entry for each row, an empty one if
  // the row is no point, so found[i] belongs to row i in both branches.
  if (reader.HasTerms()) {
    SparseRows points;
    reader.ReadAll(rows, points, arePoints);
    nearest.Find(points, found, squares);
  } else {
    std::vector<double> points(dimension * SelectedRows::kMost);
    reader.Read(rows, points.data(), arePoints);
    nearest.Find(points.data(), SelectedRows::kMost, rows.Size(), found, squares);
  }
  // Rows that aren't points took part in the search, too. What was found for them means nothing
  // and is replaced here.
  for (std::size_t i = 0; i < rows.Size(); ++i) {
    clusters[i] = arePoints[i] ? static_cast<std::int32_t>(found[i]) : kNoCluster;
  }
}

void ListedMembers::Find(const SelectedRows& rows, PointReader&, std::int32_t* clusters) const {
  // The list needs an entry for each row number of the process. Negative marks in it are passed on
  // unchanged.
  for (std::size_t i = 0; i < rows.Size(); ++i) clusters[i] = all[static_cast<std::size_t>(rows.Number(i))];
}

namespace {

// The columns of the member table besides the copied ones.
struct MemberColumns {
  const Membership& membership;
  std::vector<std::size_t> levels;  // text columns whose level numbers are written
  bool hasWeights, hasCentres;
};

// Writes the rows of the member table.
class MemberWriter {
 public:
  explicit MemberWriter(const MemberColumns& itsColumns)
      : columns(itsColumns),
        reader(columns.membership.columns),
        points(columns.membership.columns.Dimension() * SelectedRows::kMost) {}

  // Coordinates are read here, including those of terms, just if a column of the table is made
  // from them. The finder reads what it needs by itself.
  void Read(const SelectedRows& rows) {
    bool arePoints[SelectedRows::kMost];
    columns.membership.finder.Find(rows, reader, clusters);
    if (columns.hasWeights || columns.hasCentres || !columns.levels.empty()) {
      reader.ReadAll(rows, points.data(), arePoints);
    }
  }

  void Write(std::size_t row, ScoredRows& to) {
    const auto& [source, finder, centres, kind, first, firstOfProcess] = columns.membership;
    // Returning before Begin keeps the row out of the table, whereas a row with kNoCluster is
    // written with the number -1.
    if (clusters[row] == MemberFinder::kLeftOut) return;
    to.Begin(row);
    const auto coordinate = [&](std::size_t i) { return points[i * SelectedRows::kMost + row]; };
    if (columns.hasWeights) {
      for (std::size_t i = source.Columns().size(); i < source.Dimension(); ++i) to.Add(coordinate(i));
    }
    for (const std::size_t i : columns.levels) {
      // Restore undoes the standardization, and rint removes its rounding error. With mean 1.5 and
      // deviation 0.5, level 2 has the coordinate 1, which gives 1 * 0.5 + 1.5 = 2 again. A
      // missing text becomes -1.
      to.Add(IsMissing(coordinate(i)) ? -1 : std::rint(source.Columns()[i].Restore(coordinate(i))));
    }
    // The index into `centres`, which begin with cluster `first`. If that is 4, cluster 6 is
    // reported as 6 but has centre 2. Negative marks aren't shifted, so they stay negative for the
    // test below.
    const std::int32_t cluster = clusters[row] < 0 ? clusters[row] : clusters[row] - first;
    if (firstOfProcess.empty()) {
      to.Add(clusters[row]);
    } else {  // each row that isn't left out has a cluster
      // The last process whose first cluster isn't larger. With first clusters 0, 3 and 5, cluster
      // 4 is number 1 of process 1. Among processes with equal first clusters the last one is
      // taken, which skips those without clusters.
      const auto its = std::ranges::upper_bound(firstOfProcess, clusters[row]) - 1;
      to.Add(clusters[row] - *its).Add(static_cast<double>(its - firstOfProcess.begin())).Add(0.0);
    }
    if (!columns.hasCentres) return;
    if (cluster < 0) {
      // One value more than there are coordinates, for the distance.
      for (std::size_t i = 0; i <= source.Dimension(); ++i) to.Add(kMissing);
      return;
    }
    const std::span<const double> centre = centres[static_cast<std::size_t>(cluster)];
    std::vector<double> point;
    for (std::size_t i = 0; i < centre.size(); ++i) {
      // Centres are written as stored, without Restore, so they are in the same units as the
      // distance.
      to.Add(centre[i]);
      point.push_back(coordinate(i));
    }
    to.Add(ComputeDist(centre.size(), point.data(), centre.data(), kind));
  }

 private:
  const MemberColumns& columns;
  PointReader reader;
  std::vector<double> points;
  std::int32_t clusters[SelectedRows::kMost]{};
};

Text Number(std::size_t number) { return FromAscii(std::to_string(number)); }

// Copies the columns that the client names, and the clustered columns if requested.
Status CarryColumns(RequestContext& ccx, const VisibleTable& visible, const ClusterQuery& query,
                    ScoredTable& members) {
  std::vector<const qjVar*> carried;
  for (const Text& name : query.carried) {
    const qjVar* column;
    RETURN_IF_FAILED(FindColumn(ccx, visible, name, column));
    carried.push_back(column);
  }
  for (const FormattedColumn& column : query.columns) {
    // Text columns are passed over here. AddColumns represents them by level numbers or by the
    // weights of their terms.
    if (query.Has(query.kCopyColumns) && column.column->type == qjVar::kNumeric) {
      carried.push_back(column.column);
    }
  }
  for (const qjVar* const column : carried) members.Carry(*column);
  return {};
}

// Adds the columns after the copied ones, in the order in which rows are written.
void AddColumns(const VisibleTable& visible, bool copies, MemberColumns& columns, RowLayout& layout) {
  const PointColumns& source = columns.membership.columns;
  const auto add = [&](const Text& name) { layout.AddNumVar(name); };
  if (columns.hasWeights) {
    const TermRules& rules = source.Terms()->Rules();
    const Text prefix = rules.frequenciesAlone ? U"_TF" : U"_TFIDF";
    for (std::size_t i = 0; i < rules.terms.size(); ++i) {
      // The first term, say "apple", gets the name _TFIDF0_apple_, or _TF0_apple_ for mere
      // frequencies. The number keeps names distinct.
      add(prefix + Number(i) + U'_' + visible.table->encoding->Decode(TrimRight(rules.terms[i])) + U'_');
    }
  }
  // With weights, texts are documents and have no levels. Otherwise the indices collected here
  // tell Write which coordinates to turn back into level numbers.
  for (std::size_t i = 0; copies && !columns.hasWeights && i < source.Columns().size(); ++i) {
    if (!source.Columns()[i].levels) continue;
    columns.levels.push_back(i);
    add(U'_' + source.Columns()[i].source.column->name + U'_');
  }
  if (!columns.membership.firstOfProcess.empty()) {
    add(U"_BubbleID_"), add(U"_CaptainID_"), add(U"_ThreadID_");
  } else {
    add(U"_ClusterID_");
  }
  if (!columns.hasCentres) return;
  for (std::size_t i = 0; i < source.Dimension(); ++i) {
    const Text name = U"_MCent" + Number(i) + U'_';
    const bool isOfColumn = i < source.Columns().size();
    // Coordinates of terms have no source column. With two columns, the first term has the centre
    // coordinate _MCent2_.
    layout.AddVar(
        DerivedNumberColumn(isOfColumn ? source.Columns()[i].source.column : nullptr, ValueRelation::Between),
        name);
  }
  add(U"_MDist_");
}

}  // namespace

Status MakeMemberTable(RequestContext& ccx, const VisibleTable& visible, const ClusterQuery& query,
                       const Membership& membership, TemporaryTable& newTable) {
  const bool copies = query.Has(query.kCopyColumns),
             hasWeights = copies || query.Has(ClusterTerms::kCopyWeights);
  // Weights need terms, so a request to copy columns has this effect only if texts were read as
  // documents.
  MemberColumns columns{
      membership, {}, membership.columns.Terms() && hasWeights, query.Has(query.kCentroids)};
  ScoredTable members(ccx, visible);
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    const Status status = CarryColumns(ccx, visible, query, members);
    if (status.Ok()) AddColumns(visible, copies, columns, members.layout);
    return status;
  }));
  const RowYield yield = membership.finder.LeavesOutRows() ? RowYield::Any : RowYield::AtLeastOne;
  // Writers keep a reference to `columns`, whose list of levels must therefore be complete before
  // the first one is made.
  return members.Make([&](PoolThread&) { return MemberWriter(columns); }, newTable, yield);
}

std::size_t ClusterLevels::Count() const {
  return std::transform_reduce(levels.begin(), levels.end(), std::size_t{0}, std::plus(),
                               [](const LevelList& list) { return list->Size(); });
}

namespace {

// Counts the rows of each cluster with each level.
struct LevelCounter {
  struct Reader {
    explicit Reader(const Membership& membership, const ClusterLevels& counted) : points(membership.columns) {
      for (const LevelList& list : counted.levels) levels.push_back(*list);
    }
    PointReader points;
    std::vector<GroupKeys> levels;
  };

  const Membership& membership;
  const ClusterLevels& counted;
  PerThread<Reader>& readers;
  std::vector<double> rows;
  Reader* reader = nullptr;

  void Begin(PoolThread& thread) { reader = &readers.Of(thread, membership, counted); }
  void Add(const SelectedRows& some) {
    std::int32_t clusters[SelectedRows::kMost];
    std::uint32_t levels[SelectedRows::kMost];
    membership.finder.Find(some, reader->points, clusters);
    const std::size_t count = counted.Count();
    std::size_t first = 0;
    for (GroupKeys& keys : reader->levels) {
      keys.Find(some, levels);
      for (std::size_t i = 0; i < some.Size(); ++i) {
        // Rows without a cluster count nowhere. A missing level is skipped just for its column, so
        // sums over different columns can differ.
        if (clusters[i] < 0 || levels[i] == kNoGroup) continue;
        ++rows[static_cast<std::size_t>(clusters[i]) * count + first + levels[i]];
      }
      first += keys.Size();
    }
  }
  void Merge(const LevelCounter& other) {
    std::ranges::transform(rows, other.rows, rows.begin(), std::plus());
  }
  Status MergeOver(Communicator& grid, Status mine) { return AddOverGrid(grid, mine, rows); }
};

}  // namespace

Status CountLevels(RequestContext& ccx, const VisibleTable& visible, const std::vector<Text>& names,
                   const Membership& membership, std::size_t clusters, ClusterLevels& counted) {
  constexpr std::size_t kChunks = 32;
  for (const Text& name : names) {
    GroupBy groupBy;
    const auto add = [&]() -> Status {
      const qjVar* column;
      RETURN_IF_FAILED(FindColumn(ccx, visible, name, column));
      counted.columns.push_back(FormatColumns({column}, {}, true).front());
      return groupBy.Add(ccx, visible, counted.columns.back());
    };
    RETURN_IF_FAILED(Agreed(ccx, add));
    // Lists are appended in the order of `counted.columns`, so that both have the same index.
    RETURN_IF_FAILED(ListLevels(ccx, visible, groupBy, counted.levels.emplace_back()));
  }
  std::vector<double> rows;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    // The product is computed in floating point, because it could overflow as an integer before
    // the check. For 1000 levels and 100 clusters, 32 chunks with an array each need about 26 MB.
    const double count = static_cast<double>(counted.Count()) * static_cast<double>(clusters);
    const Status status = TablesOf(ccx).Limit().CheckTemporaryMemory(count * sizeof(double) * kChunks);
    if (status.Ok()) rows.resize(counted.Count() * clusters);
    return status;
  }));
  PerThread<LevelCounter::Reader> readers(ccx.Threads());
  LevelCounter counter{membership, counted, readers, std::move(rows)};
  // The limit on chunks is what makes the memory estimate above hold.
  RETURN_IF_FAILED(RowScan(ccx, visible, ChunkSizes{.maxChunks = kChunks}).Run(counter));
  counted.rows = std::move(counter.rows);
  return {};
}

}  // namespace zolt
