// Places points and lines on a solid, and writes all of it into a STEP file that any viewer opens.
//
//   example-place_on_a_solid [PART.stp [RESULT.stp]]
//
// Without a part it takes a drilled block with a rounded edge.
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRepPrimAPI_MakeCylinder.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <memory>

#include "ZorSession.h"
#include "ZorTopLineOperator.h"
#include "ZorTopPointOperator.h"
#include "topology/ZorTopBuilder.h"
#include "topology/ZorTopTools.h"

static TopoDS_Shape MakeDrilledBlock() {
  const TopoDS_Shape block = BRepPrimAPI_MakeBox(80., 50., 30.).Shape();
  BRepFilletAPI_MakeFillet rounding(block);
  rounding.Add(8, TopoDS::Edge(TopExp_Explorer(block, TopAbs_EDGE).Current()));
  return BRepAlgoAPI_Cut(rounding.Shape(), BRepPrimAPI_MakeCylinder(gp_Ax2(gp_Pnt(45, 25, 0), gp::DZ()), 9, 30).Shape()).Shape();
}

// Where the only edge of a wire starts and ends, in hundredths.
static void Print(const char* iWhat, const ZorBody* iLine) {
  const ZorEdge* const edge = iLine->GetCells<ZorEdge>()[1];
  const auto round = [](const ZorMathPoint& point) {
    const auto hundredths = [](double value) { return std::round(value * 100) / 100 + 0.0; };  // and no "-0.00"
    return ZorMathPoint(hundredths(point.X), hundredths(point.Y), hundredths(point.Z));
  };
  const ZorMathPoint from = round(edge->GetStartVertex()->GetMathPoint()), to = round(edge->GetEndVertex()->GetMathPoint());
  std::printf("%-27s (%8.2f %8.2f %8.2f)  to  (%8.2f %8.2f %8.2f)  %7.2f mm\n", iWhat, from.X, from.Y, from.Z, to.X, to.Y, to.Z,
              edge->GetLength());
}

static void PlaceOnSolid(ZorSession& ioSession, ZorBody* iSolid, const char* iResultFile) {
  ZorGeoFactory* const factory = ioSession.Factory();
  ZorTopData* const data = ioSession.Data();
  ZorTopBuilder builder(factory);

  const ZorListPtrZorEdge edges = iSolid->GetCells<ZorEdge>();
  const ZorListPtrZorFace faces = iSolid->GetCells<ZorFace>();
  std::printf("The part has %d faces, %d edges and %d vertices.\n", faces.Size(), edges.Size(), iSolid->GetCells(0).Size());
  if (ZorGetWarningOfBody(iSolid)) std::printf("It is not sound: what is made of it may be wrong.\n");

  // Half way along the edge that strays most from the straight way between its ends: a line tangent to it.
  const auto detour = [](const ZorEdge* edge) {
    return edge->GetLength() - edge->GetStartVertex()->GetMathPoint().DistanceTo(edge->GetEndVertex()->GetMathPoint());
  };
  ZorEdge* const curved = *std::max_element(
      edges.begin(), edges.end(), [&](const ZorEdge* one, const ZorEdge* other) { return detour(one) < detour(other); });
  const double length = curved->GetLength();
  ZorCrvParam middle;
  middle.SetParam(0.5, curved->GetLimits());
  const ZorMathPoint onEdge = curved->GetEdgeCurve()->Eval(middle).Point;
  ZorBody* const edgePoint = ZorCreateTopPointXYZ(factory, data, onEdge.X, onEdge.Y, onEdge.Z);
  ZorBody* const tangent = ZorCreateTopLineTangentToWire(factory, data, edgePoint, builder.CreateBody(curved), length);
  Print("Tangent to a curved edge", tangent);

  // Inside the largest face: a line normal to it. Normals of a solid's shell point into the matter, so negative lengths lead out.
  ZorFace* const largest = *std::max_element(
      faces.begin(), faces.end(), [](const ZorFace* one, const ZorFace* other) { return one->GetArea() < other->GetArea(); });
  short sign = 1;
  ZorTopTools::GetShell(iSolid, largest, &sign);
  ZorBody* const face = builder.CreateBody(largest, &sign);
  const ZorSurParam inside = largest->GetInsideParam();
  ZorBody* const facePoint = ZorCreateTopPointUV(factory, data, nullptr, face, inside.U, inside.V);
  const std::unique_ptr<ZorTopLineOperator> outwards(
      ZorCreateTopLineOperatorNormalToShell(factory, data, facePoint, face, length));
  outwards->SetStartLimit(-length);
  outwards->SetEndLimit(0);
  outwards->Run();
  ZorBody* const normal = outwards->GetResult();
  Print("Normal to the largest face", normal);

  ZorBody* const between = ZorCreateTopLineFromPoints(factory, data, edgePoint, facePoint);
  Print("Between the two points", between);

  ZorListPtrZorBody all;
  for (ZorBody* body : {iSolid, edgePoint, facePoint, tangent, normal, between}) all.Append(body);
  ioSession.Write(all, iResultFile);
}

int main(int iCount, char** iArguments) {
  return ZorRunSession([&](ZorSession& session) {
    ZorBody* const part =
        iCount > 1 ? session.Read(iArguments[1]) : ZorCreateBodyFromShape(session.Factory(), MakeDrilledBlock());
    PlaceOnSolid(session, part, iCount > 2 ? iArguments[2] : "place_on_a_solid.stp");
  });
}
