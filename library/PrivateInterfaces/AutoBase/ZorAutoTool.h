#pragma once

#include <memory>

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorPersistentCell.h"
#include "persistent/ZorTopOracle.h"

class ZorAutoBaseAtomicOperation;
class ZorAutoBaseDressmaker;
class ZorAutoBaseFrontiersExtractor;
class ZorAutoBasePolyLineExtractCouple;
class ZorAutoBasePolyPointCouple;
class ZorAutoBuildableObjectsGenerator;
class ZorAutoConstantFilletTool;
class ZorAutoOpConstructionContext;
class ZorAutoWorkBodyCreator;

// Where an operation differs from the others: whoever carries out the run asks the tool for each object that is of the
// operation's own kind. The virtual operations keep this order.
class ZorBrindleTested ZorAutoTool : public ZorOracleObject {
 public:
  explicit ZorAutoTool(ZorTopOracle* iOracle) : ZorOracleObject(iOracle) {}
  const char* GetClassNameW() const override;
  virtual std::unique_ptr<ZorAutoWorkBodyCreator> CreateWorkBodyCreator() = 0;
  virtual std::unique_ptr<ZorAutoBaseFrontiersExtractor> CreateFrontiersExtractor(ZorAutoBaseAtomicOperation* iShell,
                                                                                  ZorPersistentBody* iInputBody) = 0;  // or null
  virtual std::unique_ptr<ZorAutoBuildableObjectsGenerator> CreateBuildableObjectsGenerator() = 0;
  // For couples of points like this one; the caller's.
  virtual ZorAutoBasePolyLineExtractCouple* CreateExtractCouple(ZorAutoBasePolyPointCouple* iReference) = 0;
  virtual void ConfigureDressmaker(ZorAutoBaseDressmaker* ioDressmaker) = 0;
  virtual void GetReferenceFacesAndSide(ZorListPtrZorPersistentFace& ioFaces, short& ioSide);  // unchanged when it has none
  virtual std::unique_ptr<ZorAutoOpConstructionContext> CreateConstructionContext(ZorAutoBaseThreadContext* iContext);
  virtual ZorAutoConstantFilletTool* AsConstantFilletTool();

  void SetFacesToTreat(const ZorListPtrZorPersistentFace& iFaces) { _FacesToTreat = iFaces; }
  const ZorListPtrZorPersistentFace& GetFacesToTreat() const { return _FacesToTreat; }
  void SetFacesToKeep(const ZorListPtrZorPersistentFace& iFaces) { _FacesToKeep = iFaces; }  // they may be trimmed, but not go
  const ZorListPtrZorPersistentFace& GetFacesToKeep() const { return _FacesToKeep; }

 private:
  ZorListPtrZorPersistentFace _FacesToTreat, _FacesToKeep;
};
