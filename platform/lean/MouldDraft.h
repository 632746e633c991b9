#pragma once

#include <TopTools_DataMapOfShapeListOfShape.hxx>
#include <TopTools_MapOfShape.hxx>
#include <TopoDS_Face.hxx>
#include <functional>
#include <gp_Dir.hxx>
#include <memory>
#include <vector>

#include "system/ZorExport.h"

// Whether a drafted solid is right beside the one before. None: each is taken.
using JudgeDraft = std::function<bool(const TopoDS_Shape& iDrafted, const TopoDS_Shape& iSolid)>;

struct DraftMemory;  // see MouldDrafter.h

struct MouldDraftRequest {
  gp_Dir Pull;
  double Angle;
  bool IsAdding;                          // matter; else it is removed
  TopoDS_Shape Parting = {};              // a skin across the pulling direction. Walls lean above it alone, and may end on it
  std::vector<TopoDS_Face> Kept = {};     // faces that stay as they are
  bool FillsShadows = true;               // of what stands on walls, where there is a parting
  bool OpensHollows = true;               // behind walls, where matter is removed above one
  bool HurriesWalls = true;               // large ones lean before others for which they would wait in vain
  bool StaysQuick = false;                // only what leans in its place
  JudgeDraft IsRight = nullptr;           // of what is tried bit by bit
  std::vector<TopoDS_Face> Upright = {};  // these, too, but for what leans over something that sticks out of them
  std::vector<TopoDS_Face> Wedged = {};   // walls that lean on wedges or not at all, as their places spoil something
  std::shared_ptr<DraftMemory> Memory = nullptr;  // of former drafts of the same solid: what they have tried isn't tried again
};

struct MouldDraft {
  TopoDS_Shape Shape;                          // null when no wall could be drafted
  TopTools_DataMapOfShapeListOfShape Images;   // of the solid's faces, edges and vertices that have changed
  TopTools_DataMapOfShapeListOfShape Leaning;  // the new faces in the place of walls
  TopTools_MapOfShape Rounds;                  // new faces, too: those beside walls that have followed them
  bool HasFilledShadows = false;
};

// Drafts all walls of a solid that can be drafted; the others stay. Faces may have got edges where a draft was tried, or on the
// parting.
ZorPlatformAPI MouldDraft DraftForMould(const TopoDS_Shape& iSolid, const MouldDraftRequest& iRequest);
