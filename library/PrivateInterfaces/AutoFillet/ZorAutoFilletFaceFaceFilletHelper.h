#pragma once

#include <optional>
#include <vector>

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorTopOracle.h"
#include "topology/ZorBody.h"

class ZorFilletCrossPartingLinker;
class ZorQelJournalList;

// One fillet of one radius between two sets of faces, as a skin of its own.
class ZorBrindleTested ZorAutoFilletFaceFaceFilletHelper : public ZorOracleObject {
 public:
  ZorAutoFilletFaceFaceFilletHelper(ZorTopOracle* iOracle, ZorAutoBaseThreadContext* iContext)
      : ZorOracleObject(iOracle), _Context(iContext) {}

  void SetSupports(ZorBody* iBody, ZorFace* iFirst, ZorFace* iSecond);
  // The orientation tells on which side of both domains the ball rolls.
  void SetDomainSupports(ZorBody* iBody1, ZorBody* iBody2, ZorDomain* iDomain1, ZorDomain* iDomain2,
                         const ZorListPtr<ZorFace>& iFaces1, const ZorListPtr<ZorFace>& iFaces2, short iOrientation);
  void AddLimitingBody(ZorBody* iBody, int iTag, bool iIsFilled);  // of one shell; the tag is the side that is kept
  void SetHelpPoint(const ZorMathPoint& iPoint) { _HelpPoint = iPoint; }
  void SetRelimitationMode(bool iIs) { _Relimits = iIs; }
  void SetFaceFaceInitMode(bool iIs) { _InitMode = iIs; }
  void SetSimplification(bool iIs) { _NoSimplification = !iIs; }

  // Null when there is no such fillet. The body is the caller's.
  ZorBody* Run(double iRadius, ZorQelJournalList* ioJournal, ZorFilletCrossPartingLinker* iLinker, bool iRelimitedByInputBody,
               bool iKeepsRelimitation);

 private:
  struct Side {
    ZorBody* Body = nullptr;
    ZorDomain* Domain = nullptr;
    short Orientation = 0;
    ZorListPtr<ZorFace> Faces;
  };
  struct Limit {
    ZorBody* Body;
    int Tag;
    bool IsFilled;
  };
  ZorListPtr<ZorDomain> GetShells(const ZorBody* iBody) const;

  ZorAutoBaseThreadContext* _Context;
  Side _Sides[2];
  std::vector<Limit> _Limits;
  bool _Relimits = false, _InitMode = false, _NoSimplification = true;
  std::optional<ZorMathPoint> _HelpPoint;
};
