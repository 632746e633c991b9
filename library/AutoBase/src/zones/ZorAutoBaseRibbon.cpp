/*
 * Holds the body of a ribbon and settles once whether it is valid. The first IsValid runs Compute
 * and drops the body if a given check point lies outside its box, and later calls repeat that
 * answer until Reset. Limits and side flags are kept apart for minus and plus, and 0 names
 * neither.
 */
#include "AutoBase/ZorAutoBaseRibbon.h"

using Ribbon = ZorAutoBaseRibbon;

Ribbon::~ZorAutoBaseRibbon() { RemoveBody(); }
const char* Ribbon::GetClassNameW() const { return "ZorAutoBaseRibbon"; }
ZorAutoFilletRibbon* Ribbon::AsFilletRibbon() { return nullptr; }
ZorAutoDraftRibbon* Ribbon::AsDraftRibbon() { return nullptr; }

void Ribbon::RemoveBody() {
  if (_Body) Oracle()->PersistentCellFactory()->RemoveBody(_Body, true);
  // Null from here on, so the destructor doesn't remove the same body again.
  _Body = nullptr;
}
// The ribbon forgets the body, so its removal is up to the caller.
ZorPersistentBody* Ribbon::TakeBody() { return std::exchange(_Body, nullptr); }
// The check point stays in force.
void Ribbon::Reset() {
  _GeoTracks.RemoveAll();
  _LimitMinus = _LimitPlus = nullptr;
  RemoveBody();
  _SideDonePlus = _SideDoneMinus = _ValidityKnown = _Valid = false;
}

void Ribbon::SetLimit(int iEnd, ZorAutoBaseCuttingElement* iElement) {
  if (iEnd == 0) return ZorQelnull();
  (iEnd < 0 ? _LimitMinus : _LimitPlus) = iElement;
}
ZorAutoBaseCuttingElement* Ribbon::GetLimit(int iEnd) const {
  if (iEnd == 0) ZorQelnull();
  return iEnd < 0 ? _LimitMinus : iEnd > 0 ? _LimitPlus : nullptr;
}
void Ribbon::SetSideDone(int iSide) {
  if (iSide == 0) return ZorQelnull();
  (iSide < 0 ? _SideDoneMinus : _SideDonePlus) = true;
}
bool Ribbon::IsSideDone(int iSide) const {
  if (iSide == 0) ZorQelnull();
  return iSide < 0 ? _SideDoneMinus : iSide > 0 && _SideDonePlus;
}
void Ribbon::SetCheckPoint(const ZorMathPoint& iPoint, double iMargin) {
  _CheckPoint = iPoint;
  _CheckMargin = iMargin;
  _CheckPointSet = true;
}

bool Ribbon::IsPointOutsideBox(const ZorAutoBaseThreadContext* iContext, const ZorPersistentBody* iBody,
                               const ZorMathPoint& iPoint, double iMargin) {
  const ZorBody* const body = iBody->GetBody(iContext);
  if (!body) return false;
  ZorMathBox box = body->GetBoundingBox();
  box.Inflate(iMargin);
  // With a box ending at 10 and a margin of 2, 12 isn't outside but 13 is.
  return box.SquareDistanceTo(iPoint) > 0;
}
bool Ribbon::IsValid(ZorAutoBaseThreadContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) {
  if (_ValidityKnown) return _Valid;
  _Valid = Compute(iContext, ioCellsJournal);
  if (_CheckPointSet && _Body && IsPointOutsideBox(iContext, _Body, _CheckPoint, _CheckMargin)) {
    RemoveBody();
    _Valid = false;
  }
  _ValidityKnown = true;
  return _Valid;
}
