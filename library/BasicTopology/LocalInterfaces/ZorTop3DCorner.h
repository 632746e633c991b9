#pragma once

#include <optional>

#include "TopologyTools/ZorMeasuredWire.h"
#include "build/ZorTopCornerVq2.h"

// Both inputs are projected onto a plane; planar corners are found there and lifted back.
class ZorTop3DCorner : public ZorTopCornerVq2 {
 public:
  ZorTop3DCorner(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iFirst, ZorBody* iSecond, double iRadius);
  ~ZorTop3DCorner() override;

  const ZorString& GetOperatorId() const override;
  void Dump(ZorQelOutput& ioOutput) override;
  void WriteInput(ZorQelStream& ioStream) override;
  using ZorTopCornerVq2::DumpOutput;
  void DumpOutput(ZorQelOutput& ioOutput) override;
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override;
  void RequireDefinitionOfInputAndOutputObjects() override;

  // Of the planar corner under the current one. Without a run they answer 0.
  int GetNumberOfResults() override;
  int GetNumCur() override;
  int NextResult() override { return NextCorner(); }
  void BeginningResult() override { RewindCorners(); }
  void GetOrientationOnWire(int& oTangent, int& oCurvature, int& oConflict, int iInput) override;
  void GetDiscriminationIndex(int& oIndex) override;
  void RewindCorners() override;
  int NextCorner() override;
  int GetStartInput(int& oInput) override;

  // New bodies that are the caller's, with each call.
  using ZorTopCornerVq2::GetResult;
  ZorBody* GetResult() override;
  ZorBody* GetCurrentCorner(ZorQelJournalList* ioJournal) override;
  ZorBody* GetCornerFromInner(int iTangent1, int iTangent2, int iTangent3, int iCurvature1, int iCurvature2, int iCurvature3,
                              int iDiscriminationIndex, ZorQelJournalList* ioJournal) override;

  int ComputeCorner() override;
  int SetInitialDirection(const ZorMathDirection& iDirection) override;
  int GetDirection(ZorMathDirection& oDirection, bool& oIsAutomatic) override;
  int SetTensions(const double (&iTensions)[2]) override;

 private:
  // An input and its projection.
  struct Input {
    std::optional<ZorMeasuredWire> Wire;
    ZorVertex* Point = nullptr;  // of an input that is no wire
    double Position = 0;         // along the wire, where the other input comes closest
    ZorMathPoint Closest;
    ZorTemporary<ZorBody> Projection;
    std::vector<std::pair<const ZorGeometry*, ZorEdge*>> Origins;  // of its edges
  };
  // Where a corner ends on an input.
  struct End {
    ZorMathPoint Point;
    ZorCell* Cell = nullptr;  // an edge, or the vertex of a point
    ZorMathVector Tangent;    // unit, in the sense of the corner; zero at a point
  };
  void Reset();
  ZorTopCorner* AskInner() const;  // null, with a notice, before a run
  bool AnalyseInputs();
  bool FindClosestPoints();
  bool FindTouchingEnds();
  std::vector<ZorMathDirection> FindDirections() const;
  ZorMathVector FindBend(const ZorMathVector& iTangent) const;  // the best first
  ZorMathPoint FindOldCentre() const;                           // the mean of all vertices
  bool ProjectInputs();
  bool FindPlanarCorners();
  ZorBody* BuildResult();
  bool IsAmbiguous(const Input& iInput, ZorVertex* iPlanarEnd);
  ZorBody* LiftCorner(ZorBody* iPlanar, const ZorQelJournalList& iOrigins, ZorQelJournalList* ioJournal);
  std::optional<End> FindEnd(const Input& iInput, const ZorMathPoint& iPlanarEnd, const ZorMathVector& iPlanarTangent,
                             const ZorListPtr<ZorGeometry>& iPlanarOrigins) const;
  ZorBody* BuildTensionCurve(const ZorWire* iPlanar, const ZorMathDirection& iStartTangent, const End (&iEnds)[2],
                             const double (&iHeights)[2]);
  static void ReportCorner(const ZorBody* iCorner, const End (&iEnds)[2], ZorQelJournalList* ioJournal);

  int _Level;
  Input _Sides[2];
  std::unique_ptr<ZorTopCorner> _Inner;
  std::vector<ZorBody*> _PlanarCorners;  // that the inner corner has handed out
  ZorTemporary<ZorBody> _Plane;
  bool _IsTaken = false;  // the result is the caller's
  bool _IsAutomatic = true;
  ZorMathDirection _InitialDirection, _Direction;
  double _Tensions[2] = {1, 1};
};
