#pragma once

#include "ZorhvoContext.h"
#include "topology/ZorBody.h"

// Something wrong or doubtful in the input, with the cells that show where. Fatal ones end the run, warnings are handed to the
// caller.
class ZorhvoAnomaly : public ZorhvoAlgoElt {
 public:
  enum Kind {
    NoConstraintOnVariableShell = 1,
    NotLieOnBoundary = 2,
    Tearing = 3,
    NoValueOnVariableWire = 4,
    WarningExtrapolation = 6,
    WarningSplit = 7,
    VertexNotUsed = 8,
    SplittingWireVertex = 9,
    ImplicitVertex = 10,
    RedundantVertex = 11
  };
  ZorhvoAnomaly(ZorhvoContext& ioContext, Kind iKind, const ZorListPtrZorCell& iCells);
  Kind GetKind() const { return _Kind; }
  bool IsFatal() const;
  const ZorNamedError& GetError() const;
  ZorBody* GetHighlightBody();  // made once; the model's
  const std::vector<ZorHandle<ZorCell>>& GetCells() const { return _Cells; }
  void Dump(ZorQelOutput& ioOutput) const override;

  // One error for all fatal ones of the context, one diagnosis for each row of the same kind.
  static void RaiseFatal(const ZorhvoContext& iContext);
  static void HandOverWarnings(const ZorhvoContext& iContext);  // to the operator

 private:
  const ZorhvoContext& _Context;
  Kind _Kind;
  std::vector<ZorHandle<ZorCell>> _Cells;
  ZorBody* _HighlightBody = nullptr;
};
