/*
 * Answers the request for an AutoFillet scan with the object itself.
 */
#include "ZorAutoFilletScan.h"

ZorAutoFilletScan* ZorAutoFilletScan::GetAsAutoFilletScan() { return this; }
