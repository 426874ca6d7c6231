// The processes of the server, for other modules of each of them.
#pragma once

#include "host/api/export.h"
#include "host/api/grid.h"

// What the host has told; null before.
ZOLT_EXPORT zolt::QJGrid* gridstuff;
// Called by the host. Returns where the word above is.
ZOLT_EXPORT zolt::QJGrid** gridsetup(zolt::QJGrid* grid);
