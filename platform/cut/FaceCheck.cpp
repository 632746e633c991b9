#include "cut/FaceCheck.h"

#include <BRepCheck_Edge.hxx>
#include <BRepCheck_Face.hxx>
#include <BRepCheck_ListOfStatus.hxx>
#include <BRepCheck_Vertex.hxx>
#include <BRepCheck_Wire.hxx>
#include <Standard_Failure.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>

#include "engine/ZorShapeParts.h"

namespace {

bool IsGood(const BRepCheck_ListOfStatus& iStates) {
  return std::all_of(iStates.begin(), iStates.end(), [](BRepCheck_Status iState) { return iState == BRepCheck_NoError; });
}

// In itself and where it is used.
bool IsGoodIn(const Handle(BRepCheck_Result) & iCell, const TopoDS_Shape& iUser) {
  iCell->InContext(iUser);
  if (!IsGood(iCell->Status())) return false;
  for (iCell->InitContextIterator(); iCell->MoreShapeInContext(); iCell->NextShapeInContext())
    if (!IsGood(iCell->StatusOnShape())) return false;
  return true;
}

class FaceCheck {
 public:
  FaceCheck(const TopoDS_Face& iFace, const TopTools_IndexedMapOfShape& iOldEdges) : _Face(iFace), _OldEdges(iOldEdges) {}

  std::vector<TopoDS_Shape> Run() {
    bool areOutlinesGood = true;
    for (TopExp_Explorer wire(_Face, TopAbs_WIRE); wire.More(); wire.Next())
      if (HasNewEdge(wire.Current())) areOutlinesGood = IsOutlineGood(TopoDS::Wire(wire.Current())) && areOutlinesGood;
    if (!areOutlinesGood || !DoOutlinesFit()) _Invalid.insert(_Invalid.begin(), _Face);
    return std::move(_Invalid);
  }

 private:
  bool HasNewEdge(const TopoDS_Shape& iWire) const {
    for (TopoDS_Iterator edge(iWire); edge.More(); edge.Next())
      if (!_OldEdges.Contains(edge.Value())) return true;
    return false;
  }
  bool IsOutlineGood(const TopoDS_Wire& iWire) {
    bool areEdgesGood = true;
    for (TopoDS_Iterator part(iWire); part.More(); part.Next()) {
      if (!_Seen.Add(part.Value())) continue;
      const TopoDS_Edge& edge = TopoDS::Edge(part.Value());
      const Handle(BRepCheck_Edge) check = new BRepCheck_Edge(edge);
      check->GeometricControls(true);
      if (!IsGoodIn(check, _Face)) {
        areEdgesGood = false;
        _Invalid.push_back(edge);
      }
      for (TopoDS_Iterator end(edge); end.More(); end.Next()) {
        const Handle(BRepCheck_Vertex) corner = new BRepCheck_Vertex(TopoDS::Vertex(end.Value()));
        const bool isGood = IsGoodIn(corner, edge) && IsGoodIn(corner, _Face);
        if (!isGood && _Seen.Add(end.Value())) _Invalid.push_back(end.Value());
      }
    }
    const Handle(BRepCheck_Wire) check = new BRepCheck_Wire(iWire);
    check->GeometricControls(true);
    const bool isGood = IsGoodIn(check, _Face);
    if (!isGood) _Invalid.push_back(iWire);
    return areEdgesGood && isGood;
  }
  // One round all others, none across another one.
  bool DoOutlinesFit() const {
    const TopoDS_Face forward = TopoDS::Face(_Face.Oriented(TopAbs_FORWARD));
    int outer = 0;
    for (TopExp_Explorer wire(forward, TopAbs_WIRE); wire.More(); wire.Next()) {
      std::vector<TopoDS_Shape> edges;
      for (TopoDS_Iterator edge(wire.Current()); edge.More(); edge.Next()) edges.push_back(edge.Value());
      outer += AreaWithin(edges, forward) > 0;
    }
    if (outer != 1) return false;
    return forward.NbChildren() < 2 || BRepCheck_Face(forward).IntersectWires() == BRepCheck_NoError;
  }

  const TopoDS_Face& _Face;
  const TopTools_IndexedMapOfShape& _OldEdges;
  TopTools_MapOfShape _Seen;
  std::vector<TopoDS_Shape> _Invalid;
};

}  // namespace

std::vector<TopoDS_Shape> FindInvalidCellsOf(const TopoDS_Face& iFace, const TopTools_IndexedMapOfShape& iOldEdges) {
  try {
    return FaceCheck(iFace, iOldEdges).Run();
  } catch (const Standard_Failure&) {  // the engine stumbles over it
    return {iFace};
  }
}
