#pragma once

class ZorCell;

// +1 when the cell runs or faces as its shape does, seen forward, -1 the other way: the shape follows the geometry alone.
int SenseOfShape(const ZorCell* iCell);
