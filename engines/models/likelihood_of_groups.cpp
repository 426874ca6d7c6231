#include "engines/models/likelihood_of_groups.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>

#include "engines/models/group_search.h"
#include "engines/models/models_by_group.h"
#include "groups/rows_per_group.h"

namespace zolt {
namespace {

// Buffers the rows of each group, in the form that ObservationLayout describes.
class ObservationsPerGroup : public RowsPerGroup {
 public:
  explicit ObservationsPerGroup(const ModelSums& itsReader)  // must outlive this object
      : RowsPerGroup(itsReader.BufferedLength() / sizeof(double)), reader(&itsReader) {}

  ObservationsPerGroup Fresh() const { return ObservationsPerGroup(*reader); }
  void BufferRows(const SelectedRows& rows, char* const* places) const { reader->BufferRows(rows, places); }

 private:
  const ModelSums* reader;
};

// Fits one group after another. Not thread-safe.
class GroupFitter {
 public:
  using Clock = std::chrono::steady_clock;

  GroupFitter(const ModelDesign& itsDesign, const PreparedFit& itsPrepared, const ClassColumns& itsClasses,
              Clock::time_point itsEnd)
      : design(itsDesign),
        prepared(itsPrepared),
        classes(itsClasses),
        mayShift(classes.MayShift(design)),
        end(itsEnd),
        layout(design, classes),
        rows(prepared.likelihood.family, layout) {}

  // Returns false if the distribution doesn't allow one of the responses.
  bool Fit(const ObservationsPerGroup& all, std::uint32_t group,
           const std::vector<ClassColumns::Cells>* cells, FittedModel& model) {
    ModelSums sums = prepared.fresh.Fresh();
    sums.Grow(1);
    buffered.clear();
    all.ForRows(
        group, [&](std::span<const double> row) { buffered.insert(buffered.end(), row.begin(), row.end()); });
    const std::size_t count = buffered.size() / layout.width;
    const Shifts shifts = MoveToMeans();
    sums.AddBuffered(reinterpret_cast<const char*>(buffered.data()), layout.width * sizeof(double),
                     std::vector<std::uint32_t>(count));
    if (std::as_const(sums)[0].likelihood.impossible > 0) return false;
    rows.Begin(count, cells);
    for (std::size_t i = 0; i < count; ++i) {
      const std::span<const double> numbers =
          std::span(buffered).subspan(i * layout.width, layout.classPlaces);
      // Rows that aren't in the fit have a NaN as response.
      const auto isUnknown = [](double number) { return std::isnan(number); };
      if (std::ranges::none_of(numbers, isUnknown)) rows.Add({layout, numbers.data()});
    }
    GroupSearch search(design, prepared.options, prepared.likelihood, {design, classes, shifts, cells},
                       model);
    search.Begin(std::as_const(sums)[0], classes);
    (void)RunSearches(
        search.HasManyRows(), [&](std::size_t part) { return Search(search, part), Status(); },
        [&](auto visit) { return visit(search), Status(); });
    return true;
  }

 private:
  // Subtracts the mean of each column, since groups may be far apart. Returns the means.
  Shifts MoveToMeans() {
    Shifts shifts{.plain = {0}};
    for (std::size_t i = 1; i < mayShift.size(); ++i) {
      shifts.plain.push_back(mayShift[i] ? MoveToMean(layout.BufferedPlace(layout.plain + i - 1)) : 0);
    }
    return shifts;
  }
  double MoveToMean(std::size_t place) {
    double sum = 0, count = 0;
    for (std::size_t row = 0; row < buffered.size(); row += layout.width) {
      if (BufferedObservation(layout, &buffered[row]).Flags() == 0) sum += buffered[row + place], ++count;
    }
    const double mean = std::isfinite(sum) && count > 0 ? sum / count : 0;
    for (std::size_t row = 0; row < buffered.size(); row += layout.width) buffered[row + place] -= mean;
    return mean;
  }

  void Search(GroupSearch& search, std::size_t part) {
    while (search.IsRunning()) search.ProcessSums(rows.Find(search.Point(), part), Clock::now() > end);
  }

  const ModelDesign& design;
  const PreparedFit& prepared;
  const ClassColumns& classes;
  const std::vector<bool> mayShift;
  const Clock::time_point end;
  const ObservationLayout layout;
  LikelihoodOfGroup rows;
  std::vector<double> buffered;
};

GroupFitter::Clock::time_point EndOf(const LikelihoodOptions& likelihood) {
  using Clock = GroupFitter::Clock;
  constexpr double kLong = 1e8;  // seconds
  const std::chrono::duration<double> most(std::min(likelihood.mostSeconds, kLong));
  return Clock::now() + std::chrono::duration_cast<Clock::duration>(most);
}

// Fits the groups that this process owns. The rows of a partition are freed once all its models are done.
Status FitOwnGroups(RequestContext& ccx, const ModelDesign& design, const PreparedFit& prepared,
                    Groups<ObservationsPerGroup>& groups, std::span<const GroupPlace> order,
                    FittedModels& fitted) {
  constexpr std::size_t kEffort = 2000;  // per model
  const std::size_t partitions = groups.partitions.size();
  const auto end = EndOf(prepared.likelihood);
  std::atomic<bool> areAllPossible = true;
  std::vector<std::vector<std::uint32_t>> modelOf;  // the model of each group, by partition
  for (const auto& partition : groups.partitions) modelOf.emplace_back(partition.keys.Size());
  for (std::uint32_t i = 0; i < order.size(); ++i) modelOf[order[i].partition][order[i].number] = i;
  RETURN_IF_FAILED(RunJobs(ccx.Threads(), partitions, partitions, [&](std::size_t i) {
    auto& [keys, states] = groups.partitions[i];
    states.IndexByGroup(keys.Size());
    GroupFitter fitter(design, prepared, fitted.columns, end);
    Effort effort;
    for (std::uint32_t group = 0; group < keys.Size() && areAllPossible; ++group) {
      effort.Spend(kEffort);
      FittedModel& model = fitted.models[modelOf[i][group]];
      if (!fitter.Fit(states, group, fitted.Cells(keys, group), model)) areAllPossible = false;
    }
    states = states.Fresh();
    return Status();
  }));
  constexpr double kNever = -1;  // invalid in all distributions with restrictions
  if (areAllPossible) return {};
  return ccx.journal->Report(CheckResponseValue(prepared.likelihood.family.kind, kNever));
}

}  // namespace

Status FitSmallGroups(RequestContext& ccx, ModelDesign& design, const PreparedFit& prepared,
                      FittedModels& fitted) {
  Groups<ObservationsPerGroup> groups;
  const ObservationsPerGroup fresh(prepared.fresh);
  RETURN_IF_FAILED(ScanGroups(ccx, design.rows, design.groups, fresh, groups, GroupsAt::Owners));
  RETURN_IF_FAILED(MoveRowsToOwners(ccx, groups));
  std::vector<GroupPlace> order;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    order = OrderModels(ccx, design, groups.AllKeys(), fitted);
    return FitOwnGroups(ccx, design, prepared, groups, order, fitted);
  }));
  groups = {};
  return GatherModels(ccx, design, prepared.options, order, fitted);
}

}  // namespace zolt
