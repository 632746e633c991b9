#include "AutoBase/ZorAutoBaseAtomicOperation.h"

#include <algorithm>

#include "AutoBase/ZorAutoBasePolyLine.h"
#include "Registration/ZorBrindleLoad.h"

using Operation = ZorAutoBaseAtomicOperation;

template <class T>
static T* Reported(T* iObject) {
  if (!iObject) ZorQelnull();
  return iObject;
}

Operation::ZorAutoBaseAtomicOperation(ZorTopOracle* iOracle)
    : ZorOracleObject(iOracle), _SupportSet(iOracle, false), _AttributeManager(ZorAttributeId.ZorFaceAutoBaseAttr) {}

Operation::~ZorAutoBaseAtomicOperation() {
  _CreationData.reset();
  for (const ZorAutoBasePolyLine* const polyLine : _PolyLines) delete polyLine;
  for (const ZorAutoBasePolyLineSupport* const support : _Supports) delete support;
}

int Operation::GetProgressWeight() { return _Supports.Size(); }
ZorAutoDraftShell* Operation::AsDraftShell() { return nullptr; }
ZorAutoFilletShell* Operation::AsFilletShell() { return nullptr; }
void Operation::AnalyseBody() {}
bool Operation::IsValid() { return true; }
double Operation::GetPolyLineLength(ZorAutoBasePolyLine*) { return ZorMathInfinite; }

void Operation::SetBody(ZorPersistentBody* iBody) {
  if (_Bodies.Size() > 0) AutoFilletInternalError();
  AppendBody(iBody);
  AnalyseBody();
}

ZorPersistentBody* Operation::GetBody(int iPosition) const {
  if (iPosition < 1 || iPosition > _Bodies.Size()) AutoFilletInternalError();
  return _Bodies[iPosition];
}

ZorPersistentSkin* Operation::GetPersistentSkin() const {
  if (_Bodies.Size() != 1) AutoFilletInternalError();
  return Reported(_Bodies[1]->GetPersistentSkin());
}

ZorShell* Operation::GetShell(ZorAutoBaseThreadContext* iContext) const {
  const ZorPersistentSkin* const skin = GetPersistentSkin();
  return skin ? skin->GetShell(iContext) : nullptr;
}

bool Operation::IsPersistentInside(const ZorPersistentCell* iCell) const {
  return Reported(iCell) && std::ranges::any_of(_Bodies, [&](const ZorPersistentBody* body) { return body->Contains(iCell); });
}

ZorPersistentBody* Operation::GetInputBody() const { return Reported(_InputBody); }
ZorPersistentBody* Operation::GetReferenceBody() const { return Reported(_ReferenceBody); }

void Operation::AddPolyLineSupport(ZorAutoBasePolyLineSupport* iSupport) {
  _Supports.Append(iSupport);
  iSupport->SetNumber(_Supports.Size());
}

ZorAutoBasePolyLineSupport* Operation::GetPolyLineSupport(int iPosition) const {
  return Reported(_Supports.GetOrNull(iPosition));
}
ZorAutoBasePolyLine* Operation::GetPolyLine(int iPosition) const { return Reported(_PolyLines.GetOrNull(iPosition)); }

ZorAutoBasePolyLineSupportSet* Operation::GetPolyLineSupportSet() {
  _SupportSet.SetSupports(_Supports);
  return &_SupportSet;
}

void Operation::FlagSupportsTouchingFaces(const ZorListPtrZorPersistentFace& iFaces) {
  for (ZorAutoBasePolyLineSupport* const support : _Supports) {
    const auto isListed = [&](ZorPersistentFace* face) { return iFaces.Locate(face) != 0; };
    if (std::ranges::any_of(support->GetFaces(), isListed)) support->SetMarked(true);
  }
}
