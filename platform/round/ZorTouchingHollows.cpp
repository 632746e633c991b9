/*
 * Gives two smooth skins that share an edge with four faces an edge each. PartFaces looks at the
 * edges with more than two faces, pairs their faces with GoesOn and puts a copy from CopyEdge into
 * one pair; ZorPartTouchingHollows exchanges these faces in the solid and imports the outcome with
 * its journal. One edge that doesn't fit the pattern leaves the whole solid unparted.
 */
#include "round/ZorTouchingHollows.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRepTools_ReShape.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_Curve.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "engine/ZorEngineAccess.h"
#include "round/FaceNet.h"
#include "round/SkinExchange.h"

// Whether the skin goes on smoothly from one face to the other.
static bool GoesOn(const TopoDS_Edge& iEdge, const TopoDS_Face& iFrom, const TopoDS_Face& iTo) {
  const auto senseIn = [&](const TopoDS_Face& iFace) {
    for (TopExp_Explorer edge(iFace, TopAbs_EDGE); edge.More(); edge.Next())
      if (edge.Current().IsSame(iEdge)) return edge.Current().Orientation();
    return TopAbs_EXTERNAL;
  };
  // The face's normal at a share of the edge: 0.1 of a range from 0 to 20 is parameter 2. A
  // reversed face has its normal against that of its surface.
  const auto normalAt = [&](const TopoDS_Face& iFace, double iShare) {
    double first, last;
    const gp_Pnt2d params = BRep_Tool::CurveOnSurface(iEdge, iFace, first, last)->Value(first + iShare * (last - first));
    gp_Pnt point;
    gp_Vec u, v;
    BRepAdaptor_Surface(iFace, false).D1(params.X(), params.Y(), point, u, v);
    return (u ^ v).Normalized() * (iFace.Orientation() == TopAbs_REVERSED ? -1 : 1);
  };
  // Neighbours in one skin run through their edge in opposite senses; faces with equal normals but
  // the same sense only touch there. Three places are compared, as faces can be tangent at one and
  // not at another.
  return senseIn(iFrom) != senseIn(iTo) && std::ranges::all_of(std::array{0.1, 0.5, 0.9}, [&](double iShare) {
           return normalAt(iFrom, iShare) * normalAt(iTo, iShare) > std::cos(SmoothAngle);
         });
}

// Between the same vertices. With the same curve it would be taken for the edge itself.
static TopoDS_Edge CopyEdge(const TopoDS_Edge& iEdge) {
  const TopoDS_Shape forward = iEdge.Oriented(TopAbs_FORWARD);
  // EmptyCopied takes over the geometry, the curves on the faces too, but no vertices; those are
  // added below and stay shared with the old edge.
  TopoDS_Edge copy = TopoDS::Edge(forward.EmptyCopied());
  TopLoc_Location place;
  double first, last;
  const Handle(Geom_Curve) curve = BRep_Tool::Curve(iEdge, place, first, last);
  BRep_Builder make;
  make.UpdateEdge(copy, Handle(Geom_Curve)::DownCast(curve->Copy()), place, BRep_Tool::Tolerance(iEdge));
  make.Range(copy, first, last);
  for (TopoDS_Iterator end(forward, false); end.More(); end.Next()) make.Add(copy, end.Value());
  return copy;
}

// The faces that get other edges, with these. None where nothing is to be parted.
static TopTools_DataMapOfShapeShape PartFaces(const TopoDS_Shape& iSolid) {
  TopTools_IndexedDataMapOfShapeListOfShape facesAt;
  TopExp::MapShapesAndAncestors(iSolid, TopAbs_EDGE, TopAbs_FACE, facesAt);
  TopTools_DataMapOfShapeShape parted;
  for (int k = 1; k <= facesAt.Extent(); ++k) {
    const TopoDS_Edge& edge = TopoDS::Edge(facesAt.FindKey(k));
    if (facesAt(k).Extent() <= 2) continue;
    std::vector<TopoDS_Face> faces;
    for (const TopoDS_Shape& face : facesAt(k)) faces.push_back(TopoDS::Face(face));
    // The first face is held by value, since erase_if moves the vector's elements while it still
    // asks. It has one sense with itself, so it stays: of A, B, C, D with A and C in one skin, C
    // goes, and B and D get the copy.
    const auto goesOn = [&, first = faces[0]](const TopoDS_Face& iFace) { return GoesOn(edge, first, iFace); };
    if (faces.size() != 4 || std::ranges::count_if(faces, goesOn) != 1) return {};
    std::erase_if(faces, goesOn);
    if (!GoesOn(edge, faces[1], faces[2])) return {};
    const TopoDS_Edge own = CopyEdge(edge);
    for (const TopoDS_Face& face : {faces[1], faces[2]}) {
      BRepTools_ReShape exchange;
      exchange.Replace(edge.Oriented(TopAbs_FORWARD), own);
      // A face with several such edges goes on from its last changed form, else only the last
      // exchange would remain.
      const TopoDS_Shape* const known = parted.Seek(face);
      const TopoDS_Shape changed = exchange.Apply(known ? *known : face);
      parted.UnBind(face);
      parted.Bind(face, changed);
    }
  }
  return parted;
}

ZorBody* ZorPartTouchingHollows(ZorBody* iSolid, ZorQelJournalList* ioJournal) {
  if (iSolid->GetDimension() != 3) return nullptr;
  ZorBody* result = nullptr;
  try {
    CallEngine("parting of hollows", [&] {
      const TopTools_DataMapOfShapeShape parted = PartFaces(ShapeOf(iSolid));
      if (parted.IsEmpty()) return;
      // Only the exchanged faces are reported as modified, and nothing as generated.
      const auto modified = [&](const TopoDS_Shape& iOld, TopTools_ListOfShape& oImages) {
        if (const TopoDS_Shape* const image = parted.Seek(iOld)) oImages.Append(*image);
      };
      const auto generated = [](const TopoDS_Shape&, TopTools_ListOfShape&) {};
      ResultExpectation expectation;
      expectation.Dimension = 3;
      expectation.ClosedShells = true;
      result = ImportResult(iSolid->GetFactory(), ExchangeFaces(ShapeOf(iSolid), parted), {iSolid}, {modified, generated},
                            expectation, ioJournal);
    });
  } catch (const ZorXHContext&) {  // it isn't sound with them
    return nullptr;
  }
  return result;
}
