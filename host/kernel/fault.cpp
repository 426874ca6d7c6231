// Separate from trap.cpp, which is only part of the host, because modules also need the status of a fault.
#include "host/api/kernel.h"

namespace zolt {

Status Fault::Code() const {
  switch (kind) {
    case Kind::BadAddress: return ZOLT_E_EXCEPTION_1;
    case Kind::DivisionByZero: return ZOLT_E_EXCEPTION_2;
    case Kind::IllegalInstruction: return ZOLT_E_EXCEPTION_3;
    case Kind::Bus: return ZOLT_E_EXCEPTION_6;
  }
  return ZOLT_E_EXCEPTION;
}

}  // namespace zolt
