// Rounds the upright edges of a solid: with one radius, or with one that grows from the lower end to the upper one.
//
//   example-round_some_edges [PART.stp [RADIUS [RADIUS_ABOVE [RESULT.stp]]]]
//
// Without a part it takes a block, whose edges get 3 mm below and 8 mm above.
#include <BRepPrimAPI_MakeBox.hxx>
#include <memory>

#include "ZorDynAdvancedFillet.h"
#include "ZorSession.h"
#include "topology/ZorDynMassProperties3D.h"

static bool IsUpright(const ZorEdge* iEdge) {
  const ZorMathVector way = iEdge->GetEndVertex()->GetMathPoint() - iEdge->GetStartVertex()->GetMathPoint();
  return std::abs(way.Z) > 0.999 * iEdge->GetLength();
}

int main(int iCount, char** iArguments) {
  return ZorRunSession([&](ZorSession& session) {
    ZorBody* const part = iCount > 1 ? session.Read(iArguments[1])
                                     : ZorCreateBodyFromShape(session.Factory(), BRepPrimAPI_MakeBox(60., 50., 40.).Shape());
    const double below = iCount > 2 ? std::atof(iArguments[2]) : 3;
    const double above = iCount > 3 ? std::atof(iArguments[3]) : iCount > 2 ? below : 8;

    ZorEdgeRadii radii;
    for (ZorEdge* edge : part->GetCells<ZorEdge>()) {
      if (!IsUpright(edge)) continue;
      ZorVertex *low = edge->GetStartVertex(), *high = edge->GetEndVertex();
      if (low->GetMathPoint().Z > high->GetMathPoint().Z) std::swap(low, high);
      if (below == above)
        radii.Add(ZorListPtrZorEdge(edge), below);
      else
        radii.Add(ZorListPtrZorEdge(edge), {{low, below}, {high, above}});
    }
    const std::unique_ptr<ZorDynAdvancedFillet> fillet(ZorCreateDynAdvancedFillet(session.Factory(), session.Data(), part));
    radii.AppendTo(*fillet);
    session.Run(*fillet);
    std::printf("Rounded with %g to %g mm: %.0f of %.0f mm3 stay.\n", below, above,
                ZorDynMassProperties3D(fillet->GetResult()).GetVolume(), ZorDynMassProperties3D(part).GetVolume());
    session.Write(fillet->GetResult(), iCount > 4 ? iArguments[4] : "round_some_edges.stp");
  });
}
