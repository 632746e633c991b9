#pragma once

#include <functional>
#include <optional>

#include "ZorBrindleExport.h"
#include "topology/ZorTopOperator.h"

class ZorRegularisedBody;

// What the robust offset operators share. Each runs an offset of the platform. When that one refuses faces that smoother ones
// could stand for, and regularisation is on, they are replaced and it runs once more. What doesn't succeed then ends with the
// first error.
class ZorBrindleAPI ZorRobustOffsetOperator : public ZorTopOperator {
 public:
  ~ZorRobustOffsetOperator() override;

  // Regularisation. Setting the deviation that it may cause also switches the limit on.
  void SetLocalRegularization(unsigned char iMode) { _Regularisation.IsLocal = iMode != 0; }
  void SetDeviationAllowed(double iDeviation);
  void SetDeviationMode(unsigned char iMode) { _Regularisation.LimitsDeviation = iMode != 0; }

  // For surfaces without an exact offset.
  void SetApproxOffsetMode(short iMode, short iPostProcessing) { _Approximation = {iMode, iPostProcessing}; }
  void SetToleranceForApproxC1(double iTolerance) { _ToleranceC1 = iTolerance; }
  void SetToleranceForApproxC2(double iTolerance) { _ToleranceC2 = iTolerance; }

  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override;

 protected:
  struct Regularisation {
    bool IsOn = false, IsLocal = false, LimitsDeviation = false;
    double Deviation = 0;
  };
  struct Approximation {
    short Mode = 0, PostProcessing = 0;
  };
  ZorRobustOffsetOperator(ZorBody* iBody, ZorTopData* iTopData);

  bool IsAtLevel(int iLevel);
  double GetLengthTolerance() const;
  // The first try's result becomes this one's. The retry sets its own.
  int RunOrRetry(ZorTopOperator& ioFirstTry, const std::function<int()>& iRetry);
  // With the options of the regularisation, see ZorRegularisedBody::Replace.
  bool ReplaceFaces(ZorRegularisedBody& ioBody, const ZorTopData& iTopData, const ZorListPtrZorFace& iFaces,
                    const ZorRawCollint& iNumbers, double iOffset) const;
  template <class Operator>
  void Approximate(Operator& ioOperator) const {
    if (_Approximation.Mode != 0) ioOperator.SetApproxOffsetMode(_Approximation.Mode, _Approximation.PostProcessing);
    if (_ToleranceC1) ioOperator.SetToleranceForApproxC1(*_ToleranceC1);
    if (_ToleranceC2) ioOperator.SetToleranceForApproxC2(*_ToleranceC2);
  }
  // With a limit on how far faces may deviate, none may just vanish.
  template <class Operator>
  void RequireRoundings(Operator& ioOperator, bool iIsRegularised) const {
    ioOperator.SetRoundingsRequired(_Regularisation.IsOn && _Regularisation.LimitsDeviation && !iIsRegularised);
  }
  // Unless nothing can stand for them and their corners stay within that limit.
  template <class Operator>
  bool MayRoundingsVanish(const Operator& iRefused) const {
    return _Regularisation.LimitsDeviation && iRefused.GetDeviationOfCorners() <= _Regularisation.Deviation;
  }
  void DumpRegularisation(ZorQelOutput& ioOutput, const char* iSmoothing) const;  // the text that switches it on
  void DumpApproximation(ZorQelOutput& ioOutput) const;

  ZorHandle<ZorBody> _Input;
  Regularisation _Regularisation;
  Approximation _Approximation;
  std::optional<double> _ToleranceC1, _ToleranceC2;
};
