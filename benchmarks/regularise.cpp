// Faces that can't be offset replaced by smoother ones: one of a part, then ever more of them in a comb of rounded ridges. The
// time for each face should not grow faster than the solid.
//
//   benchmark-regularise PART.stp...
#include <BRepAlgoAPI_Fuse.hxx>
#include <BRepFilletAPI_MakeFillet.hxx>
#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>

#include "Support.h"
#include "Trials.h"
#include "ZorRegul.h"
#include "engine/ZorEngineBridge.h"
#include "offset/ZorMaxOffset.h"
#include "topology/ZorTopTools.h"

namespace {

// Faces that bend too much to move that far into the matter.
ZorListPtrZorFace FindTightFaces(const ZorBody* iBody, double iOffset) {
  ZorListPtrZorFace tight;
  for (ZorFace* face : iBody->GetCells<ZorFace>()) {
    short inShell = 1, onSurface = 1;
    ZorTopTools::GetShell(iBody, face, &inShell);
    ZorSurface* const surface = face->GetSurface(&onSurface);
    ZorMaxOffset search(iBody->GetFactory(), nullptr, surface, *face->GetLimits());
    search.Run();
    // Both signs start at 1 and may be changed by the calls above. Their product takes the offset
    // from the side of the solid to that of the surface: with inShell -1 and onSurface 1, an
    // offset of 5 is checked as -5.
    if (!search.CheckOffset(inShell * onSurface * iOffset)) tight.Append(face);
  }
  return tight;
}

bool Regularise(ZorBody* iBody, const ZorListPtrZorFace& iFaces, double iOffset, double& oTime) {
  ZorTopData data(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration));
  ZorRegul regularisation(&data, iBody);
  regularisation.SetOffsetValue(iOffset);
  // All faces are named before the one run, which then deals with them together.
  for (ZorFace* face : iFaces) regularisation.SetProblemFace(face, 1);
  bool isDone = false;
  // The exception is caught inside the timed call, so oTime is set for a failure too, and isDone
  // stays false. GetResult is asked for only after Run has returned 0.
  oTime = TimeOf(1, [&] {
    try {
      isDone = regularisation.Run() == 0 && regularisation.GetResult();
    } catch (ZorXHContext&) {
    }
  });
  return isDone;
}

void Measure(const char* iName, const TopoDS_Shape& iPart) {
  ZorGeoFactory* const factory = ZorCreateQelContainer();
  ZorBody* const body = ZorCreateBodyFromShape(factory, iPart);
  constexpr int mostTried = 20;
  const ZorMathBox box = body->GetBoundingBox();
  const double offset = 0.01 * (box.GetHigh() - box.GetLow()).Norm();
  const ZorListPtrZorFace tight = FindTightFaces(body, offset);
  Score score;
  // At most 20 faces: 19 are all tried, 100 give a step of 6 and so 17 faces. Each try names a
  // single face.
  for (int i = 1; i <= tight.Size(); i += 1 + tight.Size() / mostTried)
    Try(score, [&](double& oTime) { return Regularise(body, tight[i], offset, oTime); });
  std::printf("%s, %d faces, %d of them too tight for %.1f mm\n", iName, body->GetCells<ZorFace>().Size(), tight.Size(), offset);
  score.Print("single faces regularised");
  ZorCloseQelContainer(factory);
}

// Ridges on a plate, one of the upper edges of each rounded.
TopoDS_Shape MakeComb(int iRidges) {
  TopoDS_Shape comb = BRepPrimAPI_MakeBox(gp_Pnt(0, 0, 0), gp_Pnt(40 * iRidges, 50, 20)).Shape();
  // Each ridge is 20 wide on its own 40 of the plate: the second reaches from x 50 to 70 and from
  // z 20 to 50.
  for (int i = 0; i < iRidges; i++)
    comb = BRepAlgoAPI_Fuse(comb, BRepPrimAPI_MakeBox(gp_Pnt(40 * i + 10, 0, 20), gp_Pnt(40 * i + 30, 50, 50)).Shape()).Shape();
  BRepFilletAPI_MakeFillet rounding(comb);
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(comb, TopAbs_EDGE, edges);
  for (int i = 1; i <= edges.Extent(); i++) {
    const TopoDS_Edge& edge = TopoDS::Edge(edges(i));
    const gp_Pnt start = BRep_Tool::Pnt(TopExp::FirstVertex(edge)), end = BRep_Tool::Pnt(TopExp::LastVertex(edge));
    // An edge on top, at z 50, and along y. Of the two on each ridge, the one at x 10, 50, 90
    // leaves a remainder of 10 and is rounded; the one at 30, 70, 110 leaves 30 and stays sharp.
    if (start.Z() > 49 && end.Z() > 49 && start.X() == end.X() && std::fmod(start.X(), 40) < 15) rounding.Add(3, edge);
  }
  return rounding.Shape();
}

}  // namespace

int main(int iCount, char** iFiles) {
  for (const int ridges : {1, 4, 16}) {
    ZorGeoFactory* const factory = ZorCreateQelContainer();
    ZorBody* const comb = ZorCreateBodyFromShape(factory, MakeComb(ridges));
    // The fillets have a radius of 3, so an offset of 5 towards their axis would shrink them past
    // nothing, while a flat face has no radius to use up.
    const ZorListPtrZorFace fillets = FindTightFaces(comb, 5);
    double time = 0;
    const bool isDone = Regularise(comb, fillets, 5, time);
    std::printf("%d fillets of a comb: %s, %.0f ms each\n", fillets.Size(), isDone ? "right" : "wrong", time / fillets.Size());
    ZorCloseQelContainer(factory);
  }
  return MeasureFiles(iCount, iFiles, Measure);
}
