#include "lean/ElementaryFaces.h"

#include <BRepTools_ReShape.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <Standard_Failure.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>

#include "engine/KnownSurface.h"

ElementaryFaces::ElementaryFaces(const TopoDS_Shape& iSolid) : _Solid(iSolid) {
  TopTools_IndexedMapOfShape faces;
  TopExp::MapShapes(iSolid, TopAbs_FACE, faces);
  const Handle(BRepTools_ReShape) exchange = new BRepTools_ReShape;
  for (int k = 1; k <= faces.Extent(); ++k) try {
      const TopoDS_Face face = TopoDS::Face(faces(k).Oriented(TopAbs_FORWARD));
      const PlainFace plain = FindPlainFace(face, ExactDeviation);
      // Noted before the test for a null face, so that curves are also taken off where no exchange
      // came about.
      _Traces.insert(_Traces.end(), plain.Traces.begin(), plain.Traces.end());
      if (plain.Face.IsNull()) continue;
      _Faces.push_back({face, plain.Face, plain.IsReversed});
      exchange->Replace(face, plain.Face.Oriented(plain.IsReversed ? TopAbs_REVERSED : TopAbs_FORWARD));
    } catch (const Standard_Failure&) {  // it stays as it is
    }
  if (!_Faces.empty()) _Solid = exchange->Apply(iSolid);
}

ElementaryFaces::~ElementaryFaces() {
  // An empty curve removes the one the edge has on that surface.
  for (const PlainFace::Trace& trace : _Traces)
    if (!_Used.contains(trace.Surface.get())) BRep_Builder().UpdateEdge(trace.Edge, Handle(Geom2d_Curve)(), trace.Surface, {}, 0);
}

TopoDS_Face ElementaryFaces::InPlaceOf(const TopoDS_Face& iFace) const {
  for (const Exchanged& face : _Faces)
    if (face.Old.IsSame(iFace)) return face.New;
  return iFace;
}

void ElementaryFaces::BringBack(MouldDraft& ioDraft) {
  if (ioDraft.Shape.IsNull() || _Faces.empty()) return;
  TopTools_IndexedMapOfShape result;
  TopExp::MapShapes(ioDraft.Shape, TopAbs_FACE, result);
  const Handle(BRepTools_ReShape) exchange = new BRepTools_ReShape;
  for (const Exchanged& face : _Faces) {
    const bool isThere = result.Contains(face.New);
    if (isThere) exchange->Replace(face.New, face.Old.Oriented(face.IsReversed ? TopAbs_REVERSED : TopAbs_FORWARD));
    for (auto* const images : {&ioDraft.Images, &ioDraft.Leaning}) {
      if (!images->IsBound(face.New)) continue;
      if (!isThere) images->Bind(face.Old, images->Find(face.New));
      images->UnBind(face.New);
    }
  }
  ioDraft.Shape = exchange->Apply(ioDraft.Shape);
  // Gathered after the exchange, so surfaces of faces given back don't count.
  for (TopExp_Explorer face(ioDraft.Shape, TopAbs_FACE); face.More(); face.Next())
    _Used.insert(BRep_Tool::Surface(TopoDS::Face(face.Current())).get());
}
