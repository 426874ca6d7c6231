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
  // One of this process.
  SparseRow<Value> operator[](std::uint32_t row) const {
    if (all) return (*all)[row];
    const std::size_t begin = ends[row - firstRow], size = ends[row - firstRow + 1] - begin;
    return {std::span(columns).subspan(begin, size), std::span(values).subspan(begin, size)};
  }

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
    std::vector<std::size_t> ofRows;
    AskForRoom(ofRows, 2 * (std::size_t{total} + 1));
    std::vector<Place> places;
    for (std::size_t row = 0; row <= total; ++row) places.push_back({BeginOf(mine, first, row)});
    RETURN_IF_FAILED(team.Agree());
    team.Merge(std::span(places));
    for (std::size_t row = 0; row <= total; ++row) ofRows.push_back(places[row].begin + row * rowCost);
    cuts = CutEvenly(ofRows);
    begins.clear();
    for (int i = 0; i <= team.Size(); ++i) begins.push_back(cuts[team.BeginOf(i, cuts.size() - 1)]);
    return {};
  }

  // The rows of this process's pieces, from all that have some of their entries.
  Status Fetch(const Team& team, const SparseMatrix<Value>& mine, std::uint32_t first) {
    const auto size = static_cast<std::size_t>(team.Size()), rank = static_cast<std::size_t>(team.Rank());
    std::vector<std::size_t> entryBegins;  // of the processes
    for (const std::size_t begin : begins) entryBegins.push_back(BeginOf(mine, first, begin));
    firstRow = static_cast<std::uint32_t>(begins[rank]);
    std::vector<std::uint32_t> sizes(begins.back());
    for (std::size_t row = 0; row < sizes.size(); ++row) {
      sizes[row] = static_cast<std::uint32_t>(BeginOf(mine, first, row + 1) - BeginOf(mine, first, row));
    }
    const std::vector<std::size_t> ownRows(size, begins[rank + 1] - firstRow);
    std::vector<std::vector<std::uint32_t>> itsSizes, itsColumns;
    std::vector<std::vector<Value>> itsValues;
    RETURN_IF_FAILED(Exchange<std::uint32_t>(team, sizes, begins, ownRows, itsSizes));
    std::vector<std::size_t> counts;
    for (const auto& its : itsSizes)
      counts.push_back(std::accumulate(its.begin(), its.end(), std::size_t{0}));
    const SparseRow<Value> entries = mine.All();
    RETURN_IF_FAILED(Exchange<std::uint32_t>(team, entries.columns, entryBegins, counts, itsColumns));
    RETURN_IF_FAILED(Exchange<Value>(team, entries.values, entryBegins, counts, itsValues));
    Join(itsSizes, itsColumns, columns);
    Join(itsSizes, itsValues, values);
    for (std::size_t row = 0; row < ownRows[rank]; ++row) {
      ends.push_back(ends.back());
      for (const auto& its : itsSizes) ends.back() += its[row];
    }
    return {};
  }

  // Process i gets what stands from places[i] on, and `counts` tells how much comes from each.
  template <typename Record>
  static Status Exchange(const Team& team, std::span<const Record> records,
                         const std::vector<std::size_t>& places, const std::vector<std::size_t>& counts,
                         std::vector<std::vector<Record>>& received) {
    std::vector<Communicator::Bytes> out;
    std::vector<Communicator::Room> in;
    for (std::size_t i = 0; i < counts.size(); ++i) {
      out.push_back(std::as_bytes(records.subspan(places[i], places[i + 1] - places[i])));
      AskForRoom(received.emplace_back(), counts[i]);
      received.back().resize(counts[i]);
      in.push_back(std::as_writable_bytes(std::span(received.back())));
    }
    return team.Exchange(out, in);
  }

  // Row by row what all have of it.
  template <typename Record>
  static void Join(const std::vector<std::vector<std::uint32_t>>& sizes,
                   std::vector<std::vector<Record>>& parts, std::vector<Record>& joined) {
    std::size_t count = 0;
    for (const std::vector<Record>& part : parts) count += part.size();
    AskForRoom(joined, count);
    joined.reserve(count);
    std::vector<std::size_t> next(parts.size());
    for (std::size_t row = 0; row < sizes[0].size(); ++row) {
      for (std::size_t i = 0; i < parts.size(); ++i) {
        const auto begin = parts[i].begin() + static_cast<std::ptrdiff_t>(next[i]);
        joined.insert(joined.end(), begin, begin + sizes[i][row]);
        next[i] += sizes[i][row];
      }
    }
    parts.clear();
  }

  const SparseMatrix<Value>* all = nullptr;
  std::vector<std::uint32_t> cuts;  // where pieces begin, then the end
  std::vector<std::size_t> begins;  // the same of processes
  // Of the rows that have come.
  std::uint32_t firstRow = 0;
  std::vector<std::size_t> ends{0};
  std::vector<std::uint32_t> columns;
  std::vector<Value> values;
};

}  // namespace zolt
