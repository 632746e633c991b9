/*
 * Declares the operator that runs a spline through a list of points, with optional tangents,
 * curvatures and imposition codes at them, and can put the curve on a support. The inputs are
 * ordered into nodes, a curve is built through these, and the support step may then work on that
 * curve. Given and computed tangents and curvatures are kept in separate arrays, so that asking
 * for the computed ones does not disturb the definition.
 */
#pragma once

#include <span>
#include <vector>

#include "ZorSplineOnSupport.h"
#include "ZorTopSplineOperator.h"
#include "stream/ZorRecordFields.h"

// The spline operator. It holds its points and never owns them; its arrays are empty where nothing is stored.
class ZorTopSplineOperatorVq3 : public ZorTopSplineOperator {
 public:
  // CurvatureVector is 4 + 2, so it also holds the bit of TangentVector: a test for bit 2 alone
  // matches both. CurvatureDirection holds neither tangent bit.
  enum Imposition : int { None = 0, TangentDirection = 1, TangentVector = 2, CurvatureDirection = 4, CurvatureVector = 6 };
  struct Record {
    int Count = 0;
    short Mode = 0;
    int IsStable = 0;
    short HasTangents = 0, HasCurvatures = 0, HasImpositions = 0;
    std::vector<ZorMathVector> Tangents, Curvatures;  // one for each point, or none
    std::vector<int> Impositions;
    void Fields(ZorRecordFields& ioFields) {
      // Count and the three flags must come before the lists, because they decide which lists
      // follow and how long each is.
      ioFields(Count, Mode, IsStable, HasTangents, HasCurvatures, HasImpositions);
      if (HasTangents) ioFields.List(Tangents, Count);
      if (HasCurvatures) ioFields.List(Curvatures, Count);
      if (HasImpositions) ioFields.List(Impositions, Count);
    }
  };

  // Everything has been checked but the codes.
  ZorTopSplineOperatorVq3(ZorGeoFactory* iFactory, ZorTopData* iTopData, std::span<ZorBody* const> iPoints,
                          const ZorMathVector* iTangents, const ZorMathVector* iCurvatures, const int* iImpositions);
  void SetStable(bool iIsStable) { _IsStable = iIsStable; }

  int SetTangents(const ZorMathVector* iTangents, const int* iImpositions) override;
  int SetCurvatures(const ZorMathVector* iCurvatures, const int* iImpositions) override;
  int SetSplineMode(int iMode) override;
  int GetTangents(ZorMathVector*& oTangents, int*& oImpositions) override;
  int HasNoCurvatures() override { return _Curvatures.empty(); }
  int GetNbPoints() override { return static_cast<int>(_Points.size()); }
  int GetSplineMode(int& oMode) override;
  int GetComputedTangents(ZorMathVector*& oTangents) override;
  int HasNoComputedCurvatures() override { return _ComputedCurvatures.empty(); }
  void SetClosingPointIndex(int iIndex) override;
  // Ranks count from 0 inside and from 1 outside: a stored 3 comes back as 4. A stored 0 is no
  // choice and gives -1, just like the initial -1.
  int GetClosingPointIndex() override { return _ClosingPoint < 1 ? -1 : _ClosingPoint + 1; }

  const ZorString& GetOperatorId() const override;
  void Dump(ZorQelOutput& ioOutput) override;
  void WriteInput(ZorQelStream& ioStream) override;
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  int RunOperator() override;
  bool HasConsistentResult(int& oCount, ZorError**& oErrors) override;

 private:
  void ForgetComputed();
  // The rule is a plain function pointer, so a lambda passed here cannot capture; it has to judge
  // from the new code and the stored one.
  void SetImpositions(const int* iImpositions, bool (*iIsAllowed)(int iCode, int iStored));
  // Without stored codes each point counts as None. With them, iPoint must be below their number,
  // as nothing checks it here.
  int GetImposition(std::size_t iPoint) const { return _Impositions.empty() ? None : _Impositions[iPoint]; }
  int GetLevel();
  ZorMathPoint GetPoint(std::size_t iPoint) const;
  static ZorError* MakeOffSupportError(int iLevel, const ZorBody* iPoint, const ZorMathPoint& iPlace);
  bool NeedsClosingPoint();

  // A place on the curve: a point of the operator (from 0), or one between them (-1).
  struct Node {
    ZorMathPoint Place;
    int Point;
  };
  struct Curve {
    ZorTemporary<ZorBody> Wire;
    ZorCurve* InSpace = nullptr;  // under the wire; null behind a Wilson-Fowler spline
    // Nodes and Params run in step, but Tangents and Curvatures follow the operator's points.
    // Where a node has Point -1 the ranks drift apart, so go through Node::Point and not the
    // node's own rank.
    std::vector<Node> Nodes;
    std::vector<double> Params;                       // of the nodes
    std::vector<ZorMathVector> Tangents, Curvatures;  // at the operator's points
  };
  std::vector<Node> OrderPoints();
  void RequireApart(const std::vector<Node>& iNodes) const;
  void CheckAgainstSupport(const ZorBody* iSupport);
  Curve BuildStandard(const std::vector<Node>& iNodes);
  ZorTemporary<ZorBody> BuildWilsonFowler();
  ZorTemporary<ZorBody> PutOnSupport(Curve& ioCurve, ZorBody* iSupport);
  void Bridge(Curve& ioCurve, ZorProjectedSpline& ioProjected, ZorBody* iSupport);
  void Smooth(Curve& ioCurve, ZorProjectedSpline& ioProjected, ZorBody* iSupport);

  std::vector<ZorHandle<ZorBody>> _Points;
  std::vector<ZorMathVector> _Tangents, _Curvatures;
  std::vector<ZorMathVector> _ComputedTangents, _ComputedCurvatures;
  std::vector<int> _Impositions;
  int _Mode = 0;
  bool _IsStable = false;
  int _ClosingPoint = -1;  // where a closed spline has its vertex, from 0; below 1 nothing is chosen
};
