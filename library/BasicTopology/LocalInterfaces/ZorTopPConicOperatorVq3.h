/*
 * Declares the operator that builds a conic wire between a start and an end point on a shell, from
 * one of six definitions. Initialise takes the shell and the two ends, and one setter then adds
 * what its definition needs: tangents, the place where they meet, passing points or a parameter.
 * The definitions share one array of points and one of tangents, and the build mode tells which
 * entries count. The record carries numbers and vectors; the bodies are no part of it.
 */
#pragma once

#include <array>

#include "ZorTopPConicOperator.h"
#include "stream/ZorRecordFields.h"

class ZorPConicsComputation;

// The conic operator. It holds its inputs and never owns them.
class ZorTopPConicOperatorVq3 : public ZorTopPConicOperator {
 public:
  ZorTopPConicOperatorVq3(ZorGeoFactory* iFactory, ZorTopData* iTopData);
  void Initialise(ZorBody* iShell, ZorBody* iStart, ZorBody* iEnd);

  int SetResolution(double iResolution) override;
  int SetRelimitation(bool iIsLimited) override;
  int SetTangentsAndPassingPoint(const ZorMathVector& iStartTangent, const ZorMathVector& iEndTangent,
                                 ZorBody* iPassingPoint) override;
  int SetTangentsAndParameter(const ZorMathVector& iStartTangent, const ZorMathVector& iEndTangent, double iParameter) override;
  int SetTangentIntersectionAndParameter(ZorBody* iIntersection, double iParameter) override;
  int SetTangentIntersectionAndPassingPoint(ZorBody* iIntersection, ZorBody* iPassingPoint) override;
  int SetPassingPoints(ZorBody* iPoint1, ZorBody* iPoint2, ZorBody* iPoint3) override;
  int SetPassingPointsAndTangent(ZorBody* iPoint1, ZorBody* iPoint2, const ZorMathVector& iTangent, int iIndex) override;
  void SetParabolaFirst(bool iIsFirst) override { _ParabolaFirst = iIsFirst; }

  const ZorString& GetOperatorId() const override;
  void Dump(ZorQelOutput& ioOutput) override;
  void WriteInput(ZorQelStream& ioStream) override;
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override;
  int RunOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;

  // Records hold these numbers.
  enum BuildMode : short {
    Undefined = 0,
    TangentsAndPassingPoint = 1,
    TangentsAndParameter = 2,
    TangentIntersectionAndParameter = 3,
    TangentIntersectionAndPassingPoint = 4,
    PassingPoints = 5,
    PassingPointsAndTangent = 6
  };
  struct Record {
    short BuildMode = Undefined;
    ZorMathVector Tangents[2];
    double Parameter = 0;
    int TangentPoint = 0;
    short IsLimited = 1;
    double Resolution = 0;
    // The mode goes first because the conditions after it test it. A record of mode 2 holds the
    // mode, both tangents, the parameter, IsLimited and Resolution; one of mode 6 holds the first
    // tangent and the rank of its point instead. Fields left out keep their defaults. A change of
    // order or condition here changes the record layout.
    void Fields(ZorRecordFields& ioFields) {
      ioFields(BuildMode);
      if (BuildMode == TangentsAndPassingPoint || BuildMode == TangentsAndParameter) ioFields(Tangents);
      if (BuildMode == TangentsAndParameter || BuildMode == TangentIntersectionAndParameter) ioFields(Parameter);
      if (BuildMode == PassingPointsAndTangent) ioFields(Tangents[0], TangentPoint);
      ioFields(IsLimited, Resolution);
    }
  };

 private:
  // Points count from 0: the start, the end, then the others of the definition. All have parameters in the plane.
  struct DefinitionPoint {
    ZorHandle<ZorBody> Body;  // none where two tangents meet
    ZorMathPoint2D Place;
  };
  struct Tangent {
    ZorMathVector Vector;  // as given
    ZorMathDirection2D Direction;
  };
  void SetPoint(int iPoint, ZorBody* iBody);
  void SetTangent(int iTangent, int iPoint, const ZorMathVector& iVector);
  void SetParameter(double iParameter);
  int Define(BuildMode iBuildMode);
  // The default argument is evaluated where Refuse is called, so iPlace names the refusing line
  // and not this declaration.
  [[noreturn]] void Refuse(const std::source_location& iPlace = std::source_location::current());
  void ForgetInputs();
  void GiveDefinition(ZorPConicsComputation& ioConic) const;
  ZorBody* BuildWire();

  ZorHandle<ZorBody> _Shell;
  ZorSurface* _Surface = nullptr;
  int _PointCount = 0;
  // The largest definition sets the size: the start, the end and the three points of
  // SetPassingPoints.
  std::array<DefinitionPoint, 5> _Points;
  std::array<Tangent, 2> _Tangents;
  int _TangentPoint = 0;  // that carries the tangent of the last definition
  double _Parameter = 0;
  // There is no default here, so the constructor has to set it.
  double _Resolution;
  bool _IsLimited = true, _ParabolaFirst = true;
  BuildMode _BuildMode = Undefined;
  bool _HasChanged = false;
};
