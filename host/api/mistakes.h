// What a program of the row language says, but its author can't have meant.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "host/api/language.h"
#include "host/api/text.h"

namespace zolt {

struct KnownColumn {
  Text name;
  bool isText;
  std::int32_t length;  // bytes
};

// Where the values of a program go: what is no column is lost in the second case.
enum class Results { Variables, Columns };

// A sentence for each: columns that there aren't, texts that are compared with numbers or stand for them, and
// texts that are too long for their columns. None for a program that doesn't compile, which tells more
// itself.
std::vector<Text> FindMistakes(TextView program, std::span<const KnownColumn> columns,
                               const Transcoder& encoding, Results results = Results::Variables);

}  // namespace zolt
