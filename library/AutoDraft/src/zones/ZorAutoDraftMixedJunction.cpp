#include "AutoBase/ZorAutoBaseG2SkinExtrapol.h"
#include "AutoBase/ZorAutoBaseUtilities.h"
#include "AutoDraft/ZorAutoDraftHardZoneSubSubSector.h"
#include "AutoDraft/ZorAutoDraftRibbon.h"
#include "AutoDraft/ZorAutoDraftTool.h"
#include "AutoDraft/ZorAutoDraftUtilities.h"
#include "DraftZoneTools.h"
#include "build/ZorTopSkin.h"
#include "cut/ZorHybSplit.h"
#include "persistent/ZorPersistentCellsJournal.h"

using Sector = ZorAutoDraftHardZoneSubSubSector;

// Where a sharp edge runs on into a reflect line, but too steeply to carry a strip. A plane that leans by the angle closes the
// corner below the edge's end; between it and the reflect strip there is a patch.
class Sector::MixedJunction {
 public:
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

  bool Prepare() {
    _ReflectRibbon = _Reflect && _Reflect->_Ribbon ? _Reflect->_Ribbon->AsReflectRibbon() : nullptr;
    _NeutralRibbon = _Neutral && _Neutral->_Ribbon ? _Neutral->_Ribbon->AsNeutralRibbon() : nullptr;
    return _ReflectRibbon && _NeutralRibbon && _Owner._End.Vertex && MakePlane() && ReachPlane();
  }
  bool BuildByExtrapolation(ZorListPtrZorPersistentBody& oBodies);

 private:
  bool MakePlane();
  bool FindPlace();
  bool ReachPlane();
  bool Finish(ZorBody* iPlanePiece, const ZorQelJournalList* iJournal, TemporaryDraftBody iPatch,
              ZorListPtrZorPersistentBody& oBodies);
  TemporaryDraftBody TrimReflectSkin() const;
  ZorMathPoint GetJunctionPoint() const { return _Owner._End.Vertex->GetMathPoint(); }
  ZorBody* GetPlaneBody() const { return _Plane->GetBody(_Context); }

  Sector& _Owner;
  ZorTopOracle* _Oracle;
  ZorAutoBaseThreadContext* _Context;
  ZorPersistentCellsJournal* _CellsJournal;
  bool _IsReflectFirst;
  Sector *_Reflect, *_Neutral;
  int _Sign;
  const ZorAutoDraftReflectRibbon* _ReflectRibbon = nullptr;
  const ZorAutoDraftNeutralRibbon* _NeutralRibbon = nullptr;
  ZorMathVector _Upwards;
  double _Cosine, _Sine;
  ZorMathPoint _Place;  // where the sharp edge gets too steep
  ZorMathVector _Normal, _Ruling;
  TemporaryDraftBody _Plane, _Longer;
  ZorPersistentBody* _ReflectSkin = nullptr;
};

bool Sector::MixedJunction::FindPlace() {
  const End& end = _Neutral->GetEndAt(_Sign);
  if (end.CuttingBody) {
    _Place = end.Point;
    return ZorAutoDraftUtilities(_Oracle).ComputeDraftDirections(_Place, end.Direction, _Owner._Tool->GetPullingDirection(),
                                                                 _Sine, _Cosine, _Normal, _Ruling, _Owner._Tool->GetMode());
  }
  const ZorAutoBaseGeoTrack* const geoTrack = _NeutralRibbon->GetGeoTrack(_NeutralRibbon->GetSide() * _Sign == 1 ? 2 : 3);
  StripLineEnd ends[2];
  if (!FindStripLineEnds(geoTrack, _Context, _NeutralRibbon->GetBody(), ends)) return false;
  const StripLineEnd& upper = ends[_Sign == -1 ? 1 : 0];
  _Place = upper.Vertex->GetMathPoint();
  _Ruling = upper.GetTangent();
  if (_Ruling * _Upwards > 0) _Ruling = -_Ruling;
  _Normal = ZorMathDirection(_Ruling * _Cosine + _Upwards);
  return true;
}

bool Sector::MixedJunction::MakePlane() {
  if (!FindPlace()) return false;
  if (_Upwards * _Normal < 0) _Normal = -_Normal;
  ZorGeoFactory* const factory = _Context->GetFactory();
  ZorTopData data(_Oracle->GetSoftwareConfiguration());
  const ZorTemporary<ZorPlane> surface(
      factory->CreatePlane(ZorMathPlane(_Place, _Normal * -static_cast<double>(_Owner._Tool->GetMode()))));
  const double size = factory->GetModelSize() / 100;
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
  const double distance = (near.Vertex->GetMathPoint() - _Place) * _Normal;
  if (distance >= 0) return true;
  const double slope = near.GetTangent() * _Normal;
  const ZorAutoBaseGeoTrack* const border = _ReflectRibbon->GetGeoTrack(side * end == 1 ? 2 : 3);
  ZorListPtrZorPersistentEdge borderEdges;
  if (border) border->GetPersistentEdges(borderEdges);
  if (std::abs(slope) < smallest || borderEdges.Size() != 1) return false;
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

bool Sector::MixedJunction::Finish(ZorBody* iPlanePiece, const ZorQelJournalList* iJournal, TemporaryDraftBody iPatch,
                                   ZorListPtrZorPersistentBody& oBodies) {
  TemporaryDraftBody piece(MakePersistent(_Oracle, _Context, iPlanePiece, _Plane.get(), iJournal));
  if (!piece || !iPatch) return false;
  piece->CreateCellsFromZorBody(_Context, 1, 0, 0);
  TemporaryDraftBody trimmed = TrimReflectSkin();
  if (!trimmed) return false;
  oBodies = _Neutral->GetChainBody();
  oBodies.Append(iPatch.release());
  oBodies.Append(piece.release());
  oBodies.Append(trimmed.release());
  return true;
}

bool Sector::MixedJunction::BuildByExtrapolation(ZorListPtrZorPersistentBody& oBodies) {
  ZorGeoFactory* const factory = _Context->GetFactory();
  ZorListPtrZorEdge edges;
  _NeutralRibbon->GetPropagatedEdges(edges);
  ExtrapolatedRibbon under;
  const HRESULT extrapolated = _Owner.ExtrapolateRibbonSkin(_ReflectRibbon, GetPlaneBody(), _ReflectSkin->GetBody(_Context),
                                                            _Place, GetJunctionPoint(), edges, under);
  const TemporaryDraftBody skin(under.Skin);
  if (extrapolated != S_OK) return false;
  NearestWire onPlane;
  if (_Owner.IntersectAndPickNearestWire(skin->GetBody(_Context), GetPlaneBody(), _Place, onPlane) != S_OK) return false;
  const ZorTemporary<ZorBody> wire(MakeBodyWith(_Context, onPlane.Wire)),
      ends(MakeBodyWith(_Context, under.Points[0]->GetDomain(1), under.Points[1]->GetDomain(1)));
  ZorTopData data(_Oracle->GetSoftwareConfiguration());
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
  const auto journal = MakeJournal(_Oracle);
  ZorBody* piece = nullptr;
  if (_Owner.SplitShellByClosedPolygon(journal, under.Wire.Far->GetMathPoint(), _Place, _Cosine, _NeutralRibbon, _Ruling,
                                       between.get(), under.Wire.Wire, GetPlaneBody(), piece) != S_OK)
    return false;
  return Finish(piece, journal, std::move(ownPatch), oBodies);
}

HRESULT Sector::BuildNeutralReflectJunctionByExtrapolation(ZorPersistentCellsJournal* ioCellsJournal, Sector* iNext,
                                                           ZorListPtrZorPersistentBody& oBodies) {
  MixedJunction junction(this, iNext, ioCellsJournal);
  return junction.Prepare() && junction.BuildByExtrapolation(oBodies) ? S_OK : E_FAIL;
}
