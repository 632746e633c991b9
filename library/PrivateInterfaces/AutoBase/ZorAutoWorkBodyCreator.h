#pragma once

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorPersistentBody.h"
#include "persistent/ZorTopOracle.h"

class ZorAutoBaseAtomicOperation;

// Turns the input body into the shells that an operation treats. The virtual operations keep this order.
class ZorBrindleTested ZorAutoWorkBodyCreator : public ZorOracleObject {
 public:
  explicit ZorAutoWorkBodyCreator(ZorTopOracle* iOracle) : ZorOracleObject(iOracle) {}
  const char* GetClassNameW() const override;
  // One for each shell, with its body, input body and tool; now the caller's.
  virtual void CreateAtomicOperations(ZorListPtr<ZorAutoBaseAtomicOperation>& oShells) = 0;
  virtual ZorPersistentBody* GetAuxiliaryBody();                                             // null without one
  virtual void CompleteWorkBody(const ZorListPtr<ZorAutoBaseAtomicOperation>& iShells) = 0;  // what is left once they are made
  void SetInputBody(ZorPersistentBody* iBody) { _InputBody = iBody; }
  ZorPersistentBody* GetInputBody() const;  // a null notice without
  void SetFacesToTreat(const ZorListPtrZorPersistentFace& iFaces) { _FacesToTreat = iFaces; }
  const ZorListPtrZorPersistentFace& GetFacesToTreat() const { return _FacesToTreat; }
  void SetFacesToKeep(const ZorListPtrZorPersistentFace& iFaces) { _FacesToKeep = iFaces; }
  const ZorListPtrZorPersistentFace& GetFacesToKeep() const { return _FacesToKeep; }

 private:
  ZorListPtrZorPersistentFace _FacesToTreat, _FacesToKeep;
  ZorPersistentBody* _InputBody = nullptr;
};
