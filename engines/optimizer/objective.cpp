/*
 * Sums the results of a row program over the selected rows at one or more points. Find opens the
 * rows, cuts them into chunks that suit the program, and notes where partitions begin and end if
 * the program needs that. AddUp then runs passes over the same scan, in which each thread adds up
 * with its own program instance; the threads' sums are merged, added over the grid and unpacked
 * into value, gradient and Hessian. AddUp needs a successful Find before it, since that creates
 * the scan.
 */
#include "engines/optimizer/objective.h"

#include <algorithm>
#include <cmath>

#include "request/program_log.h"
#include "tables/table.h"

namespace zolt {
namespace {

// Collects the first and the last row of each chunk, which is a partition.
struct PartitionEnds {
  std::vector<std::int64_t> first{}, last{};

  void Add(const SelectedRows& rows) {
    if (first.empty()) first.push_back(rows.Number(0));
    last.assign(1, rows.Number(rows.Size() - 1));
  }
  void Merge(const PartitionEnds& other) {
    first.insert(first.end(), other.first.begin(), other.first.end());
    last.insert(last.end(), other.last.begin(), other.last.end());
  }
};

}  // namespace

// The order of the members matters: the program is created with the journal, and the two pointers
// are looked up in the program.
ObjectiveRows::Runner::Runner(RequestContext& ccx, const ObjectiveProgram& its)
    : journal(ccx.instance.host.CreateJournal("cmpJnl")),
      program(its.program->CreateProgram({journal.get(), [] { return true; }})),
      isFirst(FindAutomatic(*its.program, *program, U"__first_in_partition")),
      isLast(FindAutomatic(*its.program, *program, U"__last_in_partition")),
      results(SelectedRows::kMost * its.results) {}

struct ObjectiveRows::Pass {
  ObjectiveRows& its;
  std::span<const std::vector<double>> points;
  bool withDerivatives;
  std::vector<double> sums;  // for each point the number of rows and the results
  PoolThread* thread = nullptr;
  Runner* runner = nullptr;

  // With derivatives all results of the program follow the number of rows, without them only the
  // value. For six results that makes 7 or 2.
  std::size_t Width() const { return 1 + (withDerivatives ? its.program.results : 1); }

  void Begin(PoolThread& itsThread) {
    thread = &itsThread;
    runner = &its.runners.Of(*thread, its.ccx, its.program);
    runner->program->StartPass();
  }
  Status Add(const SelectedRows& rows) {
    for (std::size_t i = 0; i < points.size(); ++i) {
      if (!Run(rows, points[i].data())) {
        PassOnFailure(its.ccx, *runner->journal, U"The program wrote outside the bounds of an array.");
        return ZOLT_E_PROGRAM_FAILED;
      }
      double* const sum = &sums[i * Width()];
      for (std::size_t row = 0; row < rows.Size(); ++row) {
        const double* const result = &runner->results[rows.Place(row) * its.program.results];
        // A row without a value adds nothing, neither to the count nor to the derivatives.
        if (IsMissing(*result)) continue;
        ++sum[0];
        for (std::size_t k = 1; k < Width(); ++k) sum[k] += result[k - 1];
      }
    }
    dumpLogToTempTable(its.ccx, *runner->journal, thread->Index());
    return {};
  }
  void Merge(const Pass& other) { std::ranges::transform(sums, other.sums, sums.begin(), std::plus()); }

 private:
  // Programs don't modify their inputs, which justifies the const_casts.
  bool Run(const SelectedRows& rows, const double* point) {
    const std::size_t step = its.program.results * sizeof(double);
    char* const results = reinterpret_cast<char*>(runner->results.data());
    char* const parameters = reinterpret_cast<char*>(const_cast<double*>(point));
    // Evaluates the whole batch at once if at least a quarter of it is selected: of 1000 rows 250
    // suffice, while 249 are run one by one. Add reads only the places of selected rows, so the
    // surplus results are ignored. The parameters have a step of 0, as all rows share them.
    if (its.isPlain && rows.Size() * 4 >= rows.count) {
      const ProgramArea areas[] = {{const_cast<char*>(rows.first), rows.rowLength, rows.denseColumns},
                                   {const_cast<char*>(rows.computed), rows.computedLength},
                                   {parameters, 0},
                                   {results, step}};
      return runner->program->RunRows(areas, rows.count, withDerivatives) != RowProgram::Result::Error;
    }
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      const auto isAmong = [&](const std::vector<std::int64_t>& ends) {
        // Needs ascending numbers, so the partition ends have to be merged in the order of the
        // rows. Without partitions the lists are empty and both variables become 0.
        return std::ranges::binary_search(ends, rows.Number(i));
      };
      if (runner->isFirst) *runner->isFirst = isAmong(its.firstRows);
      if (runner->isLast) *runner->isLast = isAmong(its.lastRows);
      char* const areas[] = {const_cast<char*>(rows.Row(i)),
                             rows.computed ? const_cast<char*>(rows.Computed(i)) : nullptr, parameters,
                             results + rows.Place(i) * step};
      if (runner->program->Run(areas, withDerivatives) == RowProgram::Result::Error) return false;
    }
    return true;
  }
};

ObjectiveRows::ObjectiveRows(RequestContext& request, const ObjectiveProgram& itsProgram)
    : ccx(request), program(itsProgram), isPlain(program.program->IsPure()), runners(ccx.Threads()) {}

// Programs that retain values between rows need all rows in order, or all rows of a partition.
Status ObjectiveRows::Find(const VisibleTable& visible) {
  const bool hasOrder = program.program->NeedsRowOrder() &&
                        std::ranges::any_of(program.program->Symbols(),
                                            [](const ProgramSymbol* symbol) { return symbol->isRetained; });
  const bool byPartition = program.readsPartitions && visible.table->partitions;
  scan.reset();
  // The function may return before it fills these lists, so the ends of an earlier selection must
  // go.
  firstRows.clear();
  lastRows.clear();
  return Agreed(ccx, [&]() -> Status {
    RowSource source;
    RETURN_IF_FAILED(OpenVisibleRows(ccx, visible, source));
    std::vector<RowChunk> chunks;
    if (byPartition) {
      chunks = WholePartitions(*visible.table, *visible.file);
    } else {
      chunks = SplitIntoChunks(source);
      if (hasOrder) {
        // A single chunk keeps all rows in one sequence, so that retained values pass from each
        // row to the next.
        RowChunk all;
        for (const RowChunk& chunk : chunks) all.insert(all.end(), chunk.begin(), chunk.end());
        chunks.assign(1, std::move(all));
      }
    }
    scan.emplace(ccx.Threads(), source, std::move(chunks));
    if (!byPartition) return {};
    PartitionEnds ends;
    RETURN_IF_FAILED(scan->Run(ends));
    firstRows = std::move(ends.first);
    lastRows = std::move(ends.last);
    return {};
  });
}

ObjectiveRows::Sums ObjectiveRows::Unpack(std::span<const double> results, bool withDerivatives) const {
  Sums sums{static_cast<std::int64_t>(results[0]), {}};
  sums.of.value = sums.rows > 0 && std::isfinite(results[1]) ? results[1] : kMissing;
  const auto unpack = [&](const std::vector<ObjectiveProgram::Derivative>& derivatives,
                          std::vector<double>& numbers) {
    for (const auto& [place, value] : derivatives) {
      // Place 0 is the value itself, so for a derivative it marks a constant that is the same in
      // each row: -2 over 100 rows gives -200.
      const double number = place > 0 ? results[1 + place] : results[0] * value;
      numbers.push_back(std::isfinite(number) ? number : kMissing);
    }
  };
  if (withDerivatives) {
    unpack(program.gradient, sums.of.gradient);
    unpack(program.hessian, sums.of.hessian);
  }
  return sums;
}

Status ObjectiveRows::AddUp(std::span<const std::vector<double>> points, bool withDerivatives,
                            std::vector<Sums>& sums) {
  constexpr std::size_t kMost = 32;  // points in a pass; programs that retain values evaluate one at a time
  sums.clear();
  while (!points.empty()) {
    // For 100 points a plain program takes four passes, of 32, 32, 32 and 4, and another program
    // takes 100.
    Pass pass{*this, points.first(std::min(points.size(), isPlain ? kMost : 1)), withDerivatives, {}};
    pass.sums.resize(pass.points.size() * pass.Width());
    const Status status = Agreed(ccx, [&] { return scan->Run(pass); });
    // A failed program doesn't end the search: the points of the pass get zero rows and a missing
    // value. All processes have agreed on the status, so none waits in AddOverGrid for one that
    // skips it.
    if (status == ZOLT_E_PROGRAM_FAILED) {
      sums.resize(sums.size() + pass.points.size());
    } else {
      RETURN_IF_FAILED(status);
      AddOverGrid(ccx.Grid(), pass.sums);
      for (std::size_t i = 0; i < pass.points.size(); ++i) {
        sums.push_back(Unpack(std::span(pass.sums).subspan(i * pass.Width(), pass.Width()), withDerivatives));
      }
    }
    points = points.subspan(pass.points.size());
  }
  return {};
}

}  // namespace zolt
