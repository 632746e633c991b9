#pragma once

#include "AutoBase/ZorAutoBaseHardZone.h"

class ZorAutoBaseLinearZoneInit;
class ZorAutoBasePolyLineExtractCouple;
class ZorAutoDraftLinearZone;
class ZorAutoFilletBitangentLinearZone;
class ZorLaw;

// The band between two facing extracts, rebuilt by one surface. Its ring is side track +1, end link track +1, side track -1, end
// link track -1, all taken along their own direction: side track +1 runs from end -1 to end +1, side track -1 back. Sides and
// ends are +1 and -1. It owns the couple that it was made from.
class ZorBrindleTested ZorAutoBaseLinearZone : public ZorAutoBaseHardZone {
 public:
  explicit ZorAutoBaseLinearZone(ZorTopOracle* iOracle);
  ~ZorAutoBaseLinearZone() override;
  const char* GetClassNameW() const override;
  void OnFailure() override;
  bool IsLinear() override;
  void GetDisplayColor(ZorAutoBaseColor& ioColor) override;
  bool IsFreeEnd(ZorAutoBaseTrack* iTrack, int iDirection) override;
  void GetResultFaces(ZorListPtrZorPersistentCell& oFaces) override;
  void ConnectTrack(ZorAutoBaseTrack* iTrack, ZorAutoBaseTrack* iPrevious, ZorAutoBaseTrack* iNext,
                    ZorListPtrZorAutoBaseBuildableObject& ioObjects) override;
  ZorAutoBaseLinearZone* AsLinearZone() override;
  void CreateDefaultConstructor() override;
  virtual void SetTracks(ZorAutoBaseTrack* iSidePlus, ZorAutoBaseTrack* iSideMinus, ZorAutoBaseLinkTrack* iLinkPlus,
                         ZorAutoBaseLinkTrack* iLinkMinus);
  virtual void SetExtractCouple(ZorAutoBasePolyLineExtractCouple* iCouple);
  virtual ZorPersistentBody* GetRelimitingBody(int iPosition);  // from 1
  virtual ZorPersistentBody* GetSingleRelimitingBody();         // else the body that both side tracks lie on
  virtual ZorAutoFilletBitangentLinearZone* AsBitangentLinearZone();
  virtual ZorAutoDraftLinearZone* AsDraftLinearZone();
  virtual ZorAutoBaseLinearZoneInit* CreateInit(int iEnd);  // the caller's
  // How far the surface pulls on each side, and for both together: laws to try in their order, entries may be null. The laws are
  // the caller's.
  virtual void GetSetbackLaws(ZorAutoBaseThreadContext* iContext, ZorListPtr<ZorLaw>& oLaws, int iSide);
  virtual void GetOptionalLaws(ZorAutoBaseThreadContext* iContext, ZorListPtr<ZorLaw>& oLaws);
  virtual bool IsConstructible();
  virtual double GetSetbackFactor(int iSide);
  virtual bool IsRelimitedByInputBody();

  ZorAutoBasePolyLineExtractCouple* GetExtractCouple() const;
  ZorAutoBaseTrack* GetSideTrack(int iSide) const;
  ZorAutoBaseLinkTrack* GetEndLinkTrack(int iEnd) const;
  int GetEndOfLinkTrack(const ZorAutoBaseLinkTrack* iTrack) const;
  ZorAutoBaseLinearZoneInit* GetLinearZoneInit(int iEnd) const;
  ZorAutoBaseZone* GetNeighbourZone(int iEnd) const;
  int GetEndTowardsZone(const ZorAutoBaseZone* iZone) const;  // the end where that zone follows
  bool HasExtremityAtEnd(int iEnd) const;                     // an open poly-line ends there

  // Made by the automatic fillet, which registers how when the library loads. The data are those of the shell under treatment.
  void CreateTritangentConstructor(ZorOracleObject* iShellData, bool iForceSecondVariant);
  using TritangentMaker = ZorAutoBaseConstructor* (*)(ZorAutoBaseLinearZone* iZone, ZorOracleObject* iShellData,
                                                      bool iIsSecondVariant);
  static void RegisterTritangentMaker(TritangentMaker iMaker);  // of a constructor bound to the zone

  void SetResultCells(const ZorListPtrZorPersistentCell& iFaces) { _ResultFaces = iFaces; }
  void AddRelimitingBody(ZorPersistentBody* iBody);  // at most one
  void SetRelimitingBodies(const ZorListPtrZorPersistentBody& iBodies) { _RelimitingBodies = iBodies; }
  int GetNbRelimitingBodies() const { return _RelimitingBodies.Size(); }
  ZorShell* GetShellInBody(const ZorPersistentBody* iBody) const;  // that holds the zone's faces there

  void SetCapSurfacesRequested() { _CapSurfacesRequested = true; }
  void SetEndFlag1(int iEnd, bool iIs);
  bool GetEndFlag1(int iEnd) const;
  void SetEndFlag2(int iEnd, bool iIs);
  bool GetEndFlag2(int iEnd) const;

  // Cuts the built surface back at an end, so that its cap begins there. Only after caps were requested.
  void CreateSetbackBody(int iEnd, double iSetbackDistance, ZorPersistentBody* ioConstructionBody, double iDiskRadius);

 protected:
  void SetLinearZoneInit(int iEnd, ZorAutoBaseLinearZoneInit* iInit) { _Inits[iEnd == 1 ? 0 : 1] = iInit; }

 private:
  void IntersectAndDisconnectShells(ZorBody* iDisk, int iEnd, ZorPersistentBody* ioConstructionBody);

  // Of +1, then of -1.
  ZorAutoBaseTrack* _SideTracks[2] = {};
  ZorAutoBaseLinkTrack* _EndLinkTracks[2] = {};
  ZorAutoBaseLinearZoneInit* _Inits[2] = {};
  std::unique_ptr<ZorAutoBasePolyLineExtractCouple> _ExtractCouple;
  ZorListPtrZorPersistentCell _ResultFaces;
  ZorListPtrZorPersistentBody _RelimitingBodies;
  bool _CapSurfacesRequested = false;
  bool _EndFlag1[2] = {}, _EndFlag2[2] = {};
};
