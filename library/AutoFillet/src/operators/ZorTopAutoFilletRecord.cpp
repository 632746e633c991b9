/*
 * Saves the input of a fillet operator to a stream and builds an operator from it again.
 * RequireDefinitionOfInputAndOutputObjects registers bodies, faces and edges with the base record,
 * and WriteInput adds counts, radii and switches; Load reads both and deals the objects out by
 * those counts. The order of registration and the order of taking must therefore stay the same.
 * Record::Fields fixes the layout for each version, and the loaders at the end differ only in the
 * function that creates the operator.
 */
#include <cstdint>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "TopologyTools/ZorReplayTools.h"
#include "ZorTopAutoFilletParting.h"
#include "ZorTopFilletAssistant.h"
#include "ZorTopMetaAutoFillet.h"
#include "ZorTopSingleAutoFilletImpl.h"

namespace {

// The objects that the counts tell of follow the input body in the base record, in the same order.
struct Record {
  // Has to grow with each new field, which then needs its own version condition in Fields so that
  // older streams can still be read.
  static constexpr std::int16_t Version = 7;

  std::int32_t KeepFaces = 0, RemoveFaces = 0, OnlyFaces = 0, Partings = 0;
  double ConvexRadius = 0, ConcaveRadius = 0;
  // Nothing here uses these values, but they take up room in every version of the stream; without
  // them, all fields that follow would be read from the wrong place.
  double UnusedLengths[5] = {};
  bool UnusedOptions[4] = {};
  bool UseBlend = false, UseEnhancedHardZones = false, PreviewOnly = false, SewOneByOne = false;
  bool FitTrimRibbon = false;
  bool DoNotForceParanoidMode = false, FirstFilletThrow = false;
  bool CurvatureCheck = false, FatalCurvatureCheck = false;
  double CurvatureCheckRadius = 0, FatalCurvatureCheckRadius = 0;
  bool IsFirstVersion = false;
  std::vector<double> EdgeRadii;

  std::int64_t CountObjects() const {
    // Added up in 64 bits, since the counts come from a stream and the sum of large ones could
    // overflow 32 bits.
    return std::int64_t{KeepFaces} + RemoveFaces + OnlyFaces + Partings + std::ssize(EdgeRadii);
  }
  // The order of the calls is the layout of the stream. A field newer than the stream is passed
  // over and keeps its default: a record of version 4 has OnlyFaces, Partings and FitTrimRibbon,
  // but leaves DoNotForceParanoidMode false and EdgeRadii empty.
  void Fields(ZorRecordFields& ioFields) {
    const int version = ioFields.GetVersion();
    ioFields(KeepFaces, RemoveFaces);
    if (version >= 3) ioFields(OnlyFaces);
    if (version >= 4) ioFields(Partings);
    ioFields(ConvexRadius, ConcaveRadius, UnusedLengths, UnusedOptions);
    ioFields(UseBlend, UseEnhancedHardZones, PreviewOnly, SewOneByOne);
    if (version >= 2) ioFields(FitTrimRibbon);
    if (version >= 5) ioFields(DoNotForceParanoidMode, FirstFilletThrow);
    if (version >= 6) ioFields(CurvatureCheck, CurvatureCheckRadius, FatalCurvatureCheck, FatalCurvatureCheckRadius);
    if (version >= 7) ioFields(IsFirstVersion, EdgeRadii);
  }
};
// What readers of before know, as long as that is enough.
struct OlderRecord : Record {
  static constexpr std::int16_t Version = 6;
};

template <class T>
bool TakeObjects(const ZorListPtrZorIQelObject& iObjects, std::int32_t iCount, int& ioPosition, ZorListPtr<T>& oTaken) {
  // Positions count from 1, so with 5 objects and position 4 two are left, and a count of 3 is
  // refused before anything is read past the end. A count of 0 is fine even when position is
  // already behind the last object.
  if (iCount < 0 || iCount > iObjects.Size() - ioPosition + 1) return false;
  for (std::int32_t i = 0; i < iCount; i++) oTaken.Append(dynamic_cast<T*>(iObjects[ioPosition++]));
  // An object of another type becomes null in the cast, so a single null means that counts and
  // objects do not fit together.
  return oTaken.Locate(nullptr) == 0;
}

using Creator = ZorTopVLXAutoFillet*(ZorGeoFactory*, ZorTopData*, ZorBody*, double, double);

ZorTopVLXAutoFillet* Load(ZorQelStream& ioStream, Creator iCreate) {
  ZorLoadedBase base(ioStream);
  Record record;
  ZorBody* const body = base.GetInputBody(1);
  // Object 1 is the input body; each TakeObjects call moves the position on to the next group.
  int position = 2;
  ZorListPtr<ZorBody> partings;
  ZorListPtrZorFace keepFaces, removeFaces, onlyFaces;
  ZorListPtrZorEdge edges;
  const int version = base.Factory ? ZorReadRecord(ioStream, record) : 0;
  // A parting without a body is counted, but there is no object for it.
  const bool lacksBody = record.Partings > 0 && record.CountObjects() == base.Second.Size();
  // The groups are taken from left to right in the order in which they were registered, so these
  // conditions must not be swapped.
  if (!version || !body || base.First.Size() > 0 || !TakeObjects(base.Second, record.Partings - lacksBody, position, partings) ||
      !TakeObjects(base.Second, record.KeepFaces, position, keepFaces) ||
      !TakeObjects(base.Second, record.RemoveFaces, position, removeFaces) ||
      !TakeObjects(base.Second, record.OnlyFaces, position, onlyFaces) ||
      !TakeObjects(base.Second, static_cast<std::int32_t>(record.EdgeRadii.size()), position, edges)) {
    ZorQelnull();
    return nullptr;
  }

  // Puts the parting without a body back, so that the operator gets as many partings as were
  // recorded.
  if (lacksBody) partings.Append(nullptr);
  std::unique_ptr<ZorTopVLXAutoFillet> fillet(
      iCreate(base.Factory, &base.TopData, body, record.ConvexRadius, record.ConcaveRadius));
  // ValidateCheckData turns down a result that carries no check data, so a replayed operator is
  // asked to attach it.
  fillet->SetAttachCheckDataOnResult(true);
  for (ZorBody* const parting : partings) {
    // The wrapper may die at the end of each pass, because AddPartingElement takes the
    // implementation out of it.
    const std::unique_ptr<ZorTopAutoFilletParting> wrapper(ZorCreateTopAutoFilletCrossParting(parting));
    fillet->AddPartingElement(wrapper.get());
  }
  for (ZorFace* const face : keepFaces) fillet->AddKeepFace(face);
  for (ZorFace* const face : removeFaces) fillet->AddRemoveFace(face);
  for (ZorFace* const face : onlyFaces) fillet->AddOnlyFace(face);
  fillet->UseBlendForLinearZones(record.UseBlend);
  fillet->UseEnhancedHardZonesManagement(record.UseEnhancedHardZones);
  fillet->SetPreviewOnly(record.PreviewOnly);
  fillet->SewOnlyOneByOne(record.SewOneByOne);
  fillet->FitTrimRibbon(record.FitTrimRibbon);
  record.DoNotForceParanoidMode ? fillet->SetDoNotForceParanoidMode() : fillet->ForceParanoidMode();
  if (record.FirstFilletThrow) {
    ZorAUTOOPDEBUG::_FirstFilletThrow = true;
    fillet->SetFirstFilletThrow();
  }
  if (record.CurvatureCheck) fillet->SetMinRadiusForCheck(record.CurvatureCheckRadius);
  if (record.FatalCurvatureCheck) fillet->SetFatalMinRadiusForCheck(record.FatalCurvatureCheckRadius);
  if (record.IsFirstVersion) fillet->ForceAutoFilletV1();
  std::vector<ZorAutoFilletRadiusData> radii;
  // The size before the insertion is the index of the current edge, which pairs edges and radii by
  // position; TakeObjects has made sure that there are equally many.
  for (ZorEdge* const edge : edges) radii.push_back({nullptr, edge, record.EdgeRadii[radii.size()]});
  ZorListPtrZorAutoFilletRadiusData list;
  // Pointers are collected only once the vector is complete, since push_back may move its
  // elements.
  for (ZorAutoFilletRadiusData& radius : radii) list.Append(&radius);
  fillet->SetRadData(list);
  base.Restore(fillet.get());
  return fillet.release();
}

ZorTopVLXAutoFillet* CreateRecordedSwitch(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, double iConvexRadius,
                                          double iConcaveRadius) {
  return ZorCreateTopVLXAutoFillet(iFactory, iTopData, iBody, iConvexRadius, iConcaveRadius);
}
// RunOperator gives the same function a sixth argument, the operator itself. A loaded operator has
// none around it, so the argument is left out, which also fits the five parameters of Creator.
ZorTopVLXAutoFillet* CreateMeta(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, double iConvexRadius,
                                double iConcaveRadius) {
  return ZorCreateTopMetaAutoFillet(iFactory, iTopData, iBody, iConvexRadius, iConcaveRadius);
}
ZorTopVLXAutoFillet* CreateSingle(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody, double iConvexRadius,
                                  double iConcaveRadius) {
  return ZorCreateTopSingleAutoFillet(iFactory, iTopData, iBody, iConvexRadius, iConcaveRadius);
}

}  // namespace

// Three loaders share one creator and thus give the same kind of operator, while the meta and
// single loaders each keep to their own.
ZorTopAutoFillet* ZorLoadTopAutoFillet(ZorQelStream& ioStream) { return Load(ioStream, CreateRecordedSwitch); }
ZorTopAutoFillet* ZorLoadTopSwitchAutoFillet(ZorQelStream& ioStream) { return Load(ioStream, CreateRecordedSwitch); }
ZorTopAutoFillet* ZorLoadTopFilletAssistant(ZorQelStream& ioStream) { return Load(ioStream, CreateRecordedSwitch); }
ZorTopAutoFillet* ZorLoadTopMetaAutoFillet(ZorQelStream& ioStream) { return Load(ioStream, CreateMeta); }
ZorTopAutoFillet* ZorLoadTopSingleAutoFillet(ZorQelStream& ioStream) { return Load(ioStream, CreateSingle); }

void ZorTopAutoFilletImpl::RequireDefinitionOfInputAndOutputObjects() {
  // Body, partings, keep, remove and only faces, then edges: Load relies on exactly this sequence.
  AddInputBody(GetInputBody(), ZorPlainInput);
  for (const ZorAutoFilletParting* const parting : _Options._PartingElements)
    AddInputBody(parting->GetPartingBody(), ZorPlainInput);
  ZorListPtrZorFace keepFaces, removeFaces, onlyFaces;
  GetKeepFacesForRecord(keepFaces);
  GetRemoveFacesForRecord(removeFaces);
  GetOnlyFacesForRecord(onlyFaces);
  for (const ZorListPtrZorFace& faces : {keepFaces, removeFaces, onlyFaces})
    for (ZorFace* const face : faces) AddInputObject(face, ZorPlainInput);
  for (const ZorAutoFilletRadiusData* const radius : _Options._RadiusData) AddInputObject(radius->Edge, ZorPlainInput);
}

void ZorTopAutoFilletImpl::WriteInput(ZorQelStream& ioStream) {
  // The base part has to come first, because Load constructs ZorLoadedBase from the stream before
  // it reads the record.
  ZorExtTopOperator::WriteInput(ioStream);
  ZorListPtrZorFace keepFaces, removeFaces, onlyFaces;
  GetKeepFacesForRecord(keepFaces);
  GetRemoveFacesForRecord(removeFaces);
  GetOnlyFacesForRecord(onlyFaces);
  OlderRecord record;
  // The faces come from the same getters as in the registration above, so the counts match the
  // registered objects.
  record.KeepFaces = keepFaces.Size();
  record.RemoveFaces = removeFaces.Size();
  record.OnlyFaces = onlyFaces.Size();
  record.Partings = _Options._PartingElements.Size();
  record.ConvexRadius = _Options._ConvexRadius;
  record.ConcaveRadius = _Options._ConcaveRadius;
  record.UseBlend = _Options._UseBlendForLinearZones;
  record.UseEnhancedHardZones = _Options._UseEnhancedHardZonesManagement;
  record.PreviewOnly = _Options._PreviewOnly;
  record.SewOneByOne = _Options._SewOnlyOneByOne;
  record.FitTrimRibbon = _Options._FitTrimRibbon;
  record.DoNotForceParanoidMode = _Options._DoNotForceParanoidMode;
  record.FirstFilletThrow = _Options._FirstFilletThrow;
  record.CurvatureCheck = _Options._CurvatureCheck;
  record.CurvatureCheckRadius = _Options._CurvatureCheckRadius;
  record.FatalCurvatureCheck = _Options._FatalCurvatureCheck;
  record.FatalCurvatureCheckRadius = _Options._FatalCurvatureCheckRadius;
  record.IsFirstVersion = _Options._AutoFilletV1;
  // Runs through the same list as the registration of the edges, so radius and edge keep the same
  // position.
  for (const ZorAutoFilletRadiusData* const radius : _Options._RadiusData) record.EdgeRadii.push_back(radius->Radius);
  // The static type selects the version, as Record has no virtual functions. Version 7 is written
  // only if its two additional fields say something; otherwise they would be false and empty,
  // which is what a reader of version 6 data assumes anyway.
  if (record.IsFirstVersion || !record.EdgeRadii.empty())
    ZorWriteRecord(ioStream, static_cast<const Record&>(record));
  else
    ZorWriteRecord(ioStream, record);
}
