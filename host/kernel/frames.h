#pragma once

namespace zolt {

// Tells on stderr where a signal has interrupted this thread, to be called by its handler. Each frame is a
// line
//   /usr/lib/zolt/zolt.so+0x2f31a8 zolt::Sums::Add(zolt::Rows const&)
// of which `addr2line -e MODULE OFFSET` makes file and line. A place that was the last one told isn't told
// again: clients may come there as often as they like. Names are as readable as `mayAllocate` lets them be.
void TellInterruptedPlace(bool mayAllocate);

}  // namespace zolt
