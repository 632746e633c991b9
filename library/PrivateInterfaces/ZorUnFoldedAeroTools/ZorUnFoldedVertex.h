#pragma once

#include <memory>

#include "Registration/ZorBrindleTested.h"
#include "geometry/ZorGeoFactory.h"
#include "system/ZorQelVirtual.h"
#include "topology/ZorBody.h"

using ZorGeoFactory_var = ZorHandle<ZorGeoFactory>;
using ZorGeometry_var = ZorHandle<ZorGeometry>;
using ZorPoint_var = ZorHandle<ZorPoint>;
using ZorMacroPoint_var = ZorHandle<ZorMacroPoint>;
using ZorCurve_var = ZorHandle<ZorCurve>;
using ZorEdgeCurve_var = ZorHandle<ZorEdgeCurve>;
using ZorCell_var = ZorHandle<ZorCell>;
using ZorEdge_var = ZorHandle<ZorEdge>;
using ZorBody_var = ZorHandle<ZorBody>;
using ZorListPtrZorPoint = ZorListPtr<ZorPoint>;
using ZorListPtrZorMathSetOfPointsND = ZorListPtr<ZorMathSetOfPointsND>;

// A point on a wire that is being mapped. Its owner calls Reset before it deletes the record; `ZorOwnUnFoldedVertex` does both.
struct ZorBrindleTested ZorUnFoldedVertex {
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
class ZorUnFoldedAeroReportLaw : public ZorQelVirtual {
 public:
  virtual int GetLawType() const = 0;
  virtual long ReportFDToFP(ZorUnFoldedVertex* iFolded, ZorUnFoldedVertex*& oFlat) = 0;
  virtual long ReportFPToFD(ZorUnFoldedVertex* iFlat, ZorUnFoldedVertex*& oFolded) = 0;
};

// What the tools ask the data of an unfolding for: reference curve and support, folded (FD) and flat (FP).
class ZorUnFoldedAeroSides {
 public:
  virtual ~ZorUnFoldedAeroSides() = default;
  virtual ZorBody* GetBTL_FD() const = 0;
  virtual ZorBody* GetBTL_FP() const = 0;
  virtual ZorBody* GetSur_FD() const = 0;
  virtual ZorBody* GetSur_FP() const = 0;
};

// Figures of the unfolding that runs in this thread. It resets them and prints them in its report.
struct ZorUnFoldedAeroStatistics {
  int NbInitialPoints = 0;    // given to quintic samplers
  int NbQuinticPoints = 0;    // that they left
  double MaxGapPolyline = 0;  // between an interpolated curve and the polyline of its points
};
ZorBrindleTested ZorUnFoldedAeroStatistics& ZorGetUnFoldedAeroStatistics();
