/*
 * Sews the strips of the clusters into the solid and keeps the result only if its new faces are
 * valid and its volume changed as expected. A sound result replaces the solid, after radii,
 * refused edges and links have been carried over to the images of their cells. Otherwise the boxes
 * of the bad cells decide how the clusters are split for further attempts, down to a single
 * cluster, which may lose a chain. These attempts build on each other: a later one starts from the
 * solid that an earlier one has left.
 */
#include <BRepBndLib.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepCheck_ListIteratorOfListOfStatus.hxx>
#include <BRepCheck_Result.hxx>
#include <BRepClass_FaceClassifier.hxx>
#include <BRepGProp_Domain.hxx>
#include <BRepGProp_Face.hxx>
#include <BRepGProp_Vinert.hxx>
#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopoDS_Compound.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Wire.hxx>
#include <algorithm>
#include <cmath>

#include "engine/ZorEngineAccess.h"
#include "fillet/SolidRounderRun.h"

namespace {

// The compound shares the cells of the given shapes instead of copying them.
TopoDS_Compound Gather(const std::vector<TopoDS_Shape>& iShapes) {
  BRep_Builder make;
  TopoDS_Compound all;
  make.MakeCompound(all);
  for (const TopoDS_Shape& shape : iShapes) make.Add(all, shape);
  return all;
}

// The faces of one solid that the other doesn't have.
std::vector<TopoDS_Shape> FacesOnlyIn(const TopoDS_Shape& iSolid, const TopoDS_Shape& iOther) {
  // Compares by shared geometry and location, not by orientation: a face that is merely turned
  // round counts as present in both.
  TopTools_IndexedMapOfShape others;
  TopExp::MapShapes(iOther, TopAbs_FACE, others);
  std::vector<TopoDS_Shape> faces;
  for (TopExp_Explorer face(iSolid, TopAbs_FACE); face.More(); face.Next())
    if (!others.Contains(face.Current())) faces.push_back(face.Current());
  return faces;
}

// Only the faces that differ are measured.
double VolumeChange(const std::vector<TopoDS_Shape>& iGone, const std::vector<TopoDS_Shape>& iNew, double iPrecision) {
  if (iNew.empty()) return 0;
  Bnd_Box box;
  BRepBndLib::Add(Gather(iNew), box, false);
  // Each face contributes the volume between itself and this point. Faces common to both solids
  // would cancel out, which holds only if old and new faces are measured from the same point. A
  // point close by also keeps the numbers small.
  const gp_Pnt centre((box.CornerMin().XYZ() + box.CornerMax().XYZ()) / 2);
  const auto volumeUnder = [&](const std::vector<TopoDS_Shape>& iFaces) {
    double volume = 0;
    for (const TopoDS_Shape& face : iFaces) {
      BRepGProp_Face integrand(TopoDS::Face(face.Oriented(TopAbs_FORWARD)));
      BRepGProp_Domain domain(TopoDS::Face(face.Oriented(TopAbs_FORWARD)));
      // The face is measured as if forward, so its orientation enters just once, here.
      const double sign = face.Orientation() == TopAbs_REVERSED ? -1 : 1;
      volume += sign * (iPrecision > 0 ? BRepGProp_Vinert(integrand, domain, centre, iPrecision).Mass()
                                       : BRepGProp_Vinert(integrand, domain, centre).Mass());
    }
    return volume;
  };
  // If the old faces give 10 and the new ones 9.6, the change is -0.4: matter was taken away.
  return volumeUnder(iNew) - volumeUnder(iGone);
}

// An edge in space against its curve on the face, with one parameter.
class GapMeter {
 public:
  GapMeter(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace, const BRepAdaptor_Surface& iSurface)
      : _Surface(iSurface),
        _Curve(BRep_Tool::Curve(iEdge, _From, _To)),
        _Flat(BRep_Tool::CurveOnSurface(iEdge, iFace, _FlatFrom, _FlatTo)) {}
  // Must be asked first, since the methods below use both curves without a test. A degenerate
  // edge, for example, has no curve in space.
  bool HasBoth() const { return !_Curve.IsNull() && !_Flat.IsNull(); }
  gp_Pnt InSpace(double iShare) const { return _Curve->Value(_From + (_To - _From) * iShare); }
  // The share runs from 0 to 1 over the range of each curve, so the ranges may differ, but equal
  // shares must mean the same place.
  gp_Pnt OnFace(double iShare) const {
    const gp_Pnt2d place = _Flat->Value(_FlatFrom + (_FlatTo - _FlatFrom) * iShare);
    return _Surface.Value(place.X(), place.Y());
  }
  // Takes one sample more than intervals, so that both ends are included. A largest distance of
  // 0.01 is returned as 0.013.
  double Measure(int iSamples) const {
    double gap = 0;
    for (int j = 0; j <= iSamples; ++j) gap = std::max(gap, OnFace(double(j) / iSamples).Distance(InSpace(double(j) / iSamples)));
    return 1.3 * gap;  // there may be more between the samples
  }

 private:
  // Only a reference: the surface has to outlive the meter.
  const BRepAdaptor_Surface& _Surface;
  // Filled while the curves below are initialised. Initial values given to them after the curves
  // would overwrite the ranges.
  double _From, _To, _FlatFrom, _FlatTo;
  Handle(Geom_Curve) _Curve;
  Handle(Geom2d_Curve) _Flat;
};

// The fine sampling costs over thirty times as much, so it is kept for faces that failed the
// check.
constexpr int FewSamples = 30, ManySamples = 1000;

double LargestGap(const std::vector<TopoDS_Shape>& iFaces) {
  double largest = 0;
  for (const TopoDS_Shape& face : iFaces) {
    const BRepAdaptor_Surface surface(TopoDS::Face(face), false);
    for (TopExp_Explorer edges(face, TopAbs_EDGE); edges.More(); edges.Next())
      if (const GapMeter gap(TopoDS::Edge(edges.Current()), TopoDS::Face(face), surface); gap.HasBoth())
        largest = std::max(largest, gap.Measure(FewSamples));
  }
  return largest;
}

// New edges and vertices get the tolerance that their faces need, as long as it stays small.
void CoverGaps(const std::vector<TopoDS_Shape>& iNewFaces, const TopoDS_Shape& iOld, double iMost, int iSamples) {
  // The new faces share these cells with the old solid. They stay untouched, because that solid is
  // needed unchanged if the result is refused.
  TopTools_IndexedMapOfShape old;
  TopExp::MapShapes(iOld, TopAbs_EDGE, old);
  TopExp::MapShapes(iOld, TopAbs_VERTEX, old);
  BRep_Builder make;
  for (const TopoDS_Shape& face : iNewFaces) {
    const BRepAdaptor_Surface surface(TopoDS::Face(face), false);
    for (TopExp_Explorer edges(face, TopAbs_EDGE); edges.More(); edges.Next()) {
      const TopoDS_Edge& edge = TopoDS::Edge(edges.Current());
      const GapMeter meter(edge, TopoDS::Face(face), surface);
      if (!meter.HasBoth()) continue;
      // A gap of iMost or more is not covered, so a wide tolerance can't hide a bad fit from the
      // check that follows.
      if (const double gap = meter.Measure(iSamples); gap > BRep_Tool::Tolerance(edge) && gap < iMost && !old.Contains(edge))
        make.UpdateEdge(edge, gap);
      TopoDS_Vertex ends[2];
      TopExp::Vertices(edge, ends[0], ends[1]);
      for (int end = 0; end < 2; ++end) {
        if (ends[end].IsNull() || old.Contains(ends[end])) continue;
        const gp_Pnt point = BRep_Tool::Pnt(ends[end]);
        // The number of the end serves as the share: 0 is the start of both curves, 1 their end.
        const double away = std::max(point.Distance(meter.InSpace(end)), point.Distance(meter.OnFace(end)));
        // A vertex needs at least the tolerance of its edges, so the edge has to be updated
        // before. With iMost 0.02, a vertex 0.03 away gets 0.033, still below the limit of 0.04.
        const double need = std::max(1.1 * away, BRep_Tool::Tolerance(edge));
        if (need > BRep_Tool::Tolerance(ends[end]) && need < 2 * iMost) make.UpdateVertex(ends[end], need);
      }
    }
  }
}

// The face without the holes that have old edges alone. The check of a face with many takes the square of their number.
TopoDS_Shape WithoutOldHoles(const TopoDS_Shape& iFace, const TopTools_IndexedMapOfShape& iOldEdges,
                             std::vector<TopoDS_Shape>& ioHoles) {
  constexpr int fewWires = 4;
  if (iFace.NbChildren() <= fewWires) return iFace;
  const TopoDS_Wire outer = BRepTools::OuterWire(TopoDS::Face(iFace));
  // Wires are read from the forward face so that they keep their own orientation; that of the face
  // is put back at the end.
  const TopoDS_Shape forward = iFace.Oriented(TopAbs_FORWARD);
  TopoDS_Shape reduced = forward.EmptyCopied();
  for (TopoDS_Iterator wire(forward); wire.More(); wire.Next()) {
    // The outer wire stays even if all its edges are old, as the face would have no outline
    // without it.
    bool isNew = wire.Value().IsSame(outer);
    for (TopoDS_Iterator edge(wire.Value()); edge.More() && !isNew; edge.Next()) isNew = !iOldEdges.Contains(edge.Value());
    if (isNew)
      BRep_Builder().Add(reduced, wire.Value());
    else
      ioHoles.push_back(wire.Value());
  }
  return reduced.Oriented(iFace.Orientation());
}

// A hole's first edge leads through the face, not beside it.
bool IsHoleInside(const TopoDS_Shape& iHole, const TopoDS_Face& iFace) {
  const TopoDS_Edge edge = TopoDS::Edge(TopoDS_Iterator(iHole).Value());
  double from, to;
  // The reduced face keeps the surface, so the curve is still found although the edge is no longer
  // in that face. One point, the middle of this edge, stands for the whole hole, and an edge
  // without a curve counts as inside.
  const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(edge, iFace, from, to);
  return curve.IsNull() ||
         BRepClass_FaceClassifier(iFace, curve->Value((from + to) / 2), Precision::Confusion()).State() != TopAbs_OUT;
}

// The cells of these faces that are not valid.
std::vector<TopoDS_Shape> FindInvalid(const std::vector<TopoDS_Shape>& iFaces, const TopoDS_Shape& iOld) {
  TopTools_IndexedMapOfShape oldEdges;
  TopExp::MapShapes(iOld, TopAbs_EDGE, oldEdges);
  std::vector<TopoDS_Shape> reduced, invalid;
  for (const TopoDS_Shape& face : iFaces) {
    std::vector<TopoDS_Shape> holes;
    // Holes that are left out skip the full check and are only tested for their place. A face
    // reported as invalid may thus be a reduced copy, but its edges are still those of the real
    // face.
    reduced.push_back(WithoutOldHoles(face, oldEdges, holes));
    for (const TopoDS_Shape& hole : holes)
      if (!IsHoleInside(hole, TopoDS::Face(reduced.back()))) invalid.push_back(hole);
  }
  const TopoDS_Compound all = Gather(reduced);
  const BRepCheck_Analyzer check(all);
  if (check.IsValid()) return invalid;
  TopTools_IndexedMapOfShape cells;
  TopExp::MapShapes(all, cells);
  const auto isBad = [](const BRepCheck_ListOfStatus& iStates) {
    return std::any_of(iStates.begin(), iStates.end(), [](BRepCheck_Status iStatus) { return iStatus != BRepCheck_NoError; });
  };
  for (int i = 1; i <= cells.Extent(); ++i) {
    // The kinds before a face, such as the compound itself, are skipped: they would blame
    // everything at once.
    if (cells(i).ShapeType() < TopAbs_FACE || check.Result(cells(i)).IsNull()) continue;
    const Handle(BRepCheck_Result) result = check.Result(cells(i));
    bool isInvalid = isBad(result->Status());
    // A cell can be right by itself and wrong within another, such as an edge that strays from the
    // surface of its face.
    for (result->InitContextIterator(); result->MoreShapeInContext() && !isInvalid; result->NextShapeInContext())
      isInvalid = isBad(result->StatusOnShape());
    if (isInvalid) invalid.push_back(cells(i));
  }
  return invalid;
}

// No faces give a void box, which lies out of every other, so an empty list is not hit by a bad
// place.
Bnd_Box BoxOf(const std::vector<TopoDS_Face>& iFaces) {
  Bnd_Box box;
  for (const TopoDS_Face& face : iFaces) BRepBndLib::Add(face, box);
  return box;
}

}  // namespace

// All clusters at once; where that fails those away from the bad cells first, then halves. Of a single cluster the strip that the
// trouble lies at stays sharp, the others try again in the next round.
void SolidRounderRun::Sew(const std::vector<Cluster>& iClusters) {
  // Ends the recursion below for an empty share of the clusters.
  if (iClusters.empty()) return;
  std::vector<TopoDS_Shape> faces;
  TrimSewOptions options;
  double smallest = 1e300;
  for (const Cluster& cluster : iClusters) {
    faces.insert(faces.end(), cluster.Faces.begin(), cluster.Faces.end());
    options.Curves.insert(options.Curves.end(), cluster.Curves.begin(), cluster.Curves.end());
    for (const int chain : cluster.Chains) smallest = std::min(smallest, _Chains[chain].Radius);
  }
  TrimSewResult result;
  std::vector<Bnd_Box> badPlaces;
  bool isSound = false;
  try {
    // The smallest radius sets the tolerance for all strips: with radii 5 and 8 it is 0.01.
    result = TrimAndSew(_Solid, Gather(faces), 2e-3 * smallest, options);
    // If the sewing throws, or only the volume is wrong, there are no bad places. Then no cluster
    // is blamed and halving has to find the culprit.
    isSound = IsSound(result, iClusters, badPlaces);
  } catch (const Standard_Failure&) {  // as if refused
  }
  if (isSound) return Accept(result, iClusters);
  const auto isHit = [&](const std::vector<TopoDS_Face>& iFaces) {
    const Bnd_Box box = BoxOf(iFaces);
    return std::ranges::any_of(badPlaces, [&](const Bnd_Box& iPlace) { return !box.IsOut(iPlace); });
  };
  if (iClusters.size() > 1) {
    constexpr std::size_t mostBlamed = 5;
    std::vector<Cluster> good, blamed;
    for (const Cluster& cluster : iClusters) (isHit(cluster.Faces) ? blamed : good).push_back(cluster);
    // Of ten clusters with two blamed, eight are sewn together and then the two one by one. With
    // all or none blamed the division would bring nothing, and with five or more blamed single
    // attempts would be many, so these cases are halved. Each call gets fewer clusters than this
    // one, so it comes to an end.
    if (!blamed.empty() && !good.empty() && blamed.size() < mostBlamed) {
      Sew(good);
      for (const Cluster& cluster : blamed) Sew({cluster});
      return;
    }
    const auto middle = iClusters.begin() + std::ptrdiff_t(iClusters.size() / 2);
    Sew({iClusters.begin(), middle});
    Sew({middle, iClusters.end()});
    return;
  }
  // The others have changed the solid since the ball rolled: it may fit in the next round.
  if (_IsChanged) return;
  // Picks the shortest chain among those at a bad place, or among all if no place is known. If
  // there are bad places but none meets a chain, it stays -1 and the whole cluster is refused.
  int worst = -1;
  double shortest = 1e300;
  for (const int chain : iClusters[0].Chains)
    if (const double length = LengthOf(_Chains[chain]);
        length < shortest && (badPlaces.empty() || isHit(_Chains[chain].Cells.Faces))) {
      shortest = length;
      worst = chain;
    }
  for (const int chain : iClusters[0].Chains)
    if (worst < 0 || chain == worst) Refuse(_Chains[chain]);
}

// A closed, valid solid whose volume changed about as the rounded edges let expect.
bool SolidRounderRun::IsSound(const TrimSewResult& iResult, const std::vector<Cluster>& iClusters,
                              std::vector<Bnd_Box>& oBadPlaces) const {
  // Adds a box for each cell and returns false, so that a failed check can return it directly.
  const auto blame = [&](const std::vector<TopoDS_Shape>& iCells) {
    for (const TopoDS_Shape& cell : iCells) BRepBndLib::Add(cell, oBadPlaces.emplace_back());
    return false;
  };
  if (iResult.Shape.IsNull()) return blame(iResult.Refused);
  double change = 0, slack = 0, largest = 0;
  for (const Cluster& cluster : iClusters) {
    change += cluster.Change;
    slack += cluster.Slack;
    for (const int chain : cluster.Chains) largest = std::max(largest, _Chains[chain].Radius);
  }
  const std::vector<TopoDS_Shape> gone = FacesOnlyIn(_Solid, iResult.Shape), added = FacesOnlyIn(iResult.Shape, _Solid);
  // For a largest radius of 5 the limits are 0.0325 and 0.1. If the replaced faces had a gap of
  // 0.02, the new ones may have 0.04; with 0.08 it stops at 0.1.
  const double mostGap = std::clamp(2 * LargestGap(gone), 6.5e-3 * largest, 2e-2 * largest);  // about as the solid was there
  // Has to come before the check, which judges edges and vertices by their tolerances.
  CoverGaps(added, _Solid, mostGap, FewSamples);
  std::vector<TopoDS_Shape> invalid = FindInvalid(added, _Solid);
  if (!invalid.empty()) {  // a gap may have hidden between the samples
    const auto isFace = [](const TopoDS_Shape& iCell) { return iCell.ShapeType() == TopAbs_FACE; };
    std::vector<TopoDS_Shape> faces;
    std::ranges::copy_if(invalid, std::back_inserter(faces), isFace);
    CoverGaps(faces, _Solid, mostGap, ManySamples);
    // Checks all new faces again, not just the bad ones, because neighbours share the edges whose
    // tolerance has grown.
    invalid = FindInvalid(added, _Solid);
  }
  if (!invalid.empty()) return blame(invalid);
  // With an expected change of -2 and a slack of 0.1, a measured -2.05 passes and -2.2 doesn't.
  const auto isRight = [&](double iPrecision) { return std::abs(VolumeChange(gone, added, iPrecision) - change) <= slack; };
  return isRight(0) || isRight(1e-6);  // splines need a finer integration
}

void SolidRounderRun::Accept(const TrimSewResult& iResult, const std::vector<Cluster>& iClusters) {
  const auto visitImages = [&](const TopoDS_Shape& iOld, const auto& iVisit) {
    // A cell without an entry is unchanged and stands for itself. One with an empty list has
    // vanished and drops out of the table, and an edge split in two hands its radius to both
    // parts.
    if (!iResult.Images.IsBound(iOld)) return iVisit(iOld);
    for (const TopoDS_Shape& image : iResult.Images.Find(iOld)) iVisit(image);
  };
  TopTools_DataMapOfShapeReal radii;
  for (TopTools_DataMapOfShapeReal::Iterator edge(_Radii); edge.More(); edge.Next())
    visitImages(edge.Key(), [&](const TopoDS_Shape& iImage) { radii.Bind(iImage, edge.Value()); });
  _Radii = radii;
  TopTools_MapOfShape refused;
  for (TopTools_MapOfShape::Iterator edge(_Refused); edge.More(); edge.Next())
    visitImages(edge.Key(), [&](const TopoDS_Shape& iImage) { refused.Add(iImage); });
  _Refused = refused;
  // What is left of an edge beyond a stop stays sharp, and so does the stop's own border.
  const auto refuseImages = [&](const TopoDS_Shape& iOld) {
    // Asks for an entry first, as visitImages would otherwise refuse the unchanged edge itself. It
    // runs after the old refusals were carried over, because what it adds belongs to the new solid
    // already and must not be mapped again.
    if (iResult.Images.IsBound(iOld)) visitImages(iOld, [&](const TopoDS_Shape& iImage) { _Refused.Add(iImage); });
  };
  for (const Cluster& cluster : iClusters) {
    for (const int index : cluster.Chains) {
      const Chain& chain = _Chains[index];
      // A closed chain has no tips in use, and without a stop no rest of its edges is to be
      // refused.
      if (chain.IsClosed || std::ranges::none_of(chain.Tips, [](const Tip& iTip) { return iTip.How == Finish::Stop; })) continue;
      for (const int edge : chain.Of.Edges) refuseImages(_Net->GetEdge(edge));
    }
    for (const TopoDS_Face& stop : cluster.Stops)
      for (TopExp_Explorer edge(stop, TopAbs_EDGE); edge.More(); edge.Next()) refuseImages(edge.Current());
  }
  RenewLinks(iResult, iClusters);
  _Solid = iResult.Shape;
  _IsChanged = true;
}

// A link leads from a cell of the original to a cell of the present solid, over all rounds. The
// new table has three sources: old links led on to the images, cells of the net that change for
// the first time, and new cells, which take over the origins of their supports.
void SolidRounderRun::RenewLinks(const TrimSewResult& iResult, const std::vector<Cluster>& iClusters) {
  using Link = RoundedSolid::Link;
  const auto imagesOf = [&](const TopoDS_Shape& iOld) {
    TopTools_ListOfShape images;
    if (iResult.Images.IsBound(iOld))
      images = iResult.Images.Find(iOld);
    else
      images.Append(iOld);
    return images;
  };
  TopTools_IndexedMapOfShape known;  // by place, the links with that image
  std::vector<std::vector<Link>> linksTo;
  for (const Link& link : _Links) {
    const std::size_t place = known.Add(link.Image);
    linksTo.resize(std::max(linksTo.size(), place));
    linksTo[place - 1].push_back(link);
  }
  // A cell without links is the original's own.
  const auto linksOf = [&](const TopoDS_Shape& iCell) {
    const int place = known.FindIndex(iCell);
    return place > 0 ? linksTo[place - 1] : std::vector<Link>{{iCell, iCell, false, 0}};
  };
  std::vector<Link> links;
  // A link from A to B becomes two if B was split into C and D: A to C and A to D. If B has
  // vanished, the link goes too.
  for (const Link& link : _Links)
    for (const TopoDS_Shape& image : imagesOf(link.Image)) links.push_back({link.Origin, image, link.IsNew, link.Wall});
  // Cells in known were led on by the loop above and would get their links twice here.
  for (const TopAbs_ShapeEnum kind : {TopAbs_FACE, TopAbs_EDGE})
    for (TopTools_DataMapOfShapeListOfShape::Iterator old(iResult.Images); old.More(); old.Next())
      if (old.Key().ShapeType() == kind && !known.Contains(old.Key()) &&
          (kind == TopAbs_FACE ? _Net->FindFace(old.Key()) : _Net->FindEdge(old.Key())) >= 0)
        for (const TopoDS_Shape& image : old.Value()) links.push_back({old.Key(), image, false, 0});
  // Supports are cells from before the sewing, hence the look into the old links, while the new
  // cell itself may have been trimmed and needs its images. A cell with two supports of one origin
  // each and a single image gets two links.
  for (const Cluster& cluster : iClusters)
    for (const NewCell& cell : cluster.New)
      for (const TopoDS_Shape& support : cell.Supports)
        for (const Link& origin : linksOf(support))
          for (const TopoDS_Shape& image : imagesOf(cell.Cell)) links.push_back({origin.Origin, image, true, cell.Wall});
  // Replaced only now, since the loops above still read the old links.
  _Links = links;
}
