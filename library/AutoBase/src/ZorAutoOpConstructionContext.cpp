/*
 * Checks bodies for bends that are too sharp for a radius, and gathers warnings on the way.
 * ValidateBody tests a body against two optional radii: the warning radius notes faces in
 * _WarningCells, and the failure radius decides the result. GenerateWarnings then turns all noted
 * faces into one diagnosis, located on a body extracted from the result.
 */
#include "AutoBase/ZorAutoOpConstructionContext.h"

#include "cut/ZorBodyChecker.h"
#include "system/ZorNamedErrors.h"

using Context = ZorAutoOpConstructionContext;

const char* Context::GetClassNameW() const { return "ZorAutoOpConstructionContext"; }
ZorAutoOpConstructionContext* Context::AsAutoOpConstructionContext() { return this; }
ZorPersistentBody* Context::ReadConstructionBody() { return _ConstructionBody; }

bool Context::ValidateBody(ZorPersistentBody* iBody, const char*) {
  if (!iBody) {
    ZorQelnull();
    return false;
  }
  // A miss here doesn't change the answer. All faces of the body are noted, not just the bent
  // ones.
  if (_WarningRadius && !CheckBodyCurvature(iBody, *_WarningRadius)) {
    iBody->CreateCellsFromZorBody(GetThreadContext());
    ZorListPtrZorPersistentCell faces;
    iBody->GetAllCells(faces, 2);
    _WarningCells.Append(faces);
  }
  return !_FailureRadius || CheckBodyCurvature(iBody, *_FailureRadius);
}

ZorListPtr<ZorFace> Context::FindSharpBends(const ZorTopOracle* iOracle, ZorBody* iBody, double iRadius) {
  constexpr double justReached = 1 + 1e-9;  // the checker refuses what bends more sharply; here the radius itself is too small
  ZorTopData topData(iOracle->GetSoftwareConfiguration());
  ZorBodyChecker* checker = ZorBodyChecker::Create(iOracle->RetrieveThreadContext()->GetFactory(), &topData, iBody);
  ZorRawCollint curvature;
  curvature.Append(2);
  checker->SetRules(curvature);
  // A radius of 5 is checked as 5.000000005, so that a face bending at exactly 5 is refused.
  static_cast<ZorBodyChecker2*>(checker)->SetParam({iRadius * justReached});
  checker->Run();
  // The faces are taken out before the checker is removed.
  ZorListPtr<ZorFace> bent = checker->GetInvalidFaces();
  ZorBodyChecker::Remove(checker);
  return bent;
}

bool Context::CheckBodyCurvature(const ZorPersistentBody* iBody, double iRadius) const {
  ZorBody* const body = iBody->GetBody(GetThreadContext());
  if (!body) {
    ZorQelnull();
    return false;
  }
  const bool isGood = FindSharpBends(Oracle(), body, iRadius).Size() == 0;
  ZorQelOutput& out = ZorQelOutput::GetOut();
  out << "Body " << body->GetPersistentTag() << " : ";
  if (isGood)
    out << "CheckOK\n";
  else
    out << "check curvature KO with radius = " << iRadius << "\n";
  return isGood;
}

void Context::GenerateWarnings(ZorPersistentBody* iResult) const {
  // With nothing noted iResult isn't looked at, so it may be null then.
  if (_WarningCells.Size() == 0) return;
  if (!iResult) return ZorQelnull();
  ZorBody* const faces = iResult->CreateExtractBody(GetThreadContext(), _WarningCells);
  if (!faces) return;
  constexpr ZorNamedError warning = ZorErrors::TopOpInAutoFilletLowCurvatureGenerated_6124;
  const auto diagnosis = ZorHandle<ZorQelDiagnosis>::Adopt(new ZorQelDiagnosis(warning.Key, warning.Catalog));
  diagnosis->SetLocation(faces, {}, 0);
  Oracle()->SendWarning(diagnosis);
}
