#pragma once

#include <map>

#include "topology/ZorTopOperator.h"

// The counted half of ZorDynTrimSew, with all that it was given.
class ZorPlatformAPI ZorDynSolidTrimSew : public ZorExtTopOperator {
 public:
  int RunOperator() override;

  struct Side {
    ZorHandle<ZorBody> Body;
    ZorShell* Shell = nullptr;
  };
  Side Target, Tool;
  bool IsToolTurned = false;
  ZorListPtr<ZorFace> ReplacedFaces, KeptFaces, SewnFaces, CapFaces;
  ZorListPtr<ZorVertex> Vertices;
  using Lines = std::vector<std::pair<ZorHandle<ZorEdge>, int>>;  // with the sense in which the tool lies left of them
  Lines Chains, FreeEdges;
  std::map<int, int> Options;
  bool IsChecked = true, IsExact = false;
};

// A skin takes the place of faces of a body. Faces that its border runs through are trimmed there, or drawn out to it, what lies
// behind the border goes, all other cells stay. What can't be sewn raises "TopOpInNotLyingOn"; its diagnosis holds a body of the
// edges and one of the faces of the skin that are to blame.
class ZorPlatformAPI ZorDynTrimSew : public ZorTopOperator {
 public:
  ZorDynTrimSew(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorDynSolidTrimSew* iSolid)
      : ZorTopOperator(iFactory, iTopData, 1, iSolid), _Solid(iSolid) {}

  // Faces of one shell of a body by a shell of another body, or of the same one. Other domains of the body stay as they are.
  // Sign -1: the tool's normals look the wrong way.
  void Replace(const ZorListPtr<ZorFace>& iFaces, ZorBody* iBody, ZorShell* iShell, ZorBody* iTool, ZorShell* iToolShell,
               short iSign);
  void SetKeptFaces(const ZorListPtr<ZorFace>& iFaces) { _Solid->KeptFaces = iFaces; }  // may be trimmed, but not go
  // Of earlier runs: the tool may trim them, but never looks as if it were to take their place.
  void SetSewnFaces(const ZorListPtr<ZorFace>& iFaces) { _Solid->SewnFaces = iFaces; }
  // Of the tool, wherever it reaches beyond the border that it shall have. Caps end where they meet the body.
  void SetCapFaces(const ZorListPtr<ZorFace>& iFaces) { _Solid->CapFaces = iFaces; }
  void SetVertices(const ZorListPtr<ZorVertex>& iVertices) { _Solid->Vertices = iVertices; }  // known to lie on the body
  // Lines on the tool that it ends at, beside faces that stay or where the body is open. It lies left of them, seen with its own
  // normals. Elsewhere the faces beside the replaced ones end it. Each call replaces what the last one gave.
  void SetChains(int iCount, const ZorListPtr<ZorEdge>* iEdges, const ZorRawCollint* iOrientations);
  void SetFreeEdges(const ZorListPtr<ZorEdge>& iEdges, const ZorRawCollint& iOrientations);

  void SetChecked(bool iIs) { _Solid->IsChecked = iIs; }  // what would give faces that aren't valid is refused, as at first
  // The tool's border is where it shall be. Without that, one that can't be sewn is cut by the faces beside the replaced ones and
  // tried again, which takes long.
  void SetExact(bool iIs) { _Solid->IsExact = iIs; }
  void SetOption(int iOption, int iValue) { _Solid->Options[iOption] = iValue; }  // none changes the result

 private:
  ZorDynSolidTrimSew* _Solid;  // held by the base
};
ZorPlatformAPI ZorDynTrimSew* ZorCreateDynTrimSew(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iBody);

// A skin whose border lies on a solid takes the place of the part that it cuts off.
class ZorPlatformAPI ZorSewSkin : public ZorTopOperator {
 public:
  ZorSewSkin(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSolid, ZorBody* iSkin)
      : ZorTopOperator(iFactory, iTopData), _Solid(iSolid), _Skin(iSkin) {}
  void SetOrientation(int iOrientation) { _Orientation = iOrientation; }  // 0: the skin's normals look the wrong way
  void SetOption(int iValue) { _Option = iValue; }                        // doesn't change the result
  int RunOperator() override;

 private:
  ZorHandle<ZorBody> _Solid, _Skin;
  int _Orientation = 1, _Option = 0;
};
ZorPlatformAPI ZorSewSkin* ZorCreateSewSkin(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorBody* iSolid, ZorBody* iSkin);
