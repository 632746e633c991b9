#pragma once

#include "AutoBase/ZorAutoBasePolyLineSupport.h"
#include "persistent/ZorAutoBaseAttributeManager.h"

class ZorAutoBasePolyLine;
class ZorAutoDraftShell;
class ZorAutoFilletShell;

// One shell under treatment: the persistent body that holds it, the supports found on it and the poly-lines on these. Each
// operation derives its own. The virtual operations keep this order.
class ZorBrindleTested ZorAutoBaseAtomicOperation : public ZorOracleObject {
 public:
  explicit ZorAutoBaseAtomicOperation(ZorTopOracle* iOracle);
  ZorAutoBaseAtomicOperation(const ZorAutoBaseAtomicOperation&) = delete;
  ZorAutoBaseAtomicOperation& operator=(const ZorAutoBaseAtomicOperation&) = delete;
  ~ZorAutoBaseAtomicOperation() override;
  virtual int GetProgressWeight();
  virtual ZorAutoDraftShell* AsDraftShell();
  virtual ZorAutoFilletShell* AsFilletShell();
  virtual void AnalyseBody();  // when it has come
  virtual bool IsValid();
  virtual double GetPolyLineLength(ZorAutoBasePolyLine* iPolyLine);  // how far tracks may lie from its points

  // An object that zones are made with; taken over.
  void SetCreationData(std::unique_ptr<ZorOracleObject> iData) { _CreationData = std::move(iData); }
  ZorOracleObject* GetCreationData() const { return _CreationData.get(); }

  // Most queries need exactly one body; anything else is an internal error.
  void SetBody(ZorPersistentBody* iBody);
  void AppendBody(ZorPersistentBody* iBody) { _Bodies.Append(iBody); }
  ZorPersistentBody* GetBody(int iPosition = 1) const;
  int GetNumberOfBodies() const { return _Bodies.Size(); }
  ZorPersistentSkin* GetPersistentSkin() const;
  ZorShell* GetShell(ZorAutoBaseThreadContext* iContext) const;
  bool IsPersistentInside(const ZorPersistentCell* iCell) const;
  void SetInputBody(ZorPersistentBody* iBody) { _InputBody = iBody; }
  ZorPersistentBody* GetInputBody() const;
  void SetReferenceBody(ZorPersistentBody* iBody) { _ReferenceBody = iBody; }  // where the run builds
  ZorPersistentBody* GetReferenceBody() const;

  // Supports and poly-lines are taken over.
  void AddPolyLineSupport(ZorAutoBasePolyLineSupport* iSupport);  // gives it its number
  int GetNumberOfPolyLineSupports() const { return _Supports.Size(); }
  ZorAutoBasePolyLineSupport* GetPolyLineSupport(int iPosition) const;
  ZorAutoBasePolyLineSupportSet* GetPolyLineSupportSet();
  void FlagSupportsTouchingFaces(const ZorListPtrZorPersistentFace& iFaces);
  void AddPolyLine(ZorAutoBasePolyLine* iPolyLine) { _PolyLines.Append(iPolyLine); }
  int GetNumberOfPolyLines() const { return _PolyLines.Size(); }
  ZorAutoBasePolyLine* GetPolyLine(int iPosition) const;

  ZorAutoTool* GetTool() const { return _Tool; }
  void SetTool(ZorAutoTool* iTool) { _Tool = iTool; }
  ZorAutoBaseAttributeManager& GetAttributeManager() { return _AttributeManager; }  // of the faces' ZorFaceAutoBaseAttr

 private:
  ZorListPtrZorAutoBasePolyLineSupport _Supports;
  ZorAutoBasePolyLineSupportSet _SupportSet;
  std::unique_ptr<ZorOracleObject> _CreationData;
  ZorListPtrZorPersistentBody _Bodies;
  ZorPersistentBody* _InputBody = nullptr;
  ZorPersistentBody* _ReferenceBody = nullptr;
  ZorListPtr<ZorAutoBasePolyLine> _PolyLines;
  ZorAutoTool* _Tool = nullptr;
  ZorAutoBaseAttributeManager _AttributeManager;
};
