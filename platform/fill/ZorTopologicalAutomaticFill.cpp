/*
 * Fills a ring of edges with one face that continues the supports where asked. RunOperator
 * flattens the boundaries into one list of sides for FillRing, keeps the deviations it reports,
 * refuses a face that misses the ring and writes the journal. SetContinuity has to come before the
 * run; the deviations are asked after it.
 */
#include "fill/ZorTopologicalAutomaticFill.h"

#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Vertex.hxx>

#include "fill/CreatedBody.h"
#include "fill/RingFill.h"
#include "fill/SupportSkin.h"
#include "system/ZorNamedErrors.h"

namespace {

constexpr double Aim = 0.1;  // of the deviations, in parts of the resolutions

// The end of the edge that became a corner.
ZorVertex* FindEnd(const ZorEdge* iEdge, const TopoDS_Vertex& iCorner) {
  const ZorMathPoint corner = FromEngine(BRep_Tool::Pnt(iCorner));
  const double toStart = (iEdge->GetStartVertex()->GetMathPoint() - corner).Norm();
  // Nearness decides, not the order of the ends, so the border may run against its edge. Equal
  // distances give the start vertex.
  return toStart <= (iEdge->GetEndVertex()->GetMathPoint() - corner).Norm() ? iEdge->GetStartVertex() : iEdge->GetEndVertex();
}

}  // namespace

ZorTopologicalAutomaticFill::ZorTopologicalAutomaticFill(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                         const ZorListPtr<ZorBody>& iBoundaries,
                                                         const ZorListPtr<ZorBody>& iSupports)
    : ZorTopOperator(iFactory, iTopData) {
  // The lists count from 1, the vector from 0. A boundary without an entry among the supports gets
  // null and is only held.
  for (int i = 1; i <= iBoundaries.Size(); i++) _Boundaries.push_back({iBoundaries[i], iSupports.GetOrNull(i)});
}

void ZorTopologicalAutomaticFill::SetContinuity(int iBoundary, int iContinuity) {
  if (iBoundary < 1 || iBoundary > static_cast<int>(_Boundaries.size())) ZorRaise(ZorErrors::TopOpInInvalidOperator);
  _Boundaries[static_cast<std::size_t>(iBoundary) - 1].Continuity = iContinuity;
}

int ZorTopologicalAutomaticFill::RunOperator() {
  CallEngine("filling a ring", [&] {
    std::vector<RingSide> sides;
    std::vector<ZorEdge*> edges;
    for (const Boundary& boundary : _Boundaries) {
      if (boundary.Wires->GetCells<ZorEdge>().Size() == 0) ZorRaise(ZorErrors::TopOpInInvalidDimension);
      const bool isSmooth = boundary.Support && boundary.Continuity > 0;
      for (ZorEdge* edge : boundary.Wires->GetCells<ZorEdge>()) {
        // An empty face stands for no support. Sides and edges must grow together, as
        // fill.Borders[i] is later credited to edges[i].
        sides.push_back({TopoDS::Edge(ShapeOf(edge)), isSmooth ? FindSupport(edge, boundary.Support) : TopoDS_Face()});
        edges.push_back(edge);
      }
    }
    const double resolution = GetFactory()->GetResolution();
    // The aim is ten times finer than the limit: with a resolution of 0.001 a gap of 0.0001 is
    // sought, but one up to 0.001 is accepted.
    const RingFill fill = FillRing(sides, {Aim * resolution, Aim * GetFactory()->GetResolution(1)});
    // Stored before the check, so that both can be asked after a refusal. Of the two only the gap
    // can refuse the face, not the angle.
    _Deviation = fill.Gap;
    _AngularDeviation = fill.Angle;
    if (fill.Face.IsNull() || fill.Gap > resolution) ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntAllGeo);

    std::vector<Creation> creations;
    for (std::size_t i = 0; i < edges.size(); i++) {
      creations.push_back({fill.Face, edges[i]});
      creations.push_back({fill.Borders[i], edges[i]});
      for (const TopoDS_Vertex& corner : {TopExp::FirstVertex(fill.Borders[i]), TopExp::LastVertex(fill.Borders[i])})
        creations.push_back({corner, FindEnd(edges[i], corner)});
    }
    SetResult(ImportCreated(GetFactory(), fill.Face, creations, GetJournal()));
  });
  return 0;
}

ZorTopologicalAutomaticFill* ZorCreateTopologicalAutomaticFill(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                               const ZorListPtr<ZorBody>& iBoundaries,
                                                               const ZorListPtr<ZorBody>& iSupports, int) {
  // Null is looked for among the boundaries only, as supports may have null entries.
  if (!iFactory || iBoundaries.Size() == 0 || std::ranges::find(iBoundaries, nullptr) != iBoundaries.end()) return nullptr;
  return new ZorTopologicalAutomaticFill(iFactory, iTopData, iBoundaries, iSupports);
}
