#include "ZorAutoFilletScan.h"

ZorAutoFilletScan* ZorAutoFilletScan::AsFilletScan() { return this; }
