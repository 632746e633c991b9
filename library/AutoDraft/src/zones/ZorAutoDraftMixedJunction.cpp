/*
 * Closes the corner where a strip hung from a sharp edge meets one hung from a reflect line.
 * Prepare finds where the sharp edge stops carrying its strip, lays a leaning plane through that
 * place and lengthens the reflect skin if it ends short of the plane. One of two builders then
 * makes the patch, either by cutting an extrapolated skin or by filling between three curves. Both
 * also cut the plane and trim the reflect skin, and Finish puts the parts into the output list.
 */
#include "AutoBase/ZorAutoBaseG2SkinExtrapol.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoDraft/ZorAutoDraftHardZoneSubSubSector.h"
#include "AutoDraft/ZorAutoDraftRibbon.h"
#include "AutoDraft/ZorAutoDraftTool.h"
#include "AutoDraft/ZorAutoDraftUtilities.h"
#include "DraftZoneTools.h"
#include "ZorTopPointOperator.h"
#include "ZorTopSplineOperator.h"
#include "build/ZorTopSkin.h"
#include "cut/ZorHybSplit.h"
#include "persistent/ZorPersistentCellsJournal.h"

using Sector = ZorAutoDraftHardZoneSubSubSector;

// Where a sharp edge runs on into a reflect line, but too steeply to carry a strip. A plane that leans by the angle closes the
// corner below the edge's end; between it and the reflect strip there is a patch.
class Sector::MixedJunction {
 public:
  // The sectors may come in either order, so the ribbon of the first decides the roles: unless it
  // is a reflect ribbon, the first counts as the neutral one. iFirst must not be null, while iNext
  // is tested later, in Prepare.
  MixedJunction(Sector* iFirst, Sector* iNext, ZorPersistentCellsJournal* ioCellsJournal)
      : _Owner(*iFirst),
        _Oracle(iFirst->Oracle()),
        _Context(iFirst->_ThreadContext),
        _CellsJournal(ioCellsJournal),
        _IsReflectFirst(iFirst->_Ribbon && iFirst->_Ribbon->AsReflectRibbon()),
        _Reflect(_IsReflectFirst ? iFirst : iNext),
        _Neutral(_IsReflectFirst ? iNext : iFirst),
        _Sign(_IsReflectFirst ? -1 : 1),
        _Upwards(iFirst->GetUpwards()),
        _Cosine(std::cos(iFirst->_Tool->GetDraftAngle() * ZorDegreeToRadian)),
        _Sine(std::sin(iFirst->_Tool->GetDraftAngle() * ZorDegreeToRadian)) {}

  // The tests stop at the first failure, and their order matters: MakePlane needs the neutral
  // ribbon, and ReachPlane needs the _Place and _Normal that MakePlane has set.
  bool Prepare() {
    _ReflectRibbon = _Reflect && _Reflect->_Ribbon ? _Reflect->_Ribbon->AsReflectRibbon() : nullptr;
    _NeutralRibbon = _Neutral && _Neutral->_Ribbon ? _Neutral->_Ribbon->AsNeutralRibbon() : nullptr;
    return _ReflectRibbon && _NeutralRibbon && _Owner._End.Vertex && MakePlane() && ReachPlane();
  }
  bool BuildByExtrapolation(ZorListPtrZorPersistentBody& oBodies);
  bool BuildByFill(ZorListPtrZorPersistentBody& oBodies);

 private:
  bool MakePlane();
  bool FindPlace();
  bool ReachPlane();
  // Of the plane: below its place, beside the curve and the wire in which it meets the reflect strip.
  TemporaryDraftBody CutPlane(const NearestWire& iMeeting, ZorBody* iCurve) const;
  TemporaryDraftBody TrimReflectSkin() const;
  bool Finish(TemporaryDraftBody iPatch, TemporaryDraftBody iPlanePiece, TemporaryDraftBody iTrimmed,
              ZorListPtrZorPersistentBody& oBodies) const;
  ZorMathPoint GetJunctionPoint() const { return _Owner._End.Vertex->GetMathPoint(); }
  ZorBody* GetPlaneBody() const { return _Plane->GetBody(_Context); }

  Sector& _Owner;
  ZorTopOracle* _Oracle;
  ZorAutoBaseThreadContext* _Context;
  ZorPersistentCellsJournal* _CellsJournal;
  bool _IsReflectFirst;
  Sector *_Reflect, *_Neutral;
  // The end of the neutral sector that faces the corner: 1 when that sector comes first, -1 when
  // it comes second. The reflect sector faces the corner with its opposite end, -_Sign.
  int _Sign;
  const ZorAutoDraftReflectRibbon* _ReflectRibbon = nullptr;
  const ZorAutoDraftNeutralRibbon* _NeutralRibbon = nullptr;
  ZorMathVector _Upwards;
  double _Cosine, _Sine;
  ZorMathPoint _Place;  // where the sharp edge gets too steep
  ZorMathVector _Normal, _Ruling;
  TemporaryDraftBody _Plane, _Longer;
  // Borrowed, either from the reflect sector or from _Longer, which owns the extrapolated skin and
  // has to live as long as this is used.
  ZorPersistentBody* _ReflectSkin = nullptr;
};

bool Sector::MixedJunction::FindPlace() {
  const End& end = _Neutral->GetEndAt(_Sign);
  if (end.CuttingBody) {
    _Place = end.Point;
    return ZorAutoDraftUtilities(_Oracle).ComputeDraftDirections(_Place, end.Direction, _Owner._Tool->GetPullingDirection(),
                                                                 _Sine, _Cosine, _Normal, _Ruling, _Owner._Tool->GetMode());
  }
  // The ends of a strip are its tracks 2 and 3, and the ribbon's side decides which of them lies
  // at the corner. Side 1 with _Sign 1 gives 2, side -1 with _Sign 1 gives 3.
  const ZorAutoBaseGeoTrack* const geoTrack = _NeutralRibbon->GetGeoTrack(_NeutralRibbon->GetSide() * _Sign == 1 ? 2 : 3);
  StripLineEnd ends[2];
  if (!FindStripLineEnds(geoTrack, _Context, _NeutralRibbon->GetBody(), ends)) return false;
  const StripLineEnd& upper = ends[_Sign == -1 ? 1 : 0];
  _Place = upper.Vertex->GetMathPoint();
  _Ruling = upper.GetTangent();
  if (_Ruling * _Upwards > 0) _Ruling = -_Ruling;
  // For unit vectors and a ruling that runs down at the draft angle, ruling times upwards is
  // -_Cosine. The sum times the ruling is then _Cosine - _Cosine = 0, so the sum is square to the
  // ruling.
  _Normal = ZorMathDirection(_Ruling * _Cosine + _Upwards);
  return true;
}

bool Sector::MixedJunction::MakePlane() {
  if (!FindPlace()) return false;
  if (_Upwards * _Normal < 0) _Normal = -_Normal;
  ZorGeoFactory* const factory = _Context->GetFactory();
  ZorTopData data(_Oracle->GetSoftwareConfiguration());
  // The surface gets the normal times minus the mode, so mode 1 turns it against _Normal, which
  // itself stays upwards. TrimReflectSkin also picks the part to keep by the mode, so the two
  // choices belong together.
  const ZorTemporary<ZorPlane> surface(
      factory->CreatePlane(ZorMathPlane(_Place, _Normal * -static_cast<double>(_Owner._Tool->GetMode()))));
  const double size = factory->GetModelSize() / 2;
  const ZorSurLimits limits({-size, -size}, {size, size});
  _Plane.reset(MakePersistent(
      _Oracle, _Context, RunOperator("ZorTopSkin", [&] { return ZorCreateTopSkin(factory, &data, surface.get(), &limits); })));
  if (!AreThere(_Plane.get())) return false;
  _Plane->CreateCellsFromZorBody(_Context, 1, 0, 0);
  if (!_CellsJournal) return true;
  ZorListPtrZorPersistentFace faces, neutralFaces;
  _Plane->GetAllFaces(faces);
  if (const ZorAutoBaseGeoTrack* const geoTrack = _NeutralRibbon->GetGeoTrack(_NeutralRibbon->GetSide() * _Sign == 1 ? 2 : 3))
    geoTrack->GetSideFaces(-1, neutralFaces);
  // The report needs one plane face and one neutral face to pair up. Without such a pair nothing
  // is reported, and the plane still counts as made.
  if (faces.Size() == 1 && neutralFaces.Size() == 1 && neutralFaces[1])
    _CellsJournal->ReportModification(neutralFaces[1], faces[1]);
  return true;
}

// The reflect strip grows where it stops short of the plane.
bool Sector::MixedJunction::ReachPlane() {
  constexpr double smallest = 1e-6;
  _ReflectSkin = _Reflect->GetChainBody();
  const int end = -_Sign, side = _ReflectRibbon->GetSide();
  const ZorAutoBaseGeoTrack* const far = _ReflectRibbon->GetGeoTrack(side == 1 ? 1 : 0);
  StripLineEnd ends[2];
  if (!_ReflectSkin || !FindStripLineEnds(far, _Context, _ReflectRibbon->GetBody(), ends)) return false;
  const StripLineEnd& near = ends[end == 1 ? 0 : 1];
  // Measured along the upward normal: zero or more means that the line already ends on the plane
  // or above it, and the skin stays as it is.
  const double distance = (near.Vertex->GetMathPoint() - _Place) * _Normal;
  if (distance >= 0) return true;
  const double slope = near.GetTangent() * _Normal;
  const ZorAutoBaseGeoTrack* const border = _ReflectRibbon->GetGeoTrack(side * end == 1 ? 2 : 3);
  ZorListPtrZorPersistentEdge borderEdges;
  if (border) border->GetPersistentEdges(borderEdges);
  // Along a line almost parallel to the plane the skin would have to grow without bound.
  if (std::abs(slope) < smallest || borderEdges.Size() != 1) return false;
  // Distance over slope is the length missing along the tangent, and half as much again carries
  // the skin through the plane. A distance of -2 with a slope of 0.5 gives 4, so the skin grows by
  // 6.
  ZorAutoBaseG2SkinExtrapol extrapolation(_Oracle, _ReflectSkin, borderEdges, 1.5 * std::abs(distance / slope));
  extrapolation.Run();
  _Longer.reset(extrapolation.GetResult());
  _ReflectSkin = _Longer.get();
  return _Longer != nullptr;
}

TemporaryDraftBody Sector::MixedJunction::TrimReflectSkin() const {
  const auto journal = MakeJournal(_Oracle);
  ZorTopData data(_Oracle->GetSoftwareConfiguration(), journal);
  const int keep = _Owner._Tool->GetMode() == ZorAutoDraftTool::Remove ? 4 : 1;
  ZorBody* const trimmed = RunOperator("ZorHybSplit", [&] {
    return ZorCreateTopSplitShell(_Context->GetFactory(), &data, _ReflectSkin->GetBody(_Context), GetPlaneBody(), keep, 1);
  });
  return TemporaryDraftBody(MakePersistent(_Oracle, _Context, trimmed, _ReflectSkin, journal));
}

TemporaryDraftBody Sector::MixedJunction::CutPlane(const NearestWire& iMeeting, ZorBody* iCurve) const {
  const auto journal = MakeJournal(_Oracle);
  ZorBody* cut = nullptr;
  if (_Owner.SplitShellByClosedPolygon(journal, iMeeting.Far->GetMathPoint(), _Place, _Cosine, _NeutralRibbon, _Ruling, iCurve,
                                       iMeeting.Wire, GetPlaneBody(), cut) != S_OK)
    return nullptr;
  TemporaryDraftBody piece(MakePersistent(_Oracle, _Context, cut, _Plane.get(), journal));
  if (piece) piece->CreateCellsFromZorBody(_Context, 1, 0, 0);
  return piece;
}

bool Sector::MixedJunction::Finish(TemporaryDraftBody iPatch, TemporaryDraftBody iPlanePiece, TemporaryDraftBody iTrimmed,
                                   ZorListPtrZorPersistentBody& oBodies) const {
  // All parts are tested before one is released, so on failure oBodies keeps its content and the
  // parts die with the parameters.
  if (!iPatch || !iPlanePiece || !iTrimmed) return false;
  oBodies = _Neutral->GetChainBody();
  for (TemporaryDraftBody* const part : {&iPatch, &iPlanePiece, &iTrimmed}) oBodies.Append(part->release());
  return true;
}

bool Sector::MixedJunction::BuildByExtrapolation(ZorListPtrZorPersistentBody& oBodies) {
  ZorGeoFactory* const factory = _Context->GetFactory();
  ZorListPtrZorEdge edges;
  _NeutralRibbon->GetPropagatedEdges(edges);
  ExtrapolatedRibbon under;
  const HRESULT extrapolated = _Owner.ExtrapolateRibbonSkin(_ReflectRibbon, GetPlaneBody(), _ReflectSkin->GetBody(_Context),
                                                            _Place, GetJunctionPoint(), edges, under);
  // Takes the skin over before the result is tested, so that it is freed on failure too.
  const TemporaryDraftBody skin(under.Skin);
  if (extrapolated != S_OK) return false;
  NearestWire onPlane;
  if (_Owner.IntersectAndPickNearestWire(skin->GetBody(_Context), GetPlaneBody(), _Place, onPlane) != S_OK) return false;
  const ZorTemporary<ZorBody> wire(MakeBodyWith(_Context, onPlane.Wire)),
      ends(MakeBodyWith(_Context, under.Points[0]->GetDomain(1), under.Points[1]->GetDomain(1)));
  ZorTopData data(_Oracle->GetSoftwareConfiguration());
  // The wire in which the extrapolated skin meets the plane is split at the two contour points.
  // Its own extremities are selected as the cells outside, and the piece between the points is
  // wanted.
  const ZorTemporary<ZorBody> between(RunOperator("ZorHybSplit", [&] {
    ZorHybSplit* const split = ZorCreateTopSplitWireWithKeepRemove(factory, &data, wire.get(), ends.get());
    ZorListPtrZorCell outside(onPlane.Far);
    outside.Append(onPlane.Near);
    split->SetSelectedCells(outside, {});
    return split;
  }));
  if (!between || between->GetNumberOfDomains() != 1) return false;
  ZorPersistentBody* patch = nullptr;
  if (_Owner.CutSkinByContour(_CellsJournal, _Reflect, _ReflectSkin, -_Sign, under.Points, under.SplitWire.get(), between.get(),
                              skin.get(), patch) != S_OK)
    return false;
  TemporaryDraftBody ownPatch(patch);
  TemporaryDraftBody piece = CutPlane(under.Wire, between.get());
  return piece && Finish(std::move(ownPatch), std::move(piece), TrimReflectSkin(), oBodies);
}

// Of the wire at its end near a point, upwards.
static std::optional<ZorMathVector> FindRisingTangent(const ZorWire* iWire, const ZorMathPoint& iEnd,
                                                      const ZorMathVector& iUpwards, double iTolerance) {
  ZorVertex* ends[2] = {};
  ZorMathVector tangents[2];
  iWire->GetExtremities(ends[0], ends[1], &tangents[0], &tangents[1]);
  // The first extremity within the tolerance wins. A tangent whose product with upwards is -0.8
  // comes back reversed, with 0.8, and a level one stays as it is.
  for (const int end : {0, 1})
    if (ends[end] && ends[end]->GetMathPoint().DistanceTo(iEnd) <= iTolerance)
      return tangents[end] * iUpwards < 0 ? -tangents[end] : tangents[end];
  return std::nullopt;
}

// The patch is filled between the reflect line, the sharp edge and a curve on the plane that goes on from both skins.
bool Sector::MixedJunction::BuildByFill(ZorListPtrZorPersistentBody& oBodies) {
  ZorGeoFactory* const factory = _Context->GetFactory();
  ZorTopData data(_Oracle->GetSoftwareConfiguration());
  NearestWire meeting;
  if (_Owner.IntersectAndPickNearestWire(_ReflectSkin->GetBody(_Context), GetPlaneBody(), GetJunctionPoint(), meeting) != S_OK)
    return false;
  const auto makePoint = [&](const ZorMathPoint& point) {
    return ZorTemporary<ZorBody>(ZorCreateTopPointXYZ(factory, &data, point.X, point.Y, point.Z));
  };
  const ZorTemporary<ZorBody> near = makePoint(meeting.Near->GetMathPoint()), place = makePoint(_Place),
                              junction = makePoint(GetJunctionPoint());
  // The sharp edge is cut at _Place and the junction, the reflect line at the near meeting point
  // and the junction, so that both pieces and the plane curve share their end points.
  const ZorTemporary<ZorBody> edgeEnds(MakeBodyWith(_Context, place->GetDomain(1), junction->GetDomain(1))),
      lineEnds(MakeBodyWith(_Context, near->GetDomain(1), junction->GetDomain(1)));
  ZorTemporary<ZorBody> edge, line;
  if (_Owner.SplitRibbonBorder(_Neutral, nullptr, 1, edgeEnds.get(), edge) != S_OK ||
      _Owner.SplitRibbonBorder(_Reflect, _ReflectSkin, -_Sign, lineEnds.get(), line) != S_OK)
    return false;
  const double tolerance = _Oracle->Tolerance().Length();
  const auto tangentAt = [&](const ZorDomain* wire, const ZorMathPoint& end) {
    return FindRisingTangent(static_cast<const ZorWire*>(wire), end, _Upwards, tolerance);
  };
  const auto fromMeeting = tangentAt(meeting.Wire, meeting.Near->GetMathPoint()),
             fromEdge = tangentAt(edge->GetDomain(1), _Place);
  if (!fromMeeting || !fromEdge) return false;
  const ZorTemporary<ZorBody> curve(RunOperator("ZorTopSplineOperator", [&] {
    ZorBody* const points[] = {near.get(), place.get()};
    const ZorMathVector tangents[] = {*fromMeeting, *fromEdge};
    const int impositions[] = {1, 1};
    ZorTopSplineOperator* const spline = ZorCreateTopSplineOperator(factory, &data, 2, points, tangents, nullptr, impositions);
    // CutPlane cuts the plane along this curve, so the curve has to lie on it.
    spline->SetSupport(GetPlaneBody());
    return spline;
  }));
  if (!curve) return false;
  // Both pieces are made before the patch because their bodies are its neighbours in the filling.
  TemporaryDraftBody piece = CutPlane(meeting, curve.get()), trimmed = TrimReflectSkin();
  if (!piece || !trimmed) return false;
  ZorPersistentBody* patch = nullptr;
  // Curves and neighbours correspond by position: reflect line and trimmed skin, sharp edge and
  // neutral faces, plane curve and plane piece.
  if (_Owner.FillCornerPatch(
          _CellsJournal, {line.get(), edge.get(), curve.get()},
          {trimmed->GetBody(_Context), _NeutralRibbon->GetNeutralFacesBody(_Context), piece->GetBody(_Context)}, patch) != S_OK)
    return false;
  return Finish(TemporaryDraftBody(patch), std::move(piece), std::move(trimmed), oBodies);
}

// The helper serves a single attempt and frees what it still owns at the end. A failure in either
// stage gives E_FAIL and leaves oBodies untouched.
HRESULT Sector::BuildNeutralReflectJunctionByExtrapolation(ZorPersistentCellsJournal* ioCellsJournal, Sector* iNext,
                                                           ZorListPtrZorPersistentBody& oBodies) {
  MixedJunction junction(this, iNext, ioCellsJournal);
  return junction.Prepare() && junction.BuildByExtrapolation(oBodies) ? S_OK : E_FAIL;
}

HRESULT Sector::BuildNeutralReflectJunctionByFill(ZorPersistentCellsJournal* ioCellsJournal, Sector* iNext,
                                                  ZorListPtrZorPersistentBody& oBodies) {
  MixedJunction junction(this, iNext, ioCellsJournal);
  return junction.Prepare() && junction.BuildByFill(oBodies) ? S_OK : E_FAIL;
}
