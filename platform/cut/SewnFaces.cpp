#include "cut/SewnFaces.h"
#include "stream/ZorWatchedRun.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepCheck_ListIteratorOfListOfStatus.hxx>
#include <BRepCheck_Result.hxx>
#include <BRepTools.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_Curve.hxx>
#include <Geom_Curve.hxx>
#include <IntTools_FClass2d.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Iterator.hxx>
#include <TopoDS_Vertex.hxx>
#include <TopoDS_Wire.hxx>
#include <algorithm>

namespace {

// An edge in space against its curve on the face, with one parameter.
class GapMeter {
 public:
  GapMeter(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace, const BRepAdaptor_Surface& iSurface)
      : _Surface(iSurface),
        _Curve(BRep_Tool::Curve(iEdge, _From, _To)),
        _Flat(BRep_Tool::CurveOnSurface(iEdge, iFace, _FlatFrom, _FlatTo)) {}
  bool HasBoth() const { return !_Curve.IsNull() && !_Flat.IsNull(); }
  gp_Pnt InSpace(double iShare) const { return _Curve->Value(_From + (_To - _From) * iShare); }
  gp_Pnt OnFace(double iShare) const {
    const gp_Pnt2d place = _Flat->Value(_FlatFrom + (_FlatTo - _FlatFrom) * iShare);
    return _Surface.Value(place.X(), place.Y());
  }
  double Measure(int iSamples) const {
    double gap = 0;
    for (int j = 0; j <= iSamples; ++j) gap = std::max(gap, OnFace(double(j) / iSamples).Distance(InSpace(double(j) / iSamples)));
    return 1.3 * gap;  // there may be more between the samples
  }

 private:
  const BRepAdaptor_Surface& _Surface;
  double _From, _To, _FlatFrom, _FlatTo;
  Handle(Geom_Curve) _Curve;
  Handle(Geom2d_Curve) _Flat;
};

constexpr int FewSamples = 30, ManySamples = 1000;

// New edges and vertices get the tolerance that their faces need, as long as it stays small.
void CoverGaps(const std::vector<TopoDS_Shape>& iNewFaces, const TopoDS_Shape& iOld, double iMost, int iSamples) {
  TopTools_IndexedMapOfShape old;
  TopExp::MapShapes(iOld, TopAbs_EDGE, old);
  TopExp::MapShapes(iOld, TopAbs_VERTEX, old);
  BRep_Builder make;
  for (const TopoDS_Shape& face : iNewFaces) {
    const BRepAdaptor_Surface surface(TopoDS::Face(face), false);
    for (TopExp_Explorer edges(face, TopAbs_EDGE); edges.More(); edges.Next()) {
      const TopoDS_Edge& edge = TopoDS::Edge(edges.Current());
      if (old.Contains(edge)) continue;
      const GapMeter meter(edge, TopoDS::Face(face), surface);
      if (!meter.HasBoth()) continue;
      if (const double gap = meter.Measure(iSamples); gap > BRep_Tool::Tolerance(edge) && gap < iMost) make.UpdateEdge(edge, gap);
      TopoDS_Vertex ends[2];
      TopExp::Vertices(edge, ends[0], ends[1]);
      for (int end = 0; end < 2; ++end) {
        if (ends[end].IsNull() || old.Contains(ends[end])) continue;
        const gp_Pnt point = BRep_Tool::Pnt(ends[end]);
        const double away = std::max(point.Distance(meter.InSpace(end)), point.Distance(meter.OnFace(end)));
        const double need = std::max(1.1 * away, BRep_Tool::Tolerance(edge));
        if (need > BRep_Tool::Tolerance(ends[end]) && need < 2 * iMost) make.UpdateVertex(ends[end], need);
      }
    }
  }
}

// The face without the holes that have old edges alone.
TopoDS_Shape WithoutOldHoles(const TopoDS_Shape& iFace, const TopTools_IndexedMapOfShape& iOldEdges,
                             std::vector<TopoDS_Shape>& ioHoles) {
  constexpr int fewWires = 4;
  if (iFace.NbChildren() <= fewWires) return iFace;
  const TopoDS_Wire outer = BRepTools::OuterWire(TopoDS::Face(iFace));
  const TopoDS_Shape forward = iFace.Oriented(TopAbs_FORWARD);
  TopoDS_Shape reduced = forward.EmptyCopied();
  for (TopoDS_Iterator wire(forward); wire.More(); wire.Next()) {
    bool isNew = wire.Value().IsSame(outer);
    for (TopoDS_Iterator edge(wire.Value()); edge.More() && !isNew; edge.Next()) isNew = !iOldEdges.Contains(edge.Value());
    if (isNew)
      BRep_Builder().Add(reduced, wire.Value());
    else
      ioHoles.push_back(wire.Value());
  }
  return reduced.Oriented(iFace.Orientation());
}

// Holes whose first edge doesn't lead through the face, but beside it.
std::vector<TopoDS_Shape> FindHolesOutside(const std::vector<TopoDS_Shape>& iHoles, const TopoDS_Face& iFace) {
  std::vector<TopoDS_Shape> outside;
  if (iHoles.empty()) return outside;
  const IntTools_FClass2d places(iFace, Precision::Confusion());
  for (const TopoDS_Shape& hole : iHoles) {
    double from, to;
    const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(TopoDS::Edge(TopoDS_Iterator(hole).Value()), iFace, from, to);
    if (!curve.IsNull() && places.Perform(curve->Value((from + to) / 2)) == TopAbs_OUT) outside.push_back(hole);
  }
  return outside;
}

// The face as several with few outlines each, the outer one in all of them. Outlines that may touch each other stay together.
void DivideOutlines(const TopoDS_Shape& iFace, std::vector<TopoDS_Shape>& ioParts) {
  constexpr int fewWires = 8;
  if (iFace.NbChildren() <= 2 * fewWires) return ioParts.push_back(iFace);
  const TopoDS_Face forward = TopoDS::Face(iFace.Oriented(TopAbs_FORWARD));
  const TopoDS_Wire outer = BRepTools::OuterWire(forward);
  struct Hole {
    TopoDS_Shape Wire;
    double Low[2] = {0, 0}, High[2] = {0, 0};
    std::size_t Group = 0;
  };
  std::vector<Hole> holes;
  for (TopoDS_Iterator wire(forward); wire.More(); wire.Next()) {
    if (wire.Value().IsSame(outer)) continue;
    if (wire.Value().ShapeType() != TopAbs_WIRE) return ioParts.push_back(iFace);
    Hole& hole = holes.emplace_back(wire.Value());
    BRepTools::UVBounds(forward, TopoDS::Wire(wire.Value()), hole.Low[0], hole.High[0], hole.Low[1], hole.High[1]);
  }
  std::ranges::sort(holes, {}, [](const Hole& iHole) { return iHole.Low[0]; });
  for (std::size_t i = 0; i < holes.size(); i++) holes[i].Group = i;
  const auto rootOf = [&](std::size_t iHole) {
    while (holes[iHole].Group != iHole) iHole = holes[iHole].Group;
    return iHole;
  };
  for (std::size_t i = 0; i < holes.size(); i++)
    for (std::size_t j = i + 1; j < holes.size() && holes[j].Low[0] <= holes[i].High[0]; j++)
      if (holes[j].Low[1] <= holes[i].High[1] && holes[i].Low[1] <= holes[j].High[1]) holes[rootOf(j)].Group = rootOf(i);
  std::vector<std::vector<TopoDS_Shape>> groups(holes.size());
  for (std::size_t i = 0; i < holes.size(); i++) groups[rootOf(i)].push_back(holes[i].Wire);

  // A long outer one is looked at no more often than need be.
  const int most = std::max(fewWires, outer.NbChildren());
  TopoDS_Shape part;
  for (const std::vector<TopoDS_Shape>& group : groups) {
    if (group.empty()) continue;
    if (part.IsNull() || part.NbChildren() > most) {
      if (!part.IsNull()) ioParts.push_back(part.Oriented(iFace.Orientation()));
      part = forward.EmptyCopied();
      BRep_Builder().Add(part, outer);
    }
    for (const TopoDS_Shape& wire : group) BRep_Builder().Add(part, wire);
  }
  ioParts.push_back(part.Oriented(iFace.Orientation()));
}

// The engine takes the square of the number of a face's outlines.
TopoDS_Compound GatherForCheck(const std::vector<TopoDS_Shape>& iFaces) {
  std::vector<TopoDS_Shape> parts;
  for (const TopoDS_Shape& face : iFaces) DivideOutlines(face, parts);
  return GatherShapes(parts);
}

// The cells of these faces that are not valid.
std::vector<TopoDS_Shape> FindInvalidCells(const std::vector<TopoDS_Shape>& iFaces, const TopoDS_Shape& iOld) {
  TopTools_IndexedMapOfShape oldEdges;
  TopExp::MapShapes(iOld, TopAbs_EDGE, oldEdges);
  std::vector<TopoDS_Shape> reduced, invalid;
  for (const TopoDS_Shape& face : iFaces) {
    std::vector<TopoDS_Shape> holes;
    reduced.push_back(WithoutOldHoles(face, oldEdges, holes));
    const std::vector<TopoDS_Shape> outside = FindHolesOutside(holes, TopoDS::Face(reduced.back()));
    invalid.insert(invalid.end(), outside.begin(), outside.end());
  }
  const TopoDS_Compound all = GatherForCheck(reduced);
  const BRepCheck_Analyzer check(all);
  if (check.IsValid()) return invalid;
  TopTools_IndexedMapOfShape cells;
  TopExp::MapShapes(all, cells);
  const auto isBad = [](const BRepCheck_ListOfStatus& iStates) {
    return std::any_of(iStates.begin(), iStates.end(), [](BRepCheck_Status iStatus) { return iStatus != BRepCheck_NoError; });
  };
  for (int i = 1; i <= cells.Extent(); ++i) {
    if (cells(i).ShapeType() < TopAbs_FACE || check.Result(cells(i)).IsNull()) continue;
    const Handle(BRepCheck_Result) result = check.Result(cells(i));
    bool isInvalid = isBad(result->Status());
    for (result->InitContextIterator(); result->MoreShapeInContext() && !isInvalid; result->NextShapeInContext())
      isInvalid = isBad(result->StatusOnShape());
    if (isInvalid) invalid.push_back(cells(i));
  }
  return invalid;
}

}  // namespace

TopoDS_Compound GatherShapes(const std::vector<TopoDS_Shape>& iShapes) {
  BRep_Builder make;
  TopoDS_Compound all;
  make.MakeCompound(all);
  for (const TopoDS_Shape& shape : iShapes) make.Add(all, shape);
  return all;
}

std::vector<TopoDS_Shape> FindFacesOnlyIn(const TopoDS_Shape& iSolid, const TopoDS_Shape& iOther) {
  TopTools_IndexedMapOfShape others;
  TopExp::MapShapes(iOther, TopAbs_FACE, others);
  std::vector<TopoDS_Shape> faces;
  for (TopExp_Explorer face(iSolid, TopAbs_FACE); face.More(); face.Next())
    if (!others.Contains(face.Current())) faces.push_back(face.Current());
  return faces;
}

bool AreFacesValid(const std::vector<TopoDS_Shape>& iFaces) { return BRepCheck_Analyzer(GatherForCheck(iFaces)).IsValid(); }

double FindLargestGap(const std::vector<TopoDS_Shape>& iFaces) {
  double largest = 0;
  for (const TopoDS_Shape& face : iFaces) {
    const BRepAdaptor_Surface surface(TopoDS::Face(face), false);
    for (TopExp_Explorer edges(face, TopAbs_EDGE); edges.More(); edges.Next())
      if (const GapMeter gap(TopoDS::Edge(edges.Current()), TopoDS::Face(face), surface); gap.HasBoth())
        largest = std::max(largest, gap.Measure(FewSamples));
  }
  return largest;
}

std::vector<TopoDS_Shape> SettleNewFaces(const std::vector<TopoDS_Shape>& iNew, const TopoDS_Shape& iOld, double iMostGap) {
  ZorGoOn();
  CoverGaps(iNew, iOld, iMostGap, FewSamples);
  const std::vector<TopoDS_Shape> invalid = FindInvalidCells(iNew, iOld);
  if (invalid.empty()) return invalid;
  // A gap may have hidden between the samples.
  std::vector<TopoDS_Shape> faces;
  std::ranges::copy_if(invalid, std::back_inserter(faces),
                       [](const TopoDS_Shape& iCell) { return iCell.ShapeType() == TopAbs_FACE; });
  CoverGaps(faces, iOld, iMostGap, ManySamples);
  return FindInvalidCells(iNew, iOld);
}
