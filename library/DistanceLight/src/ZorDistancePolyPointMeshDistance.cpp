/*
 * Holds one creator for the whole program, set by SetCreator and null until then; the object isn't
 * owned here.
 */
#include "ZorDistancePolyPointMeshDistance.h"

#include "system/ZorError.h"

// Null before dynamic initialisers run, so registering from one of them works.
static constinit const ZorDistancePolyPointMeshDistanceCreator* registeredCreator = nullptr;

ZorDistancePolyPointMeshDistance* ZorDistancePolyPointMeshDistanceCreator::Create() const {
  ZorRaiseNotImplemented("distance from a point to a mesh", __FILE__, __LINE__);
}

void ZorDistancePolyPointMeshDistance::SetCreator(const ZorDistancePolyPointMeshDistanceCreator* iCreator) {
  registeredCreator = iCreator;
}
const ZorDistancePolyPointMeshDistanceCreator* ZorDistancePolyPointMeshDistance::GetCreator() { return registeredCreator; }
