// A matrix whose rows the processes of a grid go through together, piece by piece as one process does. The
// last one has the matrix, and each of the others gets the rows of its own pieces.
//
//   DealtMatrix<double> dealt;
//   RETURN_IF_FAILED(dealt.Deal(team, matrix));  // none but in the last process
//   RETURN_IF_FAILED(dealt.Run(team, squares));
#pragma once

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
  // Within a step of the team, as what follows.
  Status Deal(const Team& team, const SparseMatrix<Value>* matrix) {
    all = matrix;
    if (all) cuts = all->Cut();
    if (team.IsAlone()) return {};
    RETURN_IF_FAILED(team.Tell(cuts));
    std::vector<std::size_t> rowBegins, begins;  // of the processes
    for (int rank = 0; rank <= team.Size(); ++rank) {
      rowBegins.push_back(cuts[team.BeginOf(rank, cuts.size() - 1)]);
    }
    std::vector<std::uint32_t> sizes;
    if (all) {
      AskForRoom(sizes, Rows());
      for (std::uint32_t row = 0; row < Rows(); ++row) {
        sizes.push_back(static_cast<std::uint32_t>((*all)[row].columns.size()));
      }
      for (const std::size_t row : rowBegins) begins.push_back(all->BeginOf(static_cast<std::uint32_t>(row)));
    }
    RETURN_IF_FAILED(team.Tell(begins));
    const auto first = all && Rows() > 0 ? (*all)[0] : SparseRow<Value>();
    const std::size_t entries = all ? all->Entries() : 0;
    std::vector<std::uint32_t> itsSizes;
    RETURN_IF_FAILED(team.Deal(std::span<const std::uint32_t>(sizes), rowBegins, itsSizes));
    RETURN_IF_FAILED(team.Deal(std::span(first.columns.data(), entries), begins, columns));
    RETURN_IF_FAILED(team.Deal(std::span(first.values.data(), entries), begins, values));
    firstRow = static_cast<std::uint32_t>(rowBegins[static_cast<std::size_t>(team.Rank())]);
    for (const std::uint32_t size : itsSizes) ends.push_back(ends.back() + size);
    return {};
  }

  std::uint32_t Rows() const { return cuts.back(); }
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
  const SparseMatrix<Value>* all = nullptr;
  std::vector<std::uint32_t> cuts;  // where pieces begin, then the end
  // Of the rows that have come.
  std::uint32_t firstRow = 0;
  std::vector<std::size_t> ends{0};
  std::vector<std::uint32_t> columns;
  std::vector<Value> values;
};

}  // namespace zolt
