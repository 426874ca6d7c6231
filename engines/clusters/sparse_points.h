// Sparse points, such as documents in term space.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "request/request.h"
#include "scan/chunks.h"

namespace zolt {

// A batch of sparse points.
class SparseRows {
 public:
  static constexpr std::size_t kMost = 256;

  // Adds a coordinate to the current point, in the order of columns. EndPoint completes the point.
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
  std::span<const std::uint32_t> Columns(std::size_t point) const { return ElementsOf(columns, point); }
  std::span<const double> Values(std::size_t point) const { return ElementsOf(values, point); }

 private:
  template <typename Element>
  std::span<const Element> ElementsOf(const std::vector<Element>& all, std::size_t point) const {
    return {all.data() + ends[point], ends[point + 1] - ends[point]};
  }

  std::vector<std::size_t> ends{0};
  std::vector<std::uint32_t> columns;
  std::vector<double> values;
};

// Passes over sparse points, like DenseScan. Each process has its own points.
class SparsePoints {
 public:
  explicit SparsePoints(RequestContext& request) : ccx(request) {}

  // By row chunk. Rounding depends on how points are divided into chunks.
  std::vector<std::vector<SparseRows>> chunks;

  // Returns the batch for the next point of a chunk.
  static SparseRows& RoomIn(std::vector<SparseRows>& chunk) {
    return chunk.empty() || chunk.back().Size() == SparseRows::kMost ? chunk.emplace_back() : chunk.back();
  }

  template <typename Accumulator>
  Status Run(Accumulator& total) {
    return RunOnAllProcesses(ccx, total, [&] {
      return RunChunks(ccx.Threads(), chunks.size(), total,
                       [&](PoolThread& thread, std::size_t i, Accumulator& part) {
                         for (const SparseRows& rows : chunks[i]) {
                           if (thread.MustStop()) break;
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
