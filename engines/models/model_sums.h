// Counts and cross-products of the rows of each group: all that a least-squares fit needs of them.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "engines/models/design_rows.h"
#include "engines/models/idle_readers.h"
#include "numeric/linear/least_squares.h"

namespace zolt {

// Frequencies count whole observations, and stop where doubles can't tell them apart any more.
struct RowCounts {
  std::int64_t read = 0;
  std::int64_t taken = 0;  // for the fit or its validation
  std::int64_t used = 0;   // for the fit
  std::int64_t observationsTaken = 0;
  std::int64_t observationsUsed = 0;

  void Add(std::uint8_t flags, double frequency);
  void Merge(const RowCounts& other);
};

// What groups have, as parts.h describes it.
class ModelSums {
 public:
  struct Group {
    RowCounts counts;
    // Packed: the response, the effects without class variables, then class columns as far as rows have met
    // them.
    std::vector<double> products;
  };

  // Values of `shifts` are taken off the response and the effects without class variables.
  ModelSums(const ModelDesign& design, const ClassColumns& columns, std::vector<double> shifts, int process);

  std::size_t BytesPerGroup() const { return sizeof(Group) + PlainProducts() * sizeof(double); }
  void Grow(std::size_t count);
  ModelSums Fresh() const { return {readers, plain}; }
  void Add(const SelectedRows& rows, const std::uint32_t* itsGroups);
  void Merge(std::uint32_t mine, const ModelSums& other, std::uint32_t theirs);
  void Save(std::uint32_t group, std::vector<std::byte>& bytes) const;
  Status Merge(std::uint32_t group, std::span<const std::byte>& bytes);

  const Group& operator[](std::uint32_t group) const { return groups[group]; }

 private:
  class Reader;
  using Readers = std::shared_ptr<IdleReaders<Reader>>;

  ModelSums(Readers itsReaders, std::size_t itsPlain) : readers(std::move(itsReaders)), plain(itsPlain) {}
  std::size_t PlainProducts() const;
  void Merge(Group& mine, const Group& other) const;

  Readers readers;
  std::size_t plain;  // columns of the response and of effects without class variables
  std::vector<Group> groups;
};

// What is worth taking off the response and the effects without class variables: about their means. The same
// in all processes. Collective.
Status FindShifts(RequestContext& ccx, const ModelDesign& design, const ClassColumns& columns,
                  std::vector<double>& shifts);

}  // namespace zolt
