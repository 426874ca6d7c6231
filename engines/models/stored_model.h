// Serializes a fitted model for use by other programs.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

#include "engines/models/fitted_model.h"

namespace zolt {

// The format consists of items: a name, the number of bytes (64 bits), and the bytes. Texts are the number of
// characters (32 bits), followed by the characters. A directory is an item that contains others.
class StoredModels {
 public:
  // The arguments must outlive this object.
  StoredModels(const ModelDesign& itsDesign, const FittedModels& itsModels, std::int32_t itsTestColumnLimit);

  std::vector<std::byte> Write(std::size_t model) const;

 private:
  class Writer;

  const ModelDesign& design;
  const FittedModels& fitted;
  const std::int32_t testColumnLimit;
  std::vector<std::vector<std::string_view>> levels;  // of the class variables, in their order
  // By class effect and class variable: the index of each level in these lists.
  std::vector<std::vector<std::vector<std::int32_t>>> places;
};

}  // namespace zolt
