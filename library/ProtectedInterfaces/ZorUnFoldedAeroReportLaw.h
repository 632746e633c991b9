#pragma once

#include <memory>

#include "ZorBrindleExport.h"
#include "geometry/ZorGeoFactory.h"
#include "stream/ZorSoftwareConfiguration.h"
#include "system/ZorQelVirtual.h"
#include "topology/ZorBody.h"

// A point on a wire that is being mapped. Its owner calls Reset before it deletes the record; `ZorOwnUnFoldedVertex` does both.
struct ZorBrindleAPI ZorUnFoldedVertex {
  explicit ZorUnFoldedVertex(ZorGeoFactory* iFactory) : Factory(iFactory) {}
  void Reset();  // removes the point body and forgets everything

  ZorBody* PointBody = nullptr;  // owned
  ZorWire* Wire = nullptr;       // that holds it, when it is known
  double Parameter = 0;          // on the curve of its edge
  double EdgeNumber = -1;        // the nearest whole number is its edge's place in the wire, from 1; -1: find it from the body
  ZorGeoFactory* Factory;
};
struct ZorUnFoldedVertexEnd {
  void operator()(ZorUnFoldedVertex* iVertex) const {
    iVertex->Reset();
    delete iVertex;
  }
};
using ZorOwnUnFoldedVertex = std::unique_ptr<ZorUnFoldedVertex, ZorUnFoldedVertexEnd>;

// Carries a point from the folded curve to the flat one, or back. The new record is the caller's; it stays null when there is
// none.
class ZorBrindleAPI ZorUnFoldedAeroReportLaw : public ZorQelVirtual {
 public:
  virtual int GetLawType() const = 0;
  virtual long ReportFDToFP(ZorUnFoldedVertex* iFolded, ZorUnFoldedVertex*& oFlat) = 0;
  virtual long ReportFPToFD(ZorUnFoldedVertex* iFlat, ZorUnFoldedVertex*& oFolded) = 0;
};

// Laws between two wires, which must outlive them and stay as they are. In between what is known they share out the length
// evenly. A law that can't be made, because a body is no wire or what it needs isn't there, carries no point.

// 1: the same part of the whole length.
ZorBrindleAPI ZorUnFoldedAeroReportLaw* ZorCreateUnFoldedAeroGlobalReportLaw(ZorGeoFactory* iFactory,
                                                                             ZorSoftwareConfiguration* iConfiguration,
                                                                             ZorBody* iFolded, ZorBody* iFlat);
// 2: the same part of the edge of the same number.
ZorBrindleAPI ZorUnFoldedAeroReportLaw* ZorCreateUnFoldedAeroIsotopologicalReportLaw(ZorGeoFactory* iFactory,
                                                                                     ZorSoftwareConfiguration* iConfiguration,
                                                                                     ZorBody* iFolded, ZorBody* iFlat);
// 3: by the points in space that earlier mappings have left on the edges, the same number on both edges of a pair.
ZorBrindleAPI ZorUnFoldedAeroReportLaw* ZorCreateUnFoldedAeroMapping3DReportLaw(ZorGeoFactory* iFactory,
                                                                                ZorSoftwareConfiguration* iConfiguration,
                                                                                ZorBody* iFolded, ZorBody* iFlat);
// 4: by the places that an earlier mapping has left on both wires.
ZorBrindleAPI ZorUnFoldedAeroReportLaw* ZorCreateUnFoldedAeroCCVMapping3DReportLaw(ZorGeoFactory* iFactory,
                                                                                   ZorSoftwareConfiguration* iConfiguration,
                                                                                   ZorBody* iFolded, ZorBody* iFlat);
