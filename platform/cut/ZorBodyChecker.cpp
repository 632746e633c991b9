/*
 * Checks bodies for faces that cross, bend too sharply or are twisted, and edges for the places
 * where they meet. Crossing faces are left to the modeling engine, which works on a copy whose
 * findings are then traced back to the body's own faces. Bending and twisting are judged from
 * samples on a regular grid over each face, leaving out the places outside its borders. The
 * checkers keep their findings as members until the next run.
 */
#include "cut/ZorBodyChecker.h"

#include <BOPAlgo_CheckerSI.hxx>
#include <BOPDS_DS.hxx>
#include <BRepBuilderAPI_Copy.hxx>
#include <algorithm>
#include <cmath>

#include "build/ZorBodyOfCells.h"
#include "cut/ZorHybIntersect.h"
#include "engine/EngineProgress.h"
#include "engine/ZorEngineAccess.h"
#include "geometry/ZorLocalAnalysis2D.h"
#include "search/ZorFacePosition.h"
#include "topology/ZorBodyTable.h"

namespace {

constexpr int Grid = 16;  // samples of a face each way

// Places of the face's box in its parameter plane that lie in the face.
template <class Visit>
void VisitInside(const ZorFace* iFace, const Visit& iVisit) {
  // Both ends are included, so 16 steps give 17 by 17 places.
  for (int u = 0; u <= Grid; u++)
    for (int v = 0; v <= Grid; v++) {
      const ZorSurParam param = iFace->GetLimits()->GetParam(static_cast<double>(u) / Grid, static_cast<double>(v) / Grid);
      if (ZorFindPosition(iFace, param).Side != 1) iVisit(param);
    }
}

// True if the radius of curvature is smaller than iRadius at some sample. For iRadius 5 and a
// curvature of 0.25, which is a radius of 4, the product is 1.25 and the face bends too sharply; a
// radius of exactly 5 gives 1 and passes. Places without a known curvature do not count.
bool BendsSharper(const ZorFace* iFace, double iRadius) {
  bool isSharper = false;
  VisitInside(iFace, [&](const ZorSurParam& param) {
    double low = 0, high = 0;
    const bool isKnown = ZorLocalAnalysis2D(iFace->GetSurface(), param).GetCurvatures(low, high) != 0;
    isSharper = isSharper || (isKnown && std::max(std::abs(low), std::abs(high)) * iRadius > 1);
  });
  return isSharper;
}

// Pairs of faces that meet elsewhere than in their common cells.
ZorListPtr<ZorFace> FindCrossingFaces(const ZorBody* iBody) {
  ZorListPtr<ZorFace> faces;
  CallEngine("self-intersection", [&] {
    // The copy has its own topology but shares the geometry, as the two flags are false. Its faces
    // are therefore other objects, and the link back goes through ModifiedShape.
    BRepBuilderAPI_Copy copy(ShapeOf(iBody), false, false);
    BOPAlgo_CheckerSI checker;
    TopTools_ListOfShape arguments;
    arguments.Append(copy.Shape());
    checker.SetArguments(arguments);
    checker.SetNonDestructive(true);
    checker.Perform(EngineProgress());
    const BOPDS_DS& found = checker.DS();
    std::vector<TopoDS_Shape> crossing;
    for (BOPDS_MapIteratorOfMapOfPair pair(found.Interferences()); pair.More(); pair.Next()) {
      int first = 0, second = 0;
      pair.Value().Indices(first, second);
      // A pair may also consist of an edge and a face, and then only the face is noted.
      for (const int place : {first, second})
        if (found.Shape(place).ShapeType() == TopAbs_FACE) crossing.push_back(found.Shape(place));
    }
    // Walking over the body's faces, not over the pairs, lists a face once even if it crosses
    // several others.
    for (ZorFace* face : iBody->GetCells<ZorFace>()) {
      const TopoDS_Shape image = copy.ModifiedShape(ShapeOf(face));
      if (std::ranges::any_of(crossing, [&](const TopoDS_Shape& shape) { return shape.IsSame(image); })) faces.Append(face);
    }
  });
  return faces;
}

}  // namespace

ZorBodyChecker* ZorBodyChecker::Create(ZorGeoFactory* iFactory, ZorTopData*, ZorBody* iBody) {
  return iFactory && iBody ? new ZorBodyChecker2(iBody) : nullptr;
}
// Counterpart of Create, which hands out an object made with new. The caller's pointer is cleared,
// and null is accepted.
void ZorBodyChecker::Remove(ZorBodyChecker*& ioChecker) {
  delete ioChecker;
  ioChecker = nullptr;
}

// Knows rules 2 and 31 and raises on others. Each rule that finds faces adds one problem with all
// of them; the result is 1 if there is a problem, else 0.
int ZorBodyChecker::Run() {
  _Problems.clear();
  for (const int rule : _Rules) {
    ZorListPtr<ZorFace> faces;
    if (rule == 31)
      faces = FindCrossingFaces(_Body);
    else if (rule != 2)
      ZorRaiseNotImplemented("ZorBodyChecker with another rule");
    for (ZorFace* face : _Body->GetCells<ZorFace>())
      if (rule == 2 && BendsSharper(face, _Radius)) faces.Append(face);
    if (faces.Size() > 0) _Problems.push_back({rule == 2 ? "Faces bend too sharply" : "Faces cross each other", faces});
  }
  return _Problems.empty() ? 0 : 1;
}

// Problems are counted from 1. For 0 the index wraps round to a huge value, so at() throws just as
// it does past the end.
const char* ZorBodyChecker::GetText(int iProblem) const { return _Problems.at(static_cast<std::size_t>(iProblem) - 1).Text; }

ZorListPtr<ZorFace> ZorBodyChecker::GetInvalidFaces() const {
  ZorListPtr<ZorFace> faces;
  for (const Problem& problem : _Problems) faces.Append(problem.Faces);
  // One face may break both rules.
  faces.RemoveDuplicates();
  return faces;
}

// The return value is 0 whatever is found; the verdict is in _IsGood.
int ZorChecker::Run() {
  _IsGood = FindCrossingFaces(_Body).Size() == 0;
  return 0;
}
ZorChecker* ZorCreateBodyChecker(ZorGeoFactory* iFactory, ZorTopData*, ZorBody* iBody, const ZorListPtr<ZorCell>*) {
  return iFactory && iBody ? new ZorChecker(iBody) : nullptr;
}

int ZorWireIntersectionChecker::Run() {
  _Intersections.clear();
  const double resolution = _Factory->GetResolution();
  const ZorListPtr<ZorEdge> edges = _Edges->GetCells<ZorEdge>();
  const auto isEnd = [&](const ZorEdge* edge, const ZorMathPoint& point) {
    return edge->GetStartVertex()->GetMathPoint().DistanceTo(point) <= 2 * resolution ||
           edge->GetEndVertex()->GetMathPoint().DistanceTo(point) <= 2 * resolution;
  };
  // Lists count from 1, and starting behind the first edge takes each pair once.
  for (int first = 1; first <= edges.Size(); first++)
    for (int second = first + 1; second <= edges.Size(); second++) {
      // Spares the costly intersection for edges whose boxes are apart by more than the
      // resolution.
      if (!edges[first]->GetBoundingBox().IsIntersecting(edges[second]->GetBoundingBox(), resolution)) continue;
      const ZorTemporary<ZorBody> bodies[] = {ZorTemporary<ZorBody>(CreateBodyMonoWireMonoEdge(edges[first], _Factory)),
                                              ZorTemporary<ZorBody>(CreateBodyMonoWireMonoEdge(edges[second], _Factory))};
      ZorHybIntersect intersection(_Factory, nullptr, bodies[0].get(), bodies[1].get());
      intersection.Run();
      const ZorTemporary<ZorBody> common(intersection.GetResult());
      if (!common) continue;
      for (const ZorDomain* domain : common->GetDomains(0, 1)) {
        // Kind 2 is for anything but a single vertex. A vertex gives 5 if it is an end of both
        // edges, and 1 otherwise, so an end that touches the middle of the other edge also gives
        // 1.
        int kind = 2;
        if (const auto* const vertex = dynamic_cast<const ZorVertex*>(domain->GetCell(1)))
          kind = isEnd(edges[first], vertex->GetMathPoint()) && isEnd(edges[second], vertex->GetMathPoint()) ? 5 : 1;
        _Intersections.push_back({kind, edges[first], edges[second]});
      }
    }
  return 0;
}
ZorWireIntersectionChecker* ZorCreateWireIntersectionChecker(ZorGeoFactory* iFactory, ZorTopData*, ZorBody* iEdges) {
  return iFactory && iEdges ? new ZorWireIntersectionChecker(iFactory, iEdges) : nullptr;
}

bool IsTwistedFace(const ZorFace* iFace, int, ZorSoftwareConfiguration*) {
  if (!iFace || iFace->GetSurface()->IsATypeOf(ZorType::Quadric) || iFace->GetSurface()->GetTypeCode() == ZorType::Plane)
    return false;
  // Along a line of one parameter the derivative by the other one keeps its way, unless the lines cross there. It may be almost
  // nothing just in between.
  for (const bool isAlongU : {true, false})
    for (int line = 0; line <= Grid; line++) {
      std::vector<ZorMathVector> ways;
      for (int step = 0; step <= Grid; step++) {
        const double across = static_cast<double>(line) / Grid, along = static_cast<double>(step) / Grid;
        const ZorSurParam param = iFace->GetLimits()->GetParam(isAlongU ? along : across, isAlongU ? across : along);
        if (ZorFindPosition(iFace, param).Side == 1) {
          // Vectors from before a gap must not be compared with those behind it, so the row starts
          // anew.
          ways.clear();
          continue;
        }
        ZorSurEvalLocal place;
        iFace->GetSurface()->Eval(param, ZorSurEvalCommand::First, place);
        ways.push_back(isAlongU ? place.V : place.U);
        const ZorMathVector& last = ways.back();
        // Looking two steps back catches a turn through almost nothing. For the vectors V, 0, -V
        // neither neighbouring pair passes the test, but the third against the first does.
        for (std::size_t back = 1; back <= 2 && back < ways.size(); back++) {
          const ZorMathVector& before = ways[ways.size() - 1 - back];
          // True for an angle of more than 120 degrees, whose cosine is below -0.5. With a zero
          // vector both sides are 0 and the test fails.
          if (last * before < -0.5 * last.Norm() * before.Norm()) return true;
        }
      }
    }
  return false;
}

bool CheckTwistedSkin(const ZorShell* iSkin, ZorSoftwareConfiguration* iConfiguration, ZorListPtr<ZorFace>* oTwisted) {
  ZorListPtr<ZorFace> twisted;
  if (iSkin)
    for (ZorFace* face : iSkin->GetCells<ZorFace>())
      if (IsTwistedFace(face, 1, iConfiguration)) twisted.Append(face);
  // The caller's list is replaced, not extended, and becomes empty for a null skin. It may be null
  // if only the answer matters.
  if (oTwisted) *oTwisted = twisted;
  return twisted.Size() > 0;
}
