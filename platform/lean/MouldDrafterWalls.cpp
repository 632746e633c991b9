#include "lean/MouldDrafter.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepAdaptor_Surface.hxx>
#include <BRep_Builder.hxx>
#include <BRep_Tool.hxx>
#include <GCPnts_AbscissaPoint.hxx>
#include <TopExp.hxx>
#include <TopExp_Explorer.hxx>
#include <TopTools_DataMapOfShapeInteger.hxx>
#include <TopTools_DataMapOfShapeReal.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Compound.hxx>
#include <algorithm>
#include <array>
#include <functional>
#include <optional>
#include <vector>

#include "lean/DraftCells.h"
#include "lean/Isocline.h"
#include "lean/MouldSkin.h"
#include "lean/WallProfile.h"
#include "lean/WallRim.h"

double MouldDrafter::FindFoot(const TopoDS_Face& iFace) const {
  double foot = Far;
  for (TopExp_Explorer vertex(iFace, TopAbs_VERTEX); vertex.More(); vertex.Next())
    foot = std::min(foot, _Way.Pull * gp_Vec(BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current())).XYZ()));
  return foot;
}

bool MouldDrafter::IsThin(const TopoDS_Face& iFace, const TopoDS_Shape& iOthers, Behind iBehind) const {
  const BRepAdaptor_Surface surface(iFace, false);
  if (surface.GetType() != GeomAbs_Plane) return false;
  const auto heightOf = [this](const gp_Pnt& iPoint) { return _Way.Pull * gp_Vec(iPoint.XYZ()); };
  const double foot = FindFoot(iFace);
  double top = -Far, highest = -Far;
  for (TopExp_Explorer vertex(iFace, TopAbs_VERTEX); vertex.More(); vertex.Next())
    top = std::max(top, heightOf(BRep_Tool::Pnt(TopoDS::Vertex(vertex.Current()))));
  VisitBorders(iFace, [&](const WallBorder& iBorder) { top = std::max(top, heightOf(iBorder.Point)); });
  const int steps = _Way.MayOpenHoles ? 12 : 6;
  AnyPlace(
      iFace,
      [&](const gp_Pnt& iPoint, const gp_Vec&) {
        highest = std::max(highest, heightOf(iPoint));
        return false;
      },
      false, steps);
  // A hollow behind a small part of it may open.
  constexpr double most = 0.1;
  constexpr double waysToLeant = 7. / 6;
  TopTools_DataMapOfShapeReal feet;
  const auto footOf = [&](const TopoDS_Face& iOther) {
    if (!feet.IsBound(iOther)) feet.Bind(iOther, FindFoot(iOther));
    return feet.Find(iOther);
  };
  // A hollow that begins in the wall itself gets a wider mouth.
  TopTools_IndexedMapOfShape borders;
  TopExp::MapShapes(iFace, TopAbs_EDGE, borders);
  TopTools_DataMapOfShapeInteger beside;
  const auto isBeside = [&](const TopoDS_Face& iOther) {
    if (!beside.IsBound(iOther)) {
      bool touches = false;
      VisitEdges(iOther, [&](const TopoDS_Edge& iEdge) { touches = touches || borders.Contains(iEdge); });
      beside.Bind(iOther, touches);
    }
    return beside.Find(iOther) != 0;
  };
  // Where two flat walls meet in a sharp corner they are near each other, too, but there that corner alone goes back.
  const auto isAtCorner = [&](const TopoDS_Face& iOther) {
    return BRepAdaptor_Surface(iOther, false).GetType() == GeomAbs_Plane && isBeside(iOther);
  };
  std::optional<FacesAlong> behind;
  int all = 0, thin = 0, atTop = 0, thinAtTop = 0, cornerAtTop = 0;
  AnyPlace(
      iFace,
      [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
        if (!behind) behind.emplace(iOthers, gp_Dir(iNormal), *_FacesForLines);
        // All places lie below the top. The highest ones stand for it.
        const double height = heightOf(iPoint);
        const bool isAtTop = height > highest - Apart;
        const double tangent = _Way.Sine / _Way.Cosine, level = isAtTop ? std::max(height, top) : height,
                     way = tangent * (level - foot);
        ++all;
        atTop += isAtTop;
        const auto reachOf = [&](const TopoDS_Face& iOther) {
          if (iBehind == Behind::HasLeant) return waysToLeant * way;
          if (iBehind == Behind::Stays) return isBeside(iOther) ? 0 : way;
          // Bores that begin lower hardly come nearer than the wall itself goes, as they are narrow there.
          const bool isFlat = BRepAdaptor_Surface(iOther, false).GetType() == GeomAbs_Plane;
          const double its = std::clamp(tangent * (level - footOf(iOther)), 0., isFlat ? Far : way);
          return way + (iBehind == Behind::MayLean ? std::max(way, its) : its);
        };
        if (way <= Apart || !behind->MeetBehind(iPoint, Apart, reachOf)) return false;
        if (!behind->MeetBehind(iPoint, Apart,
                                [&](const TopoDS_Face& iOther) { return isAtCorner(iOther) ? 0 : reachOf(iOther); })) {
          cornerAtTop += isAtTop;
          return false;
        }
        ++thin;
        thinAtTop += isAtTop;
        return isAtTop && !_Way.MayOpenHoles;
      },
      false, steps);
  // Above a parting a wall may even lean into a hollow that opens in its top, unless that takes most of it. A round end has
  // next to no top.
  const int mostAtTop = _Way.MayOpenHoles ? std::max(atTop, all / steps) / 2 : 0;
  return thinAtTop > mostAtTop || thin > most * all || 2 * cornerAtTop > atTop;
}

void MouldDrafter::AddThinWalls(Walls& ioThin) {
  const BRep_Builder make;
  TopoDS_Compound leaning;
  make.MakeCompound(leaning);
  for (const TopoDS_Face& wall : _Walls) make.Add(leaning, wall);
  TopoDS_Compound leant;
  make.MakeCompound(leant);
  for (TopTools_MapOfShape::Iterator face(_Leaning); face.More(); face.Next()) make.Add(leant, face.Value());
  std::ranges::stable_sort(ioThin, std::greater(), AreaOf);
  for (const TopoDS_Face& wall : ioThin) {
    if (IsThin(wall, _Shape, Behind::Stays) || IsThin(wall, leant, Behind::HasLeant)) continue;
    if (IsThin(wall, leaning, Behind::Leans)) {
      _Waiting.Add(wall);
      continue;
    }
    make.Add(leaning, wall);
    _Walls.push_back(wall);
  }
}

// By taking matter away nothing leaves the mould from under a roof, but for the roof itself. A flat wall, which leans with what
// covers it, may lie open at its ends alone, where a coarse grid has no place.
bool MouldDrafter::LiesOpen(const TopoDS_Face& iFace, FacesAlong& ioSolid) const {
  constexpr int fine = 24;
  constexpr double least = 0.05;
  const bool isFlat = BRepAdaptor_Surface(iFace, false).GetType() == GeomAbs_Plane;
  if (isFlat && FindRise(iFace, _Way.Pull) < -_Way.Sine / 2) return false;  // it hides itself, and too much would go with it
  const double beside = Apart + (isFlat ? FindOverhang(iFace, _Way.Pull) : 0);
  int all = 0, open = 0;
  const auto isOpen = [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
    const bool isHere = !ioSolid.Meet(iPoint.Translated(iNormal * beside), 0, Far);
    ++all;
    open += isHere;
    return isHere;
  };
  if (AnyPlaceIfNarrow(iFace, isOpen)) return true;
  if (!isFlat) return false;
  // Most often places lie one above the other: there one line tells for all of them.
  struct Column {
    gp_Vec Foot;
    double Top;  // of what it meets
  };
  std::vector<Column> columns;
  all = open = 0;
  AnyPlace(
      iFace,
      [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
        const gp_Vec place = gp_Vec(iPoint.XYZ()) + iNormal * beside, foot = place - _Way.Pull * (place * _Way.Pull);
        auto column =
            std::ranges::find_if(columns, [&](const Column& iKnown) { return (iKnown.Foot - foot).SquareMagnitude() < 1e-14; });
        if (column == columns.end()) {
          if (columns.size() > 2 * fine) return isOpen(iPoint, iNormal) && false;
          const std::vector<double> places = ioSolid.FindPlaces(place.XYZ());
          column = columns.insert(column, Column{foot, places.empty() ? -Far : place * _Way.Pull + places.front()});
        }
        ++all;
        open += column->Top < place * _Way.Pull;
        return false;
      },
      false, fine);
  return open > least * all;
}

void MouldDrafter::CollectWalls() {
  _Walls.clear();
  _AllWalls.Clear();
  _Waiting.Clear();
  Walls thin;  // those that can't lean with the one behind them
  FacesAlong solid(_Shape, _Request.Pull, *_FacesForLines);
  for (TopExp_Explorer each(_Shape, TopAbs_FACE); each.More(); each.Next()) {
    const TopoDS_Face face = TopoDS::Face(each.Current());
    const double rise = FindRise(face, _Way.Pull);  // each piece lies on one side of its isoclines
    if (rise > _Way.Sine - LeastRise || _Kept.Contains(face) || !IsAboveParting(face)) continue;
    const bool isBottom = _Parting.IsNull() && rise < -0.5 && !AnyPlace(face, [&](const gp_Pnt& iPoint, const gp_Vec& iNormal) {
                            return solid.Meet(iPoint.Translated((iNormal - _Way.Pull) * Apart), -Far, 0);
                          });
    const bool isOpen = _Request.IsAdding || LiesOpen(face, solid);
    if (!isBottom && isOpen)
      (!_Request.IsAdding && !_TakesThinWalls && IsThin(face, _Shape, Behind::MayLean) ? thin : _Walls).push_back(face);
  }
  AddThinWalls(thin);
  if (_Parting.IsNull() && !_IsInPieces) LeaveWallsWithoutGround(solid);
  for (const TopoDS_Face& wall : _Walls) _AllWalls.Add(wall);
}

// Whether there is nothing below most of the foot of a wall, which may come in pieces.
static bool EndsInAir(const std::vector<TopoDS_Face>& iPieces, const gp_Vec& iPull, FacesAlong& ioSolid) {
  constexpr double least = 0.3;  // no borders beside walls that lean
  constexpr std::array ratios{0.1, 0.3, 0.5, 0.7, 0.9};
  double foot = 0, open = 0;
  for (const TopoDS_Face& piece : iPieces)
    VisitEdges(piece, [&](const TopoDS_Edge& iEdge) {
      const BRepAdaptor_Curve curve(iEdge);
      const double length = GCPnts_AbscissaPoint::Length(curve) / ratios.size();
      for (const double ratio : ratios) {
        const auto border = BorderAt(iEdge, piece, ratio);
        if (!border || border->Inward * iPull < least) continue;
        foot += length;
        if (!ioSolid.Meet(border->Point.Translated(border->Normal * Apart), -Far, Apart)) open += length;
      }
    });
  return 2 * open > foot;
}

// Without a parting nothing ends the drafts of walls that reach down to where nothing is any more, unless they stand on something
// that sticks out of them. The pieces of a plane lean together, or not at all, as do those of a round wall where matter is added.
// A hole, too, that something crosses below gets wider, but where matter is added it stays.
void MouldDrafter::LeaveWallsWithoutGround(FacesAlong& ioSolid) {
  TopTools_IndexedDataMapOfShapeListOfShape owners;
  TopExp::MapShapesAndAncestors(_Shape, TopAbs_EDGE, TopAbs_FACE, owners);
  const auto reachesDown = [&](const TopoDS_Face& iWall) { return EndsInAir({iWall}, _Way.Pull, ioSolid); };
  const auto standOnFeature = [&](const Walls& iPieces) {
    return std::ranges::any_of(iPieces, [&](const TopoDS_Face& iWall) { return StandsOnFeature(iWall, owners, _Way); });
  };
  Walls planes, rounds, standing;
  for (const TopoDS_Face& wall : _Walls)
    (BRepAdaptor_Surface(wall, false).GetType() == GeomAbs_Plane ? planes : rounds).push_back(wall);
  const auto add = [&](const Walls& iPieces) { standing.insert(standing.end(), iPieces.begin(), iPieces.end()); };
  for (const Walls& pieces : Connect(rounds, true))
    if (_Request.IsAdding ? !EndsInAir(pieces, _Way.Pull, ioSolid) : standOnFeature(pieces))
      add(pieces);
    else if (!_Request.IsAdding)
      std::ranges::remove_copy_if(pieces, std::back_inserter(standing), reachesDown);
  for (const Walls& pieces : Connect(planes, true))
    if (std::ranges::none_of(pieces, reachesDown) || standOnFeature(pieces)) add(pieces);
  _Walls = standing;
}

TopTools_DataMapOfShapeListOfShape MouldDrafter::ImagesAfter(BRepAlgoAPI_BuilderAlgo& ioOperation, const TopoDS_Shape& iBefore,
                                                             const TopoDS_Shape& iAfter) {
  TopTools_DataMapOfShapeListOfShape images;
  TopTools_IndexedMapOfShape old, result;
  TopExp::MapShapes(iBefore, old);
  TopExp::MapShapes(iAfter, result);
  for (int k = 1; k <= old.Extent(); ++k) {
    if (old(k).ShapeType() < TopAbs_FACE || old(k).ShapeType() == TopAbs_WIRE) continue;
    if (const TopTools_ListOfShape& pieces = ioOperation.Modified(old(k)); !pieces.IsEmpty())
      images.Bind(old(k), PartsIn(result, pieces));
    else if (!result.Contains(old(k)))
      images.Bind(old(k), {});
  }
  return images;
}
