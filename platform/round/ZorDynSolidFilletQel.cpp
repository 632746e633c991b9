/*
 * Rounds edges of a body, or makes ribbons of fillets between faces, and leaves a body or skins as
 * the result. RunOperator chooses the way: RoundBody when there are edge ribbons alone, with
 * relimitation and no limits, and MakeRibbons for the rest, which falls back on rounding edges
 * when its ribbons give no body. In partial mode RoundBody also notes which edges the new faces
 * replaced, and FindEdgesBehind answers from that, so it has to be asked after the run.
 */
#include "round/ZorDynSolidFilletQel.h"

#include <NCollection_DataMap.hxx>
#include <TopTools_ShapeMapHasher.hxx>
#include <algorithm>
#include <functional>

#include "cut/ZorGenericHealing.h"
#include "engine/TightCorners.h"
#include "engine/ZorEngineAccess.h"
#include "round/FilletRibbons.h"
#include "stream/ZorQelProgressBar.h"
#include "system/ZorNamedErrors.h"

ZorImplementClass(ZorDynSolidFilletQel, 1, ZorDynSolidXQel, "ZorNull");

ZorDynSolidFilletQel::ZorDynSolidFilletQel(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody)
    : ZorDynSolidXQel(iFactory, iTopData, iBody) {}
ZorDynSolidFilletQel::~ZorDynSolidFilletQel() = default;

void ZorDynSolidFilletQel::AddLimitingElement(ZorBody* iBody, ZorDomain* iDomain, short iOrientation, int iMode,
                                              ZorDynFillFunction iFillFunction) {
  if (!iBody || !iDomain) ZorRaise(ZorErrors::TopOpInNull);
  if (iDomain->GetDimension() != 2) ZorRaise(ZorErrors::TopOpInInvalidDimension);
  _Limits.push_back({ZorHandle<ZorBody>(iBody), iDomain, iOrientation, iMode, iFillFunction});
}

ZorListPtr<ZorBody> ZorDynSolidFilletQel::GetFurtherBodies() const {
  ZorListPtr<ZorBody> bodies;
  for (const Limit& limit : _Limits) bodies.Append(limit.Body);
  return bodies;
}

int ZorDynSolidFilletQel::RunOperator() {
  if (!GetInputBody()) ZorRaise(ZorErrors::TopOpInNull);
  if (_VertexBlends.Size() > 0) ZorRaiseNotImplemented("fillet with vertex blends");
  const int ribbons = _EdgeRibbons.Size() + _FaceFaceRibbons.Size() + _RemoveFaceRibbons.Size();
  const auto hasNull = [](const auto& iRibbons) {
    return std::ranges::any_of(iRibbons, [](const auto* iRibbon) { return !iRibbon; });
  };
  if (ribbons == 0 || hasNull(_EdgeRibbons) || hasNull(_FaceFaceRibbons) || hasNull(_RemoveFaceRibbons))
    ZorRaise(ZorErrors::TopOpInNull);
  ZorBody* result = nullptr;
  // With 2 ribbons along edges and 1 between faces, 2 is not 3, so all of them go to MakeRibbons.
  CallEngine("fillet",
             [&] { result = _EdgeRibbons.Size() == ribbons && !_IsSkinAlone && _Limits.empty() ? RoundBody() : MakeRibbons(); });
  SetResult(ZorHealBody(GetHealer(), result));
  return 0;
}

ZorBody* ZorDynSolidFilletQel::MakeRibbons() {
  std::vector<FilletRibbons::Limit> limits;
  for (const Limit& limit : _Limits) limits.push_back({limit.Body, limit.Domain, limit.Orientation});
  FilletRibbons ribbons(GetInputBody(), limits, _HelpPoint);
  if (_Modes.DoubleCircle) ribbons.PartArcs();
  bool isSkinAlone = _IsSkinAlone;
  // One such ribbon turns the whole result into skins, so this has to be known before the first
  // ribbon is added.
  const auto look = [&](const auto& iRibbons) {
    for (const ZorDynFilletRibbon* ribbon : iRibbons) isSkinAlone = isSkinAlone || ribbon->GetRelimitationMode() >= 0;
  };
  look(_FaceFaceRibbons);
  look(_RemoveFaceRibbons);
  // Of several ribbons some may be had without the others.
  ZorHandle<ZorError> failure;
  bool isAnyMade = false;
  // Each ribbon runs in an engine call of its own, so that in partial mode a failure costs that
  // ribbon alone. An interruption goes on to the caller in either mode. Of several failures the
  // last is kept.
  const auto attempt = [&](const std::function<void()>& iMake) {
    try {
      CallEngine("fillet", iMake);
      isAnyMade = true;
    } catch (ZorXHContext& caught) {
      if (!_IsPartial || dynamic_cast<ZorQelInterruptionError*>(caught.Get())) throw;
      failure = ZorHandle<ZorError>::Adopt(caught.Take());
    }
  };
  const auto add = [&](const auto& iRibbons, auto... iIsLinear) {
    for (const auto* ribbon : iRibbons)
      attempt([&] { ribbons.Add(*ribbon, !isSkinAlone || ribbon->GetMaxOption() == 1, iIsLinear...); });
  };
  add(_FaceFaceRibbons);
  add(_RemoveFaceRibbons);
  add(_EdgeRibbons, _RadiusLawMode == 1);
  if (!isAnyMade && failure) {
    // The handle gives up its reference when the function is left, so the thrown error needs one
    // more.
    failure->AddRef();
    failure->Throw();
  }
  if (isSkinAlone) return ribbons.ImportSkin(GetTopData(), _HasSupportInfo);
  if (ZorBody* const body = ribbons.ImportBody(GetTopData(), _HasSupportInfo, _IsPartial)) return body;
  // Along edges the ends find other ways.
  const std::vector<EdgeToRound> edges = _Limits.empty() ? ribbons.FindEdges() : std::vector<EdgeToRound>();
  // With limits the list is empty as well, since the call of RoundEdges below passes none of them
  // on.
  if (edges.empty()) ribbons.RaiseForSupports();
  const RoundedSolid rounded = RoundEdges(ShapeOf(GetInputBody()), edges);
  // The fallback counts only if no edge is left over and the shape is no longer the input;
  // otherwise it raises.
  if (!rounded.Left.empty() || rounded.Shape.IsSame(ShapeOf(GetInputBody()))) ribbons.RaiseForSupports();
  return ImportRounded(GetInputBody(), rounded, {}, _HasSupportInfo, GetTopData());
}

ZorBody* ZorDynSolidFilletQel::RoundBody() {
  ZorBody* const body = GetInputBody();
  std::vector<EdgeToRound> asked;
  ZorListPtr<ZorEdge> edges;
  for (const ZorDynEdgeFilletRibbon* ribbon : _EdgeRibbons) {
    for (const EdgeToRound& edge : GetRadii(*ribbon, body, _RadiusLawMode == 1)) asked.push_back(edge);
    edges.Append(ribbon->GetSupport());
  }
  // No value means a sound body. A list holds the places of faults, and it is empty for a body
  // that can't be made, where no place is known.
  const auto findFaults = [&](const TopoDS_Shape& iShape) -> std::optional<std::vector<gp_Pnt>> {
    std::vector<gp_Pnt> places;
    const KeptCorners corners(iShape);  // the rounds may go back to a solid that has them, too
    try {
      const ZorTemporary<ZorBody> trial(ImportTrial(body, iShape));  // has the same cells where nothing has changed
      const std::vector<ZorSkinFault> faults = _FindFaults(*trial);
      if (faults.empty()) return {};
      for (const ZorSkinFault& fault : faults)
        for (const ZorMathPoint& place : fault.Places) places.push_back(ToEngine(place));
    } catch (const ZorXHContext& caught) {  // it can't be made
      if (dynamic_cast<ZorQelInterruptionError*>(caught.Get())) throw;
    }
    return places;
  };
  RoundedSolid rounded =
      RoundEdges(ShapeOf(body), asked, _IsPartial, _FindFaults && _IsPartial ? findFaults : SkinCheck(), _Known, _OtherWays);
  // In partial mode edges that stayed sharp are accepted, so the import isn't told of them.
  if (_IsPartial) rounded.Left.clear();
  const auto import = [&] {
    ZorBody* const result = ImportRounded(body, rounded, edges, _HasSupportInfo, GetTopData());
    if (_IsPartial) NoteStrips(rounded, edges, *result);
    return result;
  };
  _IsSound = rounded.IsSound;
  _Effort = rounded.Effort;
  // The local pointer keeps the former solid alive while the assignment below overwrites the
  // result that also holds it. The import lambda refers to that same variable, so its second call
  // takes the former solid.
  if (const std::shared_ptr<const RoundedSolid> former = rounded.Former) {
    try {
      return import();
    } catch (const ZorXHContext&) {  // it can't be made with them
    }
    rounded = *former;
    _IsSound = rounded.IsSound;
    rounded.Left.clear();
  }
  return import();
}

void ZorDynSolidFilletQel::NoteStrips(const RoundedSolid& iRounded, const ZorListPtr<ZorEdge>& iEdges, const ZorBody& iResult) {
  // Both maps compare shapes without their orientation, so an edge or a face is found even where
  // the engine has it reversed.
  NCollection_DataMap<TopoDS_Shape, ZorEdge*, TopTools_ShapeMapHasher> edges;
  for (ZorEdge* const edge : iEdges) edges.Bind(ShapeOf(edge), edge);
  NCollection_DataMap<TopoDS_Shape, ZorFace*, TopTools_ShapeMapHasher> faces;
  for (ZorFace* const face : iResult.GetCells<ZorFace>()) faces.Bind(ShapeOf(face), face);
  // A strip over 2 edges with 3 faces gives each of those faces both edges. Faces that the result
  // doesn't have are passed over.
  for (const RoundedSolid::Strip& strip : iRounded.Strips)
    for (const TopoDS_Shape& shape : strip.Faces)
      if (ZorFace* const* const face = faces.Seek(shape))
        for (const TopoDS_Shape& edge : strip.Edges)
          if (ZorEdge* const* const known = edges.Seek(edge)) _EdgesBehind[*face].Append(*known);
}

ZorListPtr<ZorEdge> ZorDynSolidFilletQel::FindEdgesBehind(const ZorFace* iFace) const {
  const auto known = _EdgesBehind.find(iFace);
  return known == _EdgesBehind.end() ? ZorListPtr<ZorEdge>() : known->second;
}
