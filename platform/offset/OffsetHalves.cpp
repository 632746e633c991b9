/*
 * Moves the faces of a solid in two overlapping parts and joins the results at a plane across one
 * axis. The constructor of HalvedSolid measures how far faces move and lets FindParting choose the
 * plane. MovePart then runs for either side: it cuts out the part, moves it through OffsetBody,
 * cuts it again at the plane itself and puts its faces into _Pieces. Join sews these, so it must
 * come after both sides have succeeded. Any failure leaves the result without a shape, and where
 * OffsetBody refused a part, its reason and faces are passed on.
 */
#include "offset/OffsetHalves.h"

#include <BRepAlgoAPI_Common.hxx>
#include <BRepBndLib.hxx>
#include <BRepBuilderAPI_Sewing.hxx>
#include <BRepPrimAPI_MakeBox.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <TopExp.hxx>
#include <TopTools_DataMapOfShapeReal.hxx>
#include <TopTools_DataMapOfShapeShape.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>

#include "cut/SewnFaces.h"
#include "engine/EngineProgress.h"
#include "engine/SolidsOfShells.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"
#include "offset/JoinedFaces.h"
#include "offset/OffsetBody.h"
#include "offset/SteppedFaces.h"
#include "topology/ZorBodyTable.h"

namespace {

constexpr double Influence = 3;          // of faces on others, in ways
constexpr double LeastClearance = 0.05;  // of the plane between the parts from corners, in ways
constexpr double SewingTolerance = 1e-4;

// A plane across an axis of space.
struct Parting {
  // Counted from one, as Coord and SetCoord of the engine do. A clearance below zero means that no
  // axis was fit, and Run then gives up.
  int Axis = 1;
  double Place = 0, Clearance = -1;
};

gp_XYZ CornerOf(const Bnd_Box& iBox, bool iIsHigh) { return (iIsHigh ? iBox.CornerMax() : iBox.CornerMin()).XYZ(); }

// With as many corners on either side, but away from them all: so no face lies in the plane, nor in those where the parts end.
Parting FindParting(const TopoDS_Shape& iSolid, double iMargin) {
  constexpr int places = 60;
  TopTools_IndexedMapOfShape vertices;
  TopExp::MapShapes(iSolid, TopAbs_VERTEX, vertices);
  std::vector<double> corners[3];
  for (const int axis : {0, 1, 2}) {
    for (int i = 1; i <= vertices.Extent(); i++)
      corners[axis].push_back(BRep_Tool::Pnt(TopoDS::Vertex(vertices(i))).Coord(axis + 1));
    std::ranges::sort(corners[axis]);
  }
  const auto lengthOf = [&](int iAxis) { return corners[iAxis].back() - corners[iAxis].front(); };
  Parting parting;
  for (const int axis : {0, 1, 2}) {
    // Each part runs on for a margin beyond the plane, so a short axis would leave parts that are
    // nearly the whole solid. With faces that move by 1 the margin is 3, and an axis needs a
    // length of 9.
    if (lengthOf(axis) < 3 * iMargin || lengthOf(axis) < 0.5 * std::max({lengthOf(0), lengthOf(1), lengthOf(2)})) continue;
    const auto clearanceOf = [&](double iPlace) {
      // The first corner that is not below the place, and the one before it. Where there is none
      // on a side, the margin stands in for the distance.
      const auto next = std::ranges::lower_bound(corners[axis], iPlace);
      return std::min(next == corners[axis].end() ? iMargin : *next - iPlace,
                      next == corners[axis].begin() ? iMargin : iPlace - *(next - 1));
    };
    // Places are tried between the corners at three and seven tenths of the sorted list: with 20
    // vertices, between those at index 6 and 14. That keeps the numbers on both sides roughly
    // even.
    const double low = corners[axis][vertices.Extent() * 3 / 10], high = corners[axis][vertices.Extent() * 7 / 10];
    for (int i = 0; i <= places; i++) {
      const double place = low + (high - low) * i / places;
      // Three planes must keep clear of corners: the parting itself and those a margin to either
      // side, where MovePart ends the overlapping parts. The worst of them counts.
      const double clearance = std::min({clearanceOf(place), clearanceOf(place - iMargin), clearanceOf(place + iMargin)});
      if (clearance > parting.Clearance) parting = {axis + 1, place, clearance};
    }
  }
  return parting;
}

class HalvedSolid {
 public:
  HalvedSolid(const ZorBody* iSolid, const FaceMoves& iMoves) : _Solid(iSolid), _Shape(ShapeOf(iSolid)), _Moves(iMoves) {
    BRepBndLib::Add(_Shape, _Box, false);
    // The margin for the parting derives from the farthest move, so this has to be known before
    // FindParting is called.
    for (const TopoDS_Face& face : FacesIn(_Shape)) _Reach = std::max(_Reach, std::abs(iMoves.Offset(face)));
    _Parting = FindParting(_Shape, Influence * _Reach);
  }
  MovedFacesResult Run() {
    MovedFacesResult result;
    if (_Parting.Clearance < LeastClearance * _Reach) return result;
    for (const int side : {-1, 1})
      if (!MovePart(side, result)) return result;
    Join(result);
    return result;
  }

 private:
  // All that lies on one side of a plane.
  TopoDS_Shape MakeRoom(int iSide, double iPlace) const {
    // The box is widened by more than three times the farthest move, which leaves room for faces
    // that have moved outwards. Then one end is put on the plane: the high one for side -1, the
    // low one for side 1.
    gp_XYZ low = CornerOf(_Box, false), high = CornerOf(_Box, true);
    const gp_XYZ beyond = gp_XYZ(1.1, 1.3, 1.2) * (Influence * _Reach);
    low -= beyond;
    high += beyond;
    (iSide < 0 ? high : low).SetCoord(_Parting.Axis, iPlace);
    return BRepPrimAPI_MakeBox(gp_Pnt(low), gp_Pnt(high)).Shape();
  }
  bool MovePart(int iSide, MovedFacesResult& ioResult);
  void Join(MovedFacesResult& ioResult) const;

  const ZorBody* _Solid;
  const TopoDS_Shape& _Shape;
  const FaceMoves& _Moves;
  Bnd_Box _Box;
  double _Reach = 0;
  Parting _Parting;
  std::vector<std::pair<TopoDS_Face, TopoDS_Face>> _Pieces;  // moved, each with its origin if that is known
};

bool HalvedSolid::MovePart(int iSide, MovedFacesResult& ioResult) {
  // The part reaches past the plane. With the plane at 10 and a farthest move of 1, the lower part
  // ends at 13 and the upper one begins at 7.
  BRepAlgoAPI_Common part(_Shape, MakeRoom(iSide, _Parting.Place - iSide * Influence * _Reach), EngineProgress());
  const std::vector<TopoDS_Face> faces = FacesIn(_Shape);
  // A part with nearly all the faces would be hardly easier to move than the whole: of 100 faces
  // it may have 90, but not 91.
  if (part.HasErrors() || FacesIn(part.Shape()).size() > 0.9 * static_cast<double>(faces.size())) return false;
  if (PartsOfKind(part.Shape(), TopAbs_SOLID).empty()) return true;  // nothing lies there
  const DividedShape divided = DivideClosed(part.Shape());
  if (divided.Shape.IsNull()) return false;
  const ZorTemporary<ZorBody> body(ZorCreateBodyFromShape(_Solid->GetFactory(), divided.Shape));
  TopTools_DataMapOfShapeShape origins;  // where the part ends there are none
  for (const TopoDS_Face& face : faces) {
    // The engine lists no modified faces for one that it took over as it was; such a face stands
    // for itself. Each piece is then traced back to its face in the solid.
    if (part.IsDeleted(face)) continue;
    TopTools_ListOfShape images = part.Modified(face), pieces;
    if (images.IsEmpty()) images.Append(face);
    for (const TopoDS_Shape& image : images) divided.Pieces(image, pieces);
    for (const TopoDS_Shape& piece : pieces) origins.Bind(piece, face);
  }
  // Faces without an origin are those where the part was cut off. They stay where they are while
  // their neighbours move, which is wrong for the solid, but lies three ways from the plane and is
  // cut away below.
  FaceMoves moves{[&](const TopoDS_Face& iFace) {
                    const TopoDS_Shape* const origin = origins.Seek(iFace);
                    return origin ? _Moves.Offset(TopoDS::Face(*origin)) : 0;
                  },
                  nullptr, _Moves.Tolerance, _Moves.KeepsParameters};
  moves.IsPart = true;
  const MovedFacesResult moved = OffsetBody(body.get(), moves);
  if (moved.Shape.IsNull()) {
    // The caller knows the faces of the solid, not those of the part, so refused ones are
    // translated back. Cut ends have no origin and drop out.
    ioResult.Reason = moved.Reason;
    ioResult.Refusal = moved.Refusal;
    for (const TopoDS_Face& face : moved.Refused)
      if (const TopoDS_Shape* const origin = origins.Seek(face)) ioResult.Refused.push_back(TopoDS::Face(*origin));
    return false;
  }
  const TopoDS_Shape room = MakeRoom(iSide, _Parting.Place);
  BRepAlgoAPI_Common cut(moved.Shape, room, EngineProgress());
  if (cut.HasErrors()) return false;
  const auto imagesOf = [&](const TopoDS_Shape& iFace) {
    TopTools_ListOfShape images = cut.Modified(iFace);
    if (images.IsEmpty()) images.Append(iFace);
    return images;
  };
  // Two steps lead from a face of the part to its final pieces: what moving made of it, and what
  // the cut at the plane made of that. Each piece is bound straight to the face of the solid.
  TopTools_DataMapOfShapeShape originsOfMoved;
  for (TopTools_DataMapIteratorOfDataMapOfShapeListOfShape old(moved.Images); old.More(); old.Next())
    if (const TopoDS_Shape* const origin = origins.Seek(old.Key()))
      for (const TopoDS_Shape& image : old.Value())
        if (image.ShapeType() == TopAbs_FACE)
          for (const TopoDS_Shape& piece : imagesOf(image)) originsOfMoved.Bind(piece, *origin);
  // The faces of the room that close the cut part have to go, or both parts would bring a wall in
  // the plane and the sewn solid would be divided there.
  TopTools_MapOfShape ends;
  for (const TopoDS_Face& face : FacesIn(room))
    for (const TopoDS_Shape& end : imagesOf(face)) ends.Add(end);
  for (const TopoDS_Face& face : FacesIn(cut.Shape())) {
    if (ends.Contains(face)) continue;
    const TopoDS_Shape* const origin = originsOfMoved.Seek(face);
    _Pieces.emplace_back(face, origin ? TopoDS::Face(*origin) : TopoDS_Face());
  }
  return true;
}

void HalvedSolid::Join(MovedFacesResult& ioResult) const {
  BRepBuilderAPI_Sewing sewing(SewingTolerance);
  for (const auto& [face, origin] : _Pieces) sewing.Add(face);
  sewing.Perform(EngineProgress());
  const std::vector<TopoDS_Shape> shells = PartsOfKind(sewing.SewedShape(), TopAbs_SHELL);
  // A free edge means that the borders of the two parts did not meet in the plane within the
  // sewing tolerance. The result then stays without a shape.
  if (shells.empty() || HasFreeEdges(sewing.SewedShape())) return;
  const std::vector<TopoDS_Shape> solids = MakeSolids(shells, SewingTolerance);
  if (solids.empty()) return;
  const TopoDS_Shape whole = solids.size() == 1 ? solids.front() : TopoDS_Shape(GatherShapes(solids));

  // Edges that lie in the plane are mere seams of the parting and are left out of those to keep.
  // An edge counts as a seam when both ends of its box are within 0.001 of the plane; the box is
  // taken without tolerances, which could make a seam look thicker than that.
  TopTools_IndexedMapOfShape edges;
  TopExp::MapShapes(whole, TopAbs_EDGE, edges);
  TopTools_MapOfShape kept;
  for (int i = 1; i <= edges.Extent(); i++) {
    Bnd_Box box;
    BRepBndLib::AddOptimal(edges(i), box, false, false);
    const double low = CornerOf(box, false).Coord(_Parting.Axis), high = CornerOf(box, true).Coord(_Parting.Axis);
    if (std::max(std::abs(low - _Parting.Place), std::abs(high - _Parting.Place)) > 10 * SewingTolerance) kept.Add(edges(i));
  }
  std::vector<std::pair<TopoDS_Shape, TopoDS_Face>> origins;
  // Sewing may have replaced a face by a copy, so the origin goes with the one that is in the sewn
  // shape now.
  for (const auto& [face, origin] : _Pieces)
    if (!origin.IsNull()) origins.emplace_back(sewing.IsModified(face) ? sewing.Modified(face) : face, origin);
  TakeJoined(whole, kept, origins, ioResult);
}

}  // namespace

MovedFacesResult OffsetInHalves(const ZorBody* iSolid, const FaceMoves& iMoves) { return HalvedSolid(iSolid, iMoves).Run(); }
