#include "ZorhvoConnectedConstantSubBodies.h"

#include "Registration/ZorBrindleLoad.h"
#include "ZorhvoErrors.h"
#include "ZorhvoUtil.h"
#include "offset/ZorThick.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorEdgeQueries.h"
#include "topology/ZorTopTools.h"

namespace {

constexpr double SmoothAngle = 0.0087266463, SharpEndAngle = 0.0261;

// An edge between two faces that move by different values.
struct Contact {
  ZorEdge* Edge;
  const ZorFace *First, *Second;
  bool IsSmoothWithin(double iAngle) const {
    ZorTopSharpness sharpness;
    Edge->GetSharpness(nullptr, First, Second, sharpness, nullptr, nullptr, iAngle);
    return sharpness.Kind == 2;
  }
  bool IsSharpAt(const ZorCrvParam& iParam) const {
    const double angle = EvalLocalAngle(Edge, First, Second, iParam);
    return std::min(angle, ZorPI - angle) >= SharpEndAngle;
  }
};

}  // namespace

void ZorhvoConnectedConstantSubBodies::Add(ZorhvoSubBodyOffset& ioSkin) {
  _Members.push_back(&ioSkin);
  ioSkin.Group = this;
}

void ZorhvoConnectedConstantSubBodies::Prepare() {
  if (std::exchange(_IsPrepared, true)) return;
  _Faces.clear();
  _Result.reset();
  _Assembled.reset();
  _OffsetJournal = _Context.MakeJournal();
  ZorListPtrZorBody skins;
  for (ZorhvoSubBodyOffset* member : _Members) {
    member->Prepare();
    if (!member->IsEmpty()) skins.Append(member->GetPreparedBody());
  }
  if (skins.Size() == 0) return;
  _Assembled.reset(ZorhvoUtilOperator::AssembleBodies(_Context, skins, _Context.LengthTolerance, _OffsetJournal,
                                                      "Assemble Operator Error of connected constant SubBodies."));
  ZorhvoUtil::NameBody(_Context, _Assembled.get(), "ConnectCst", GetNumber());
  for (ZorhvoSubBodyOffset* member : _Members)
    if (!member->IsEmpty())
      for (ZorFace* face : member->GetPreparedBody()->GetCells<ZorFace>())
        for (ZorCell* image : ZorhvoUtilJournal::FindLastCells(_OffsetJournal, face))
          _Faces.push_back({face, static_cast<ZorFace*>(image), member});
}

const ZorhvoSubBodyOffset* ZorhvoConnectedConstantSubBodies::FindMember(const ZorFace* iFace) const {
  return ZorhvoNeed(std::ranges::find(_Faces, iFace, &Face::Assembled) == _Faces.end()
                        ? nullptr
                        : std::ranges::find(_Faces, iFace, &Face::Assembled)->Member);
}

void ZorhvoConnectedConstantSubBodies::CheckInput(ZorListPtr<ZorQelDiagnosis>& ioDiagnoses) {
  const ZorhvoTimer timer(_Context, 2, "ZorhvoConnectedConstantSubBodies::CheckInput", GetNumber());
  Prepare();
  if (!_Assembled || ZorSwitch.ZorVariableOffset_MultiConstantG1Allowed != 0 || _Context.TangentMultiConstantAllowedMode != 0)
    return;
  ZorListPtrZorCell smooth, weaklySharp, fading, fadingEnds;
  for (ZorEdge* edge : _Assembled->GetCells<ZorEdge>()) {
    const Contact contact{edge, ZorhvoUtil::GetBoundedFace(edge, _Assembled.get()),
                          ZorhvoUtil::GetBoundedFace(edge, _Assembled.get(), 1)};
    if (!contact.Second) continue;
    const double first = *FindMember(contact.First)->GetValue(), second = *FindMember(contact.Second)->GetValue();
    if (std::abs(first - second) <= (std::max(std::abs(first), std::abs(second)) + 1) * _Context.ValueTolerance) continue;
    if (contact.IsSmoothWithin(SmoothAngle)) {
      smooth.Append(edge);
    } else if (_Context.Options.WeaklySharpEdgeError && contact.IsSmoothWithin(_Context.AngularTolerance)) {
      weaklySharp.Append(edge);
    } else if (const bool isSharpAtStart = contact.IsSharpAt(edge->GetStartParam());
               isSharpAtStart != contact.IsSharpAt(edge->GetEndParam())) {
      fading.Append(edge);
      fadingEnds.Append(isSharpAtStart ? edge->GetEndVertex() : edge->GetStartVertex());
    }
  }
  const auto report = [&](const ZorNamedError& iError, const ZorListPtrZorCell& iCells, const ZorListPtrZorCell& iOthers) {
    if (iCells.Size() == 0) return;
    ZorListPtrZorBody others;
    if (iOthers.Size() > 0) others.Append(ZorhvoUtil::CreateBody(_Context, iOthers));
    ioDiagnoses.Append(ZorhvoUtil::Diagnose(iError, ZorhvoUtil::CreateBody(_Context, iCells), others));
  };
  report(ZorErrors::TopOpInVarOffSmoothBetweenConstantAreas_ERR_7638, smooth, {});
  report(ZorErrors::TopOpInVarOffWeaklySharpBetweenConstantAreas_ERR_7647, weaklySharp, {});
  report(ZorErrors::TopOpInVarOffFadingBetweenConstantAreas_ERR_7639, fadingEnds, fading);
}

void ZorhvoConnectedConstantSubBodies::Run() {
  Prepare();
  if (std::exchange(_IsDone, true) || !_Assembled) return;
  const ZorhvoTimer timer(_Context, 2, "ZorhvoConnectedConstantSubBodies::RunOffset", GetNumber());
  const ZorHandle<ZorQelJournalList> made = _Context.MakeJournal();
  ZorTopData data = _Context.MakeData(made);
  ZorThick thick(&data, _Assembled.get(), 0);
  thick.SetFreezeMode(0);
  thick.SetJournalTypeForFaceOffset(ZorQelJournal::Creation, nullptr);
  thick.SetPropagationOff();
  thick.SetSharpBorderMode(1);
  thick.SetJournalForBioffsetFaceFromInternalEdge(_Context.Options.BiOffsetFaceJournal);
  for (const ZorhvoSubBodyOffset* member : _Members) {
    ZorListPtrZorFace faces;
    for (const Face& face : _Faces)
      if (face.Member == member) faces.Append(face.Assembled);
    thick.Append(faces, *member->GetValue());
  }
  try {
    thick.Run();
    if (!thick.GetResult()) ZorRaise(ZorErrors::TopOpInInvalidOperator);
    _Result.reset(thick.GetResult());
    ZorhvoUtil::NameBody(_Context, _Result.get(), "ConnectOffR", GetNumber());
    ZorhvoUtilJournal::Insert(_OffsetJournal, made);
  } catch (ZorXHContext& caught) {
    ZorhvoTellNonFatal("ZorThick error.");
    const auto error = ZorHandle<ZorError>::Adopt(caught.Take());
    ZorListPtrZorFace faces;
    thick.GetTrickyFaces(faces);
    _OffsetJournal = nullptr;
    for (ZorhvoSubBodyOffset* member : _Members) {
      ZorListPtrZorFace own;
      for (const Face& face : _Faces)
        if (face.Member == member && faces.Locate(face.Assembled) > 0) own.Append(face.Own);
      if (own.Size() > 0 || faces.Size() == 0) member->SetFailure(error, own);
    }
  }
}

void ZorhvoConnectedConstantSubBodies::Dump(ZorQelOutput& ioOutput) const {
  ZorhvoAlgoElt::Dump(ioOutput);
  ZorhvoUtil::DumpTag(ioOutput, "  _Result", _Result.get());
  ZorhvoUtil::DumpTag(ioOutput, "  _AssembleBodyToOffset", _Assembled.get());
  for (std::size_t i = 0; i < _Members.size(); i++)
    ioOutput << "  _SubBodyOffsetList[" << i + 1 << "] =" << ZorhvoAlgoEltLabel{_Members[i], 7} << "\n";
}
