// A matrix whose rows the processes of a grid go through together, piece by piece as one process does. Each
// has some of the entries to begin with, and gets the rows of its own pieces.
//
//   DealtMatrix<double> dealt;
//   RETURN_IF_FAILED(dealt.Deal(team, mine, first, total));  // the rows from `first` on, of so many
//   RETURN_IF_FAILED(dealt.Run(team, squares));
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <numeric>
#include <span>
#include <vector>

#include "groups/sparse_matrix.h"
#include "scan/team.h"

namespace zolt {

template <typename Value>
class DealtMatrix {
 public:
  // Several processes may have entries of a row: those of the first one come first. A process that is alone
  // goes through `mine` itself. A row takes as long as so many entries, beside its own ones. Within a step of
  // the team, as what follows.
  Status Deal(const Team& team, const SparseMatrix<Value>& mine, std::uint32_t first, std::uint32_t total,
              std::size_t rowCost = 0) {
    RETURN_IF_FAILED(Cut(team, mine, first, total, rowCost));
    if (!team.IsAlone()) return Fetch(team, mine, first);
    all = &mine;
    return {};
  }
  // The same rows as another one's, piece by piece. There may be none at all.
  Status DealLike(const Team& team, const DealtMatrix& other, const SparseMatrix<Value>& mine,
                  std::uint32_t first) {
    cuts = other.cuts;
    begins = other.begins;
    if (!team.IsAlone()) return Fetch(team, mine, first);
    all = &mine;
    if (mine.Rows() == 0) cuts = {0, 0};
    return {};
  }

  std::uint32_t Rows() const { return cuts.back(); }
  // Where the rows of each process begin, then the end.
  const std::vector<std::size_t>& Begins() const { return begins; }
  // Of this one.
  std::uint32_t First() const { return firstRow; }
  std::uint32_t End() const { return all ? all->Rows() : firstRow + come.Rows(); }
  // One of this process.
  SparseRow<Value> operator[](std::uint32_t row) const { return (all ? *all : come)[row - firstRow]; }

  // As that of a SparseMatrix.
  template <typename Accumulator>
  Status Run(const Team& team, Accumulator& total) const {
    return team.RunPieces(cuts.size() - 1, total,
                          [&](Worker& worker, std::size_t piece, Accumulator& part) -> Status {
                            for (std::uint32_t row = cuts[piece]; row < cuts[piece + 1]; ++row) {
                              if (row % 1024 == 0 && worker.MustStop()) return {};
                              part.Add(row, (*this)[row]);
                            }
                            return {};
                          });
  }
  // So many numbers for each row, which a pass has found, for all.
  void Share(const Team& team, std::span<double> numbers, std::size_t width) const {
    team.Share(cuts.size() - 1, numbers, [&](std::size_t piece) { return cuts[piece] * width; });
  }

 private:
  // Where a row begins among the entries of a process that has those from `first` on.
  static std::size_t BeginOf(const SparseMatrix<Value>& mine, std::size_t first, std::size_t row) {
    return mine.BeginOf(static_cast<std::uint32_t>(std::clamp(row, first, first + mine.Rows()) - first));
  }

  // As one process would that had all rows.
  Status Cut(const Team& team, const SparseMatrix<Value>& mine, std::uint32_t first, std::uint32_t total,
             std::size_t rowCost) {
    struct Place {
      std::size_t begin;
      void Merge(const Place& other) { begin += other.begin; }
    };
    constexpr std::size_t kAtOnce = std::size_t{1} << 16;
    std::vector<std::size_t> ofRows;
    AskForRoom(ofRows, std::size_t{total} + 1);
    ofRows.reserve(std::size_t{total} + 1);
    for (std::vector<Place> places; ofRows.size() <= total; places.clear()) {
      for (std::size_t row = ofRows.size(); row <= total && places.size() < kAtOnce; ++row) {
        places.push_back({BeginOf(mine, first, row)});
      }
      RETURN_IF_FAILED(team.Agree());
      team.Merge(std::span(places));
      for (const Place& place : places) ofRows.push_back(place.begin + ofRows.size() * rowCost);
    }
    cuts = CutEvenly(ofRows);
    begins.clear();
    for (int i = 0; i <= team.Size(); ++i) begins.push_back(cuts[team.BeginOf(i, cuts.size() - 1)]);
    return {};
  }

  // Those from `begin` to below `end`.
  struct Range {
    std::size_t begin, end;
  };
  template <typename Record>
  using FromEach = std::vector<std::vector<Record>>;

  // The rows of this process's pieces, from all that have some of their entries, some pieces at a time.
  Status Fetch(const Team& team, const SparseMatrix<Value>& mine, std::uint32_t first) {
    constexpr std::size_t kPiecesAtOnce = 8;
    const auto size = static_cast<std::size_t>(team.Size()), rank = static_cast<std::size_t>(team.Rank());
    FromEach<std::uint32_t> sizes, columns;
    FromEach<Value> values;
    RETURN_IF_FAILED(FetchSizes(team, mine, first, sizes));
    firstRow = static_cast<std::uint32_t>(begins[rank]);
    AreaVector<std::size_t> ends{0};
    for (std::size_t row = 0; row < sizes[0].size(); ++row) {
      ends.push_back(ends.back());
      for (const auto& its : sizes) ends.back() += its[row];
    }
    const auto room = come.Shape(std::move(ends), mine.Columns());
    const std::size_t pieces = cuts.size() - 1;
    for (std::size_t done = 0; done * size < pieces; done += kPiecesAtOnce) {
      const auto cutOf = [&](int process, std::size_t piece) {
        return cuts[std::min(team.BeginOf(process, pieces) + piece, team.BeginOf(process + 1, pieces))];
      };
      std::vector<Range> sent;
      for (int i = 0; i < team.Size(); ++i) {
        sent.push_back(
            {BeginOf(mine, first, cutOf(i, done)), BeginOf(mine, first, cutOf(i, done + kPiecesAtOnce))});
      }
      const std::uint32_t begin = cutOf(team.Rank(), done) - firstRow,
                          end = cutOf(team.Rank(), done + kPiecesAtOnce) - firstRow;
      std::vector<std::size_t> counts, next(size);
      for (const auto& its : sizes)
        counts.push_back(std::accumulate(its.data() + begin, its.data() + end, std::size_t{0}));
      RETURN_IF_FAILED(Exchange(team, mine.All().columns, sent, counts, columns));
      RETURN_IF_FAILED(Exchange(team, mine.All().values, sent, counts, values));
      for (std::size_t row = begin, place = come.BeginOf(begin); row < end; ++row) {
        for (std::size_t i = 0; i < size; place += sizes[i][row], next[i] += sizes[i][row], ++i) {
          room.Put(place, {{columns[i].data() + next[i], sizes[i][row]},
                           {values[i].data() + next[i], sizes[i][row]}});
        }
      }
    }
    return {};
  }
  // How many entries each process has of each row of this one.
  Status FetchSizes(const Team& team, const SparseMatrix<Value>& mine, std::uint32_t first,
                    FromEach<std::uint32_t>& received) const {
    std::vector<std::uint32_t> sizes(begins.back());
    for (std::size_t row = 0; row < sizes.size(); ++row) {
      sizes[row] = static_cast<std::uint32_t>(BeginOf(mine, first, row + 1) - BeginOf(mine, first, row));
    }
    std::vector<Range> sent;
    for (std::size_t i = 1; i < begins.size(); ++i) sent.push_back({begins[i - 1], begins[i]});
    const Range own = sent[static_cast<std::size_t>(team.Rank())];
    return Exchange<std::uint32_t>(team, sizes, sent, std::vector(sent.size(), own.end - own.begin),
                                   received);
  }

  // Each process gets some of the records, and `counts` tells how many come from each.
  template <typename Record>
  static Status Exchange(const Team& team, std::span<const Record> records, const std::vector<Range>& sent,
                         const std::vector<std::size_t>& counts, FromEach<Record>& received) {
    std::vector<Communicator::Bytes> out;
    std::vector<Communicator::Room> in;
    received.resize(counts.size());
    for (std::size_t i = 0; i < counts.size(); ++i) {
      out.push_back(std::as_bytes(records.subspan(sent[i].begin, sent[i].end - sent[i].begin)));
      AskForRoom(received[i], counts[i]);
      received[i].resize(counts[i]);
      in.push_back(std::as_writable_bytes(std::span(received[i])));
    }
    return team.Exchange(out, in);
  }

  const SparseMatrix<Value>* all = nullptr;
  std::vector<std::uint32_t> cuts;  // where pieces begin, then the end
  std::vector<std::size_t> begins;  // the same of processes
  SparseMatrix<Value> come;         // the rows of this one, unless it has all
  std::uint32_t firstRow = 0;
};

}  // namespace zolt
