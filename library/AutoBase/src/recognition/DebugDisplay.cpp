/*
 * Turns places, colours and lines into text for the trace.
 */
#include "DebugDisplay.h"

std::string DescribePlace(const ZorMathPoint& iPlace) {
  return "(" + std::to_string(iPlace.X) + ", " + std::to_string(iPlace.Y) + ", " + std::to_string(iPlace.Z) + ")";
}
std::string DescribeColor(const ZorAutoBaseColor& iColor) {
  return "colour " + std::to_string(iColor.Red) + " " + std::to_string(iColor.Green) + " " + std::to_string(iColor.Blue);
}
ZorAutoBaseColor MixColor(int iNumber) {
  // Small numbers from 0 up give three components from 0 to 15: 1 becomes 1097, that is 4, 4, 9,
  // and 2 becomes 2194, that is 8, 9, 2.
  const int mixed = iNumber * 1097 % 4095;
  return {mixed / 256, mixed / 16 % 16, mixed % 16};
}
void ShowLine(const ZorOracleObject& iOwner, const ZorMathPoint& iFrom, const ZorMathPoint& iTo, const ZorAutoBaseColor& iColor) {
  iOwner.AutoFilletTrace(("  * line " + DescribePlace(iFrom) + " " + DescribePlace(iTo) + " " + DescribeColor(iColor)).c_str());
}
