#include "cut/ZorSliverFaces.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepGProp.hxx>
#include <BRepTools_ReShape.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <GProp_GProps.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>
#include <iterator>
#include <memory>
#include <utility>

#include "cut/SewnFaces.h"
#include "cut/SliverFaces.h"
#include "engine/TightCorners.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"

namespace {

// Most faces are wide by their border alone; of the others, strips round a bar say, the area tells.
bool IsSliver(const TopoDS_Face& iFace, double iWidth) {
  constexpr int pieces = 4;  // of an edge
  gp_XYZ across;
  double length = 0, beyond = 0;  // twice what chords leave out
  gp_Pnt origin;
  bool isFirst = true;
  for (TopExp_Explorer each(iFace, TopAbs_EDGE); each.More(); each.Next()) {
    const TopoDS_Edge& edge = TopoDS::Edge(each.Current());
    if (BRep_Tool::Degenerated(edge)) continue;
    const BRepAdaptor_Curve curve(edge);
    const double low = curve.FirstParameter(), step = (curve.LastParameter() - low) / pieces;
    gp_Pnt last = curve.Value(low);
    if (std::exchange(isFirst, false)) origin = last;
    for (int piece = 1; piece <= pieces; piece++) {
      const gp_Pnt next = curve.Value(low + piece * step);
      across += SignOf(edge) * (last.XYZ() - origin.XYZ()).Crossed(next.XYZ() - origin.XYZ());
      const double chord = last.Distance(next);
      length += chord;
      beyond += 4.0 / 3 * chord * curve.Value(low + (piece - 0.5) * step).Distance((last.XYZ() + next.XYZ()) / 2);
      last = next;
    }
  }
  if (across.Modulus() - beyond >= iWidth * length) return false;
  GProp_GProps area;
  BRepGProp::SurfaceProperties(iFace, area);
  return 2 * std::abs(area.Mass()) < iWidth * length;
}

// How many times longer an edge is than it or its corners may be off by.
double FindSlimness(const TopoDS_Edge& iEdge) {
  double widest = BRep_Tool::Tolerance(iEdge);
  for (const TopoDS_Shape& corner : PartsOfKind(iEdge, TopAbs_VERTEX))
    widest = std::max(widest, BRep_Tool::Tolerance(TopoDS::Vertex(corner)));
  return GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(iEdge)) / widest;
}

// Of an edge that sewing has left hardly longer than it may be off by, a file doesn't bring anything back. Where slivers had such
// edges themselves that is no loss.
double FindLeastSlimness(const std::vector<TopoDS_Shape>& iSlivers) {
  double least = 20;
  for (const TopoDS_Shape& sliver : iSlivers)
    for (const TopoDS_Edge& edge : EdgesIn(sliver))
      if (!BRep_Tool::Degenerated(edge)) least = std::min(least, FindSlimness(edge));
  return least;
}

// The solid without these faces, as their neighbours have been sewn together. Null where these don't meet.
struct ClosedSlivers {
  ClosedSlivers(const TopoDS_Shape& iSolid, const TopTools_IndexedDataMapOfShapeListOfShape& iNeighbours,
                const std::vector<TopoDS_Shape>& iSlivers, double iReach)
      : Sewing(iReach) {
    TopTools_IndexedMapOfShape beside;
    for (const TopoDS_Shape& sliver : iSlivers)
      for (TopExp_Explorer cell(sliver, iNeighbours.FindKey(1).ShapeType()); cell.More(); cell.Next())
        for (const TopoDS_Shape& face : iNeighbours.FindFromKey(cell.Current()))
          if (std::ranges::none_of(iSlivers, [&](const TopoDS_Shape& other) { return other.IsSame(face); })) beside.Add(face);
    Around.assign(beside.cbegin(), beside.cend());
    for (const TopoDS_Shape& face : Around) Sewing.Add(face);
    Sewing.Perform();
    for (const TopoDS_Shape& face : Around)
      if (Sewing.IsModified(face)) Exchange->Replace(face, Sewing.Modified(face).Oriented(face.Orientation()));
    for (const TopoDS_Shape& sliver : iSlivers) Exchange->Remove(sliver);
    // Sewing leaves poles in the place of edges that it has closed. No surface has one there, and no mesh covers the face then.
    TopTools_IndexedMapOfShape known;
    for (const TopoDS_Shape& face : Around) TopExp::MapShapes(face, TopAbs_EDGE, known);
    for (const TopoDS_Shape& face : Around)
      for (const TopoDS_Edge& edge : EdgesIn(Sewing.Modified(face)))
        if (BRep_Tool::Degenerated(edge) && !known.Contains(edge)) Exchange->Remove(edge);
    Solid = Exchange->Apply(iSolid);
    if (!Solid.IsNull() && HasFreeEdges(Solid)) Solid.Nullify();
  }
  bool AreNeighboursValid() const {
    return std::ranges::all_of(
        Around, [&](const TopoDS_Shape& face) { return BRepCheck_Analyzer(Exchange->Value(Sewing.Modified(face))).IsValid(); });
  }
  bool IsSound(double iLeastSlimness) const {
    if (Solid.IsNull()) return false;
    TopTools_IndexedMapOfShape known;
    for (const TopoDS_Shape& face : Around) TopExp::MapShapes(face, TopAbs_EDGE, known);
    return std::ranges::none_of(Around, [&](const TopoDS_Shape& face) {
      return std::ranges::any_of(EdgesIn(Exchange->Value(Sewing.Modified(face))), [&](const TopoDS_Edge& edge) {
        return !known.Contains(edge) && !BRep_Tool::Degenerated(edge) && FindSlimness(edge) < iLeastSlimness;
      });
    });
  }
  void AppendImages(const TopoDS_Shape& iOld, TopTools_ListOfShape& ioImages) const {
    const TopoDS_Shape now = Exchange->Value(Sewing.ModifiedSubShape(iOld));
    if (!now.IsNull() && !now.IsSame(iOld)) ioImages.Append(now);
  }

  BRepBuilderAPI_Sewing Sewing;
  const Handle(BRepTools_ReShape) Exchange = new BRepTools_ReShape;
  std::vector<TopoDS_Shape> Around;
  TopoDS_Shape Solid;
};

// Sewing loses edges that are shorter than its reach. Where it has to keep some, it reaches no farther than a part of them.
std::unique_ptr<ClosedSlivers> Close(const TopoDS_Shape& iSolid, const TopTools_IndexedDataMapOfShapeListOfShape& iNeighbours,
                                     const std::vector<TopoDS_Shape>& iSlivers, double iWidth, double iLeastSlimness) {
  const double reach = 2 * iWidth;  // a triangle is twice as wide at its foot
  auto closed = std::make_unique<ClosedSlivers>(iSolid, iNeighbours, iSlivers, reach);
  if (closed->IsSound(iLeastSlimness)) return closed;
  double longest = 0;
  for (const TopoDS_Shape& sliver : iSlivers)
    for (const TopoDS_Edge& edge : EdgesIn(sliver))
      if (!BRep_Tool::Degenerated(edge)) longest = std::max(longest, GCPnts_AbscissaPoint::Length(BRepAdaptor_Curve(edge)));
  constexpr double part = 0.1;
  if (part * longest < reach) closed = std::make_unique<ClosedSlivers>(iSolid, iNeighbours, iSlivers, part * longest);
  return closed;
}

// The solid with one corner in the place of each of these faces, which are no larger than one.
TopoDS_Shape CloseCrumbs(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Shape>& iCrumbs, BRepTools_ReShape& ioExchange) {
  for (const TopoDS_Shape& crumb : iCrumbs) {
    Bnd_Box box;
    BRepBndLib::Add(crumb, box);
    TopoDS_Vertex corner;
    const double reach = std::sqrt(box.SquareExtent()) / 2;
    BRep_Builder().MakeVertex(corner, gp_Pnt((box.CornerMin().XYZ() + box.CornerMax().XYZ()) / 2), reach);
    for (const TopoDS_Shape& vertex : PartsOfKind(crumb, TopAbs_VERTEX))
      ioExchange.Replace(vertex.Oriented(TopAbs_FORWARD), corner);
    for (const TopoDS_Shape& edge : PartsOfKind(crumb, TopAbs_EDGE)) ioExchange.Remove(edge);
    ioExchange.Remove(crumb);
  }
  return ioExchange.Apply(iSolid);
}

bool IsCrumb(const TopoDS_Shape& iFace, double iWidth) {
  Bnd_Box box;
  BRepBndLib::Add(iFace, box);
  return box.SquareExtent() < iWidth * iWidth;
}

// Where slivers end in points others meet there, too, and sewing may find no pairs among them all.
std::unique_ptr<ClosedSlivers> CloseAll(const TopoDS_Shape& iSolid, std::vector<TopoDS_Shape> iSlivers, double iWidth) {
  TopTools_IndexedDataMapOfShapeListOfShape facesOfVertices, facesOfEdges;
  TopExp::MapShapesAndAncestors(iSolid, TopAbs_VERTEX, TopAbs_FACE, facesOfVertices);
  TopExp::MapShapesAndAncestors(iSolid, TopAbs_EDGE, TopAbs_FACE, facesOfEdges);
  const double slimness = FindLeastSlimness(iSlivers);  // before tries widen their corners
  const auto close = [&](const std::vector<TopoDS_Shape>& iTogether) {
    std::unique_ptr<ClosedSlivers> closed = Close(iSolid, facesOfVertices, iTogether, iWidth, slimness);
    return closed->IsSound(slimness) ? std::move(closed) : Close(iSolid, facesOfEdges, iTogether, iWidth, slimness);
  };
  std::unique_ptr<ClosedSlivers> closed = close(iSlivers);
  if (!closed->IsSound(slimness) && iSlivers.size() > 1) {
    std::erase_if(iSlivers, [&](const TopoDS_Shape& sliver) {
      const std::unique_ptr<ClosedSlivers> alone = close({sliver});
      return !alone->IsSound(slimness) || !alone->AreNeighboursValid();
    });
    if (iSlivers.empty()) return nullptr;
    closed = close(iSlivers);
    if (!closed->IsSound(slimness)) closed = close({iSlivers.front()});  // they need another reach each
  }
  return closed->IsSound(slimness) ? std::move(closed) : nullptr;
}

}  // namespace

TrimSewResult CloseSliversAmong(const TopoDS_Shape& iSolid, const std::vector<TopoDS_Shape>& iFaces, double iWidth) {
  TrimSewResult result;
  std::vector<TopoDS_Shape> slivers;
  std::ranges::copy_if(iFaces, std::back_inserter(slivers),
                       [&](const TopoDS_Shape& face) { return IsSliver(TopoDS::Face(face), iWidth); });
  const std::unique_ptr<ClosedSlivers> closed = slivers.empty() ? nullptr : CloseAll(iSolid, slivers, iWidth);
  if (!closed || !closed->AreNeighboursValid()) return result;
  result.Shape = closed->Solid;
  for (const TopAbs_ShapeEnum kind : {TopAbs_FACE, TopAbs_EDGE}) {
    TopTools_IndexedMapOfShape before, after;
    TopExp::MapShapes(iSolid, kind, before);
    TopExp::MapShapes(result.Shape, kind, after);
    for (int i = 1; i <= before.Extent(); i++) {
      const TopoDS_Shape& old = before(i);
      if (after.Contains(old)) continue;
      result.Images.Bind(old, {});
      closed->AppendImages(old, result.Images.ChangeFind(old));
    }
  }
  return result;
}

ZorBody* ZorCloseSlivers(ZorTopData* iTopData, ZorBody* iSolid, const ZorBody* iOrigin) {
  const double width = iSolid->GetFactory()->GetResolution();
  ZorBody* result = nullptr;
  CallEngine("slivers", [&] {
    std::vector<TopoDS_Shape> slivers;
    for (const ZorFace* const face : iSolid->GetCells<ZorFace>())
      if (!iOrigin->Contains(face) && IsSliver(TopoDS::Face(ShapeOf(face)), width)) slivers.push_back(ShapeOf(face));
    if (slivers.empty()) return;
    const TopoDS_Shape& solid = ShapeOf(iSolid);
    KeptCorners corners(solid, KeptCorners::Which::All);  // where nothing comes of it
    const auto take = [&](const TopoDS_Shape& closed, const auto& image) {
      ZorTemporary<ZorBody> made(ImportResult(iSolid->GetFactory(), closed, {iSolid}, {image, {}}, {}, iTopData->GetJournal()));
      // Asked of our own cells: what sewing has bent by its tolerance the engine takes as it is, but not always what these make
      // of it.
      if (!IsStillValid(ShapeOf(made.get()), solid)) return;
      result = made.release();
      corners.Leave();
    };
    std::vector<TopoDS_Shape> crumbs;
    std::ranges::copy_if(slivers, std::back_inserter(crumbs), [&](const TopoDS_Shape& face) { return IsCrumb(face, width); });
    if (!crumbs.empty()) {
      const Handle(BRepTools_ReShape) exchange = new BRepTools_ReShape;
      if (const TopoDS_Shape closed = CloseCrumbs(solid, crumbs, *exchange); !closed.IsNull() && !HasFreeEdges(closed))
        take(closed, [&](const TopoDS_Shape& old, TopTools_ListOfShape& images) {
          if (const TopoDS_Shape now = exchange->Value(old); !now.IsNull() && !now.IsSame(old)) images.Append(now);
        });
      if (result) return;
    }
    if (const std::unique_ptr<ClosedSlivers> closed = CloseAll(solid, slivers, width))
      take(closed->Solid, [&](const TopoDS_Shape& old, TopTools_ListOfShape& images) { closed->AppendImages(old, images); });
  });
  return result;
}
