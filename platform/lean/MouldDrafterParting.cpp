/*
 * Measures how high points lie over the parting along the pull, and cuts the solid along the
 * parting and along isoclines, so that walls can be told from other faces piece by piece.
 * PrepareParting must run first if there is a parting: it loads the intersector and gathers the
 * risers that HeightOverParting reads, and IsAboveParting and RunsAlongFoot rest on those heights.
 * The cuts are made through CutOnce and end in Take, which puts the new solid in place and carries
 * the sets of faces over to it.
 */
#include "lean/MouldDrafter.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRepAlgoAPI_Section.hxx>
#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepExtrema_DistShapeShape.hxx>
#include <BRep_Builder.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "engine/EngineProgress.h"
#include "lean/DraftCells.h"
#include "lean/DraftedBody.h"
#include "lean/Isocline.h"
#include "lean/MouldSkin.h"
#include "lean/SoundSplitter.h"
#include "lean/WallRim.h"
#include "lean/WedgeBlock.h"

void MouldDrafter::PrepareParting() {
  _Way.MayOpenHoles = _Request.OpensHollows;
  _Parting = MakeWideParting(_Shape, _Request.Parting);
  _AtParting->Load(_Parting, 1e-6);
  BRep_Builder().MakeCompound(_Risers);
  // Faces of the parting that run along the pull are gathered apart, since a line along the pull
  // doesn't cross them at a single point. HeightOverParting finds them by distance instead.
  for (TopExp_Explorer face(_Parting, TopAbs_FACE); face.More(); face.Next())
    if (!AnyPlace(TopoDS::Face(face.Current()),
                  [this](const gp_Pnt&, const gp_Vec& iNormal) { return std::abs(iNormal * _Way.Pull) > LeastRise; }))
      BRep_Builder().Add(_Risers, face.Current());
  _Way.Floor = FindFloor(_Request);
}

// Shoots a line along the pull through the point. Parameters grow along the pull, so the sign is
// turned: a parting 3 below the point is met at -3 and gives a height of 3. A line that meets
// nothing gives 0, just like a point on the parting.
double MouldDrafter::HeightOverParting(const gp_Pnt& iPoint) const {
  _AtParting->Perform(gp_Lin(iPoint, _Request.Pull), -Far, Far);
  double height = 0;
  for (int hit = 1; _AtParting->IsDone() && hit <= _AtParting->NbPnt(); ++hit)
    if (const double here = -_AtParting->WParameter(hit); height == 0 || std::abs(here) < std::abs(height)) height = here;
  const auto isOnRiser = [&] {
    return _Risers.NbChildren() > 0 &&
           BRepExtrema_DistShapeShape(BRepBuilderAPI_MakeVertex(iPoint).Vertex(), _Risers).Value() < 1e-4;
  };
  // Beside a riser the line may meet only a distant part of the parting, say 5 away, although the
  // point touches the riser. Such a point counts as lying on the parting. The distance is measured
  // only if the height isn't near 0 already.
  return std::abs(height) > 1e-4 && isOnRiser() ? 0 : height;
}

bool MouldDrafter::IsAboveParting(const TopoDS_Face& iFace) const {
  if (_Parting.IsNull()) return true;
  // Both start at 0, so a face wholly below the parting keeps 0 as its highest and fails the test
  // at the end.
  double lowest = 0, highest = 0;
  const auto visit = [&](const gp_Pnt& iPoint) {
    const double height = HeightOverParting(iPoint);
    lowest = std::min(lowest, height);
    highest = std::max(highest, height);
  };
  VisitBorders(iFace, [&](const WallBorder& iBorder) { visit(iBorder.Point); });
  if (highest - lowest < 1e-4)  // half a ball may have all its borders on the parting
    AnyPlace(iFace, [&](const gp_Pnt& iPoint, const gp_Vec&) {
      visit(iPoint);
      return true;
    });
  // A small dip below is forgiven: with a highest of 5, a lowest of -0.3 passes, as 5 is more than
  // 3, but -0.6 fails, as 5 is less than 6.
  return highest > 1e-4 && highest > -10 * lowest;  // a face that couldn't be cut there isn't
}

void MouldDrafter::ImprintParting() {
  if (_Parting.IsNull()) return;
  Take(CutOnce({}, [this] { return CutAlongParting(); }));
}

// Tells whether a section line merely repeats what the face already has on the parting, so that
// cutting there would only add an edge next to an existing one.
bool MouldDrafter::RunsAlongFoot(const TopoDS_Edge& iLine, const TopoDS_Face& iFace) const {
  constexpr double near = 1e-4;
  const auto isOnParting = [this](const TopoDS_Edge& iEdge) {
    return std::ranges::all_of(PointsOn(iEdge), [&](const gp_Pnt& iPoint) { return std::abs(HeightOverParting(iPoint)) < near; });
  };
  const BRep_Builder make;
  TopoDS_Compound feet;
  make.MakeCompound(feet);
  bool isAllOn = true;
  VisitEdges(iFace, [&](const TopoDS_Edge& iEdge) {
    if (isOnParting(iEdge))
      make.Add(feet, iEdge);
    else
      isAllOn = false;
  });
  // If the whole outline of a plane face is on the parting, the face lies in it, and no line on it
  // divides anything above from anything below.
  if (isAllOn && BRepAdaptor_Surface(iFace, false).GetType() == GeomAbs_Plane) return true;
  return feet.NbChildren() > 0 && std::ranges::all_of(PointsOn(iLine), [&](const gp_Pnt& iPoint) {
           return BRepExtrema_DistShapeShape(BRepBuilderAPI_MakeVertex(iPoint).Vertex(), feet).Value() < near;
         });
}

IsoclineCut MouldDrafter::CutAlongParting() const {
  BRepAlgoAPI_Section section(_Shape, _Parting, false);
  section.ComputePCurveOn1(false);
  section.Approximation(true);
  section.Build(EngineProgress());
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(_Shape, TopAbs_EDGE, edges);
  std::vector<IsoclineCut::Line> lines;
  for (TopExp_Explorer edge(section.Shape(), TopAbs_EDGE); edge.More(); edge.Next()) {  // some lie on edges of the solid
    TopoDS_Shape face;
    // The face stays null if the section knows no ancestor in the solid. The line is then kept
    // without being tested against a foot.
    section.HasAncestorFaceOn1(edge.Current(), face);
    if (!edges.Contains(edge.Current()) && (face.IsNull() || !RunsAlongFoot(TopoDS::Edge(edge.Current()), TopoDS::Face(face))))
      lines.push_back({TopoDS::Edge(edge.Current()), {}});
  }
  return CutAlongLines(_Shape, lines);
}

void MouldDrafter::ImprintIsoclines() {
  ImprintIsoclines(_Request.Angle);
  // When material is taken away, the line at 0 also divides undercuts from places that only rise
  // too little.
  if (!_Request.IsAdding) ImprintIsoclines(0);
}

void MouldDrafter::ImprintIsoclines(double iAngle) {
  std::vector<TopoDS_Face> faces;
  std::vector<double> reasons{iAngle};
  int number = 0;
  FacesAlong solid(_Shape, _Request.Pull, *_FacesForLines);
  // The number goes up for faces that are passed over too, so a reason is the place of a face in
  // the solid and not in the list.
  for (TopExp_Explorer face(_Shape, TopAbs_FACE); face.More(); face.Next(), ++number)
    if (!_Leaning.Contains(face.Current()) && IsAboveParting(TopoDS::Face(face.Current())) &&
        HasOpenStrip(TopoDS::Face(face.Current()), std::sin(iAngle), solid)) {
      faces.push_back(TopoDS::Face(face.Current()));
      reasons.push_back(number);
    }
  Take(CutOnce(reasons, [&] { return CutAtIsoclines(_Shape, faces, _Way.Pull, iAngle); }));
}

// A cut is worthwhile only if the face lies on both sides of the limit and some border place that
// is too steep has nothing above it along the pull.
bool MouldDrafter::HasOpenStrip(const TopoDS_Face& iFace, double iLimit, FacesAlong& ioSolid) const {
  const auto isOpen = [&](const WallBorder& iBorder) {
    return !ioSolid.Meet(iBorder.Point.Translated((iBorder.Inward + iBorder.Normal + _Way.Pull) * Apart), 0, Far);
  };
  double least = 1, most = -1;
  bool isAnyOpen = false;
  for (TopExp_Explorer each(iFace, TopAbs_EDGE); each.More(); each.Next()) {
    const TopoDS_Edge& edge = TopoDS::Edge(each.Current());
    double before = 0, last = 0;  // above the limit
    for (const double ratio : {0.01, 0.25, 0.5, 0.75, 0.99}) {
      const auto border = BorderAt(edge, iFace, ratio);
      if (!border) continue;
      const double rise = border->Normal * _Way.Pull;
      least = std::min(least, rise);
      most = std::max(most, rise);
      isAnyOpen = isAnyOpen || (rise < _Way.Sine && isOpen(*border));
      // The limit was crossed between two samples, though neither was open. With a limit of 0.05,
      // rises of 0.01 at 0.25 and 0.12 at 0.5 differ in sign, so the crossing is halved down
      // between these ratios and tested itself.
      if (before * (rise - iLimit) < 0 && !isAnyOpen) {
        double low = last, high = ratio;
        std::optional<WallBorder> there = border;
        for (int halving = 0; halving < 20 && there; ++halving) {
          there = BorderAt(edge, iFace, (low + high) / 2);
          if (there) ((there->Normal * _Way.Pull - iLimit) * before > 0 ? low : high) = (low + high) / 2;
        }
        isAnyOpen = there && isOpen(*there);
      }
      before = rise - iLimit;
      last = ratio;
    }
  }
  const auto isAbove = [&](double iRise) { return iRise > iLimit + LeastRise; };
  if (!isAnyOpen || least >= iLimit - LeastRise) return false;
  if (isAbove(most)) return true;
  // Half a ball may have all its borders at the foot.
  return BRepAdaptor_Surface(iFace, false).GetType() != GeomAbs_Plane &&
         AnyPlace(iFace, [&](const gp_Pnt&, const gp_Vec& iNormal) { return isAbove(iNormal * _Way.Pull); });
}

// _AllWalls and _Later aren't carried over here as they are in Follow, so walls have to be
// collected after the imprints, as ChooseRims does.
void MouldDrafter::Take(const IsoclineCut& iCut) {
  _Shape = iCut.Shape;
  FollowImages(_Images, iCut.Images);
  _Kept = ImagesOf(_Kept, iCut.Images);
  _Wedged = ImagesOf(_Wedged, iCut.Images);
  _Leaning = ImagesOf(_Leaning, iCut.Images);  // they may lie beside the cuts
  _Waiting = ImagesOf(_Waiting, iCut.Images);
  _Rounds = ImagesOf(_Rounds, iCut.Images);
}
