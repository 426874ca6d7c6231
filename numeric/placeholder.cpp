#include "host/api/missing.h"
