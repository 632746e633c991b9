#pragma once

#include "ZorTopCurveOperator.h"
#include "stream/ZorRecordFields.h"
#include "topology/ZorBody.h"
#include "topology/ZorInputType.h"
#include "topology/ZorOperatorDoor.h"

class ZorExtQelReplay;

// What IsRecordable of this library's operators answers: a new stream factory, which the platform releases. The second number
// differs for a few operators.
ZorExtQelReplay* ZorCreateStreamFactory(short& oFirst, short& oSecond, short iSecond = 2);

// For a record to tell inputs apart: one without a name gets this one. Null is passed on.
inline ZorBody* ZorNameInput(ZorBody* ioInput, const char* iName) {
  if (ioInput && !*ioInput->GetName()) ioInput->SetName(iName);
  return ioInput;
}

// What every operator's record begins with. A loader reads it first, makes its operator from it, and hands that to Restore last.
struct ZorLoadedBase {
  explicit ZorLoadedBase(ZorQelStream& ioStream) {
    ZorTopOperator::LoadInOutput(ioStream, Factory, TopData, FreezeMode, First, Second, Result);
  }
  ZorBody* GetInputBody(int iInput) const {
    return iInput >= 1 && iInput <= Second.Size() ? dynamic_cast<ZorBody*>(Second[iInput]) : nullptr;
  }
  template <class... Lengths>
  bool IsInModel(Lengths... iLengths) const {
    return ZorIsWithinModel(Factory, {iLengths...});
  }
  void Restore(ZorTopOperator* ioOperator) const {
    ioOperator->SetFreezeMode(FreezeMode);
    ioOperator->DefineInputAndOutputObjects(First, Second, Result);
  }

  ZorGeoFactory* Factory = nullptr;  // null when the record is none of an operator
  ZorTopData TopData;
  ZorBodyFreezeMode FreezeMode = 1;
  ZorListPtrZorIQelObject First, Second;
  ZorBody* Result = nullptr;

 protected:
  ZorLoadedBase() = default;
};

// The same for an operator that builds a curve.
struct ZorLoadedCurve : ZorLoadedBase {
  explicit ZorLoadedCurve(ZorQelStream& ioStream) {
    ZorTopCurveOperator::LoadInOutput(ioStream, Factory, TopData, FreezeMode, Closure, First, Second, Result, Support);
  }
  void Restore(ZorTopCurveOperator* ioOperator) const {
    ioOperator->SetClosure(Closure);
    ioOperator->SetSupport(Support);
    ZorLoadedBase::Restore(ioOperator);
  }

  int Closure = 0;
  ZorBody* Support = nullptr;
};
