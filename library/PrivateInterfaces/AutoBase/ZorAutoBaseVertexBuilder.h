#pragma once

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorAutoBaseBuildableObject.h"
#include "persistent/ZorPersistentCell.h"

class ZorAutoBaseGeoVertex;

// Knows which persistent vertex was built for which end of tracks.
class ZorBrindleTested ZorAutoBaseVertexBuilder : public ZorAutoBaseBuildableObject {
 public:
  explicit ZorAutoBaseVertexBuilder(ZorTopOracle* iOracle) : ZorAutoBaseBuildableObject(iOracle) {}
  const char* GetClassNameW() const override;
  void AddVertex(ZorAutoBaseGeoVertex* iGeoVertex, ZorPersistentVertex* iVertex);
  ZorPersistentVertex* GetPersistentVertex(ZorAutoBaseGeoVertex* iGeoVertex) const;  // the first one added, or null

 private:
  ZorListPtr<ZorAutoBaseGeoVertex> _GeoVertices;
  ZorListPtrZorPersistentVertex _PersistentVertices;
};
