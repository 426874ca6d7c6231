// Centring of the factors of products, for polynomial and interaction terms. Far from 0 a product is almost
// collinear with its factors, for example x * x with x if x is a year. So the mean is subtracted from a
// factor if the model also has the product without it: both designs span the same space. If the levels of a
// class are far apart, and the model has these products for each level, each level has its own centres.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "groups/keys.h"
#include "numeric/linear/least_squares.h"
#include "request/request.h"

namespace zolt {

struct ModelDesign;
class ClassColumns;

class FactorCentres {
 public:
  // The centres of the continuous variables by group, or by group and level.
  struct Found {
    GroupKeys groups;                   // and levels, if they have centres
    std::vector<std::int32_t> along{};  // indices of the class variables of the levels
    std::vector<std::vector<double>> ofGroups{};
    std::vector<char> isFar{};  // by variable: whether it is far from 0 in any group

    // Serialization for BroadcastObject.
    void Save(std::vector<std::byte>& bytes) const;
    Status Merge(std::span<const std::byte> bytes);
  };

  // How the continuous variables of an effect are multiplied.
  struct Product {
    std::vector<char> isCentred{};  // by position in contIndex
    // No single factor can be centred, but the product of the centres is subtracted.
    bool isWhole = false;
    // An effect whose columns compensate for the centres of some factors. `without` has a bit for each of
    // these; the effect has all others.
    struct Base {
      std::size_t effect;
      std::uint32_t without;
    };
    std::vector<Base> bases{};
  };

  FactorCentres(const ModelDesign& design, Found itsCentres);

  const GroupKeys& Groups() const { return found.groups; }
  std::size_t GroupCount() const { return found.ofGroups.size(); }
  const std::vector<double>& OfGroup(std::size_t group) const { return found.ofGroups[group]; }
  // Returns the centres of a group, or of its levels in the order of their columns.
  std::vector<double> InGroup(const ClassColumns& classes, const std::string& group) const;
  // The class variables whose levels have centres; empty if groups have them.
  const std::vector<std::int32_t>& Along() const { return found.along; }
  std::size_t LevelsEffect() const { return levels; }
  bool IsFar(std::size_t variable) const { return found.isFar[variable]; }

  const Product& Of(std::size_t effect) const { return products[effect]; }
  // Whether the columns of `effect` compensate for the centres of `other`.
  bool Supports(std::size_t effect, std::size_t other) const;
  // Returns what the centres have subtracted from the columns of a model.
  std::vector<ColumnShift> Shifts(const ModelDesign& design, std::span<const ColumnRange> effects,
                                  std::span<const double> centres) const;

 private:
  Product FindProduct(const ModelDesign& design, std::size_t effect) const;

  Found found;
  std::size_t levels = 0;                               // effect of the levels that have centres
  std::unordered_map<std::string, std::size_t> places;  // by GroupText
  std::vector<Product> products;                        // by effect
};

// Reads the rows if the design has products, and adds centres to it if factors are far from 0. From then on
// all readers of the design use these. Collective.
Status FindCentres(RequestContext& ccx, ModelDesign& design);

}  // namespace zolt
