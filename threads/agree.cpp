#include "threads/agree.h"

#include <new>
#include <stdexcept>

#include "host/api/kernel.h"

namespace zolt {

Status CaughtStatus() {
  try {
    throw;
  } catch (const std::bad_alloc&) {
    return ZOLT_E_NO_MEMORY;
  } catch (const std::length_error&) {  // a container that can't grow so far
    return ZOLT_E_NO_MEMORY;
  } catch (const Fault& fault) {
    switch (fault.kind) {
      case Fault::Kind::BadAddress: return ZOLT_E_EXCEPTION_1;
      case Fault::Kind::DivisionByZero: return ZOLT_E_EXCEPTION_2;
      case Fault::Kind::IllegalInstruction: return ZOLT_E_EXCEPTION_3;
      case Fault::Kind::Bus: return ZOLT_E_EXCEPTION_6;
    }
    return ZOLT_E_EXCEPTION;
  }
}

void LeaveOthersBehind(Communicator& grid) {
  if (grid.Size() > 1) grid.Abort(GetMessageText(CaughtStatus()));
}

}  // namespace zolt
