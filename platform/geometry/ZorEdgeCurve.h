#pragma once

#include "geometry/ZorPCurve.h"

// One curve of a bundle: the part of it that is used, and its sense against the edge curve.
struct ZorEdgeCurveMember {
  ZorCurve* Curve = nullptr;
  ZorCrvLimits Limits;
  short Orientation = 1;
};

// What edges lie on: curves that run together within a tolerance, one in space and one on each neighbouring surface, each with
// its own parametrisation and sense. The edge curve runs with its first curve, the reference, and has its parameters: given with
// orientation -1, that one turns the signs of all.
// Members that the platform makes share the reference's parameters, so that conversions are identities; callers don't assume it.
class ZorPlatformAPI ZorEdgeCurve : public ZorCurve {
  ZorDeclareClass;
  ~ZorEdgeCurve() override;
  ZorCurve* GetReferenceCurve() const;  // the 3D one on engine edges; may be an edge curve again: callers walk down
  ZorListVal<ZorEdgeCurveMember> GetMembers() const;
  short GetOrientation(const ZorCurve* iCurve) const;  // of a member, through nested ones; 0 when not there
  // No surface: the first of all; null when none. Where a surface meets itself there are two: side -1 asks for the second.
  ZorPCurve* GetPCurve(const ZorSurface* iSurface = nullptr, short iSide = 0) const;
  // Between any two of its curves and itself, also through nested ones.
  ZorCrvParam Convert(const ZorCrvParam& iParam, const ZorCurve* iTo) const;
  double GetTolerance() const { return _Tolerance; }

  // A further curve that runs with the others: a new neighbour of the edges that lie here.
  void AddMember(const ZorEdgeCurveMember& iMember);
  void ReplaceMember(const ZorCurve* iOld, const ZorEdgeCurveMember& iNew);  // adds it when there was none; never the reference
  // For the only edge that lies here, once it bounds nothing on that surface any more. The reference stays.
  void RemovePCurves(const ZorSurface* iSurface);
  int GetNumberOfEdges() const { return _NumberOfEdges; }

  ZorCrvEvalLocal Eval(const ZorCrvParam& iParam, int iCommand = ZorCrvEvalCommand::EvalPoint) const override;
  ZorMathBox ComputeBox(const ZorMathInterval& iPart) const override;
  int GetTypeCode() const override { return ZorType::SimCurve; }

 protected:
  friend class ZorGeoFactory;
  friend class ZorEdge;  // counts itself
  ZorEdgeCurve(ZorGeoFactory* iFactory, const ZorListVal<ZorEdgeCurveMember>& iMembers, double iTolerance);
  Domain GetDomain(double iFar) const override { return GetReferenceCurve()->GetDomain(iFar); }

 private:
  // How the parameters of a member follow from those of the reference.
  enum class Relation { Same, Proportional, Free };
  struct Member {
    ZorUse<ZorCurve> Curve;
    ZorMathInterval Limits;
    short Orientation;
    Relation Parameters;
  };
  // The member that is the curve, or an edge curve that holds it.
  const Member* FindMember(const ZorCurve* iCurve) const;
  Relation FindRelation(const Member& iMember) const;
  double ToMember(double iValue, const Member& iMember) const;
  double FromMember(double iValue, const Member& iMember) const;
  std::vector<Member> _Members;  // the first is the reference
  double _Tolerance;
  int _NumberOfEdges = 0;
};

// Walks the curves of an edge curve in order.
class ZorPlatformAPI ZorEdgeCurveIterator {
 public:
  explicit ZorEdgeCurveIterator(const ZorEdgeCurve* iEdgeCurve);
  void SetLeafScan(int iLeaves);                  // 1 goes through nested edge curves
  void Set(const ZorEdgeCurve* iEdgeCurve);       // starts again
  ZorCurve* Next(short* oOrientation = nullptr);  // null at the end

 private:
  const ZorEdgeCurve* _EdgeCurve;
  bool _Leaves = false;
  std::vector<std::pair<ZorCurve*, short>> _Found;
  std::size_t _Position = 0;
  bool _IsReady = false;
};
