#pragma once

namespace zolt {

// c0 + c1 x + c2 x^2 + ...
template <typename... Rest>
constexpr double Polynomial(double x, double c0, Rest... rest) {
  if constexpr (sizeof...(rest) == 0) {
    return c0;
  } else {
    return c0 + x * Polynomial(x, rest...);
  }
}

}  // namespace zolt
