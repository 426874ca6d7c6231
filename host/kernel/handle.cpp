#include "host/api/kernel.h"

__attribute__((visibility("default"))) zolt::QJHandle* Exported_QJHandle = nullptr;
