// Lays one side of a bent sheet flat, and writes its pattern into a STEP file.
//
//   example-lay_flat [PART.stp [RESULT.stp]]
//
// The side is that of the largest face, with all that go on smoothly from it. Flanges that meet at a corner are cut apart there,
// as nothing could lie flat else. Without a part it takes a sheet with a bend.
#include <BRepAlgoAPI_Cut.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <cmath>
#include <memory>

#include "ZorSession.h"
#include "ZorTopFrFShellUnfold.h"
#include "search/ZorTopPropagationFace.h"
#include "topology/ZorTopTools.h"

// An angle of 2 mm with legs of 60 and 40 mm, bent round 5 mm.
static TopoDS_Shape MakeSheet() {
  const TopoDS_Shape angle = BRepAlgoAPI_Cut(BRepPrimAPI_MakeBox(60., 100., 40.).Shape(),
                                             BRepPrimAPI_MakeBox(gp_Pnt(2, -1, 2), gp_Pnt(61, 101, 41)).Shape());
  BRepFilletAPI_MakeFillet bend(angle);
  for (TopExp_Explorer edge(angle, TopAbs_EDGE); edge.More(); edge.Next()) {
    const gp_Pnt first = BRep_Tool::Pnt(TopExp::FirstVertex(TopoDS::Edge(edge.Current()))),
                 last = BRep_Tool::Pnt(TopExp::LastVertex(TopoDS::Edge(edge.Current())));
    if (first.Distance(last) < 99) continue;
    const bool isInside = std::abs(first.X() - 2) + std::abs(first.Z() - 2) < 1e-6;
    if (isInside || first.X() + first.Z() < 1e-6) bend.Add(isInside ? 5 : 7, TopoDS::Edge(edge.Current()));
  }
  return bend.Shape();
}

// Edges between two faces of a skin that don't go on smoothly into each other.
static ZorListPtrZorEdge FindCorners(const ZorBody* iSkin) {
  ZorListPtrZorEdge corners;
  for (ZorEdge* edge : iSkin->GetCells<ZorEdge>()) {
    const ZorListPtrZorFace faces = ZorTopTools::GetBorderedFaces(edge, iSkin);
    ZorTopSharpness sharpness;
    if (faces.Size() == 2) TopologicalBasic::GetGlobalSharpness(nullptr, edge, faces[1], faces[2], sharpness, nullptr, nullptr);
    if (sharpness.Kind == 1) corners.Append(edge);
  }
  return corners;
}

int main(int iCount, char** iArguments) {
  return ZorRunSession([&](ZorSession& session) {
    ZorBody* const part = iCount > 1 ? session.Read(iArguments[1]) : ZorCreateBodyFromShape(session.Factory(), MakeSheet());
    const std::unique_ptr<ZorTopPropagationFace> side(
        ZorCreatePropagationFace(session.Factory(), session.Data(), part, ZorListPtrZorFace(ZorFindLargestFace(part))));
    session.Run(*side);

    ZorBody* const skin = side->GetResult(nullptr);
    const std::unique_ptr<ZorTopFrFShellUnfold> unfold(ZorCreateTopFrFShellUnfold(session.Factory(), session.Data(), skin));
    int diagnosis = 0;
    ZorListPtrZorEdge refused, missing;
    if (const ZorListPtrZorEdge corners = FindCorners(skin); corners.Size() > 0)
      unfold->SetEdgesToTear(corners, diagnosis, refused, missing);
    session.Run(*unfold);
    ZorBody* const flat = unfold->GetResult();
    double area = 0;
    for (const ZorFace* face : flat->GetCells<ZorFace>()) area += face->GetArea();
    std::printf("%d faces lie flat and cover %.1f mm2.\n", flat->GetCells<ZorFace>().Size(), area);
    session.Write(flat, iCount > 2 ? iArguments[2] : "lay_flat.stp");
  });
}
