/*
 * Tests a polyhedron against a list of structuring elements, one Collide call for each, and gives
 * null defaults for the casts to derived types.
 */
#include "AutoBase/ZorAutoBaseCollidablePolyhedron.h"

ZorAutoBaseStructuringElement::~ZorAutoBaseStructuringElement() = default;
ZorAutoDraftStructuringElement* ZorAutoBaseStructuringElement::AsDraftStructuringElement() { return nullptr; }
ZorAutoFilletStructuringElement* ZorAutoBaseStructuringElement::AsFilletStructuringElement() { return nullptr; }

ZorAutoDraftPolyhedronInRegularGrid* ZorAutoBaseCollidablePolyhedron::AsDraftPolyhedronInRegularGrid() { return nullptr; }

bool ZorAutoBaseCollidablePolyhedron::CollideWithStructuringElements(const ZorListPtrZorAutoBaseStructuringElement& iElements,
                                                                     ZorListPtrZorAutoBaseCollision& ioCollisions, bool iAll) {
  bool collides = false;
  // Runs from the last element to the first and, without iAll, stops at the first hit. A null
  // element ends the test with false, even after a hit.
  for (int i = iElements.Size(); i >= 1 && (iAll || !collides); --i) {
    if (!iElements[i]) {
      ZorQelnull();
      return false;
    }
    collides |= Collide(iElements[i], ioCollisions, iAll);
  }
  return collides;
}
