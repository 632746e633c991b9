#pragma once

#include <memory>
#include <vector>

#include "ZorAutoBaseScan.h"
#include "ZorTopAutoDraft.h"
#include "persistent/ZorPersistentCellFactory.h"

class ZorAutoBaseOracle;

// The automatic draft: what the caller asks for, its run, and its record.
class ZorTopAutoDraftImpl : public ZorExtTopOperator {
 public:
  ZorTopAutoDraftImpl(ZorBody* iInputBody, double iDraftAngle, const ZorMathDirection& iPullingDirection,
                      ZorTopAutoDraft::ZorAutoDraftMode iMode)
      : _InputBody(iInputBody), _DraftAngle(iDraftAngle), _PullingDirection(iPullingDirection), _Mode(iMode) {}
  ~ZorTopAutoDraftImpl() override;
  const ZorString& GetOperatorId() const override;
  int RunOperator() override;
  void WriteInput(ZorQelStream& ioStream) override;
  void Dump(ZorQelOutput& ioOutput) override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  int CheckOutput(ZorQelOutput& ioReport) override;

  void SetPartingBody(ZorBody* iParting) { _PartingBody = iParting; }
  void AddKeepFace(ZorFace* iFace) { _KeepFaces.Append(iFace); }
  void SetBothSides() { _BothSides = true; }
  void SetPreviewOnly(bool iIs) { _PreviewOnly = iIs; }
  void SetAttachCheckDataOnResult() { _AttachCheckDataOnResult = true; }
  void GetPreviewScans(ZorListPtrZorAutoBaseScan& oScans);  // now the caller's
  void CreatePreviewBodies();

  // Of the comparison of two runs. The answer of the first one replaces that of all figures when the debug switch
  // "ZorAutoFilletRestrictedMapping" is on.
  bool CheckSharpEdgeMapping(ZorTopCheckJournal* iRecorded, ZorQelOutput& ioReport);
  bool ValidateCheckData(ZorTopCheckJournal* iRecorded, ZorQelOutput& ioReport);

 private:
  class Run;
  bool IsAdding() const { return _Mode != ZorTopAutoDraft::Remove; }

  ZorHandle<ZorBody> _InputBody, _PartingBody;
  double _DraftAngle;  // degrees
  ZorMathDirection _PullingDirection;
  ZorTopAutoDraft::ZorAutoDraftMode _Mode;
  bool _BothSides = false, _PreviewOnly = false, _AttachCheckDataOnResult = false;
  ZorListPtrZorFace _KeepFaces;
  std::unique_ptr<ZorPersistentCellFactory> _CellFactory;  // of the last run
  std::vector<std::unique_ptr<ZorAutoBaseScan>> _PreviewScans;
};
