/*
 * Turns engine bodies and single cells back into shapes, and finds the faces of a body by points
 * that lie within 1e-6 of them.
 */
#pragma once

#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepExtrema_DistShapeShape.hxx>

#include "engine/ZorEngineBridge.h"
#include "support/Solids.h"
#include "topology/ZorTopBuilder.h"

// As a body brings it: without closed faces.
inline TopoDS_Shape Divide(const TopoDS_Shape& iSolid) {
  const TestFactory factory = MakeFactory();
  return ZorGetShapeOfBody(ZorCreateBodyFromShape(factory.get(), iSolid));
}

inline TopoDS_Shape ShapeAlone(ZorCell* iCell) { return ZorGetShapeOfBody(ZorTopBuilder(iCell->GetFactory()).CreateBody(iCell)); }

// The faces that hold these points.
inline ZorListPtr<ZorFace> FacesAt(const ZorBody* iBody, const std::vector<gp_Pnt>& iPoints) {
  ZorListPtr<ZorFace> found;
  // The points make the outer loop, so the faces come in the order of the points, and a point on a
  // shared edge brings both faces.
  for (const gp_Pnt& point : iPoints)
    for (ZorFace* face : iBody->GetCells<ZorFace>())
      if (BRepExtrema_DistShapeShape(BRepBuilderAPI_MakeVertex(point).Vertex(), ShapeAlone(face)).Value() < 1e-6)
        found.Append(face);
  return found;
}
