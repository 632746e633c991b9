/*
 * Finds the point of a shell nearest to a start body, takes the vector from there to the vertex of
 * a target body, and builds a body of that length and direction on the shell. RunOperator clears
 * the previous run with Forget, checks the inputs and lets FindResult do the work. A raised error
 * is caught and kept for GetError.
 */
#include "ZorLengthFromBodyOnShell.h"

#include <optional>

#include "TopologyTools/ZorTopBasicTools.h"
#include "ZorBodyFromLengthOnShell.h"
#include "search/ZorDistanceMinBodyBody.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorOperatorDoor.h"
#include "topology/ZorTopBuilder.h"

namespace {

class ZorLengthFromBodyOnShellImpl final : public ZorLengthFromBodyOnShell {
 public:
  ZorLengthFromBodyOnShellImpl(ZorGeoFactory* iFactory, ZorBody* iStart, ZorBody* iTarget, ZorBody* iShell)
      : ZorLengthFromBodyOnShell(iFactory), _Start(iStart), _Target(iTarget), _Shell(iShell) {}
  ~ZorLengthFromBodyOnShellImpl() override { Forget(); }

  int Run() override {
    return ZorCallOperator([this] { return RunOperator(); });
  }
  int RunOperator() override;
  using ZorTopOperator::GetResult;
  ZorBody* GetResult() override {
    _IsResultTaken = true;
    return ZorTopOperator::GetResult(nullptr);
  }
  int GetStartPoint(ZorMathPoint& oPoint) override {
    oPoint = _StartPoint.value_or(ZorMathPoint());
    return _StartPoint ? 1 : 0;
  }
  // Taken from the stored vector: from (0, 0, 0) to (3, 4, 0) the length is 5. It is zero until a
  // run has found both points.
  int GetVectorAndLength(ZorMathVector& oVector, double& oLength) override {
    oVector = _Vector;
    oLength = _Vector.Norm();
    return 0;
  }
  const ZorError* GetError() const override { return _Error; }

 private:
  void Forget();
  void FindResult();
  ZorHandle<ZorBody> _Start, _Target, _Shell;
  std::optional<ZorMathPoint> _StartPoint;
  ZorMathVector _Vector;
  // Says who must remove _Result. It starts true because there is nothing to remove, turns false
  // when a body is built, and GetResult sets it again as the caller takes over.
  bool _IsResultTaken = true;
  ZorError* _Error = nullptr;
};

}  // namespace

void ZorLengthFromBodyOnShellImpl::Forget() {
  if (!_IsResultTaken && _Result) GetFactory()->Remove(_Result, 1);
  _Result = nullptr;
  _IsResultTaken = true;
  _StartPoint.reset();
  _Vector = {};
  // The member is cleared before the error is flushed, so GetError can't hand out an error that is
  // gone.
  if (_Error) std::exchange(_Error, nullptr)->Flush();
}

int ZorLengthFromBodyOnShellImpl::RunOperator() {
  Forget();
  if (!GetFactory() || !_Start || !_Target || !_Shell) {
    ZorQelnull();
    return 99;
  }
  try {
    FindResult();
  } catch (ZorXHContext& caught) {
    _Error = caught.Take();
  }
  // A caught error also ends here with 0, and 99 stands for missing inputs, so callers have to ask
  // GetError as well.
  return 0;
}

void ZorLengthFromBodyOnShellImpl::FindResult() {
  ZorTopData silent = GetTopData()->GetSilentCopy();
  ZorDistanceMinBodyBody distance(GetFactory(), &silent, _Start, _Shell);
  distance.SetPointComputationMode(1);
  distance.Run();
  ZorPoint *onStart = nullptr, *onShell = nullptr;
  distance.GetPoints(onStart, onShell);
  // Both points get an owner at once, so that the raise below doesn't leave them behind.
  const ZorTemporary<ZorPoint> first(onStart);
  ZorTemporary<ZorPoint> second(onShell);
  ZorVertex* target = nullptr;
  ZorTopBasicTools::GetVertexOfBody(_Target, target);
  if (!second || !target) ZorRaise(ZorErrors::TopOpInNull);
  _StartPoint = second->GetMathPoint();
  _Vector = target->GetMathPoint() - *_StartPoint;

  ZorTopBuilder builder(GetFactory());
  // The body takes the point with it when it goes.
  const ZorTemporary<ZorBody> origin(builder.CreateBody(ZorListPtrZorCell(builder.CreateVertex(second.release()))));
  ZorBodyFromLengthOnShell onward(GetFactory(), &silent, _Shell, origin.get(), ZorMathDirection(_Vector), _Vector.Norm(),
                                  ZorBodyFromLengthOnShell::LengthAbsolute, 0);
  _Result = onward.GetResult();
  _IsResultTaken = false;
}

ZorLengthFromBodyOnShell* CreateLengthFromBodyOnShell(ZorGeoFactory* iFactory, ZorBody* iStart, ZorBody* iTarget, ZorBody* iShell,
                                                      ZorSkillValue iSkill) {
  auto length = std::make_unique<ZorLengthFromBodyOnShellImpl>(iFactory, iStart, iTarget, iShell);
  // Any other value of iSkill leaves the call to Run to the caller.
  if (iSkill == 0) length->Run();
  return length.release();
}
