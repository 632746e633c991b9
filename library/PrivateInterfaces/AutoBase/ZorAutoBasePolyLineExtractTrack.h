#pragma once

#include "AutoBase/ZorAutoBaseTrack.h"

class ZorAutoBasePolyLine;
class ZorAutoBasePolyLineExtract;
class ZorAutoBasePolyPoint;

using ZorListPtrZorAutoBasePolyLineExtractTrack = ZorListPtr<ZorAutoBasePolyLineExtractTrack>;

// A track along recognised geometry: extracts of one poly-line, each beginning at the last point of the one before. End -1 is the
// first point of the first extract, +1 the last point of the last one.
class ZorBrindleTested ZorAutoBasePolyLineExtractTrack : public ZorAutoBaseTrack {
 public:
  using ZorAutoBaseTrack::ZorAutoBaseTrack;
  const char* GetClassNameW() const override;
  bool EstimateMiddle(ZorMathPoint& oPoint) override;
  ZorAutoBasePolyLineExtractTrack* AsPolyLineExtractTrack() override;
  bool IsLaidDown(ZorAutoBasePolyLineSupport*& oSupport) override;
  void Show(const ZorAutoBaseColor& iColor) override;
  void AskConstructorFrom(ZorAutoBaseHardZoneConstructor* iZoneConstructor) override;
  void ConnectInZone(ZorAutoBaseZone* iZone, ZorAutoBaseTrack* iPrevious, ZorAutoBaseTrack* iNext,
                     ZorListPtrZorAutoBaseBuildableObject& ioObjects) override;
  void ConnectInHardZone(ZorAutoBaseHardZone* iZone, ZorAutoBaseTrack* iPrevious, ZorAutoBaseTrack* iNext,
                         ZorListPtrZorAutoBaseBuildableObject& ioObjects) override;
  void ConnectInLinearZone(ZorAutoBaseLinearZone* iZone, ZorAutoBaseTrack* iPrevious, ZorAutoBaseTrack* iNext,
                           ZorListPtrZorAutoBaseBuildableObject& ioObjects) override;
  int GetFillConstraint() override;

  void SetExtracts(const ZorListPtr<ZorAutoBasePolyLineExtract>& iExtracts);  // once
  void SetExtract(ZorAutoBasePolyLineExtract* iExtract);
  const ZorListPtr<ZorAutoBasePolyLineExtract>& GetExtracts() const { return _Extracts; }
  bool ContainsExtract(const ZorAutoBasePolyLineExtract* iExtract) const;
  void UpdateSupportAndPolyLine();
  ZorAutoBasePolyLineSupport* GetSupport() const { return _Support; }
  ZorAutoBasePolyLine* GetPolyLine() const { return _PolyLine; }
  void SetBody(ZorPersistentBody* iBody);
  void SetBodies(const ZorListPtrZorPersistentBody& iBodies) { _Bodies = iBodies; }
  ZorPersistentBody* GetBody() const;  // the only one
  void SetExtendFreeEnds(bool iDoes) { _ExtendFreeEnds = iDoes; }
  bool IsExtendingFreeEnds() const { return _ExtendFreeEnds; }
  // A free end that leads out over the border of a skin lies on that border. Without that such a track can't be laid.
  void SetEndsAtBorder(bool iDoes) { _EndsAtBorder = iDoes; }
  bool EndsAtBorder() const { return _EndsAtBorder; }
  void CreateBasicConstructor();  // projects the points on the support
  void FreeExtractData();

  void GetPolyPoints(ZorListPtr<ZorAutoBasePolyPoint>& oPoints) const;
  // Those that lie between the places beside the given points; null is no limit.
  void GetPolyPointsBetween(ZorAutoBaseThreadContext* iContext, ZorListPtr<ZorAutoBasePolyPoint>& oPoints,
                            const ZorMathPoint* iFirst, const ZorMathPoint* iLast) const;
  double GetMeanSquareSpacing() const;                        // -1 when no two neighbours are active
  double SquareDistanceTo(const ZorMathPoint& iPoint) const;  // -1 when no point is active

  void MarkEndConnected(int iEnd);  // the ring goes on there without a gap
  bool IsEndConnected(int iEnd) const;
  bool IsClosed() const;
  bool IsMarked() const;
  ZorAutoBasePolyLineExtract* GetNeighbourExtract(int iEnd) const;  // that follows on the poly-line; null when closed
  ZorAutoBasePolyPoint* GetEndPolyPoint(int iEnd, ZorAutoBasePolyPoint** oBeyond = nullptr) const;
  void GetEndNormal(int iEnd, ZorMathVector& ioNormal) const;
  HRESULT GetEndPosition(int iEnd, ZorMathPoint& oPoint);          // of the vertex when it is known
  HRESULT GetEndTangent(int iEnd, ZorMathVector& oTangent) const;  // unit, along the track

 private:
  ZorAutoBasePolyLineExtract* GetEndExtract(int iEnd) const;
  template <class Get>
  void CollectPoints(ZorListPtr<ZorAutoBasePolyPoint>& oPoints, const Get& iGet) const;

  ZorListPtr<ZorAutoBasePolyLineExtract> _Extracts;
  ZorAutoBasePolyLineSupport* _Support = nullptr;
  ZorAutoBasePolyLine* _PolyLine = nullptr;
  ZorListPtrZorPersistentBody _Bodies;
  bool _StartConnected = false, _EndConnected = false, _ExtendFreeEnds = false, _EndsAtBorder = false;
};
