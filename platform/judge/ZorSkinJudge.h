#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <variant>
#include <vector>

#include "math/ZorMathPoint.h"
#include "topology/ZorCell.h"

class KnownFaces;
class ZorBody;

// What an operator was asked for, so that the judge knows what geometry allows.

struct ZorAskedFillet {
  double Convex, Concave;  // radii of the balls inside and outside
  struct OfEdge {
    const ZorEdge* Edge;
    double Radius;
  };
  std::vector<OfEdge> OwnRadii = {};  // of edges of the body before
  bool IsBlended = false;             // surfaces that are no balls' between the same borders
  ZorListPtr<ZorFace> MayVanish = {};
};

// How far each face moves, out of the matter above 0. A hollowed solid has two skins, where one of them may stay.
struct ZorAskedOffset {
  using Way = std::function<double(const ZorFace*)>;
  Way Outer;
  Way Inner = nullptr;                // none unless the solid is hollowed
  ZorListPtr<ZorFace> Openings = {};  // without a wall
  ZorListPtr<ZorFace> Removed = {};   // over which their neighbours close
  bool IsRounded = false;             // all faces move alike, and round each ridge the skin is a ball's, without any mitre
};

struct ZorAskedDraft {
  ZorMathDirection Pull;
  double Angle;                      // radians
  bool IsAdding;                     // matter; else it is removed
  const ZorBody* Parting = nullptr;  // a skin below which nothing changes
};

// Some faces alone have other places, at most so far away: as many solids and voids stay, no skin runs through itself, and
// nothing is lost.
struct ZorAskedMove {
  double Way;
};

// Where one condition isn't met.
struct ZorSkinFault {
  const char* What;                       // in plain words
  std::vector<ZorMathPoint> Places = {};  // that show it; none where the whole skin does
  double Amount = 0;                      // how far the worst one is off, in millimetres
  ZorMathPoint Where = {};                // that one
  std::vector<ZorFace*> Faces = {};       // of the body before or of the one after, without repetition
};

// What the comparison tells besides.
struct ZorSkinFindings {
  ZorListPtr<ZorFace>
      Covered;           // faces before a draft that it has covered deeper than walls lean, as it has filled the space there
  bool RunsFar = false;  // round faces go on until they meet, from an edge so sharp that a ball could rather roll round it
  bool HasFarCorners = false;  // what a draft fills below a boss reaches farther out at its corners than walls lean
  double Held = 0;             // the share of the drafted skin above the parting that leans too little, with nothing over it
  std::optional<double> Growth = std::nullopt;  // of the volume; not known where a skin has no mesh all over
};

// Whether a fillet, a draft, an offset or a hollowing gave what geometry allows. It compares the skins before and after as
// triangles, whatever way the result was made, so that it sees what checks of the topology can't: a flat top that has become a
// dome, a flange that has vanished, a filled void, a cavity inside out. Faults that the body had before don't count.
//
//   const ZorSkinJudge judge(*solid, ZorAskedFillet{radius, radius});
//   if (!judge.IsSound(*candidate)) ...  // the next attempt; the triangles of the solid are kept
//
// Judging takes some per cent of the time that the operators take. Of bodies that aren't closed solids, and where what was asked
// drowns in the resolution, only shells are compared.
class ZorPlatformAPI ZorSkinJudge {
 public:
  using Asked = std::variant<ZorAskedFillet, ZorAskedOffset, ZorAskedDraft, ZorAskedMove>;
  ZorSkinJudge(const ZorBody& iBefore, Asked iAsked);  // refers to the body, and looks at it when there is a result
  ~ZorSkinJudge();

  // Also asks the engine whether cells fit together, which takes as long as the rest, unless the caller has done so.
  std::vector<ZorSkinFault> FindFaults(const ZorBody& iAfter, bool iIsChecked = false, ZorSkinFindings* oMore = nullptr) const;
  bool IsSound(const ZorBody& iAfter, bool iIsChecked = false) const { return FindFaults(iAfter, iIsChecked).empty(); }
  // Whether a body stays valid in a file as a whole, and as large, unless it didn't before. That takes as long as the rest.
  bool IsValidInFile(const ZorBody& iAfter) const;
  // The faces of the body before where something is wrong; none for a sound result, and never none for another one.
  ZorListPtr<ZorFace> FindFacesToBlame(const ZorBody& iAfter, bool iIsChecked = false, ZorSkinFindings* oMore = nullptr) const;

  // What is known of faces, for those who make results: then the judge needn't find it out again.
  const std::shared_ptr<KnownFaces>& GetKnownFaces() const;

 private:
  struct Before;
  std::unique_ptr<Before> _Before;
};
