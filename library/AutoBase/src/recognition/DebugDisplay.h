#pragma once

#include <string>

#include "persistent/ZorPersistentCell.h"
#include "persistent/ZorTopOracle.h"

// What is displayed for debugging is told as text, a line for each object.
std::string DescribePlace(const ZorMathPoint& iPlace);
std::string DescribeColor(const ZorAutoBaseColor& iColor);
ZorAutoBaseColor MixColor(int iNumber);  // far from that of the number before
void ShowLine(const ZorOracleObject& iOwner, const ZorMathPoint& iFrom, const ZorMathPoint& iTo, const ZorAutoBaseColor& iColor);
