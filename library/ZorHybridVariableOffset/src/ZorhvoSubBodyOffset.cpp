/*
 * Offsets a skin by a constant value, or by values that vary along wires. A skin may be divided
 * into children by its smooth runs of faces; the parent then computes no offset itself, and errors
 * and tricky faces are gathered from the children. A leaf goes through Prepare, which takes out
 * unwanted faces and sets the sense, and then through the constant or variable offset, unless a
 * Group takes over. A failed offset isn't raised: SetFailure keeps the error and the faces to
 * blame, in terms of the original skin, until someone asks for them.
 */
#include "ZorhvoSubBodyOffset.h"

#include "Registration/ZorBrindleLoad.h"
#include "ZorhvoConnectedConstantSubBodies.h"
#include "ZorhvoErrors.h"
#include "ZorhvoInputWire.h"
#include "ZorhvoSmoothZone.h"
#include "ZorhvoUtil.h"
#include "build/ZorRemoveFacesInShell.h"
#include "offset/ZorThick.h"
#include "offset/ZorTopVarOffsetBridge.h"
#include "search/ZorTopPropagationFace.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorTopBuilder.h"
#include "topology/ZorTopTools.h"

ZorhvoSubBodyOffset::ZorhvoSubBodyOffset(ZorhvoHybridVariableOffsetContext& ioContext, ZorBody* iSkin, short iOrientation,
                                         const std::optional<double>& iValue, ZorhvoSubBodyOffset* iFather)
    : ZorhvoAlgoElt(ioContext, ioContext.SubBodies),
      _Context(ioContext),
      _Body(ZorhvoNeed(iSkin)),
      _Orientation(iOrientation),
      _Value(iValue),
      _Father(iFather) {}
ZorhvoSubBodyOffset::~ZorhvoSubBodyOffset() = default;

void ZorhvoSubBodyOffset::Restart() {
  // The children are dropped from the list, not deleted here. Pointers to them that were taken
  // earlier no longer belong to this tree.
  _Children.clear();
  _IsInSmoothContact = _IsPrepared = _IsReported = false;
  // Faces given from outside survive a restart, while those added with iIsGiven false are
  // forgotten.
  _FacesToRemove = _GivenFacesToRemove;
  _TrickyFaces = _AllTrickyFaces = {};
  _Extensions.clear();
  _Extended.reset();
  _Prepared.reset();
  _Result.reset();
  _RemovalJournal = _OffsetJournal = nullptr;
  _Error = nullptr;
  Zone = nullptr;
  Group = nullptr;
  Wires.clear();
}

void ZorhvoSubBodyOffset::AppendFacesToRemove(const ZorListPtrZorFace& iFaces, bool iIsGiven) {
  if (iIsGiven) _GivenFacesToRemove.Append(iFaces);
  // Children get the whole list and each picks out the faces of its own skin. They are passed as
  // not given, since only the element that was addressed keeps them for a restart.
  for (ZorhvoSubBodyOffset* child : _Children) child->AppendFacesToRemove(iFaces, false);
  for (ZorFace* face : iFaces)
    if (_Body->Contains(face) && _FacesToRemove.Locate(face) == 0) _FacesToRemove.Append(face);
  // Makes the next Run compute again. A group has to start over too, as its result was made with
  // the old faces.
  _IsPrepared = false;
  if (Group) Group->Restart();
}

void ZorhvoSubBodyOffset::AddChild(ZorBody* iBody) {
  auto* const child = new ZorhvoSubBodyOffset(_Context, iBody, _Orientation, _Value, this);
  // Passing on the faces to remove here means that it doesn't matter whether they were set before
  // or after the skin was divided.
  child->AppendFacesToRemove(_FacesToRemove, false);
  ZorhvoUtil::NameBody(_Context, iBody, _Value ? "CstChBody" : "VarChBody", child->GetNumber());
  _Children.push_back(child);
}

// The faces that go on smoothly from the first ones, in parts. Empty when they are the whole skin.
static std::vector<ZorTemporary<ZorBody>> FindSmoothParts(const ZorhvoContext& iContext, ZorBody* iSkin,
                                                          const ZorListPtrZorFace& iFrom) {
  std::vector<ZorTemporary<ZorBody>> parts;
  ZorTopData data = iContext.MakeData();
  for (ZorFace* face : iFrom) {
    // A face already reached belongs to an earlier part. Starting from it again would give the
    // same part twice.
    if (std::ranges::any_of(parts, [&](const ZorTemporary<ZorBody>& iPart) { return iPart->Contains(face) != 0; })) continue;
    ZorTopPropagationFace propagation(iContext.GetFactory(), &data, iSkin, face);
    propagation.SetFreezeMode(0);
    propagation.Run();
    // The whole skin is smooth, so dividing it would give one child equal to its parent. Empty
    // tells the callers to leave it undivided.
    if (propagation.GetFaces().Size() == iSkin->GetCells(2).Size()) return {};
    parts.emplace_back(propagation.GetResult());
  }
  return parts;
}

void ZorhvoSubBodyOffset::CreateChildren() {
  // Starting from every face makes the parts cover the skin, so there is no rest to deal with as
  // in CreateChildrenFromFaces.
  for (ZorTemporary<ZorBody>& part : FindSmoothParts(_Context, _Body, _Body->GetCells<ZorFace>())) AddChild(part.get());
}

void ZorhvoSubBodyOffset::CreateChildrenFromFaces(const ZorListPtrZorFace& iFaces, bool iHasSharpContact) {
  if (iFaces.Size() == 0) return;
  // Set even if the skin stays undivided below, because the contact exists either way.
  _IsInSmoothContact = true;
  const std::vector<ZorTemporary<ZorBody>> parts = FindSmoothParts(_Context, _Body, iFaces);
  // A single smooth part is worth a child just when there is sharp contact as well; otherwise two
  // are needed. No parts, as for a skin that is smooth throughout, never divide it.
  if (parts.size() < (iHasSharpContact ? 1 : 2)) return;
  ZorListPtrZorCell covered;
  for (const ZorTemporary<ZorBody>& part : parts) {
    AddChild(part.get());
    _Children.back()->_IsInSmoothContact = true;
    covered.Append(part->GetCells(2));
  }
  // The faces that no part reached become children too, one for each connected domain and without
  // the mark of smooth contact. When nothing is left, the loop doesn't run.
  const ZorTemporary<ZorBody> rest(ZorCreateBodyWithoutFaces(_Body, covered));
  for (int i = 1; rest && i <= rest->GetNumberOfDomains(); i++) {
    const ZorTemporary<ZorBody> part(_Context.GetFactory()->CreateBody());
    part->AddDomain(rest->GetDomain(i));
    AddChild(part.get());
  }
}

// The faces of the surface that this skin has become, in its sense.
void ZorhvoSubBodyOffset::SetExtendedSurface(const ZorBody* iSurface, const ZorQelJournalList* iJournal) {
  ZorListPtrZorCell faces;
  std::vector<short> senses;
  _Extensions.clear();
  for (ZorFace* face : _Body->GetCells<ZorFace>())
    for (ZorCell* image : ZorhvoUtilJournal::FindLastCells(iJournal, face)) {
      // The journal may also lead to faces that ended up elsewhere; those aren't part of this
      // surface.
      if (!iSurface->Contains(image)) continue;
      short sense = 1;
      ZorTopTools::GetShell(iSurface, image, &sense);
      faces.Append(image);
      senses.push_back(sense == -1 ? short{-1} : short{1});
      // Keeps the pair so that Prepare can find the extended faces to remove, and SetFailure can
      // get back from a faulty extended face to the one the user knows.
      _Extensions.push_back({face, static_cast<ZorFace*>(image)});
    }
  // A face may have several images but there must be at least as many images as faces: five faces
  // with six images pass, with four they raise.
  if (faces.Size() < _Body->GetCells(2).Size()) ZorhvoRaiseInternalData();
  // The senses go by position, one for each face in the list, so both lists have to grow together
  // above. Call this before Run, since a leaf that is already prepared doesn't look at the new
  // surface.
  _Extended.reset(ZorTopBuilder(_Context.GetFactory()).CreateBody(faces, senses.data()));
  ZorhvoUtil::NameBody(_Context, _Extended.get(), _Value ? "CstBodyExt" : "VarBodyExt", GetNumber());
}

void ZorhvoSubBodyOffset::Run() {
  for (ZorhvoSubBodyOffset* child : _Children) child->Run();
  if (!_Children.empty()) return;
  if (Group) return Group->Run();
  // A second Run keeps the earlier outcome, be it a result or an error, until AppendFacesToRemove
  // or Restart clears the flag.
  if (_IsPrepared) return;
  Prepare();
  if (IsEmpty()) return;
  _OffsetJournal = _Context.MakeJournal();
  if (_Value)
    RunConstantOffset();
  else
    RunVariableOffset();
  ZorhvoUtil::NameBody(_Context, _Result.get(), _Value ? "CstOffRlt" : "VarOffRlt", GetNumber());
}

void ZorhvoSubBodyOffset::Prepare() {
  const ZorhvoTimer timer(_Context, 2, "ZorhvoSubBodyOffset::PrepareBeforeOffset", GetNumber());
  _IsPrepared = true;
  // The faces of this attempt are cleared but _AllTrickyFaces is kept, so it adds up over the
  // attempts until Restart.
  _TrickyFaces = {};
  _Error = nullptr;
  _Result.reset();
  _RemovalJournal = nullptr;
  ZorTemporary<ZorBody> cleaned;
  if (_FacesToRemove.Size() > 0) {
    ZorListPtrZorCell removed = _FacesToRemove;
    if (_Extended) {
      removed = {};
      // The faces to remove are named on the original skin, but the extended one is what gets
      // offset. Each is replaced by its images, and all of them go if it has several.
      for (const auto& [own, extended] : _Extensions)
        if (_FacesToRemove.Locate(own) > 0) removed.Append(extended);
    }
    _RemovalJournal = _Context.MakeJournal();
    ZorTopData data = _Context.MakeData(_RemovalJournal);
    ZorRemoveFacesInShell removal(_Context.GetFactory(), &data, GetBodyToOffset(), removed);
    removal.SetFreezeMode(0);
    try {
      removal.Run();
    } catch (const ZorXHContext&) {
      ZorhvoTell("RemoveFace error.");
      // Unlike a failed offset, a failed removal isn't stored in the element. It is passed on to
      // the caller of Run.
      throw;
    }
    cleaned.reset(removal.GetResult());
  }
  // An orientation of -1 turns the skin over here, so both kinds of offset can use their values
  // without looking at the sense again.
  _Prepared.reset(ZorhvoUtil::ShareBody(_Context, cleaned ? cleaned.get() : GetBodyToOffset(), GetOrientation() == -1));
}

void ZorhvoSubBodyOffset::SetFailure(ZorError* iError, const ZorListPtrZorFace& iTrickyFaces) {
  _Error = iError;
  _Result.reset();
  _OffsetJournal = nullptr;
  _TrickyFaces = {};
  for (ZorFace* face : iTrickyFaces) {
    const auto extension = std::ranges::find(_Extensions, face, &Extension::Extended);
    ZorFace* const own = extension == _Extensions.end() ? face : extension->Own;
    // Keeps the list to this skin and free of duplicates, as two extended faces may come from the
    // same original one.
    if (_Body->Contains(own) && _TrickyFaces.Locate(own) == 0) _TrickyFaces.Append(own);
  }
  // When the offset names no culprit, every face that isn't to be removed is suspected, so that
  // the caller has something to work with.
  if (iTrickyFaces.Size() == 0)
    for (ZorFace* face : _Body->GetCells<ZorFace>())
      if (_FacesToRemove.Locate(face) == 0) _TrickyFaces.Append(face);
  _AllTrickyFaces.Append(_TrickyFaces);
}

void ZorhvoSubBodyOffset::RunConstantOffset() {
  const ZorhvoTimer timer(_Context, 2, "ZorhvoSubBodyOffset::RunConstantOffset", GetNumber());
  ZorTopData data = _Context.MakeData(_OffsetJournal);
  // Built outside the try because the handler asks it which faces were tricky. The bridge in
  // RunVariableOffset is placed the same way.
  ZorThick thick(&data, _Prepared.get(), 0);
  thick.SetDefaultOffsetValue(*_Value);
  thick.SetFreezeMode(0);
  thick.SetSharpBorderMode(1);
  thick.SetJournalTypeForFaceOffset(ZorQelJournal::Creation, nullptr);
  try {
    thick.Run();
    // An offset that ends without a result and without an error is turned into one, so it takes
    // the same path through SetFailure.
    if (!thick.GetResult()) ZorRaise(ZorErrors::TopOpInInvalidOperator);
    _Result.reset(thick.GetResult());
  } catch (ZorXHContext& caught) {
    ZorhvoTellNonFatal("ZorThick error.");
    ZorListPtrZorFace faces;
    thick.GetTrickyFaces(faces);
    SetFailure(ZorHandle<ZorError>::Adopt(caught.Take()), faces);
  }
}

std::vector<const ZorhvoInputWire*> ZorhvoSubBodyOffset::GetMediumCurves() const {
  std::vector<const ZorhvoInputWire*> curves;
  for (const ZorhvoInputWire* wire : _Context.InputWires.NewestFirst())
    if (wire->GetType() == ZorhvoInputWire::MediumCurve && wire->GetSkinOfMediumCurve() == this) curves.push_back(wire);
  return curves;
}

void ZorhvoSubBodyOffset::RunVariableOffset() {
  const ZorhvoTimer timer(_Context, 2, "ZorhvoSubBodyOffset::RunVariableOffset", GetNumber());
  ZorTopData data = _Context.MakeData(_OffsetJournal);
  ZorListPtrZorBody constants;
  ZorRawColldouble values;
  // Wires with one value along their length must be known when the bridge is created; the rest are
  // added later. For wires with constant 2, varying, constant 3, the values are 2 and 3, each at
  // the same position as its body.
  for (const ZorhvoConstraintWire& wire : Wires)
    if (wire.IsConstant) {
      constants.Append(wire.Body);
      values.Append(wire.First);
    }
  const std::unique_ptr<ZorTopVarOffsetBridge> bridge(
      ZorTopVarOffsetBridge::Create(_Context.GetFactory(), &data, _Prepared.get(), constants, values));
  bridge->SetFreezeMode(0);
  bridge->SetWarningMode(_Context.GetOperator()->GetWarningMode());
  if (ZorSwitch.ZorVariableOffset_G1ConstraintDeactivateForVariableArea != 0 || _Context.CompositeOptionsMode != 0 ||
      _Context.LinearDeformationMode != 0)
    bridge->DeactivateG1OnVariableArea();
  try {
    if (_Context.Options.DevR15Healing && Zone && Zone->Sewn) {
      bridge->SetSewnSurface(Zone->Sewn->Body.get());
      bridge->SetSmoothContactFaces(Zone->Sewn->ContactFaces);
    }
    for (const ZorhvoInputWire* curve : GetMediumCurves()) bridge->AddMediumCurve(curve->GetBody(), curve->GetFirstValue());
    for (const ZorhvoConstraintWire& wire : Wires) {
      if (wire.IsConstant) continue;
      ZorListVal<ZorMathLine> lines;
      ZorRawColldouble lineValues;
      for (const ZorhvoConstraintWire::Line& line : wire.Lines) {
        lines.Append(line.Line);
        lineValues.Append(line.Value);
      }
      bridge->AddVariableWire(wire.Body, wire.First, wire.Last, lines, lineValues);
    }
    // Comes after all curves and wires are set, as it judges the values they give together. It
    // adds a warning at most and doesn't stop the offset.
    CheckVariation(*bridge);
    bridge->Run();
    _Result.reset(bridge->GetResult());
    // Reached only on success; after a failure the stored error speaks instead.
    _Context.TransferWarnings(*bridge);
  } catch (ZorXHContext& caught) {
    ZorhvoTellNonFatal("VarOffset error.");
    ZorListPtrZorFace faces;
    bridge->GetTrickyFaces(faces);
    SetFailure(ZorHandle<ZorError>::Adopt(caught.Take()), faces);
  }
}

void ZorhvoSubBodyOffset::CheckVariation(const ZorTopVarOffsetBridge& iBridge) const {
  ZorMathPoint first, second;
  if (iBridge.IsVariationAcceptable(first, second)) return;
  ZorTopBuilder builder(_Context.GetFactory());
  // The two points become vertices, so that the warning can show where the values change too fast,
  // next to the skin itself.
  ZorListPtrZorCell places(builder.CreateVertex(first));
  places.Append(builder.CreateVertex(second));
  ZorListPtrZorBody bodies(ZorhvoUtil::ShareBody(_Context, _Body));
  bodies.Append(ZorhvoUtil::CreateBody(_Context, places));
  _Context.GetOperator()->AppendWarning(
      ZorHandle<ZorQelDiagnosis>::Adopt(ZorhvoUtil::Diagnose(ZorErrors::TopOpInVarOffHighVariation_ERR_7634, bodies)));
}

ZorListPtrZorFace ZorhvoSubBodyOffset::GetTrickyFaces(bool iOfAllAttempts) const {
  // The sum over all attempts is given out only in partial result mode; otherwise a leaf answers
  // with its latest attempt even if all were asked for.
  if (_Children.empty()) return iOfAllAttempts && _Context.PartialResultMode != 0 ? _AllTrickyFaces : _TrickyFaces;
  ZorListPtrZorFace faces;
  for (const ZorhvoSubBodyOffset* child : _Children) faces.Append(child->GetTrickyFaces(iOfAllAttempts));
  return faces;
}

ZorError* ZorhvoSubBodyOffset::GetOffsetError() const {
  // A leaf has its own error. A parent builds one from its children at each call and replaces the
  // one built before.
  if (_Children.empty()) return _Error;
  ZorListPtr<ZorQelDiagnosis> diagnoses;
  for (const ZorhvoSubBodyOffset* child : _Children) {
    const ZorError* const error = child->GetOffsetError();
    if (!error) continue;
    const int before = diagnoses.Size();
    if (const auto* const input = dynamic_cast<const ZorTopOpInError*>(error)) {
      ZorListPtr<ZorQelDiagnosis> own;
      input->GetDiagnosisList(own, 0);
      diagnoses.Append(own);
    }
    // An error without diagnoses of its own still gets one, made from its message, so no failed
    // child is missing from the sum.
    if (diagnoses.Size() == before) diagnoses.Append(new ZorQelDiagnosis(error->GetMsgId(), "ZorTopologicalOperators"));
  }
  _Error = nullptr;
  if (diagnoses.Size() > 0) {
    // The sum takes the message of the first diagnosis; lists count from 1. If one child brings
    // two diagnoses and another a plain error, all three are kept under the first one's message.
    const auto all = ZorHandle<ZorTopOpInError>::Adopt(new ZorTopOpInError(diagnoses[1]->GetMsgId(), "ZorTopologicalOperators"));
    all->SetDiagnosisList(diagnoses, 0);
    _Error = all;
  }
  return _Error;
}

ZorBody* ZorhvoSubBodyOffset::GetResult() const {
  // The members of a group share one result. Only its speaker hands it out, so that the caller
  // doesn't collect it several times.
  if (Group) return Group->IsSpeaker(this) ? Group->GetResult() : nullptr;
  return _Result.get();
}

void ZorhvoSubBodyOffset::CollectJournals(ZorQelJournalList* ioJournal) const {
  // Goes in before the offset's journal because the offset starts from the faces the removal left.
  // It belongs to this element alone, so it is added even when a group did the offset.
  if (_RemovalJournal && !_Error) ZorhvoUtilJournal::Insert(ioJournal, _RemovalJournal);
  if (!Group)
    ZorhvoUtilJournal::Insert(ioJournal, _OffsetJournal);
  else if (Group->IsSpeaker(this))
    ZorhvoUtilJournal::Insert(ioJournal, Group->GetOffsetJournal());
}

void ZorhvoSubBodyOffset::ReportProgress() {
  // Counts the faces of this skin once, however often it is called, until Restart clears the flag.
  if (!_IsReported) _Context.AdvanceFaces(_Body->GetCells(2).Size());
  _IsReported = true;
}

void ZorhvoSubBodyOffset::Dump(ZorQelOutput& ioOutput) const {
  ZorhvoAlgoElt::Dump(ioOutput);
  // A skin with varying values prints 0 here, just like one with a constant offset of 0.
  ioOutput << "  _ConstantOffsetValueVsSubBody = " << _Value.value_or(0) << "\n  _OriVsBase                    = " << _Orientation
           << "\n  _ComesFromInputData           = " << IsGiven() << "\n";
  ZorhvoUtil::DumpTag(ioOutput, "  _Result", _Result.get());
  ZorhvoUtil::DumpTag(ioOutput, "  _BodyToOffset", _Body);
  ZorhvoUtil::DumpTag(ioOutput, "  _CleanedRightOrientedBodyToOffset", _Prepared.get());
  ZorhvoUtil::DumpTag(ioOutput, "  _ExtrapolatedBodyToOffset", _Extended.get());
  ioOutput << "  _SmoothContactWithVariableSubBody = " << _IsInSmoothContact
           << "\n  _FatherSubBodyOffset = " << ZorhvoAlgoEltLabel{_Father, 7} << "\n";
  ZorhvoUtil::DumpCells(ioOutput, _TrickyFaces, "_TrickyFaces");
  ZorhvoUtil::DumpCells(ioOutput, _AllTrickyFaces, "_AddUpTrickyFaces");
}
