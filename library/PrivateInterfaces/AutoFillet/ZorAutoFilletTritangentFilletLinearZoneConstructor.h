#pragma once

#include "AutoBase/ZorAutoBaseLinearZoneConstructor.h"

class ZorAutoFilletBitangentLinearZone;

// Rounds a wall, or the ground of a groove, as a whole: the ball touches both sides and the faces between them, whose place its
// fillet takes. Those are the faces beside both sides.
class ZorBrindleTested ZorAutoFilletTritangentFilletLinearZoneConstructor : public ZorAutoBaseLinearZoneConstructor {
 public:
  explicit ZorAutoFilletTritangentFilletLinearZoneConstructor(ZorTopOracle* iOracle)
      : ZorAutoFilletTritangentFilletLinearZoneConstructor(iOracle, true) {}
  void SetExpectations() override;
  ZorAutoBaseConstructor* CreateUnleashedConstructor(ZorListPtrZorAutoBaseConstructor& oForOthers) override;  // a blend
  const char* GetClassDesc() override;
  ZorPersistentBody* CreateSurfaces(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal,
                                    Surfaces& oSurfaces) override;
  int GetDisplayGroup() override;
  void GetColor(ZorAutoBaseColor& ioColor) override;

  void SetShell(ZorOracleObject* iShellData) { _ShellData = iShellData; }  // which supports are neighbours

 protected:
  ZorAutoFilletTritangentFilletLinearZoneConstructor(ZorTopOracle* iOracle, bool iHasCaps)
      : ZorAutoBaseLinearZoneConstructor(iOracle, iHasCaps), _HasCaps(iHasCaps) {}

  struct End {
    ZorTemporary<ZorBody> Limit;  // may be null: the fillet then ends where it can
    short Orientation = 1;        // the side of the limit's normals that is kept
    // Where it lies on fillets that are there already, their edges, and the bodies of these.
    ZorListPtrZorPersistentCell Edges;
    ZorListPtrZorPersistentBody Bodies;
  };
  virtual bool LimitEnd(ZorAutoBaseThreadContext* iContext, int iEnd, End& oLimited);  // false when there is no way to
  virtual bool FindMiddleFaces(const ZorFace* iFirst, const ZorFace* iSecond, ZorListPtrZorPersistentFace& oFaces) const;
  virtual bool IsDoubleCircle() const;
  virtual bool IsAcceptable(ZorAutoBaseThreadContext* iContext, const ZorBody* iFillet) const;

  // A rectangle through a point of each side, which reaches beyond both and to either side. Its normal points into the zone.
  ZorBody* CreateEndSkin(ZorAutoBaseThreadContext* iContext, const ZorMathPoint& iFirst, const ZorMathPoint& iSecond,
                         const ZorMathVector& iOutwards, double iBeyond, double iAside) const;

 private:
  ZorBody* Round(ZorAutoBaseThreadContext* iContext, ZorBody* iBody, ZorFace* iFirst, ZorFace* iSecond,
                 const ZorListPtrZorFace& iMiddle, const End (&iEnds)[2], ZorQelJournalList* ioJournal) const;
  bool BindTracks(ZorAutoBaseThreadContext* iContext, ZorPersistentBody* ioBody, const End (&iEnds)[2],
                  const ZorQelJournalList* iJournal, Surfaces& oSurfaces) const;

  bool _HasCaps;
  ZorOracleObject* _ShellData = nullptr;
};

// The same, in the place of the only support that the balls of the wall's couple ran into. At a corner between two fillets that
// touch each other it ends on both; the corner then has no surface.
class ZorBrindleTested ZorAutoFilletTritangentFilletLinearZoneConstructor3
    : public ZorAutoFilletTritangentFilletLinearZoneConstructor {
 public:
  explicit ZorAutoFilletTritangentFilletLinearZoneConstructor3(ZorTopOracle* iOracle)
      : ZorAutoFilletTritangentFilletLinearZoneConstructor(iOracle, false) {}
  void Build(ZorAutoBaseConstructionContext* iContext, ZorPersistentCellsJournal* ioCellsJournal) override;
  void SetExpectations() override;
  ZorAutoBaseConstructor* CreateUnleashedConstructor(ZorListPtrZorAutoBaseConstructor& oForOthers) override;
  void GetColor(ZorAutoBaseColor& ioColor) override;

 protected:
  bool LimitEnd(ZorAutoBaseThreadContext* iContext, int iEnd, End& oLimited) override;
  bool FindMiddleFaces(const ZorFace* iFirst, const ZorFace* iSecond, ZorListPtrZorPersistentFace& oFaces) const override;
  bool IsDoubleCircle() const override;
  bool IsAcceptable(ZorAutoBaseThreadContext* iContext, const ZorBody* iFillet) const override;

 private:
  ZorAutoBaseHardZone* FindDegeneratedCorner(int iEnd) const;  // or null
  using Fillets = ZorListPtr<ZorAutoFilletBitangentLinearZone>;
  Fillets GetCornerFillets(int iEnd) const;  // none unless it has three neighbours
  bool LimitByTouchingFillets(ZorAutoBaseThreadContext* iContext, const ZorAutoBaseZone* iCorner, const Fillets& iFillets,
                              End& oLimited) const;
};
