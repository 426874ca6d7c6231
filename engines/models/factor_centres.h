// Centres of the factors of products. Far from 0 a product hardly differs from its factors: x * x from x when
// x is a year. So a factor is taken about its centre where the model also has the product without it: both
// designs span the same. If the levels of a class lie far apart, and the model has these products for each
// level, each level has centres of its own.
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
  // Centres of the design's continuous variables in each group, or in each of its levels.
  struct Found {
    GroupKeys groups;                   // and their levels
    std::vector<std::int32_t> along{};  // class variables of the levels, by their places in the design
    std::vector<std::vector<double>> ofGroups{};
    std::vector<char> isFar{};  // whether a variable lies far from 0 in some group

    // For ShareObject.
    void Save(std::vector<std::byte>& bytes) const;
    Status Merge(std::span<const std::byte> bytes);
  };

  // How an effect multiplies its continuous variables.
  struct Product {
    std::vector<char> isCentred{};  // by the places in contIndex
    // No factor can be centred, but the product of the centres is taken off.
    bool isWhole = false;
    // An effect whose columns make up for the centres of some factors, one bit each: it has all others.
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
  // Of the levels of a group in the order of their columns, one level after the other; or of the group alone.
  std::vector<double> InGroup(const ClassColumns& classes, const std::string& group) const;
  // Class variables whose levels have centres; none where groups have them.
  const std::vector<std::int32_t>& Along() const { return found.along; }
  std::size_t LevelsEffect() const { return levels; }
  bool IsFar(std::size_t variable) const { return found.isFar[variable]; }

  const Product& Of(std::size_t effect) const { return products[effect]; }
  // Whether the columns of an effect make up for the centres of another one.
  bool Supports(std::size_t effect, std::size_t other) const;
  // What the centres have taken off the columns of a model.
  std::vector<ColumnShift> Shifts(const ModelDesign& design, std::span<const ColumnRange> effects,
                                  std::span<const double> centres) const;

 private:
  Product FindProduct(const ModelDesign& design, std::size_t effect) const;

  Found found;
  std::size_t levels = 0;                               // their effect, where these have centres
  std::unordered_map<std::string, std::size_t> places;  // of the groups
  std::vector<Product> products;                        // by the effects
};

// Reads the rows if the design has products, and gives it centres if factors lie far from 0. From then on all
// readers of the design use them. Collective.
Status FindCentres(RequestContext& ccx, ModelDesign& design);

}  // namespace zolt
