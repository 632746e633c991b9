#pragma once

#include "AutoBase/ZorAutoBaseTrack.h"

// A track where a linear zone meets the next zone. The two zones have one each, the other one's opposite; one of the pair follows
// the other, its master, which holds edges, vertices and the cap surface that closes the linear zone when its neighbour is
// missing.
class ZorBrindleTested ZorAutoBaseLinkTrack : public ZorAutoBaseTrack {
 public:
  using ZorAutoBaseTrack::ZorAutoBaseTrack;
  // Follows the given one. With `iBothWays` that knows it too.
  static ZorAutoBaseLinkTrack* CreateOppositeTrack(ZorAutoBaseLinkTrack* iTrack, bool iBothWays);
  const char* GetClassNameW() const override;
  // Built once for the pair.
  ZorPersistentShell* GetCapSurface(ZorPersistentBody* ioConstructionBody, ZorPersistentCellsJournal* ioCellsJournal,
                                    bool& ioHasFailed, ZorListPtrZorPersistentCell& oCells, bool iPlanarCapAllowed,
                                    ZorPersistentBody* iBodyToSewInto) override;
  ZorAutoBaseTrack* GetMasterTrack() override;
  ZorAutoBaseLinkTrack* AsLinkTrack() override;
  bool IsLaidDown(ZorAutoBasePolyLineSupport*& oSupport) override;  // one of the two zones is sewn; there is never a support
  void CreateConstructor() override;                                // the opposite one then waits for this one
  void GetBoundaryCells(ZorListPtrZorPersistentCell& oCells) override;

  void SetOppositeTrack(ZorAutoBaseLinkTrack* iTrack) { _Opposite = iTrack; }
  ZorAutoBaseLinkTrack* GetOppositeTrack() const { return _Opposite; }
  void SetFollowsOpposite() { _FollowsOpposite = true; }
  void SetModeFlag(bool iIs) { _ModeFlag = iIs; }                     // without an opposite, its ends are boundary cells
  ZorAutoBaseZone* GetOtherZone(const ZorAutoBaseZone* iZone) const;  // null when there is none, or for a stranger

  // Asks for a cap that goes on from the shell. Whether there will be one is settled by the first request or cancellation.
  void SetCapSurfaceRequest(ZorPersistentShell* iSupport, double iOrientation, double iLength);
  void CancelCapSurface();
  bool IsCapSurfaceRequested();
  void SetEndLength(int iEnd, double iLength);  // widens the cap at the start vertex (+1) or the end vertex (-1)

 private:
  ZorAutoBaseLinkTrack* GetMasterLinkTrack();
  void BuildCapSurface(ZorPersistentBody* ioConstructionBody, ZorPersistentCellsJournal* ioCellsJournal, bool& ioHasFailed,
                       ZorListPtrZorPersistentCell& ioCells, bool iPlanarCapAllowed, ZorPersistentBody* iBodyToSewInto);
  ZorPersistentShell* NewCapSurface(ZorPersistentShell* iSupport, double iOrientation, double iLength,
                                    ZorPersistentBody* ioConstructionBody, ZorPersistentCellsJournal* ioCellsJournal,
                                    bool& ioHasFailed, ZorListPtrZorPersistentCell& ioCells, bool iPlanarCapAllowed,
                                    ZorPersistentBody* iBodyToSewInto);

  ZorPersistentShell* _CapShell = nullptr;
  ZorListPtrZorPersistentCell _CapCells;
  bool _CapNeeded = false, _CapDecided = false;
  ZorPersistentShell* _CapSupport = nullptr;
  double _CapOrientation = 0, _CapLength = 0;
  bool _CapAttempted = false;
  ZorAutoBaseLinkTrack* _Opposite = nullptr;
  bool _FollowsOpposite = false, _ModeFlag = false;
  bool _EndLengthSetPlus = false, _EndLengthSetMinus = false;
  double _EndLengthPlus = 0, _EndLengthMinus = 0;
};
