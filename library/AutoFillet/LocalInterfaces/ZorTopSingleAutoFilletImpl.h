#pragma once

#include "ZorTopAutoFilletImpl.h"
#include "ZorTopSingleAutoFillet.h"
#include "judge/ZorSkinJudge.h"

// One pass over a body, or over the persistent body that the pass before has left.
class ZorTopSingleAutoFilletImpl : public ZorTopAutoFilletImpl {
 public:
  using ZorTopAutoFilletImpl::ZorTopAutoFilletImpl;
  // Body, cell factory and context are the caller's.
  ZorTopSingleAutoFilletImpl(ZorPersistentBody* iBody, ZorPersistentCellFactory* iCellFactory, ZorAutoBaseThreadContext* iContext,
                             const ZorListPtrZorPersistentFace& iKeepFaces, const ZorListPtrZorPersistentFace& iRemoveFaces,
                             const ZorListPtrZorPersistentFace& iOnlyFaces);
  ~ZorTopSingleAutoFilletImpl() override;
  const ZorString& GetOperatorId() const override;
  int RunOperator() override;
  ZorBody* GetInputBody() override;
  void GetKeepFacesForRecord(ZorListPtrZorFace& oFaces) override;
  void GetRemoveFacesForRecord(ZorListPtrZorFace& oFaces) override;
  void GetOnlyFacesForRecord(ZorListPtrZorFace& oFaces) override;

  void SetFullSuccessOnly(bool iIs) { _FullSuccessOnly = iIs; }
  void SetMute(int iLevel) { _Mute = iLevel; }
  ZorPersistentBody* GetResultPersistentBody() const { return _ResultPersistentBody; }

 private:
  class Run;
  ZorAskedFillet DescribeFillet();
  bool HasOwnRadii() const;  // of single edges, which older levels don't heed
  bool CanPassOverFaces() const;
  ZorListPtrZorFace FindFacesForRecord(const ZorListPtrZorPersistentFace& iPersistent, const ZorListPtrZorFace& iFaces) const;

  ZorPersistentBody* _PersistentInputBody = nullptr;
  ZorListPtrZorPersistentFace _PersistentKeepFaces, _PersistentRemoveFaces,
      _PersistentOnlyFaces;                                               // each in the place of the option
  ZorPersistentCellFactory* _PersistentCellFactory = nullptr;             // the caller's
  std::unique_ptr<ZorPersistentCellFactory> _OwnedPersistentCellFactory;  // without one
  ZorPersistentBody* _ResultPersistentBody = nullptr;
  ZorAutoBaseThreadContext* _ThreadContext = nullptr;
  int _Mute = 0;
  bool _FullSuccessOnly = false;
};

// They copy the options of another one, when it is given, but for the radii.
ZorTopSingleAutoFillet* ZorCreateTopSingleAutoFillet(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody,
                                                     double iConvexRadius, double iConcaveRadius,
                                                     ZorTopAutoFilletImpl* iOptions = nullptr);
ZorTopSingleAutoFillet* ZorCreateTopSingleAutoFilletOnPersistentBody(
    ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorPersistentBody* iBody, ZorPersistentCellFactory* iCellFactory,
    double iConvexRadius, double iConcaveRadius, const ZorListPtrZorPersistentFace& iKeepFaces,
    const ZorListPtrZorPersistentFace& iRemoveFaces, const ZorListPtrZorPersistentFace& iOnlyFaces,
    ZorAutoBaseThreadContext* iContext);
