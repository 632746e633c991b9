/*
 * Runs the wall thickness analysis of one body as a topological operator. The outer classes only
 * forward to an implementation object and report failure where there is none. A run takes the
 * oracle and the analysis domain from a cache, lets the domain prepare its meshes for the chosen
 * method, and keeps the body that the method returns until the caller detaches it. Settings and
 * method count for the runs that follow them.
 */
#include "ZorTopWallThickness.h"

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "ZorTopWallThickness3DImpl.h"
#include "ZorWallThicknessMethod.h"
#include "mesh/ZorTessPolyMeshTessellator.h"

namespace {

constexpr double DefaultSag = 0.1;

// The exponent is close to a cube root, so the length grows with the size of the part: a box of
// 100 by 100 by 100 gives about 99.5 * 0.015 = 1.49. An empty box gives -1, which the tessellation
// takes as no limit.
double GetDefaultMaxLength(const ZorBody& iBody) {
  const ZorMathBox box = iBody.GetBoundingBox();
  return box.IsEmpty() ? -1 : std::pow(box.Volume(), 0.333) * 0.015;
}

}  // namespace

int ZorTopWallThickness3DImpl::RunOperator() {
  ZorAUTOOPDEBUG::Init();
  ZorQelOutput::GetOut() << "ZorTopWallThickness3DImpl::RunOperator: WTA on Body[" << _Body->GetPersistentTag() << "]\n";
  ZorGeoFactory* const factory = GetFactory();
  if (!factory) {
    ZorQelnull();
    return E_FAIL;
  }
  // The cache makes the oracle once and hands out the same one in later runs, so operator and
  // progress bar have to be set anew each time.
  ZorTopOracle& oracle = *_Cache.GetOracle(factory, *GetTopData());
  oracle.SetMasterOperator(_Operator);
  double from = 0, to = 100;
  ZorQelProgressBar* const parent = GetParentProgressBar(from, to);
  oracle.SetQelProgressBar(parent, from, to);
  return Analyse(*_Body, oracle);
}

HRESULT ZorTopWallThickness3DImpl::Analyse(const ZorBody& iBody, ZorTopOracle& ioOracle) {
  ZorAutoBaseProgressBar& bar = *ioOracle.ReadProgressBar();
  // Step 0 stands for the preparation, step 1 for the measuring: ZorWallThicknessMethod::Run hangs
  // its own bar on step 1, so the numbers must agree.
  bar.AddStep(0, 0.01);
  bar.AddStep(1, 0.99);
  ZorWallThicknessGlobalAnalysisDomain& domain = _Cache.GetGlobalAnalysisDomain(
      &iBody, _HasSettings ? _Sag : DefaultSag, _HasSettings ? _MaxLength : GetDefaultMaxLength(iBody));
  std::unique_ptr<ZorWallThicknessMethod> method;
  if (_Method == ZorTopWallThickness3D::NormalRayMethod)
    method = std::make_unique<ZorWallThicknessRayMethod>(&ioOracle);
  else
    method = std::make_unique<ZorWallThicknessSphereMethod>(&ioOracle);
  // Leaves early for S_FALSE too, which a body without volumes gives, not just for failures.
  if (const HRESULT code = domain.Prepare(method->GetWallKind()); code != S_OK) return code;
  _Result = method->Run(domain);
  bar.ForceComplete();
  // The domain gathers missing faces over all its meshes and keeps them, so a run that reuses
  // cached meshes still warns. The result stays available; the code 2 tells that it doesn't cover
  // the whole body.
  if (domain.GetMissingFaces().empty()) return S_OK;
  constexpr HRESULT IsIncomplete = 2;
  ZorWarnOfMissingFaces(domain.GetMissingFaces(), *_Operator);
  return IsIncomplete;
}

ZorTopWallThickness::ZorTopWallThickness(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorTopWallThicknessImpl* iImpl)
    : ZorTopOperator(iFactory, iTopData, 1, iImpl) {}
ZorTopWallThickness::~ZorTopWallThickness() = default;

ZorTopWallThicknessImpl* ZorTopWallThickness::GetWallThicknessImpl() {
  return dynamic_cast<ZorTopWallThicknessImpl*>(GetTopExtensible(0));
}

HRESULT ZorTopWallThickness::SetTessellationSettings(double, double) { return E_FAIL; }

// The caller owns the returned body and has to delete it.
ZorWallThicknessPolyhedralBody* ZorTopWallThickness::DetachResultingPolyhedralBody() {
  ZorTopWallThicknessImpl* const impl = GetWallThicknessImpl();
  return impl ? impl->DetachResult().release() : nullptr;
}

int ZorTopWallThickness3D::RunOperator() {
  ZorTopWallThickness3DImpl* const impl = GetWallThickness3DImpl();
  return impl ? impl->RunOperator() : 0;
}

HRESULT ZorTopWallThickness3D::SetTessellationSettings(double iSag, double iMaxLength) {
  ZorTopWallThickness3DImpl* const impl = GetWallThickness3DImpl();
  if (!impl) return E_FAIL;
  impl->SetTessellationSettings(iSag, iMaxLength);
  return S_OK;
}

HRESULT ZorTopWallThickness3D::UseSphereMethod() {
  ZorTopWallThickness3DImpl* const impl = GetWallThickness3DImpl();
  if (!impl) return E_FAIL;
  impl->SetMethod(SphereMethod);
  return S_OK;
}

HRESULT ZorTopWallThickness3D::UseNormalRayMethod() {
  ZorTopWallThickness3DImpl* const impl = GetWallThickness3DImpl();
  if (!impl) return E_FAIL;
  impl->SetMethod(NormalRayMethod);
  return S_OK;
}

HRESULT ZorTopWallThickness3D::GetMethod(MethodType& oMethod) {
  const ZorTopWallThickness3DImpl* const impl = GetWallThickness3DImpl();
  if (!impl) return E_FAIL;
  oMethod = impl->GetMethod();
  return S_OK;
}

ZorTopWallThickness3D* ZorCreateTopWallThickness3D(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody) {
  if (!iFactory || !iTopData || !iBody) return nullptr;
  return new ZorTopWallThickness3D(iFactory, iTopData, new ZorTopWallThickness3DImpl(iBody));
}

ZorTopWallThickness* ZorCreateTopWallThickness(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody) {
  return ZorCreateTopWallThickness3D(iFactory, iTopData, iBody);
}
