#include "AutoFillet/ZorAutoFilletScan.h"

ZorAutoFilletScan* ZorAutoFilletScan::AsFilletScan() { return this; }
