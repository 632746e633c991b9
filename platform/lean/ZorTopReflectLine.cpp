/*
 * Finds the lines on a skin where it has a given slope towards a direction, and returns them as
 * wires. RunOperator cuts the skin at these isoclines, directs each line by the side that rises,
 * chains the lines and imports the wires with the face on which each edge lies. If there are no
 * lines, the result is null and no error is raised.
 */
#include "lean/ZorTopReflectLine.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRep_Builder.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Wire.hxx>

#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"
#include "lean/DraftSkins.h"
#include "lean/Isocline.h"
#include "round/NewCells.h"
#include "system/ZorNamedErrors.h"

namespace {

// In the sense that has the rising side on its left, seen from outside; that is the right one for normals that point inwards.
TopoDS_Edge Directed(const IsoclineCut::Line& iLine, const gp_Vec& iDirection) {
  const std::optional<WallBorder> middle = BorderAt(TopoDS::Edge(iLine.Edge.Oriented(TopAbs_FORWARD)), iLine.Face, 0.5);
  FaceSlope slope;
  if (!middle || !SlopeAt(BRepAdaptor_Surface(iLine.Face, false), middle->Params, iDirection, slope))
    throw DraftFailure{"a line has no side", iLine.Edge};
  // The gradient times a step to the inner side of the line tells whether the face rises there.
  // 0.2 keeps the edge forward; -0.2, and 0 as well, reverse it.
  const double rise = slope.Gradient * ParamStep(slope.U, slope.V, middle->Inward);
  return TopoDS::Edge(iLine.Edge.Oriented(rise > 0 ? TopAbs_FORWARD : TopAbs_REVERSED));
}

}  // namespace

int ZorTopReflectLine::RunOperator() {
  if (!_Skin || _Direction.Norm() == 0) ZorRaise(ZorErrors::TopOpInNull);
  ZorTopCheckType::IsBodyOneDimensionValid(_Skin, 2, 3, 0);
  ZorBody* result = nullptr;
  CallEngine("reflect line", [&] {
    const gp_Vec direction = ToEngine(_Direction).Normalized();
    const TopoDS_Shape& skin = ShapeOf(_Skin);
    std::vector<RimEdge> lines;
    try {
      // The cut takes the complement of the angle: 0 is passed as a right angle, 30 degrees as 60.
      for (const IsoclineCut::Line& line : CutAtIsoclines(skin, FacesIn(skin), direction, M_PI / 2 - _Angle).Lines)
        lines.push_back({Directed(line, direction), line.Face});
    } catch (const DraftFailure&) {
      ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllGeo);
    }
    if (lines.empty()) return;
    BRep_Builder make;
    TopoDS_Compound wires;
    make.MakeCompound(wires);
    std::vector<CellOrigin> origins;
    for (const RimChain& chain : ChainRim(lines)) {
      TopoDS_Wire wire;
      make.MakeWire(wire);
      for (const RimEdge& line : chain.Edges) {
        make.Add(wire, line.Edge);
        origins.push_back({line.Edge, {FindFaceOf(_Skin, line.Wall)}});
      }
      // An open chain must not be marked as closed, so the flag follows the chain.
      wire.Closed(chain.IsClosed);
      make.Add(wires, wire);
    }
    result = ImportNewCells(GetFactory(), wires, origins, GetJournal());
  });
  SetResult(result);
  return 0;
}

ZorTopReflectLine* ZorCreateTopReflectLine(ZorGeoFactory* iFactory, ZorBody* iSkin, const ZorMathVector& iDirection,
                                           double iAngle, ZorTopData* iTopData) {
  return iFactory && iSkin ? new ZorTopReflectLine(iFactory, iTopData, iSkin, iDirection, iAngle) : nullptr;
}
