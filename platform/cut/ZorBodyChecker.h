#pragma once

#include "topology/ZorTopOperator.h"

// What may be wrong with a body. Rules: 2 faces that bend more sharply than a radius, 31 faces that cross each other.
class ZorPlatformAPI ZorBodyChecker : public ZorQelVirtual {
 public:
  static ZorBodyChecker* Create(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody);  // null without body
  static void Remove(ZorBodyChecker*& ioChecker);
  void SetRules(const ZorRawCollint& iRules) { _Rules = iRules; }  // 31 alone at first
  int Run();                                                       // 1 when something is wrong
  int GetNumberOfProblems() const { return static_cast<int>(_Problems.size()); }
  const char* GetText(int iProblem) const;  // from 1
  ZorListPtr<ZorFace> GetInvalidFaces() const;

 protected:
  explicit ZorBodyChecker(ZorBody* iBody) : _Body(iBody) { _Rules.Append(31); }
  double _Radius = 0;

 private:
  struct Problem {
    const char* Text;
    ZorListPtr<ZorFace> Faces;
  };
  ZorHandle<ZorBody> _Body;
  ZorRawCollint _Rules;
  std::vector<Problem> _Problems;
};

struct ZorBodyCheckerRuleParam {
  double Radius = 0;  // of rule 2
};
// What `Create` answers.
class ZorPlatformAPI ZorBodyChecker2 : public ZorBodyChecker {
 public:
  ZorBodyCheckerRuleParam GetParam() const { return {_Radius}; }
  void SetParam(const ZorBodyCheckerRuleParam& iParam) { _Radius = iParam.Radius; }

 private:
  friend class ZorBodyChecker;
  using ZorBodyChecker::ZorBodyChecker;
};

// Whether faces of a skin cross or cover each other.
class ZorPlatformAPI ZorChecker : public ZorQelVirtual {
 public:
  explicit ZorChecker(ZorBody* iBody) : _Body(iBody) {}
  int Run();                                         // 0
  bool GetLogicalResult() const { return _IsGood; }  // false when they do

 private:
  ZorHandle<ZorBody> _Body;
  bool _IsGood = true;
};
ZorPlatformAPI ZorChecker* ZorCreateBodyChecker(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                const ZorListPtr<ZorCell>* = nullptr);

// Where edges of a loose set meet each other.
struct ZorWireIntersection {
  int Kind = 0;  // 1 they cross or touch, 2 they run together, 5 their ends touch
  ZorEdge *First = nullptr, *Second = nullptr;
};
class ZorPlatformAPI ZorWireIntersectionChecker : public ZorQelVirtual {
 public:
  ZorWireIntersectionChecker(ZorGeoFactory* iFactory, ZorBody* iEdges) : _Factory(iFactory), _Edges(iEdges) {}
  void SetDiagnosisMode(int) {}  // intersections are always listed
  int Run();                     // 0
  const std::vector<ZorWireIntersection>& GetDiagnoses() const { return _Intersections; }

 private:
  ZorHandle<ZorGeoFactory> _Factory;
  ZorHandle<ZorBody> _Edges;
  std::vector<ZorWireIntersection> _Intersections;
};
ZorPlatformAPI ZorWireIntersectionChecker* ZorCreateWireIntersectionChecker(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                            ZorBody* iEdges);

// Whether the surface turns its back within the face: its normal flips on the way from one place to the next.
ZorPlatformAPI bool IsTwistedFace(const ZorFace* iFace, int, ZorSoftwareConfiguration* iConfiguration);
ZorPlatformAPI bool CheckTwistedSkin(const ZorShell* iSkin, ZorSoftwareConfiguration* iConfiguration,
                                     ZorListPtr<ZorFace>* oTwisted = nullptr);  // some face is
