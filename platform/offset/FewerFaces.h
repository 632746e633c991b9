#pragma once

#include "geometry/ZorGeoFactory.h"
#include "offset/MovedFaces.h"
#include "system/ZorExport.h"
#include "topology/ZorBody.h"

// A solid without some of its faces: their neighbours have closed over them. Without any to remove it is the solid itself.
class ZorPlatformAPI FewerFaces {
 public:
  FewerFaces(ZorBody* iSolid, const ZorListPtr<ZorFace>& iRemoved);
  // None for what has gone.
  TopTools_ListOfShape ImagesOf(const TopoDS_Shape& iCell) const;
  // What was made of the body comes from the solid then.
  void Follow(const ZorBody* iSolid, MovedFacesResult& ioMade) const;

  ZorHandle<ZorBody> Body;  // null when they can't be closed over

 private:
  ZorTemporary<ZorBody> _Made;
  TopTools_DataMapOfShapeListOfShape _Images;
};
