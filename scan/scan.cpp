#include "scan/scan.h"

namespace zolt {

Status Passes::Find() {
  RETURN_IF_FAILED(FindRows(*ccx, *work, source));
  pieces = CutRows(source, cut);
  return {};
}

}  // namespace zolt
