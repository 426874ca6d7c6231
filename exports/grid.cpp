/*
 * Holds the grid pointer in one global and hands out its address.
 */
#include "exports/grid.h"

zolt::QJGrid* gridstuff = nullptr;

zolt::QJGrid** gridsetup(zolt::QJGrid* grid) {
  gridstuff = grid;
  return &gridstuff;
}
