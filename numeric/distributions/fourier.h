#pragma once

#include <complex>
#include <span>

namespace zolt {

// Fast Fourier transform in place: replaces n values, where n is a power of two, by the sums over j of
// values[j] e^(sign 2 pi i j k / n).
void FourierTransform(std::span<std::complex<double>> values, int sign);

}  // namespace zolt
