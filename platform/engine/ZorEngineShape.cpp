/*
 * Holds one owned shape behind an atomic pointer: the first Put wins, a later one deletes its
 * shape and returns the standing one.
 */
#include "topology/ZorEngineShape.h"

#include <TopoDS_Shape.hxx>
#include <atomic>

void ZorEngineShape::Forget() { delete static_cast<TopoDS_Shape*>(std::atomic_ref(_Shape).exchange(nullptr)); }

void* ZorEngineShape::Put(void* iShape) {
  void* standing = nullptr;
  if (std::atomic_ref(_Shape).compare_exchange_strong(standing, iShape)) return iShape;
  delete static_cast<TopoDS_Shape*>(iShape);
  return standing;
}
