// A fitted model as bytes, for programs that want to apply it elsewhere.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

#include "engines/models/fitted_model.h"

namespace zolt {

// Items one after the other, each with its name, the number of its bytes (64 bits) and these. Texts are their
// number of characters (32 bits) and the characters. The items of a directory are its bytes.
class StoredModels {
 public:
  // What is given stays the caller's.
  StoredModels(const ModelDesign& itsDesign, const FittedModels& itsModels, std::int32_t itsTestColumnLimit);

  std::vector<std::byte> Write(std::size_t model) const;

 private:
  class Writer;

  const ModelDesign& design;
  const FittedModels& fitted;
  const std::int32_t testColumnLimit;
  std::vector<std::vector<std::string_view>> levels;  // of the class variables, in their order
  // By the class effects, then by their variables: the places of their levels in these lists.
  std::vector<std::vector<std::vector<std::int32_t>>> places;
};

}  // namespace zolt
