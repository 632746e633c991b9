#pragma once

#include <unordered_map>

#include "ZorTopCrvToNurbsCrvOperator.h"
#include "curves/ZorCrvFittingToNurbsCrv.h"
#include "geometry/ZorRemovable.h"
#include "stream/ZorRecordFields.h"
#include "topology/ZorCloneManager.h"
#include "topology/ZorQelJournal.h"

// The conversion of curves. It holds its inputs and never owns them.
class ZorTopCrvToNurbsCrvOperatorVq4 : public ZorTopCrvToNurbsCrvOperator {
 public:
  ZorTopCrvToNurbsCrvOperatorVq4(ZorGeoFactory* iFactory, ZorTopData* iTopData);
  ~ZorTopCrvToNurbsCrvOperatorVq4() override;
  // False when it refuses them. An empty entry is let through here and ends the run.
  bool SetInputs(ZorBody* iBody, const ZorListPtrZorEdge& iEdges, bool iIsSingle);

  int SetTolerance(double iTolerance) override;
  int SetMaxDegree(int iMaxDegree) override;
  int SetMaxArcs(int iMaxArcs) override;
  int Set3DOutputDimension(unsigned char iIs3D) override;
  int SetSurface(ZorSurface* iSurface) override;
  int SetRationalAbility(int iIsAllowed) override;
  int IsAlreadyConverted(int& oIsConverted) override;
  int GetFittingStatus(int& oStatus) override;
  ZorGeometry* GetDescendant(ZorGeometry* iGeometry) override;
  ZorQelJournal::Type GetJournalBodyType(ZorBody* iBody) override;
  int SetSideContinuity(int iContinuity) override;
  int StoreCheckInformation() override;
  virtual ZorGeometry* GetCloneImage(ZorGeometry* iGeometry);
  virtual ZorGeometry* GetJournalDescendant(ZorGeometry* iGeometry);

  const ZorString& GetOperatorId() const override;
  void Dump(ZorQelOutput& ioOutput) override;
  void WriteInput(ZorQelStream& ioStream) override;
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override;
  int RunOperator() override;
  using ZorTopOperator::GetResult;
  ZorBody* GetResult(ZorQelJournalList* iJournal) override;
  void RequireDefinitionOfInputAndOutputObjects() override;

  struct Record {
    int EdgeCount = 0, HasSurface = 0;  // that stand among the inputs
    double Tolerance = 0;
    int MaxDegree = Unset, MaxArcs = Unset, Is3D = 0, RationalAbility = 0, SideContinuity = 1, StoresCheckInformation = 0;
    void Fields(ZorRecordFields& ioFields) {
      ioFields(EdgeCount, HasSurface, Tolerance, MaxDegree, MaxArcs, Is3D, RationalAbility, SideContinuity,
               StoresCheckInformation);
    }
  };

 private:
  // What became of a curve. Several edges may lie on it.
  struct Conversion {
    ZorRemovable<ZorCurve> Result;  // the curve itself when it stays; null when it can't be fitted
    bool IsOwned = false;           // a new one that no body uses yet
  };
  void FitCurves();  // once, until an option changes
  Conversion Fit(ZorCurve* iCurve);
  void ForgetFits();
  ZorBody* Build();
  void Exchange(ZorEdgeCurve* iEdgeCurve);
  void WriteJournal(ZorBody* iResult);
  void Reset();

  static constexpr int Unset = -1;
  static constexpr ZorQelJournal::Type BodyType = ZorQelJournal::CopyModified;

  ZorHandle<ZorBody> _Body;
  ZorListPtrZorEdge _Edges;
  bool _IsSingle = false;
  double _Tolerance;
  ZorSurface* _Surface = nullptr;
  int _RationalAbility = Unset, _Is3D = Unset, _MaxDegree = Unset, _MaxArcs = Unset;
  int _SideContinuity = 1;
  int _StoresCheckInformation = 0;

  bool _HasFitted = false, _HasRun = false;
  std::unordered_map<const ZorCurve*, Conversion> _Conversions;
  std::unique_ptr<ZorCrvFittingToNurbsCrv> _Fitting;  // the last one
  std::unique_ptr<ZorCloneManager> _Copies;
  ZorHandle<ZorQelJournalList> _Journal;  // its own, which goes into the caller's
};
