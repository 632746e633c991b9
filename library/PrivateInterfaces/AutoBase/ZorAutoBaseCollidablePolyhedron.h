#pragma once

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorTopOracle.h"

class ZorAutoBaseCollision;
class ZorAutoDraftPolyhedronInRegularGrid;
class ZorAutoDraftStructuringElement;
class ZorAutoFilletStructuringElement;
using ZorListPtrZorAutoBaseCollision = ZorListPtr<ZorAutoBaseCollision>;

// A probe placed at a vertex. Each operation derives its own.
class ZorBrindleTested ZorAutoBaseStructuringElement {
 public:
  virtual ~ZorAutoBaseStructuringElement();
  // This element, when it is of that kind.
  virtual ZorAutoDraftStructuringElement* AsDraftStructuringElement();
  virtual ZorAutoFilletStructuringElement* AsFilletStructuringElement();
};
using ZorListPtrZorAutoBaseStructuringElement = ZorListPtr<ZorAutoBaseStructuringElement>;

// What probes are tested against. Each operation derives its own.
class ZorBrindleTested ZorAutoBaseCollidablePolyhedron : public ZorOracleObject {
 public:
  using ZorOracleObject::ZorOracleObject;
  const char* GetClassNameW() const override { return "ZorAutoBaseCollidablePolyhedron"; }
  // Whether the probe touches it. Appends the collisions: all of them, or as far as the first.
  virtual bool Collide(ZorAutoBaseStructuringElement* iElement, ZorListPtrZorAutoBaseCollision& ioCollisions, short iAll) = 0;
  virtual ZorAutoDraftPolyhedronInRegularGrid* AsDraftPolyhedronInRegularGrid();

  // From the last probe to the first, as far as one that collides unless all are wanted. A missing probe ends it with false.
  bool CollideWithStructuringElements(const ZorListPtrZorAutoBaseStructuringElement& iElements,
                                      ZorListPtrZorAutoBaseCollision& ioCollisions, bool iAll);
};
