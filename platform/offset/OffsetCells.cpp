/*
 * Offsets a solid by cutting space into cells along its moved surfaces and keeping those that lie
 * inside the moved solid. Faces on one surface with the same move share a carrier, which gives one
 * grown face; the volume maker splits these faces against each other into walls and cells. Points
 * beside the walls vote for the cells, and the walls round the kept ones are joined again and
 * traced to their old faces. CellOffset has to make the cells first, then choose, then join, since
 * the later steps read the cells and the faces of each wall that the first one stores.
 */
#include "offset/OffsetCells.h"

#include <BOPAlgo_MakerVolume.hxx>
#include <BOPTools_AlgoTools3D.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepTools.hxx>
#include <BRepTopAdaptor_FClass2d.hxx>
#include <BRep_Tool.hxx>
#include <IntTools_Context.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "engine/EngineProgress.h"
#include "engine/LiftedTori.h"
#include "engine/ZorEngineAccess.h"
#include "engine/ZorShapeParts.h"
#include "offset/CellWalls.h"
#include "offset/JoinedFaces.h"
#include "offset/MovedInside.h"

namespace {

// Bounds both the gap between two foot points and the difference of their normals.
constexpr double SameSurface = 1e-6;
constexpr double BesideWall = 0.05;  // in ways, of points that are asked
// Must outweigh all votes that samples can give. A wall yields at most five samples, so a cell
// would need some 200000 walls to come near.
constexpr int Certain = 1000000;     // votes
constexpr int MostFreeForms = 4;     // the engine is slow with their offsets
constexpr int SamplesPerWall = 2;    // in each direction

struct ParamRange {
  double Low, High;
  bool IsWhole = false;  // all round
  // The length is in parameters here, not in space. A range of 3 on a period of 6.28 that grows by
  // 0.8 at both ends spans 4.6, which is over 0.7 of the period (4.4), so it becomes the full
  // turn. A shorter periodic range may run past the bounds of the surface; one without a period is
  // cut off at them.
  void Grow(double iLength, double iFirst, double iLast, double iPeriod) {
    Low -= iLength;
    High += iLength;
    if (iPeriod > 0) {
      IsWhole = High - Low > 0.7 * iPeriod;
      if (IsWhole) Low = iFirst, High = iFirst + iPeriod;
    } else {
      Low = std::max(Low, iFirst);
      High = std::min(High, iLast);
    }
  }
};

// Faces on one surface that move alike.
struct Carrier {
  MovedSheet Sheet;  // standing still: then round ones know no tips
  double Move;
  std::vector<int> Faces;
  ParamBox Box;  // in which they lie

  // Compares the two surfaces before they move, at the border points of the new face. Each point
  // is first brought onto the face's own sheet and from there onto the carrier's, so that the
  // surfaces are compared and not how well the border fits them. As normals must agree too,
  // surfaces that merely touch, or face opposite ways, stay apart.
  bool Carries(MovedSheet iSheet, const std::vector<gp_XYZ>& iBorder) const {
    if (iSheet.Move != Move || iSheet.Type() != Sheet.Type()) return false;
    iSheet.Move = 0;
    return std::ranges::all_of(iBorder, [&](const gp_XYZ& iPoint) {
      if (Sheet.IsPole(iPoint)) return true;
      gp_XY own = iSheet.Middle, place = Sheet.Middle;
      const MovedSheet::Foot foot = iSheet.FindFoot(iPoint, own), other = Sheet.FindFoot(foot.Point, place);
      return foot.Point.IsEqual(other.Point, SameSurface) && foot.Normal.IsEqual(other.Normal, SameSurface);
    });
  }
  void AddFace(int iFace, const std::vector<gp_XYZ>& iBorder) {
    Faces.push_back(iFace);
    // Passed on from point to point, so each search is given the parameters of the foot before.
    gp_XY place = Sheet.Middle;
    for (const gp_XYZ& point : iBorder) {
      Sheet.FindFoot(point, place);
      Box = {std::min(Box.LowU, place.X()), std::max(Box.HighU, place.X()), std::min(Box.LowV, place.Y()),
             std::max(Box.HighV, place.Y())};
    }
  }
};

std::vector<Carrier> FindCarriers(const MovedSkin& iSkin) {
  std::vector<Carrier> carriers;
  for (int number = 0; number < std::ssize(iSkin.Faces); number++) {
    const MovedSheet& sheet = iSkin.Faces[number].Sheet;
    const std::vector<gp_XYZ> border = TakeBorder(iSkin, iSkin.Faces[number]);
    auto carrier = std::ranges::find_if(carriers, [&](const Carrier& iCarrier) { return iCarrier.Carries(sheet, border); });
    if (carrier == carriers.end()) {
      constexpr double endless = std::numeric_limits<double>::infinity();
      // The box starts inside out, with infinite lows and minus infinite highs, so the first
      // border point sets all four limits. The move is kept beside the sheet, which is then set
      // back to stand still.
      carrier = carriers.insert(carrier, {sheet, sheet.Move, {}, {endless, -endless, endless, -endless}});
      carrier->Sheet.Move = 0;
    }
    carrier->AddFace(number, border);
  }
  return carriers;
}

// The moved surface as far as other faces may need it. None when nothing is left of it.
TopoDS_Face GrowFace(const Carrier& iCarrier, double iLength) {
  MovedSheet sheet = iCarrier.Sheet;
  sheet.Move = iCarrier.Move;
  const MovedSheet::MovedSurface moved = sheet.Moved();
  if (moved.Surface.IsNull()) return {};
  const ParamBox& box = iCarrier.Box;
  // The box was measured on the sheet at rest; the shift brings its V range to the parameters of
  // the moved surface.
  ParamRange u{box.LowU, box.HighU}, v{box.LowV + moved.ShiftV, box.HighV + moved.ShiftV};
  gp_Pnt point;
  gp_Vec du, dv;
  moved.Surface->D1((u.Low + u.High) / 2, (v.Low + v.High) / 2, point, du, dv);
  double firstU, lastU, firstV, lastV;
  moved.Surface->Bounds(firstU, lastU, firstV, lastV);
  if (sheet.Type() == GeomAbs_Cone) {  // one nappe only
    const gp_Cone cone = GeomAdaptor_Surface(moved.Surface).Cone();
    // The V at which the radius becomes zero: with a reference radius of 2 and a half angle of 30
    // degrees it is -4. It replaces the bound on the far side of the apex, so that growing stops
    // there.
    const double apex = -cone.RefRadius() / std::sin(cone.SemiAngle());
    ((v.Low + v.High) / 2 > apex ? firstV : lastV) = apex;
  }
  // Keeps the divisions below finite where the surface hardly changes with a parameter: none grows
  // by more than 1000.
  const double least = 1e-3 * iLength;
  // Turns a length in space into parameters by the speed at the middle of the box. On a cylinder
  // of radius 5 a length of 20 gives 4 radians at each end, which is all round.
  u.Grow(iLength / std::max(du.Magnitude(), least), firstU, lastU, moved.Surface->IsUPeriodic() ? moved.Surface->UPeriod() : 0);
  v.Grow(iLength / std::max(dv.Magnitude(), least), firstV, lastV, moved.Surface->IsVPeriodic() ? moved.Surface->VPeriod() : 0);
  const double lift = GeomAdaptor_Surface(moved.Surface).GetType() == GeomAbs_Torus ? FindLiftOnTorus(v.Low) : 0;
  BRepBuilderAPI_MakeFace maker(moved.Surface, u.Low, u.High, v.Low + lift, v.High + lift, 1e-7);
  return maker.IsDone() ? maker.Face() : TopoDS_Face();
}

struct WallSample {
  gp_Pnt Point;
  gp_Vec Normal;
};
// Takes one point that the engine finds inside the wall and up to four of a grid, so that narrow
// or hollow walls get a sample too. The normals are those of the surface, whatever the orientation
// of the wall; places without a clear normal are left out.
std::vector<WallSample> TakeWallSamples(const TopoDS_Face& iWall, const Handle(IntTools_Context) & iContext) {
  std::vector<gp_Pnt2d> places;
  gp_Pnt point;
  gp_Pnt2d inside;
  if (BOPTools_AlgoTools3D::PointInFace(iWall, point, inside, iContext) == 0) places.push_back(inside);
  ParamBox box{};
  BRepTools::UVBounds(iWall, box.LowU, box.HighU, box.LowV, box.HighV);
  BRepTopAdaptor_FClass2d border(iWall, 1e-7);
  // With two samples these lie at one and two thirds of the parameter box; those outside the
  // border or in a hole are dropped.
  for (int i = 1; i <= SamplesPerWall; i++)
    for (int j = 1; j <= SamplesPerWall; j++) {
      const gp_Pnt2d place(box.At(i / (SamplesPerWall + 1.), j / (SamplesPerWall + 1.)));
      if (border.Perform(place) == TopAbs_IN) places.push_back(place);
    }
  std::vector<WallSample> samples;
  const BRepAdaptor_Surface surface(iWall, false);
  for (const gp_Pnt2d& place : places) {
    gp_Vec du, dv;
    surface.D1(place.X(), place.Y(), point, du, dv);
    if (const gp_Vec normal = du ^ dv; normal.Magnitude() > 1e-12) samples.push_back({point, normal.Normalized()});
  }
  return samples;
}

class CellOffset {
 public:
  // Keeps only a reference to the moves, which must outlive this object. The reach is the farthest
  // that any face goes, whichever way, and sets the scale for growing and for the steps beside
  // walls.
  CellOffset(const ZorBody* iSolid, const FaceMoves& iMoves, double iGrowth)
      : _Solid(iSolid), _Moves(iMoves), _Growth(iGrowth), _Skin(ShapeOf(iSolid), iMoves) {
    for (const MovedFace& face : _Skin.Faces) _Reach = std::max(_Reach, std::abs(face.Sheet.Move));
  }
  // The result has no shape if there are more than four free-form faces or if the engine reports
  // errors.
  MovedFacesResult Run() {
    MovedFacesResult result;
    const auto isFree = [](const MovedFace& iFace) { return !iFace.Sheet.IsElementary(); };
    if (std::ranges::count_if(_Skin.Faces, isFree) > MostFreeForms || !MakeCells()) return result;
    const TopoDS_Shape whole = ChooseCells();
    if (!whole.IsNull()) DropTraces(whole, result);
    return result;
  }

 private:
  bool MakeCells();
  TopoDS_Shape ChooseCells();
  bool TurnDoubtfulCell(std::vector<int>& ioVotes) const;
  void DropTraces(const TopoDS_Shape& iWhole, MovedFacesResult& oResult) const;
  // The number of the skin face that a wall comes from, or -1. A wall that isn't among the cells'
  // has index 0, whose list stays empty.
  int OriginOf(const TopoDS_Shape& iWall) const {
    const std::vector<int>& faces = _FacesOfWalls[_Cells->Walls.FindIndex(iWall)];
    return faces.empty() ? -1 : faces.front();
  }

  const ZorBody* _Solid;
  const FaceMoves& _Moves;
  const double _Growth;
  const MovedSkin _Skin;
  double _Reach = 0;
  std::optional<CellWalls> _Cells;
  std::vector<std::vector<int>> _FacesOfWalls;  // of the skin; the first one counts
};

bool CellOffset::MakeCells() {
  const std::vector<Carrier> carriers = FindCarriers(_Skin);
  std::vector<std::pair<TopoDS_Face, const Carrier*>> grown;
  BOPAlgo_MakerVolume maker;
  for (const Carrier& carrier : carriers)
    if (const TopoDS_Face face = GrowFace(carrier, _Growth * _Reach); !face.IsNull()) {
      grown.emplace_back(face, &carrier);
      maker.AddArgument(face);
    }
  maker.SetIntersect(true);
  maker.SetAvoidInternalShapes(true);
  maker.Perform(EngineProgress());
  if (maker.HasErrors()) return false;
  _Cells.emplace(maker.Shape());
  // Walls count from 1; the list at 0 stays empty for walls that aren't found.
  _FacesOfWalls.resize(_Cells->Walls.Extent() + 1);
  for (const auto& [face, carrier] : grown) {
    TopTools_ListOfShape images = maker.Modified(face);
    // Faces that nothing has cut have no images and stand for themselves.
    if (images.IsEmpty()) images.Append(face);
    for (const TopoDS_Shape& image : images)
      if (const int wall = _Cells->Walls.FindIndex(image); wall > 0)
        _FacesOfWalls[wall].insert(_FacesOfWalls[wall].end(), carrier->Faces.begin(), carrier->Faces.end());
  }
  return true;
}

// Points beside each wall vote for both its cells.
TopoDS_Shape CellOffset::ChooseCells() {
  MovedInside moved(_Solid, _Moves, _Skin);
  const Handle(IntTools_Context) context = new IntTools_Context;
  std::vector<int> votes(_Cells->GetNumberOfCells() + 1);
  for (int wall = 1; wall <= _Cells->Walls.Extent(); wall++) {
    std::vector<int>& faces = _FacesOfWalls[wall];
    double least = std::numeric_limits<double>::infinity();
    for (const auto& [point, normal] : TakeWallSamples(TopoDS::Face(_Cells->Walls(wall)), context)) {
      // With a reach of 2 the points asked lie 0.1 off the wall on either side.
      const gp_XYZ step = normal.XYZ() * (BesideWall * _Reach);
      votes[_Cells->SidesOf(wall).Above] += moved.Contains(point.XYZ() + step) ? 1 : -1;
      votes[_Cells->SidesOf(wall).Below] += moved.Contains(point.XYZ() - step) ? 1 : -1;
      // Only walls with several possible faces need this. The one with the least distance over all
      // samples of the wall ends up in front, where OriginOf looks.
      for (std::size_t i = 0; i < faces.size() && faces.size() > 1; i++)
        if (const double distance = moved.FindDistance(faces[i], point); distance < least) {
          least = distance;
          std::swap(faces.front(), faces[i]);
        }
    }
  }
  // Set after the count, as walls have voted for index 0 as well. It is never kept, and being
  // certain it is never turned either.
  votes[0] = -Certain;
  while (TurnDoubtfulCell(votes)) {
  }
  // A cell with as many votes for as against is left out.
  return _Cells->Gather([&](int iCell) { return votes[iCell] > 0; });
}

// Where what stays touches itself along an edge, the least certain of the cells round it was misjudged.
bool CellOffset::TurnDoubtfulCell(std::vector<int>& ioVotes) const {
  // Only walls between a kept cell and a dropped one count, for these bound the result.
  TopTools_IndexedDataMapOfShapeListOfShape walls;
  for (int wall = 1; wall <= _Cells->Walls.Extent(); wall++) {
    const CellWalls::Sides& sides = _Cells->SidesOf(wall);
    if ((ioVotes[sides.Above] > 0) != (ioVotes[sides.Below] > 0))
      TopExp::MapShapesAndAncestors(_Cells->Walls(wall), TopAbs_EDGE, TopAbs_FACE, walls);
  }
  for (int edge = 1; edge <= walls.Extent(); edge++) {
    // An edge of a sound solid has two such walls. Two kept cells that meet only along the edge
    // give four.
    if (walls(edge).Extent() < 3 || BRep_Tool::Degenerated(TopoDS::Edge(walls.FindKey(edge)))) continue;
    int doubtful = 0;
    for (const TopoDS_Shape& wall : walls(edge)) {
      const CellWalls::Sides& sides = _Cells->SidesOf(_Cells->Walls.FindIndex(wall));
      // With votes of 30, -25, 3 and -18 round an edge, the cell with 3 is dropped, and two walls
      // are left there.
      for (const int cell : {sides.Above, sides.Below})
        if (std::abs(ioVotes[cell]) < std::abs(ioVotes[doubtful])) doubtful = cell;
    }
    // All cells round this edge are settled already, so it stays as it is.
    if (doubtful == 0) continue;
    // A turned cell can't be chosen again, so the caller's loop ends after at most one turn for
    // each cell.
    ioVotes[doubtful] = ioVotes[doubtful] > 0 ? -Certain : Certain;  // once
    // The walls gathered above no longer fit the votes, so the caller starts anew.
    return true;
  }
  return false;
}

// Where faces have grown too far they cut others, whose pieces become one again.
void CellOffset::DropTraces(const TopoDS_Shape& iWhole, MovedFacesResult& oResult) const {
  TopTools_IndexedDataMapOfShapeListOfShape neighbours;
  TopExp::MapShapesAndAncestors(iWhole, TopAbs_EDGE, TopAbs_FACE, neighbours);
  TopTools_MapOfShape borders;
  // Edges between walls of the same old face are left out of the borders: they are cuts by other
  // surfaces, or lie between faces of one carrier that come from the same face.
  for (int edge = 1; edge <= neighbours.Extent(); edge++)
    if (OriginOf(neighbours(edge).First()) != OriginOf(neighbours(edge).Last())) borders.Add(neighbours.FindKey(edge));
  std::vector<std::pair<TopoDS_Shape, TopoDS_Face>> origins;
  // Walls without a known face get no origin.
  for (const TopoDS_Face& wall : FacesIn(iWhole))
    if (const int face = OriginOf(wall); face >= 0) origins.emplace_back(wall, _Skin.Faces[face].Old);
  TakeJoined(iWhole, borders, origins, oResult);
}

}  // namespace

// The growth counts in farthest moves: 4 with a reach of 5 extends the faces by 20. Exceptions of
// the engine reach the caller, who also has to judge the result.
MovedFacesResult OffsetByCells(const ZorBody* iSolid, const FaceMoves& iMoves, double iGrowth) {
  return CellOffset(iSolid, iMoves, iGrowth).Run();
}
