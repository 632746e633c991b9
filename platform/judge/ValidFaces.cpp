/*
 * Sorts out the invalid faces of a list, running the check just for those whose contents aren't
 * known to be valid. Each face is turned into a binary string: its surface and place first, then
 * its cells from the face down to the vertices, edges with their curves. That string is the key in
 * a set that lasts as long as the object. A changed tolerance or pole gives another key, so the
 * face is checked afresh.
 */
#include "judge/ValidFaces.h"

#include <BRep_CurveRepresentation.hxx>
#include <BRep_GCurve.hxx>
#include <BRep_TEdge.hxx>
#include <BRep_TFace.hxx>
#include <BRep_TVertex.hxx>
#include <BRep_Tool.hxx>
#include <BinTools_Curve2dSet.hxx>
#include <BinTools_CurveSet.hxx>
#include <BinTools_OStream.hxx>
#include <BinTools_SurfaceSet.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Iterator.hxx>
#include <algorithm>
#include <iterator>
#include <sstream>
#include <utility>

#include "judge/PlainBorders.h"

namespace {

// Two faces with the same contents are alike, whatever cells they consist of.
class FaceContents {
 public:
  // Cells are numbered before Write looks them up. Numbers, unlike addresses, let a copied face
  // give the same text.
  explicit FaceContents(const TopoDS_Face& iFace) : _Surface(BRep_Tool::Surface(iFace, _Place)) {
    TopExp::MapShapes(iFace, _Cells);
    BinTools_SurfaceSet::WriteSurface(_Surface, _Out);
    WritePlace(_Place);
    Write(iFace);
  }
  // Empties the stream, so it can be called once only.
  std::string Take() { return std::move(_Text).str(); }

 private:
  void WritePlace(const TopLoc_Location& iPlace) {
    if (!iPlace.IsIdentity()) _Out << iPlace.Transformation();
  }
  void Write(const TopoDS_Shape& iCell) {
    _Out << _Cells.FindIndex(iCell) << static_cast<int>(iCell.Orientation()) << iCell.Closed();
    WritePlace(iCell.Location());
    if (iCell.ShapeType() == TopAbs_FACE) {
      const auto* const face = static_cast<const BRep_TFace*>(iCell.TShape().get());
      _Out << face->Tolerance() << face->NaturalRestriction();
    } else if (iCell.ShapeType() == TopAbs_EDGE) {
      WriteEdge(iCell);
    } else if (iCell.ShapeType() == TopAbs_VERTEX) {
      const auto* const vertex = static_cast<const BRep_TVertex*>(iCell.TShape().get());
      _Out << vertex->Pnt() << vertex->Tolerance();
      for (const Handle(BRep_PointRepresentation) & point : vertex->Points()) _Out << point->Parameter();
    }
    // Parts come with their own sense and place, not joined with those of the parent, which are
    // written already.
    for (TopoDS_Iterator part(iCell, false, false); part.More(); part.Next()) Write(part.Value());
    _Out << 0;  // no cell's number
  }

  void WriteEdge(const TopoDS_Shape& iEdge) {
    const auto* const edge = static_cast<const BRep_TEdge*>(iEdge.TShape().get());
    _Out << edge->Tolerance() << edge->SameParameter() << edge->SameRange() << edge->Degenerated();
    const TopLoc_Location place = _Place.Predivided(iEdge.Location());
    for (const Handle(BRep_CurveRepresentation) & curve : edge->Curves()) {
      const bool isOnFace = curve->IsCurveOnSurface(_Surface, place);
      // An edge between two faces has a curve on each surface; the neighbour's is left out, as it
      // says nothing about this face. Degenerated edges may have a null 3D curve, which can't be
      // written.
      if (!isOnFace && (!curve->IsCurve3D() || curve->Curve3D().IsNull())) continue;
      const auto* const line = static_cast<const BRep_GCurve*>(curve.get());
      _Out << line->First() << line->Last();
      if (isOnFace) {
        BinTools_Curve2dSet::WriteCurve2d(curve->PCurve(), _Out);
        // A seam runs along the surface twice, so both its curves count.
        if (curve->IsCurveOnClosedSurface()) BinTools_Curve2dSet::WriteCurve2d(curve->PCurve2(), _Out);
      } else {
        WritePlace(curve->Location());
        BinTools_CurveSet::WriteCurve(curve->Curve3D(), _Out);
      }
    }
  }

  // Must stand before _Surface, whose initializer fills it; declared later, it would be reset to
  // identity.
  TopLoc_Location _Place;
  const Handle(Geom_Surface) _Surface;
  TopTools_IndexedMapOfShape _Cells;
  std::ostringstream _Text;
  // Writes into _Text, which therefore has to be constructed first.
  BinTools_OStream _Out{_Text};
};

}  // namespace

std::vector<TopoDS_Shape> ValidFaces::FindInvalidFaces(const std::vector<TopoDS_Shape>& iFaces) {
  std::vector<TopoDS_Shape> invalid;
  std::ranges::copy_if(iFaces, std::back_inserter(invalid), [&](const TopoDS_Shape& iFace) {
    std::string contents = FaceContents(TopoDS::Face(iFace)).Take();
    if (_Contents.contains(contents)) return false;
    // Without the colons this would call the member again, without end. Invalid faces aren't
    // remembered, so they are checked each time.
    if (!::FindInvalidFaces({iFace}).empty()) return true;
    _Contents.insert(std::move(contents));
    return false;
  });
  return invalid;
}
