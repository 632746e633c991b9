/*
 * Makes a point body, copies its position before the container closes, and exits with 0 only on an
 * exact match.
 */
#include "ZorTopPointOperator.h"
#include "topology/ZorBody.h"

int main() {
  ZorGeoFactory* const factory = ZorCreateQelContainer();
  ZorBody* const body = ZorCreateTopPointXYZ(factory, nullptr, 1, 2, 3);
  const ZorMathPoint position = body->GetCells<ZorVertex>()[1]->GetPoint()->GetMathPoint();
  const bool good = position.DistanceTo(ZorMathPoint(1, 2, 3)) == 0;
  ZorCloseQelContainer(factory);
  return good ? 0 : 1;
}
