#include "programs/commands/arrow_output.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <span>
#include <utility>

namespace zolt {
namespace {

// Arrow messages begin with 0xFFFFFFFF and their length; a length of 0 ends the stream.
constexpr std::array<std::int32_t, 2> kEnd{-1, 0};

void Write(std::span<const std::byte> bytes) { std::fwrite(bytes.data(), 1, bytes.size(), stdout); }

}  // namespace

// Each batch is a complete stream. Omits its end, and its schema except for the first batch.
void ArrowOutput::Add(const QJTable& rows) {
  const TableBlob blob(rows);
  std::size_t left = blob.Length() - sizeof kEnd, skipped = 0;
  bool isFirst = true;
  blob.Write([&](std::span<const std::byte> bytes) {
    if (std::exchange(isFirst, false)) {
      std::array<std::int32_t, 2> prefix;
      std::memcpy(prefix.data(), bytes.data(), sizeof prefix);
      if (std::exchange(hasSchema, true)) skipped = sizeof prefix + static_cast<std::size_t>(prefix[1]);
    }
    const std::span<const std::byte> wanted = bytes.first(std::min(bytes.size(), left)).subspan(skipped);
    left -= skipped + wanted.size();
    skipped = 0;
    Write(wanted);
  });
}

void ArrowOutput::Finish() { Write(std::as_bytes(std::span(kEnd))); }

}  // namespace zolt
