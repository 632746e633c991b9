#pragma once

#include "AutoBase/ZorAutoBaseFrontier.h"
#include "AutoBase/ZorAutoBasePolyLineSupport.h"
#include "AutoBase/ZorAutoBasePolyPoint.h"
#include "persistent/ZorAutoBaseAttributeManager.h"

class ZorAutoBasePolyLine;
class ZorAutoBaseProgressBar;
class ZorAutoDraftShell;
class ZorAutoFilletShell;

// One shell under treatment: the persistent body that holds it, the supports found on it and the poly-lines on these. Each
// operation derives its own. The virtual operations keep this order.
class ZorBrindleTested ZorAutoBaseAtomicOperation : public ZorOracleObject {
 public:
  explicit ZorAutoBaseAtomicOperation(ZorTopOracle* iOracle);
  ZorAutoBaseAtomicOperation(const ZorAutoBaseAtomicOperation&) = delete;
  ZorAutoBaseAtomicOperation& operator=(const ZorAutoBaseAtomicOperation&) = delete;
  ~ZorAutoBaseAtomicOperation() override;  // its bodies go too
  virtual int GetProgressWeight();
  // Whether it could look for them. What goes wrong on the way is kept, see GetRecognitionError.
  virtual bool ExtractFrontiers(ZorAutoBaseProgressBar* iBar, ZorAutoBaseFrontiers& oFrontiers, ZorPersistentBody* iInputBody);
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
  // One for each frontier, but for those too short to be a line. False when there was nothing to look for, or only such ones. The
  // last two arguments are those of ZorAutoBasePolyLine::InitFromFrontier.
  bool CreatePolyLines(ZorAutoBaseProgressBar* iBar, int iStep, ZorPersistentBody* iInputBody, bool iChecks,
                       ZorListPtrZorAutoBasePolyPoint* ioOutside);
  std::unique_ptr<ZorAutoBasePolyLine> CreatePolyLine(ZorAutoBaseFrontier* ioFrontier, ZorPersistentBody* iInputBody,
                                                      bool iChecks, ZorListPtrZorAutoBasePolyPoint* ioOutside);
  ZorError* GetRecognitionError() const { return _RecognitionError; }  // the first one, null when all went well

  ZorAutoTool* GetTool() const { return _Tool; }
  void SetTool(ZorAutoTool* iTool) { _Tool = iTool; }
  ZorAutoBaseAttributeManager& GetAttributeManager() { return _AttributeManager; }  // of the faces' ZorFaceAutoBaseAttr

 private:
  void KeepRecognitionError(ZorXHContext& ioCaught);
  static void Forget(ZorAutoBasePolyLine& iPolyLine, ZorAutoBasePolyLineSupport* ioSupport,
                     ZorListPtrZorAutoBasePolyPoint* ioOutside);

  ZorListPtrZorAutoBasePolyLineSupport _Supports;
  ZorAutoBasePolyLineSupportSet _SupportSet;
  std::unique_ptr<ZorOracleObject> _CreationData;
  ZorListPtrZorPersistentBody _Bodies;
  ZorPersistentBody* _InputBody = nullptr;
  ZorPersistentBody* _ReferenceBody = nullptr;
  ZorListPtr<ZorAutoBasePolyLine> _PolyLines;
  ZorAutoTool* _Tool = nullptr;
  ZorAutoBaseAttributeManager _AttributeManager;
  ZorHandle<ZorError> _RecognitionError;
};
