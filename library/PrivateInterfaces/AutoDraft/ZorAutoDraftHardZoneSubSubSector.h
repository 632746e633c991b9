#pragma once

#include <array>
#include <optional>

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorPersistentBody.h"
#include "persistent/ZorTopOracle.h"

class ZorAutoBaseTrack;
class ZorAutoDraftLinearZone;
class ZorAutoDraftRibbon;
class ZorAutoDraftTool;
class ZorPersistentCellsJournal;

// How a sub-sub-sector meets the next one.
enum class ZorAutoDraftJunctionKind {
  Concave = 0,    // both are trimmed against each other
  Turn = 1,       // a cone closes the gap, until it is taken out of the result
  Orphan = 2,     // what lay between has been taken out
  Critical = 3,   // where a sharp edge runs into a reflect line too steeply
  Step = 4,       // reflect lines at different heights
  MixedTurn = 5,  // a cone that stays
  Tangent = 6,    // they touch
  Free = 7,       // nobody follows
  Unknown = 8
};

// The strip of one section of a corner, between its two junctions. Junctions join the bodies of a chain of them: the last one of
// the chain holds what has been joined.
class ZorBrindleTested ZorAutoDraftHardZoneSubSubSector : public ZorOracleObject {
 public:
  using Kind = ZorAutoDraftJunctionKind;
  struct End {
    Kind JunctionKind = Kind::Unknown;
    double Angle = 0;                      // between both strips, round the pulling direction
    ZorTemporary<ZorBody> CuttingBody;     // ends the strip; maybe none
    ZorVertex* Vertex = nullptr;           // of the line that the strip hangs from
    ZorMathVector Direction{1, 0, 0};      // of that line, into the section
    ZorMathPoint Point;                    // where it gets too steep
    ZorEdge* CutEdge = nullptr;            // that the cutting body has left
    ZorPersistentFace* CutFace = nullptr;  // of the strip, beside that
    ZorEdge* OrphanEdge = nullptr;         // of what has been taken out, with its face
    ZorPersistentFace* OrphanFace = nullptr;
    std::optional<ZorListPtrZorEdge> Edges;  // between two reflect lines
  };

  ZorAutoDraftHardZoneSubSubSector(ZorTopOracle* iOracle, ZorAutoBaseThreadContext* iContext, ZorAutoDraftRibbon* iRibbon,
                                   ZorAutoDraftTool* iTool);
  // What is left of the zone's strip beyond its end, seen from the side +1 or -1 of the corner.
  ZorAutoDraftHardZoneSubSubSector(ZorTopOracle* iOracle, ZorAutoBaseThreadContext* iContext, ZorAutoDraftLinearZone* iZone,
                                   int iSide);
  ZorAutoDraftHardZoneSubSubSector(const ZorAutoDraftHardZoneSubSubSector&) = delete;
  ZorAutoDraftHardZoneSubSubSector& operator=(const ZorAutoDraftHardZoneSubSubSector&) = delete;
  ~ZorAutoDraftHardZoneSubSubSector() override;
  const char* GetClassNameW() const override;

  ZorAutoDraftRibbon* GetRibbon() const { return _Ribbon; }
  ZorAutoDraftLinearZone* GetLinearZone() const { return _LinearZone; }
  End& GetStart() { return _Start; }
  End& GetEnd() { return _End; }
  End& GetEndAt(int iEnd) { return iEnd > 0 ? _End : _Start; }
  void SetNbSubSubSectors(int iNumber) { _NbSubSubSectors = iNumber; }  // of the sub-sector
  void SetOrigin(const ZorMathPoint& iOrigin) { _Origin = iOrigin; }    // on the line that the strip hangs from
  const std::optional<ZorMathPoint>& GetOrigin() const { return _Origin; }

  HRESULT ComputeSplitBody(ZorQelJournalList* ioJournal);  // once
  ZorPersistentBody* GetSplitBody() const { return _SplitBody; }
  ZorPersistentBody* TakeSplitBody() { return std::exchange(_SplitBody, nullptr); }
  void GiveEndGeoTrack(ZorAutoBaseTrack* ioTrack) const;  // where the strip of the linear zone was cut

  // Of the chain that begins here.
  ZorPersistentBody* GetChainBody();
  void SetChainBody(ZorPersistentBody* iBody);
  ZorPersistentBody* TakeChainBody() { return std::exchange(_ChainBody, nullptr); }

  HRESULT SplitReflectSupport(ZorListPtrZorPersistentFace& ioFaces, ZorPersistentBody*& oBody) const;
  void GetSideTrackFaces(ZorListPtrZorPersistentFace& ioFaces) const;

  // In this order, for all of a chain. The length is that of the longest ruling.
  HRESULT AddOrphanRevolutions(ZorAutoDraftHardZoneSubSubSector* iPrevious, ZorAutoDraftHardZoneSubSubSector* iNext,
                               ZorPersistentCellsJournal* ioCellsJournal, double iLength);
  HRESULT BuildJunctionWithNext(ZorAutoDraftHardZoneSubSubSector* iNext, ZorPersistentCellsJournal* ioCellsJournal,
                                double iLength);
  HRESULT MergeConcaveWithNext(ZorAutoDraftHardZoneSubSubSector* iNext);
  // A cone about the pulling direction: 0 between this one and the next, +1 and -1 at an orphan edge.
  HRESULT BuildRevolution(ZorPersistentCellsJournal* ioCellsJournal, ZorAutoDraftHardZoneSubSubSector* iOther, double iLength,
                          ZorPersistentBody*& oBody, int iMode);

  HRESULT BuildNeutralReflectJunctionByExtrapolation(ZorPersistentCellsJournal* ioCellsJournal,
                                                     ZorAutoDraftHardZoneSubSubSector* iNext,
                                                     ZorListPtrZorPersistentBody& oBodies);
  HRESULT BuildNeutralReflectJunctionByFill(ZorPersistentCellsJournal* ioCellsJournal, ZorAutoDraftHardZoneSubSubSector* iNext,
                                            ZorListPtrZorPersistentBody& oBodies);  // in older versions
  HRESULT BuildReflectStepJunction(ZorPersistentCellsJournal* ioCellsJournal, ZorAutoDraftHardZoneSubSubSector* iNext,
                                   ZorListPtrZorPersistentBody& oBodies);

  // Steps of the last ones. They change nothing here.
  struct NearestWire {
    ZorTemporary<ZorBody> Body;  // that holds it
    ZorWire* Wire = nullptr;
    ZorVertex *Near = nullptr, *Far = nullptr;
  };
  // Of the wires in which both bodies meet, the one with an end next to the point.
  HRESULT IntersectAndPickNearestWire(ZorBody* iFirst, ZorBody* iSecond, const ZorMathPoint& iReference,
                                      NearestWire& oWire) const;
  // The part between two vertices of the line that a strip hangs from.
  HRESULT SplitRibbonBorder(ZorAutoDraftHardZoneSubSubSector* iSector, const ZorPersistentBody* iStrip, int iSide,
                            ZorBody* iSplitter, ZorTemporary<ZorBody>& oWire) const;
  using PointBodies = std::array<ZorTemporary<ZorBody>, 3>;
  struct ExtrapolatedRibbon {
    ZorPersistentBody* Skin = nullptr;
    PointBodies Points;  // where both bodies meet, then the two given ones
    NearestWire Wire;
    ZorTemporary<ZorBody> SplitWire;  // the edges between the given points
  };
  // The skin under a strip, as far beyond the edges as both bodies meet. The skin is the caller's, also after a failure.
  HRESULT ExtrapolateRibbonSkin(const ZorAutoDraftRibbon* iRibbon, ZorBody* iFirst, ZorBody* iSecond, const ZorMathPoint& iFrom,
                                const ZorMathPoint& iTo, const ZorListPtrZorEdge& iEdges, ExtrapolatedRibbon& oRibbon) const;
  // What lies inside of both wires and the strip's border between the first and the last point. Bodies are the caller's.
  HRESULT CutSkinByContour(ZorPersistentCellsJournal* ioCellsJournal, ZorAutoDraftHardZoneSubSubSector* iSector,
                           const ZorPersistentBody* iStrip, int iSide, const PointBodies& iPoints, ZorBody* iFirstWire,
                           ZorBody* iSecondWire, ZorPersistentBody* iSkin, ZorPersistentBody*& oBody) const;
  // A wire between two points is closed by a ruling from the second one and a line back to the first.
  HRESULT SplitShellByClosedPolygon(ZorQelJournalList* ioJournal, const ZorMathPoint& iFirst, const ZorMathPoint& iSecond,
                                    double iCosine, const ZorAutoDraftRibbon* iRibbon, const ZorMathVector& iRuling,
                                    ZorBody* iBody, ZorWire* iWire, ZorBody* iShell, ZorBody*& oBody) const;
  // Between three wires, each on its support. It goes on smoothly beside the first two.
  HRESULT FillCornerPatch(ZorPersistentCellsJournal* ioCellsJournal, const std::array<ZorBody*, 3>& iWires,
                          const std::array<ZorBody*, 3>& iSupports, ZorPersistentBody*& oBody) const;

 private:
  class MixedJunction;
  class StepJunction;
  HRESULT SplitBody(ZorPersistentBody* iSkin, ZorQelJournalList* ioJournal);
  ZorAutoDraftHardZoneSubSubSector* FindChainEnd();
  ZorMathVector GetUpwards() const;  // with the pulling direction where matter is added

  ZorAutoBaseThreadContext* _ThreadContext;
  ZorAutoDraftRibbon* _Ribbon;
  ZorAutoDraftTool* _Tool;
  ZorAutoDraftLinearZone* _LinearZone = nullptr;
  int _Side = 0;
  int _NbSubSubSectors = 0;
  std::optional<ZorMathPoint> _Origin;
  End _Start, _End;
  ZorPersistentBody* _SplitBody = nullptr;
  ZorAutoDraftHardZoneSubSubSector* _Next = nullptr;
  ZorPersistentBody* _ChainBody = nullptr;
};
