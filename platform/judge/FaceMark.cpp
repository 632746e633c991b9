/*
 * Boils the exact geometry of a face, or of one edge on it, down to two 64-bit words. A reader
 * starts with the surface and its place, then takes either the face's cells or the single edge.
 * Spline numbers go into the mark straight from memory, while other geometry passes through the
 * engine's binary writers into the same mark. Neither way buffers anything, so both stay in the
 * order of the calls, on which the mark depends. Meshes aren't read, so meshing alone changes
 * nothing in it.
 */
#include "judge/FaceMark.h"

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
#include <Geom2d_BSplineCurve.hxx>
#include <Geom_BSplineCurve.hxx>
#include <Geom_BSplineSurface.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS_Iterator.hxx>
#include <bit>
#include <cstring>
#include <ostream>
#include <streambuf>

namespace {

// Makes a mark of what is written to it.
class Marker : public std::streambuf {
 public:
  const FaceMark& Get() const { return _Mark; }
  // The multipliers are odd and the shifts can be undone, so for a given word no two states fall
  // together. The halves mix differently, so that what collides in one seldom does in the other.
  void Add(std::uint64_t iWord) {
    _Mark.First = (_Mark.First ^ iWord) * 0x9E3779B97F4A7C15;
    _Mark.First ^= _Mark.First >> 29;
    _Mark.Second = (std::rotl(_Mark.Second, 23) + iWord) * 0xD6E8FEB86659FD93;
    _Mark.Second ^= _Mark.Second >> 32;
  }
  // With the low byte first in memory, 11 bytes make one whole word and then one of the count 3,
  // the three bytes and zeros. The count tells trailing zero bytes from none. The same bytes in
  // other portions make another mark.
  void Add(const void* iBytes, std::size_t iCount) {
    const char* from = static_cast<const char*>(iBytes);
    std::uint64_t word = 0;
    for (; iCount >= sizeof word; from += sizeof word, iCount -= sizeof word) {
      std::memcpy(&word, from, sizeof word);
      Add(word);
    }
    if (iCount == 0) return;
    word = iCount;
    std::memcpy(reinterpret_cast<char*>(&word) + 1, from, iCount);
    Add(word);
  }

 protected:
  std::streamsize xsputn(const char* iBytes, std::streamsize iCount) override {
    Add(iBytes, std::size_t(iCount));
    return iCount;
  }
  // Without a put area single characters come here, each as a word of its own. Returning eof would
  // set the stream's bad bit.
  int_type overflow(int_type iByte) override {
    Add(std::uint64_t(iByte));
    return traits_type::not_eof(iByte);
  }

 private:
  FaceMark _Mark;
};

class FaceReader {
 public:
  // The surface comes without its location, which is put into _Place and added after it.
  explicit FaceReader(const TopoDS_Face& iFace) : _Surface(BRep_Tool::Surface(iFace, _Place)) {
    AddSurface();
    AddPlace(_Place);
  }
  void AddCells(const TopoDS_Face& iFace) {
    TopExp::MapShapes(iFace, _Cells);
    AddCell(iFace);
  }
  // Also where it lies on other faces: it has to have the same parameters there.
  void AddEdgeAlone(const TopoDS_Edge& iEdge) {
    // AddEdge passes over curves on other faces, so the loop below adds the range of every curve,
    // those already read included.
    _Marker.Add(std::uint64_t(iEdge.Orientation()));
    AddPlace(iEdge.Location());
    AddEdge(iEdge);
    for (const Handle(BRep_CurveRepresentation) & curve : static_cast<const BRep_TEdge*>(iEdge.TShape().get())->Curves())
      if (const auto* const line = dynamic_cast<const BRep_GCurve*>(curve.get())) {
        Add(line->First());
        Add(line->Last());
      }
  }
  const FaceMark& Get() const { return _Marker.Get(); }

 private:
  // By bits, without any tolerance: even 0.0 and -0.0 differ.
  void Add(double iNumber) { _Marker.Add(std::bit_cast<std::uint64_t>(iNumber)); }
  void AddPlace(const TopLoc_Location& iPlace) {
    if (!iPlace.IsIdentity()) _Out << iPlace.Transformation();
  }
  // Splines have by far the most numbers, and the engine writes them one by one.
  template <class Array>
  void AddAll(const Array& iNumbers) {
    _Marker.Add(&iNumbers.First(), std::size_t(iNumbers.Size()) * sizeof(typename Array::value_type));
  }
  // False for null, which is what the cast gives for other curves: these then go to the engine's
  // writer.
  template <class Spline>
  bool AddSpline(const Spline* iSpline) {
    if (!iSpline) return false;
    _Marker.Add(std::uint64_t(2 * iSpline->Degree() + iSpline->IsPeriodic()));
    AddAll(iSpline->Poles());
    if (iSpline->Weights()) AddAll(*iSpline->Weights());
    AddAll(iSpline->Knots());
    AddAll(iSpline->Multiplicities());
    return true;
  }
  void AddCurve(const Handle(Geom_Curve) & iCurve) {
    if (!AddSpline(dynamic_cast<const Geom_BSplineCurve*>(iCurve.get()))) BinTools_CurveSet::WriteCurve(iCurve, _Out);
  }
  void AddCurve(const Handle(Geom2d_Curve) & iCurve) {
    if (!AddSpline(dynamic_cast<const Geom2d_BSplineCurve*>(iCurve.get()))) BinTools_Curve2dSet::WriteCurve2d(iCurve, _Out);
  }
  void AddSurface() {
    const auto* const spline = dynamic_cast<const Geom_BSplineSurface*>(_Surface.get());
    if (!spline) return BinTools_SurfaceSet::WriteSurface(_Surface, _Out);
    // The poles follow as one flat run, so the number along U has to tell 4 by 6 from 6 by 4.
    for (const int number :
         {spline->UDegree(), spline->VDegree(), int(spline->IsUPeriodic()), int(spline->IsVPeriodic()), spline->NbUPoles()})
      _Marker.Add(std::uint64_t(number));
    const TColgp_Array2OfPnt& poles = spline->Poles();
    _Marker.Add(&poles(1, 1), std::size_t(poles.Size()) * sizeof(gp_Pnt));
    if (const TColStd_Array2OfReal* const weights = spline->Weights())
      _Marker.Add(&(*weights)(1, 1), std::size_t(weights->Size()) * sizeof(double));
    AddAll(spline->UKnots());
    AddAll(spline->VKnots());
    AddAll(spline->UMultiplicities());
    AddAll(spline->VMultiplicities());
  }

  void AddCell(const TopoDS_Shape& iCell) {
    // The map ignores orientation, so it is packed in here: orientation (0 to 3) and closedness
    // take less than 8. Number 3, reversed and open, gives 3 * 8 + 1 * 2 + 0 = 26.
    _Marker.Add(std::uint64_t(_Cells.FindIndex(iCell)) * 8 + std::uint64_t(iCell.Orientation()) * 2 + iCell.Closed());
    AddPlace(iCell.Location());
    if (iCell.ShapeType() == TopAbs_FACE) {
      const auto* const face = static_cast<const BRep_TFace*>(iCell.TShape().get());
      Add(face->Tolerance());
      _Marker.Add(face->NaturalRestriction());
    } else if (iCell.ShapeType() == TopAbs_EDGE) {
      AddEdge(iCell);
    } else if (iCell.ShapeType() == TopAbs_VERTEX) {
      const auto* const vertex = static_cast<const BRep_TVertex*>(iCell.TShape().get());
      _Marker.Add(&vertex->Pnt(), sizeof(gp_Pnt));
      Add(vertex->Tolerance());
      for (const Handle(BRep_PointRepresentation) & point : vertex->Points()) Add(point->Parameter());
    }
    // Parts come with their own orientation and location, not combined with those of the cell
    // around them, which are already in the mark. A part used twice is read twice.
    for (TopoDS_Iterator part(iCell, false, false); part.More(); part.Next()) AddCell(part.Value());
    _Marker.Add(0);  // no cell's number
  }

  void AddEdge(const TopoDS_Shape& iEdge) {
    const auto* const edge = static_cast<const BRep_TEdge*>(iEdge.TShape().get());
    Add(edge->Tolerance());
    _Marker.Add(std::uint64_t(4 * edge->SameParameter() + 2 * edge->SameRange() + edge->Degenerated()));
    // The engine keeps the place of a curve's surface relative to the edge, so the edge's location
    // is divided out before comparing.
    const TopLoc_Location place = _Place.Predivided(iEdge.Location());
    for (const Handle(BRep_CurveRepresentation) & curve : edge->Curves()) {
      const bool isOnFace = curve->IsCurveOnSurface(_Surface, place);
      // Leaves out polygons, continuity between faces, curves on other surfaces and the empty 3D
      // curve of a degenerated edge. What remains is a BRep_GCurve, on which the cast below
      // relies.
      if (!isOnFace && (!curve->IsCurve3D() || curve->Curve3D().IsNull())) continue;
      const auto* const line = static_cast<const BRep_GCurve*>(curve.get());
      Add(line->First());
      Add(line->Last());
      if (isOnFace) {
        AddCurve(curve->PCurve());
        // A seam has a second curve on the same surface, for its other side.
        if (curve->IsCurveOnClosedSurface()) AddCurve(curve->PCurve2());
      } else {
        AddPlace(curve->Location());
        AddCurve(curve->Curve3D());
      }
    }
  }

  // The order of these members matters: _Place must exist before the surface's initializer fills
  // it, and each stream needs the one before it.
  TopLoc_Location _Place;
  const Handle(Geom_Surface) _Surface;
  TopTools_IndexedMapOfShape _Cells;
  Marker _Marker;
  std::ostream _Text{&_Marker};
  BinTools_OStream _Out{_Text};
};

}  // namespace

FaceMark MarkFace(const TopoDS_Face& iFace) {
  FaceReader reader(iFace);
  reader.AddCells(iFace);
  return reader.Get();
}

// Of the face only surface and place count here, so changes to its tolerance or its other edges
// leave this mark alone.
FaceMark MarkEdgeOn(const TopoDS_Face& iFace, const TopoDS_Edge& iEdge) {
  FaceReader reader(iFace);
  reader.AddEdgeAlone(iEdge);
  return reader.Get();
}
