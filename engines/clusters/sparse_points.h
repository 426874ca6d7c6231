// Points most of whose coordinates are 0, such as documents by their terms.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "request/request.h"
#include "scan/pieces.h"

namespace zolt {

class SparseRows {
 public:
  static constexpr std::size_t kMost = 256;

  // Of a point that isn't ended yet, in the order of the columns.
  void Add(std::uint32_t column, double value) {
    columns.push_back(column);
    values.push_back(value);
  }
  void AddPoint(std::span<const std::uint32_t> itsColumns, std::span<const double> itsValues) {
    columns.insert(columns.end(), itsColumns.begin(), itsColumns.end());
    values.insert(values.end(), itsValues.begin(), itsValues.end());
    EndPoint();
  }
  void EndPoint() { ends.push_back(columns.size()); }
  void Clear() {
    ends.resize(1);
    columns.clear();
    values.clear();
  }

  std::size_t Size() const { return ends.size() - 1; }
  std::span<const std::uint32_t> Columns(std::size_t point) const { return Part(columns, point); }
  std::span<const double> Values(std::size_t point) const { return Part(values, point); }

 private:
  template <typename Element>
  std::span<const Element> Part(const std::vector<Element>& all, std::size_t point) const {
    return {all.data() + ends[point], ends[point + 1] - ends[point]};
  }

  std::vector<std::size_t> ends{0};
  std::vector<std::uint32_t> columns;
  std::vector<double> values;
};

// Passes over them, as DenseScan has. Each process has points of its own.
class SparsePoints {
 public:
  explicit SparsePoints(RequestContext& request) : ccx(request) {}

  // As workers take them: the last bits of results depend on how they are cut.
  std::vector<std::vector<SparseRows>> pieces;

  // Where the next point of a piece has room.
  static SparseRows& RoomIn(std::vector<SparseRows>& piece) {
    return piece.empty() || piece.back().Size() == SparseRows::kMost ? piece.emplace_back() : piece.back();
  }

  template <typename Accumulator>
  Status Run(Accumulator& total) {
    return RunTogether(ccx, total, [&] {
      return RunPieces(ccx.Workers(), pieces.size(), total,
                       [&](Worker& worker, std::size_t i, Accumulator& part) {
                         for (const SparseRows& rows : pieces[i]) {
                           if (worker.MustStop()) break;
                           part.Add(rows);
                         }
                         return Status();
                       });
    });
  }

 private:
  RequestContext& ccx;
};

}  // namespace zolt
