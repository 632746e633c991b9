/*
 * Holds what offset operators share that can try again after their input was refused: the settings
 * for smoothing and approximation, the retry itself and the matching lines of a script. A derived
 * operator hands its first try and a retry to RunOrRetry and sets the result of the retry itself.
 */
#include "ZorRobustOffsetOperator.h"

#include "TopologyTools/ZorReplayTools.h"
#include "ZorRegularisedBody.h"
#include "ZorRobustOffsetTools.h"
#include "geometry/ZorTolerance.h"
#include "stream/ZorQelVersionLevel.h"

ZorRobustOffsetOperator::ZorRobustOffsetOperator(ZorBody* iBody, ZorTopData* iTopData)
    : ZorTopOperator(iBody ? iBody->GetFactory() : nullptr, iTopData), _Input(iBody) {}
ZorRobustOffsetOperator::~ZorRobustOffsetOperator() = default;

void ZorRobustOffsetOperator::SetDeviationAllowed(double iDeviation) {
  // Giving a value also switches the limit on, so a deviation of 0 is a limit too.
  _Regularisation.Deviation = iDeviation;
  _Regularisation.LimitsDeviation = true;
}

ZorExtQelReplay* ZorRobustOffsetOperator::IsRecordable(short& oFirst, short& oSecond) {
  return ZorCreateStreamFactory(oFirst, oSecond);
}

bool ZorRobustOffsetOperator::IsAtLevel(int iLevel) {
  return ZorTopCheckRibVersion(iLevel, GetTopData()->GetSoftwareConfiguration(), GetOperatorId().GetText()) != 0;
}
double ZorRobustOffsetOperator::GetLengthTolerance() const { return ZorGetTolerance(GetFactory()).Length(); }

int ZorRobustOffsetOperator::RunOrRetry(ZorTopOperator& ioFirstTry, const std::function<int()>& iRetry) {
  return ZorRunOrRetry(
      _Regularisation.IsOn,
      [&] {
        const int answer = ioFirstTry.Run();
        // Reached only when the first try doesn't raise, so a refused one leaves no result behind.
        SetResult(ioFirstTry.GetResult());
        return answer;
      },
      [&](ZorTopOpInError&) { return iRetry(); });
}
bool ZorRobustOffsetOperator::ReplaceFaces(ZorRegularisedBody& ioBody, const ZorTopData& iTopData,
                                           const ZorListPtrZorFace& iFaces, const ZorRawCollint& iNumbers, double iOffset) const {
  return ioBody.Replace(iTopData, iFaces, iNumbers,
                        {iOffset, _Regularisation.IsLocal, _Regularisation.LimitsDeviation, _Regularisation.Deviation});
}

void ZorRobustOffsetOperator::DumpRegularisation(ZorQelOutput& ioOutput, const char* iSmoothing) const {
  if (!_Regularisation.IsOn) return;
  ioOutput << iSmoothing << "\n";
  if (_Regularisation.IsLocal) ioOutput << "  SET LOCAL_REGULARIZATION ON \n";
}
void ZorRobustOffsetOperator::DumpApproximation(ZorQelOutput& ioOutput) const {
  if (_Approximation.Mode == 0) return;
  ioOutput << "  SET APPROX_OFFSET  " << _Approximation.Mode << "\n"
           << (_Approximation.PostProcessing ? "   POSTPRO " : "") << "\n";
}
