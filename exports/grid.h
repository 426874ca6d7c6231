// Access to the processes of the server for other modules.
#pragma once

#include "host/api/export.h"
#include "host/api/grid.h"

// Set by the host; null before.
ZOLT_EXPORT zolt::QJGrid* gridstuff;
// Called by the host. Returns the address of `gridstuff`.
ZOLT_EXPORT zolt::QJGrid** gridsetup(zolt::QJGrid* grid);
