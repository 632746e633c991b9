/*
 * Passes what the caller sets on to the fillet engine and keeps no state of its own. The engine is
 * given to the base operator as extension 1 at construction and fetched from there for each call.
 */
#include "round/ZorDynFillet.h"
#include "system/ZorNamedErrors.h"

ZorDynFillet::ZorDynFillet(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorDynSolidFilletQel* iEngine)
    : ZorTopOperator(iFactory, iTopData, 1, iEngine) {}
ZorDynFillet::~ZorDynFillet() = default;

// The cast holds as long as extension 1 is the engine from the constructor.
ZorDynSolidFilletQel* ZorDynFillet::GetEngine() { return static_cast<ZorDynSolidFilletQel*>(GetTopExtensible(1)); }

void ZorDynFillet::Append(ZorDynRemoveFaceFilletRibbon* iRibbon) { GetEngine()->Append(iRibbon); }
void ZorDynFillet::Append(ZorDynEdgeFilletRibbon* iRibbon) { GetEngine()->Append(iRibbon); }
void ZorDynFillet::Append(ZorDynFaceFaceFilletRibbon* iRibbon) { GetEngine()->Append(iRibbon); }
void ZorDynFillet::SetTrueMultiRibbonOnly() { GetEngine()->SetTrueMultiRibbonOnly(); }
void ZorDynFillet::SetVertexBlendList(const ZorListPtr<ZorVertex>& iVertices) { GetEngine()->SetVertexBlendList(iVertices); }
// Raises and never returns normally, so a caller must be ready for the error.
void ZorDynFillet::CreateVertexBlendDiag() { ZorRaise<ZorTopOpIntError>(ZorErrors::TopOpIntNotImplemented); }
void ZorDynFillet::AddLimitingElement(ZorBody* iBody, ZorDomain* iDomain, short iOrientation, int iMode) {
  // The engine's last argument has no counterpart here and is passed as null.
  GetEngine()->AddLimitingElement(iBody, iDomain, iOrientation, iMode, nullptr);
}
int ZorDynFillet::IsUntwistFillFunctionUsed() { return GetEngine()->IsUntwistFillFunctionUsed(); }
void ZorDynFillet::SetHelpPoint(const ZorMathPoint& iPoint) { GetEngine()->SetHelpPoint(iPoint); }
