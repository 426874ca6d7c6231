#pragma once

namespace zolt {

// Writes the call stack of the interrupted thread to stderr; to be called by a signal handler. Each frame is
// a line
//   /usr/lib/zolt/zolt.so+0x2f31a8 zolt::Sums::Add(zolt::Rows const&)
// which `addr2line -e MODULE OFFSET` converts to file and line. The same place isn't reported twice in a row,
// because clients may reach it as often as they like. Names are demangled if `mayAllocate` is set.
void WriteStackTrace(bool mayAllocate);

}  // namespace zolt
