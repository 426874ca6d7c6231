// Options that the random numbers read. Without a host they have their defaults.
#pragma once

#include <initializer_list>
#include <utility>

#include "host/api/kernel.h"

namespace zolt {

Text TextOption(TextView name);
double NumberOption(TextView name, double fallback);

// The number that stands for the option's word; blanks behind it and its case don't matter.
int WordOption(TextView name, int fallback, std::initializer_list<std::pair<TextView, int>> words);

// How often something may still be done; each call takes one. Negative: it's used up.
std::int64_t CountDownOption(TextView name, std::int64_t limit);

}  // namespace zolt
