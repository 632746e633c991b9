#pragma once

#include <vector>

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorPersistentCell.h"
#include "persistent/ZorTopOracle.h"
#include "topology/ZorBody.h"

// Faces with signed numbers. Those with opposite ones are coupled.
class ZorBrindleTested ZorAutoBaseFaceCoupleSet : public ZorOracleObject {
 public:
  using ZorOracleObject::ZorOracleObject;
  const char* GetClassNameW() const override;
  void SetFaces(const ZorListPtrZorFace& iFaces, const ZorRawCollint& iNumbers);             // in the place of those before
  bool AreCoupled(const ZorListPtrZorFace& iFirst, const ZorListPtrZorFace& iSecond) const;  // one of each list
  bool ContainsAnyFace(const ZorListPtrZorFace& iFaces) const;
  bool ContainsAnyPersistentFace(const ZorListPtrZorPersistentFace& iFaces) const;

 private:
  struct NumberedFace {
    ZorHandle<ZorFace> Face;
    int Number;
  };
  std::vector<NumberedFace> _Faces;
};
