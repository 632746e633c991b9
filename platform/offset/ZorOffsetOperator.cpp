/*
 * Moves the faces of a body along their normals, with one value per face for each of two sides,
 * and tells in an error which faces refuse. GetValues yields the value of each face; MoveBody
 * hands the values to OffsetBody and leads the engine's shapes back to the faces of the body. What
 * a side refuses goes into _Refused before the error is thrown, so that MoveBothSides can gather
 * both sides and the queries at the end can still answer. CheckInput empties that record for a new
 * start.
 */
#include "offset/ZorOffsetOperator.h"

#include <BRepAdaptor_Surface.hxx>
#include <BRep_Tool.hxx>
#include <Geom2d_Curve.hxx>
#include <TopTools_DataMapOfShapeReal.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS.hxx>
#include <cmath>
#include <cstdio>
#include <deque>
#include <unordered_set>

#include "engine/ZorShapeParts.h"
#include "fill/CreatedBody.h"
#include "offset/FewerFaces.h"
#include "offset/MovedSheet.h"
#include "offset/OffsetBody.h"
#include "offset/ZorMaxOffset.h"
#include "search/ZorBodySearch.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyQueries.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"
#include "topology/ZorTopTools.h"

// Half a degree.
static constexpr double SmoothAngle = M_PI / 360;

ZorOffsetOperator::ZorOffsetOperator(ZorBody* iBody, ZorTopData* iTopData, const std::array<double, 2>& iValues)
    : ZorTopOperator(iBody ? iBody->GetFactory() : nullptr, iTopData), _Body(iBody), _CommonValues(iValues) {}
ZorOffsetOperator::~ZorOffsetOperator() = default;

void ZorOffsetOperator::CheckInput(int iLowDimension, int iHighDimension) {
  _Refused = {};
  ZorTopCheckType::IsBodyOneDimensionValid(_Body, iLowDimension, iHighDimension, 0);
  const auto check = [this](const std::array<double, 2>& iOffsets) {
    for (const double offset : iOffsets) {
      // A value that is not a number fails this comparison and is refused too.
      if (std::abs(offset) < GetFactory()->GetModelSize()) continue;
      char reason[64];
      std::snprintf(reason, sizeof reason, "no model holds an offset of %g mm", offset);
      ZorRaise(ZorErrors::TopOpInInvalidOperator, reason);
    }
  };
  check(_CommonValues);
  for (const auto& [face, values] : _OwnValues) check(values);
}

void ZorOffsetOperator::SetValues(const ZorListPtr<ZorFace>& iFaces, const std::array<double, 2>& iValues) {
  // Null faces are passed over, and a later call replaces the values of an earlier one for the
  // same face.
  for (const ZorFace* face : iFaces)
    if (face) _OwnValues[face] = iValues;
}

static bool IsSmooth(const ZorBodyTable& iTable, int iEdge, int iFirst, int iSecond) {
  ZorTopSharpness sharpness;
  iTable.Edges()[iEdge]->GetSharpness(nullptr, iTable.Faces()[iFirst], iTable.Faces()[iSecond], sharpness, nullptr, nullptr,
                                      SmoothAngle);
  return sharpness.Kind == 2;
}

// For each face of the table that first of the given faces which it continues over smooth edges, or null.
static std::vector<const ZorFace*> FindSources(const ZorBodyTable& iTable, const std::function<bool(const ZorFace*)>& iIsGiven) {
  std::vector<const ZorFace*> sources(iTable.Faces().size());
  std::deque<int> reached;
  for (int face = 0; face < std::ssize(sources); face++)
    if (iIsGiven(iTable.Faces()[face])) {
      sources[face] = iTable.Faces()[face];
      reached.push_back(face);
    }
  // Goes outwards from all given faces at once, so a face gets the given one that is the fewest
  // smooth edges away. In a row A, B, C, D with A and D given, B follows A and C follows D.
  for (; !reached.empty(); reached.pop_front()) {
    const int face = reached.front();
    for (const int edge : iTable.EdgesOfFace(face))
      for (const ZorBodyTable::FaceUse& next : iTable.FacesOf(edge)) {
        // A face that has a source is never claimed again. That ends the walk, keeps given faces
        // as their own source, and skips the face the walk comes from.
        if (sources[next.Face] || !IsSmooth(iTable, edge, face, next.Face)) continue;
        sources[next.Face] = sources[face];
        reached.push_back(next.Face);
      }
  }
  return sources;
}

ZorListPtr<ZorFace> ZorOffsetOperator::SpreadOverSmoothEdges(const ZorListPtr<ZorFace>& iFaces) const {
  const ZorBodyTable& table = _Body->GetTable();
  const std::vector<const ZorFace*> sources =
      FindSources(table, [&](const ZorFace* iFace) { return std::ranges::find(iFaces, iFace) != iFaces.end(); });
  ZorListPtr<ZorFace> spread;
  for (std::size_t face = 0; face < sources.size(); face++)
    if (sources[face]) spread.Append(table.Faces()[face]);
  return spread;
}

// Whether the face can't be moved by that much, positive along the normals of a skin and out of a solid, within the limits.
static bool IsTight(const ZorBody* iBody, const ZorFace* iFace, double iWay, const ZorSurLimits& iLimits) {
  short inShell = 1, onSurface = 1;
  ZorTopTools::GetShell(iBody, iFace, &inShell);
  ZorSurface* const surface = iFace->GetSurface(&onSurface);
  // The normals of a solid lead into its matter, so outwards is against them. The signs together
  // turn the way into an offset along the surface's own normal: 2 out of a solid, with inShell 1
  // and onSurface -1, gives 2 * -1 * 1 * -1 = 2.
  const int outwards = iBody->GetDimension() == 3 ? -1 : 1;
  ZorMaxOffset search(iBody->GetFactory(), nullptr, surface, iLimits);
  search.Run();
  return !search.CheckOffset(iWay * outwards * inShell * onSurface);
}

// Judges each moved face by a small patch round a place inside it: where the patch bends too
// tightly for the way, the face counts as turned over. Faces with a value of 0, and those that
// left no face behind, aren't looked at.
ZorListPtr<ZorFace> ZorOffsetOperator::FindTurnedFaces(const ZorBody* iSkin, const FaceValue& iValue,
                                                       const MovedFacesResult& iMoved) const {
  constexpr double aside = 1e-3;  // of the face's size
  ZorListPtr<ZorFace> turned;
  for (ZorFace* face : iSkin->GetTable().Faces()) {
    const TopTools_ListOfShape* const images = iMoved.Images.Seek(ShapeOf(face));
    if (iValue(face) == 0 || !images || images->IsEmpty() || images->First().ShapeType() != TopAbs_FACE) continue;
    const ZorSurParam inside = face->GetInsideParam(), low = face->GetLimits()->GetLow(), high = face->GetLimits()->GetHigh();
    // With limits from 0 to 10 the patch reaches 0.01 to either side.
    const double u = aside * (high.U - low.U), v = aside * (high.V - low.V);
    if (IsTight(iSkin, face, iValue(face), {{inside.U - u, inside.V - v}, {inside.U + u, inside.V + v}})) turned.Append(face);
  }
  return turned;
}

ZorListPtr<ZorFace> ZorOffsetOperator::FindTightRoundings(const FaceValue& iValue) const {
  const ZorBodyTable& table = _Body->GetTable();
  std::vector<char> isTight;
  for (const ZorFace* face : table.Faces()) isTight.push_back(IsTight(_Body, face, iValue(face), *face->GetLimits()));
  // From those beside faces that take their way to those behind.
  ZorListPtr<ZorFace> found;
  for (bool hasGrown = true; hasGrown;) {
    hasGrown = false;
    // A tight face is a rounding if a smooth edge joins it to a face that isn't tight, or to a
    // rounding already found. Each find may make its neighbour one in turn, so the passes go on
    // until one adds nothing. Tight faces that are never reached this way aren't reported.
    for (int face = 0; face < std::ssize(isTight); face++) {
      if (!isTight[face] || found.Locate(table.Faces()[face]) > 0) continue;
      const bool isRounding = std::ranges::any_of(table.EdgesOfFace(face), [&](int iEdge) {
        return std::ranges::any_of(table.FacesOf(iEdge), [&](const ZorBodyTable::FaceUse& iNext) {
          return iNext.Face != face && (!isTight[iNext.Face] || found.Locate(table.Faces()[iNext.Face]) > 0) &&
                 IsSmooth(table, iEdge, face, iNext.Face);
        });
      });
      if (!isRounding) continue;
      found.Append(table.Faces()[face]);
      hasGrown = true;
    }
  }
  return found;
}

void ZorOffsetOperator::CheckRoundings(const std::vector<SideToCheck>& iSides) {
  if (!_NeedsRoundings) return;
  ZorListPtr<ZorFace> refused;
  for (const SideToCheck& side : iSides) {
    ZorListPtr<ZorFace> tight = FindTightRoundings(side.Value);
    // Faces that are left out are dropped before anything is recorded for the side.
    for (ZorFace* face : side.LeftOut) tight.Remove(face);
    if (tight.Size() > 0) _Refused[side.Side] = {tight, static_cast<int>(OffsetRefusal::Curved), tight};
    refused.Append(tight);
  }
  refused.RemoveDuplicates();
  if (refused.Size() > 0) RaiseRefusal(refused);
}

ZorOffsetOperator::FaceValue ZorOffsetOperator::GetValues(int iSide) const {
  std::unordered_map<const ZorFace*, double> values;
  if (!_Propagates)
    for (const auto& [face, own] : _OwnValues) values[face] = own[iSide];
  else if (!_OwnValues.empty()) {
    // Faces without a value of their own take that of the given face they continue smoothly; what
    // isn't reached keeps the common value.
    const ZorBodyTable& table = _Body->GetTable();
    const std::vector<const ZorFace*> sources =
        FindSources(table, [&](const ZorFace* iFace) { return _OwnValues.contains(iFace); });
    for (std::size_t face = 0; face < sources.size(); face++)
      if (sources[face]) values[table.Faces()[face]] = _OwnValues.at(sources[face])[iSide];
  }
  // The map is copied into the function, so a later SetValues doesn't change what it answers.
  return [values, common = _CommonValues[iSide]](const ZorFace* iFace) {
    const auto own = values.find(iFace);
    return own == values.end() ? common : own->second;
  };
}

MovedFacesResult ZorOffsetOperator::MoveBody(int iSide, const FaceValue& iValue, const ZorListPtr<ZorFace>& iRemovedFaces,
                                             ZorBody* iOtherBody, bool iIsTrial, const ZorListPtr<ZorEdge>& iRolled) {
  ZorBody* const body = iOtherBody ? iOtherBody : _Body.operator ZorBody*();
  MovedFacesResult moved;
  ZorListPtr<ZorFace> removed = iRemovedFaces;
  removed.RemoveNulls();
  const FewerFaces closed(body, removed);
  if (!closed.Body) Refuse(iSide, removed, 0, {}, "the faces round these don't close over them");
  CallEngine("offset", [&] {
    // The engine's normals lead out of the matter, ours into it.
    const double sign = body->GetDimension() == 3 ? 1 : -1;
    TopTools_DataMapOfShapeReal moves;
    // Each image in the closed body takes the value of the face it came from, and a face may have
    // several. For a solid, positive leads outwards as the engine's normals do; for a skin the
    // sign has to turn the value round.
    for (const ZorFace* face : body->GetTable().Faces())
      for (const TopoDS_Shape& image : closed.ImagesOf(ShapeOf(face))) moves.Bind(image, sign * iValue(face));
    FaceMoves wanted{[&](const TopoDS_Face& iFace) { return moves.Find(iFace); }, nullptr, GetFactory()->GetResolution() / 100};
    wanted.IsTrial = iIsTrial;
    TopTools_MapOfShape rolled;
    for (const ZorEdge* edge : iRolled) rolled.Add(ShapeOf(edge));
    // Without edges to roll over, Rolls stays unset. The functions refer to local maps, so they
    // are good only within this block.
    if (!rolled.IsEmpty()) wanted.Rolls = [&](const TopoDS_Edge& iEdge) { return rolled.Contains(iEdge); };
    moved = OffsetBody(closed.Body, wanted);
  });
  ZorListPtr<ZorFace> refused;
  if (!moved.Shape.IsNull()) {
    _Refused[iSide] = {};  // by an earlier trial
    // Comes before the search for turned faces, which looks up the images by the faces of the body
    // and not by those of the closed one.
    closed.Follow(body, moved);
    if (body->GetDimension() == 2) refused = FindTurnedFaces(body, iValue, moved);
    if (refused.Size() > 0) Refuse(iSide, refused, static_cast<int>(OffsetRefusal::Curved));
    return moved;
  }
  // From the engine's faces back to ours, each named once and in the order given. Refuse relies on
  // that order, as it takes the first two of the hindered ones.
  const auto findOrigins = [&](const std::vector<TopoDS_Face>& iFaces) {
    ZorListPtr<ZorFace> origins;
    for (const TopoDS_Face& blamed : iFaces)
      for (ZorFace* face : body->GetTable().Faces())
        for (const TopoDS_Shape& image : closed.ImagesOf(ShapeOf(face)))
          if (image.IsSame(blamed) && origins.Locate(face) == 0) origins.Append(face);
    return origins;
  };
  refused = findOrigins(moved.Refused);
  // When nothing is left, no single face is to blame.
  if (refused.Size() == 0) refused = body->GetCells<ZorFace>();
  Refuse(iSide, refused, static_cast<int>(moved.Refusal), findOrigins(moved.Hindered),
         "these faces are in the way of others that move, or can't follow them");
}

// What is in the way by nature, the narrowest place first, is told before what an attempt came to grief on; of both, what they
// have in common and the two sides of that place.
void ZorOffsetOperator::Refuse(int iSide, const ZorListPtr<ZorFace>& iFaces, int iNumber, const ZorListPtr<ZorFace>& iHindered,
                               const char* iReason) {
  // With A, B, C refused and D, B, E hindered, B is in both; D joins it as one of the first two
  // hindered faces, and E stays out.
  ZorListPtr<ZorFace> both;
  for (ZorFace* face : iFaces)
    if (iHindered.Locate(face) > 0) both.Append(face);
  for (int side = 1; both.Size() > 0 && side <= std::min(2, iHindered.Size()); side++)
    if (both.Locate(iHindered[side]) == 0) both.Append(iHindered[side]);
  // Recorded before the throw, or MoveBothSides and the queries would find nothing. If the lists
  // have no face in common, the hindered faces are named, and without those the refused ones.
  _Refused[iSide] = {iFaces, iNumber, both.Size() > 0 ? both : iHindered.Size() > 0 ? iHindered : iFaces, iReason};
  RaiseRefusal(_Refused[iSide].Named);
}

void ZorOffsetOperator::MoveBothSides(const std::function<void(int)>& iMove) {
  ZorListPtr<ZorFace> refused;
  for (const int side : {0, 1}) {
    // The second side is tried even when the first is refused, so that one error can name the
    // faces of both.
    try {
      iMove(side);
    } catch (const ZorXHContext& caught) {
      // Without faces on record for this side the error was no refusal, and goes on as it came.
      if (_Refused[side].Faces.Size() == 0) throw;
      ZorRemoveShownBodies(*caught.Get());  // one error tells of both sides
      refused.Append(_Refused[side].Named);
    }
  }
  refused.RemoveDuplicates();
  if (refused.Size() > 0) RaiseRefusal(refused);
}

void ZorOffsetOperator::RaiseRefusal(const ZorListPtr<ZorFace>& iFaces) const {
  constexpr ZorNamedError named = ZorErrors::TopOpInInvalidOperator;
  auto* const error = new ZorTopOpInError(named.Id, named.Key, named.Catalog);
  char reason[64] = "";
  for (const short side : {0, 1}) {
    const bool isCurved = _Refused[side].Number == static_cast<int>(OffsetRefusal::Curved);
    const double way = std::abs(GetRefusedWay(side));
    // The text of side 0 stands unless side 1 bends too tightly: if side 0 has no sound skin at 2
    // mm and side 1 is too tight for 3 mm, the error tells of the 3 mm.
    if (way > 0 && (isCurved || !*reason))
      std::snprintf(reason, sizeof reason,
                    isCurved ? "faces bend too tightly to move by %g mm" : "no sound skin lies %g mm away from these faces", way);
  }
  // The recorded reason shows only when the refused faces had no way to go on either side; that of
  // side 0 comes first.
  const char* const texts[] = {*reason ? reason : *_Refused[0].Reason ? _Refused[0].Reason : _Refused[1].Reason};
  if (*texts[0]) error->SetParameters(1, texts);
  if (iFaces.Size() > 0) {
    auto* const diagnosis = new ZorQelDiagnosis(named.Key, named.Catalog);
    diagnosis->SetLocation(ZorTopBuilder(GetFactory()).CreateBody(iFaces), {}, 0);
    error->SetDiagnosisList(diagnosis, 0);
  }
  error->Throw();
}

std::vector<Creation> ZorOffsetOperator::CollectCreations(const MovedFacesResult& iMoved, int iInfo,
                                                          const ZorBody* iOtherBody) const {
  const ZorBody* const body = iOtherBody ? iOtherBody : _Body.operator ZorBody*();
  std::vector<Creation> creations;
  // Faces come first, then edges, then vertices. A cell without images adds nothing.
  for (const int dimension : {2, 1, 0})
    for (ZorCell* cell : body->GetCells(dimension))
      if (const TopTools_ListOfShape* const images = iMoved.Images.Seek(ShapeOf(cell)))
        for (const TopoDS_Shape& image : *images) creations.push_back({image, cell, iInfo});
  return creations;
}

void ZorOffsetOperator::ReportGoneFaces(const ZorQelJournalList& iMade) const {
  if (!GetJournal()) return;
  // A face that no entry names as an origin is reported as deleted, so iMade has to hold all that
  // was made before this is called.
  std::unordered_set<const ZorGeometry*> origins;
  for (ZorQelJournal* entry = iMade.Next(nullptr); entry; entry = iMade.Next(entry))
    for (const ZorHandle<ZorGeometry>& origin : entry->CastToReportItem()->Firsts()) origins.insert(origin);
  for (ZorFace* face : _Body->GetTable().Faces())
    if (!origins.contains(face)) GetJournal()->ReportDeletion(face);
}

// Where the planes meet that touch the surface at these places.
static std::optional<gp_XYZ> FindCornerBetween(const BRepAdaptor_Surface& iSurface, const std::vector<gp_XY>& iPlaces) {
  std::vector<std::pair<gp_XYZ, gp_XYZ>> planes;
  gp_XYZ middle;
  for (const gp_XY& place : iPlaces) {
    gp_Pnt point;
    gp_Vec du, dv;
    iSurface.D1(place.X(), place.Y(), point, du, dv);
    if ((du ^ dv).Magnitude() < 1e-9) continue;  // a pole
    planes.emplace_back(point.XYZ(), (du ^ dv).Normalized().XYZ());
    middle += point.XYZ();
  }
  if (planes.empty()) return std::nullopt;
  middle /= static_cast<double>(planes.size());
  std::vector<StepWish> wishes;
  // Each wish is the step from the middle to one plane. Planes x = 0 and y = 0, touched at (0, 1,
  // 0) and (1, 0, 0), have their middle at (0.5, 0.5, 0); both steps are -0.5 and lead to the
  // origin.
  for (const auto& [point, normal] : planes) wishes.push_back({normal, normal * (point - middle), 1});
  return middle + LeastStep(wishes);
}

// From a round strip to the sharp edge that would be there without it. It may lead round something, as at the foot of a pin: so
// section by section.
static double FindEdgeOver(const BRepAdaptor_Surface& iSurface, bool iBendsAlongU) {
  constexpr int sections = 4, steps = 16;
  double farthest = 0;
  for (int section = 0; section <= sections; section++) {
    // Here round runs across the strip, the way it bends, and along runs down its length.
    const auto placeAt = [&](int iStep) {
      const double along = static_cast<double>(section) / sections, round = static_cast<double>(iStep) / steps;
      const double u = iBendsAlongU ? round : along, v = iBendsAlongU ? along : round;
      return gp_XY(std::lerp(iSurface.FirstUParameter(), iSurface.LastUParameter(), u),
                   std::lerp(iSurface.FirstVParameter(), iSurface.LastVParameter(), v));
    };
    const std::optional<gp_XYZ> corner = FindCornerBetween(iSurface, {placeAt(0), placeAt(steps)});
    // A section whose planes give no corner counts as 0, so it can't raise the result.
    double nearest = corner ? ZorMathInfinite : 0;
    for (int step = 0; corner && step <= steps; step++) {
      const gp_XY place = placeAt(step);
      nearest = std::min(nearest, (iSurface.Value(place.X(), place.Y()).XYZ() - *corner).Modulus());
    }
    // Each section gives the distance from its corner to the nearest place on it, and the worst
    // section counts. A right-angled edge rounded with radius 1 gives about sqrt(2) - 1 = 0.41.
    farthest = std::max(farthest, nearest);
  }
  return farthest;
}

// How much the surface bends in its middle, along each parameter.
static std::pair<double, double> FindBends(const BRepAdaptor_Surface& iSurface) {
  gp_Pnt point;
  gp_Vec du, dv, duu, dvv, duv;
  iSurface.D2((iSurface.FirstUParameter() + iSurface.LastUParameter()) / 2,
              (iSurface.FirstVParameter() + iSurface.LastVParameter()) / 2, point, du, dv, duu, dvv, duv);
  if ((du ^ dv).Magnitude() < 1e-9) return {0, 0};  // a pole
  const gp_Vec normal = (du ^ dv).Normalized();
  // Dividing by the squared length of the derivative takes out the scale of the parameters: a
  // cylinder of radius 2 gives 0.5 round it and 0 along it.
  return {std::abs(duu * normal) / du.SquareMagnitude(), std::abs(dvv * normal) / dv.SquareMagnitude()};
}

// From a rounding to the sharp corner or edge that would be there without it.
static double FindCornerOver(ZorFace* iRounding) {
  const TopoDS_Face shape = TopoDS::Face(ShapeOf(iRounding));
  const BRepAdaptor_Surface surface(shape);
  constexpr double alike = 0.9;  // as balls do
  // Unequal bends mean a strip along an edge, which is measured across the stronger bend. Two
  // zeros, as from a pole, are not unequal and go on as a corner.
  if (const auto [u, v] = FindBends(surface); std::min(u, v) < alike * std::max(u, v)) return FindEdgeOver(surface, u > v);
  std::vector<gp_XY> corners;
  for (const TopoDS_Edge& edge : EdgesIn(shape)) {
    double ends[2] = {};
    const Handle(Geom2d_Curve) curve = BRep_Tool::CurveOnSurface(edge, shape, ends[0], ends[1]);
    for (const double end : ends) corners.push_back(curve->Value(end).XY());
  }
  const std::optional<gp_XYZ> corner = FindCornerBetween(surface, corners);
  // Measured to the face itself and not to its whole surface. Without a corner the distance is
  // infinite, so it exceeds any finite limit.
  return corner ? ZorFindNearestOnCell(iRounding, FromEngine(gp_Pnt(*corner))).Distance : ZorMathInfinite;
}

double ZorOffsetOperator::GetDeviationOfCorners() const {
  // Covers the refused faces of both sides, and stays 0 when there are none.
  double farthest = 0;
  CallEngine("corners without their roundings", [&] {
    for (const Refusal& refusal : _Refused)
      for (ZorFace* rounding : refusal.Faces) farthest = std::max(farthest, FindCornerOver(rounding));
  });
  return farthest;
}

double ZorOffsetOperator::GetRefusedWay(short iSide) const {
  const FaceValue value = GetValues(iSide != 0);
  double longest = 0;
  // Compared by size but returned with its sign; 0 when the side has refused nothing.
  for (const ZorFace* face : _Refused[iSide != 0].Faces)
    if (std::abs(value(face)) > std::abs(longest)) longest = value(face);
  return longest;
}

// Gives the faces named in the error, which may be fewer than those refused; GetRegularisable
// gives the refused ones.
void ZorOffsetOperator::GetRefused(int iSide, ZorListPtr<ZorFace>& oFaces) const { oFaces = _Refused[iSide].Named; }

void ZorOffsetOperator::GetRegularisable(int iSide, ZorListPtr<ZorFace>& oFaces, ZorRawCollint& oNumbers) const {
  oFaces = {};
  oNumbers = {};
  // Number 0 means that nothing was refused, or that the refusal has no kind, as when the gaps of
  // removed faces don't close. Both lists then stay empty; otherwise each face gets one number, in
  // the same order.
  if (_Refused[iSide].Number == 0) return;
  oFaces = _Refused[iSide].Faces;
  for (int i = 0; i < oFaces.Size(); i++) oNumbers.Append(_Refused[iSide].Number);
}
