#pragma once

#include <optional>

#include "math/ZorMathPlane.h"
#include "persistent/ZorPersistentBody.h"
#include "persistent/ZorTopOracle.h"

class ZorAutoDraftTool;

// A solid cut along a parting, whose faces then all look along the pulling direction. The parting goes on round the solid as
// ground for the drafts.
class PartedSolid : public ZorOracleObject {
 public:
  // A flat parting may be lifted along the pulling direction.
  PartedSolid(ZorTopOracle* iOracle, ZorPersistentBody* iSolid, const ZorListPtr<ZorShell>& iShells,
              const ZorAutoDraftTool& iTool, double iLift = 0);
  PartedSolid(const PartedSolid&) = delete;
  PartedSolid& operator=(const PartedSolid&) = delete;

  bool IsPartingWithinSolid() const;  // all its faces are the solid's own
  bool OrientParting();               // false when some faces look along the pulling direction and some against it
  bool Cut();                         // false when the parting doesn't cut the solid in two
  // Whether a plane does so or carries a face, although the cut has found nothing.
  bool CanBeCut() const;
  bool HasFaceOnParting() const;  // the solid has one on a plane, but for a hair
  // Whether what lies above it, with the ground round it, has edges where more than two faces meet: no skin to hang drafts from.
  bool BranchesAbove() const;

  // What lies above the parting, or below it, with the ground round it, seen from there: null unless that is one skin. The ground
  // alone, and the parts without it, may have several pieces: null when there is none.
  enum Part { Above, Below, Parting, OnlyAbove, OnlyBelow };
  ZorPersistentSkin* CreateSkin(Part iPart);
  // The solid's faces that lie on the parting, in its place.
  const ZorListPtrZorFace& GetFacesOnParting() const { return _FacesOnParting; }

 private:
  struct Faces {
    ZorListPtrZorCell Cells;
    ZorRawCollint Orientations;
    void Append(ZorFace* iFace, int iOrientation) {
      Cells.Append(iFace);
      Orientations.Append(iOrientation);
    }
    void Append(const Faces& iOther, int iSign = 1) {
      for (int i = 1; i <= iOther.Cells.Size(); i++) {
        Cells.Append(iOther.Cells[i]);
        Orientations.Append(iSign * iOther.Orientations[i]);
      }
    }
  };
  std::optional<ZorMathPlane> GetPartingPlane() const;
  bool ReplaceByWidePlane();
  int FindSense(const ZorFace* iFace, int iOrientation) const;
  ZorTemporary<ZorBody> MakeOneSkin(const Faces& iFaces, bool iMayLieApart) const;
  void SeparatePieces(ZorPersistentBody* ioOrigin, ZorPersistentSkin* ioSkin) const;

  const ZorAutoDraftTool& _Tool;
  double _Lift;
  ZorPersistentBody* _Solid;
  ZorTemporary<ZorBody> _Shells;  // of the solid, as a solid of its own
  ZorHandle<ZorBody> _PartingBody;
  ZorTemporary<ZorBody> _OwnParting;
  ZorTemporary<ZorBody> _CutBody;
  ZorHandle<ZorQelJournalList> _Journal;
  Faces _AbovePart, _BelowPart, _Ground;
  ZorListPtrZorFace _FacesOnParting;
};
