// Not in trap.cpp, which belongs to the host alone: modules need the status of a fault, too.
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
