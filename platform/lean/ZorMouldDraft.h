#pragma once

#include <memory>

#include "topology/ZorBody.h"
#include "topology/ZorTopData.h"

struct DraftMemory;
// Several drafts of one solid that share it don't try again what has come to nothing.
ZorPlatformAPI std::shared_ptr<DraftMemory> ZorCreateDraftMemory();

struct ZorMouldDraft {
  ZorMathDirection PullingDirection;
  double Angle;                           // degrees
  bool IsAdding;                          // matter; else it is removed
  const ZorBody* Parting;                 // a skin: walls lean above it alone, and may end on it. Null for none
  ZorListPtr<ZorFace> KeptFaces;          // walls that stay as they are
  ZorListPtr<ZorFace> UprightFaces = {};  // these, too, but for what leans over something that sticks out of them
  ZorListPtr<ZorFace> WedgedFaces = {};   // walls that lean on wedges or not at all: where their borders move something is spoilt
  bool FillsShadows = true;               // of what stands on walls, down to the parting, so that these lean as a whole
  bool OpensHollows = true;               // where matter is removed above a parting: bores behind walls, for one
  bool HurriesWalls = true;               // large ones lean before others for which they would wait in vain
  std::shared_ptr<DraftMemory> Memory = nullptr;
  bool KeepsFormer = false;  // the last draft with that memory may be taken yet: its edges stay as they are
};

// Drafts all walls of a solid that can be drafted. They get new faces; those that can't be drafted stay, and may have got edges
// where it was tried. Null when none can. Also tells whether any shadow has been filled.
ZorPlatformAPI ZorBody* ZorDraftForMould(ZorTopData* iTopData, ZorBody* iSolid, const ZorMouldDraft& iDraft,
                                         bool* oHasFilledShadows = nullptr);

// Whether a wall's draft is no plane, but a strip that hangs from its curved rim.
ZorPlatformAPI bool ZorHangsFromCurve(const ZorFace* iWall, const ZorMouldDraft& iDraft);
