#pragma once

#include <map>
#include <optional>
#include <unordered_map>
#include <vector>

#include "engine/ZorEngineAccess.h"
#include "math/ZorBoxTree.h"
#include "offset/MovedSkin.h"
#include "search/ZorBodySearch.h"
#include "topology/ZorBodyTable.h"

// Faces of a skin behind those of the solid, by the edges and vertices round which they lie.
struct SkinRoundings {
  std::map<int, int> OfEdges, OfVertices;
  std::map<int, double> HalfLengths;  // of faces round edges
  struct Joint {
    int Faces[2];
    gp_XYZ Into;  // the first one
  };
  std::map<int, Joint> Joints;  // of vertices where two edges go on from each other at a small angle
};

// Tells where the faces of a solid, once moved, border what they leave: nowhere is an old face nearer than its way, and beyond
// its old border a face runs on as far as the corner between it and its neighbours has to be filled. All ways lead to one side.
// Faces in one plane that move alike are one sheet, named by the first of them.
class FreePlaces {
 public:
  FreePlaces(const ZorBody& iSolid, const MovedSkin& iSkin, const SkinRoundings& iRoundings, double iSlack);

  struct Answer {
    bool IsFree = false;
    int Face = -1;  // that lies there, else one that is in the way
  };
  // Of a point on the moved surface of a sheet, with the normal there.
  Answer Ask(int iSheet, const gp_XYZ& iPoint, const gp_XYZ& iNormal) const;
  // The ridges over which faces run on so far that they cover a point by more than that.
  std::vector<int> FindCoveringRidges(const gp_XYZ& iPoint, double iDepth) const;
  // All over which faces may run on as far as there.
  std::vector<int> FindRidgesNear(const gp_XYZ& iPoint) const;

  int SheetOf(int iFace) const { return _Faces[iFace].Sheet; }
  // How far beyond the moved surface of a face the point lies, and the normal out of the matter there.
  struct Height {
    double Value;
    gp_XYZ Normal;
  };
  Height Measure(int iFace, const gp_XYZ& iPoint, gp_XY& ioPlace) const;
  gp_XY StartFor(int iFace, const gp_XYZ& iPoint) const;
  // Calls `iVisit(face, distance)` for those that may reach the point, or within that distance of it; the distance is that of
  // their boxes.
  template <class Visit>
  void VisitReaching(const gp_XYZ& iPoint, double iFarther, const Visit& iVisit) const {
    const ZorMathPoint point = FromEngine(gp_Pnt(iPoint));
    for (int face = 0; face < std::ssize(_Faces); face++)
      if (const double distance = _FaceBoxes[face].DistanceTo(point); distance <= _Faces[face].Reach + iFarther)
        iVisit(face, distance);
  }
  // Whether that one is the face round a ridge of this one.
  bool IsBesideRounding(int iFace, int iRounding) const {
    return std::ranges::any_of(_Faces[iRounding].Ridges, [&](int iRidge) {
      const Border& border = _Borders[iRidge];
      return border.Rounding == iRounding && (border.Faces[0] == iFace || border.Faces[1] == iFace);
    });
  }
  double GetLongestWay() const { return _Longest; }
  ZorFace* GetCell(int iFace) const { return _Faces[iFace].Cell; }
  // By which a place may lie off what bounds it: more where a round surface stands for a spline.
  double GetSlack(int iFace) const { return _Slack + _Faces[iFace].Deviation; }
  double GetReach(int iFace) const { return _Faces[iFace].Reach; }
  double GetSide() const { return _Side; }  // 1: out of the matter

 private:
  struct Face {
    ZorFace* Cell = nullptr;
    MovedSheet Still;
    double Way = 0, Reach = 0;  // with the corners at its border
    double Deviation = 0;       // of the sheet from the old face and its edges
    int Sheet = -1;
    bool IsAlone = false;  // on its sheet, whatever lies in its plane
    struct Start {
      gp_XY Place;
      gp_XYZ Point;
    };
    std::vector<Start> Starts;         // of searches on free-form surfaces
    std::vector<int> Ridges, Corners;  // over which it may run on
  };
  struct Border {
    ZorEdge* Cell = nullptr;
    int Faces[2] = {-1, -1};
    bool IsSmooth = false, IsRidge = false;  // seen from where the faces go
    int Stepping = -1;                       // the face that moves away from one that stays, and runs on as far as that
    int Rounding = -1;                       // the face round a ridge on which its neighbours don't run on
    double Reach = 0;                        // of the corner over a ridge
    gp_XYZ Ends[2];
    struct Next {  // face that goes on over a ridge beyond the smooth edge where one of its faces ends
      int Side, Face;
      gp_XYZ Corner, Into;  // the ridge's own face
    };
    std::vector<Next> Nexts;
    struct Cut {  // face round a corner that leans over the ridge, which it bounds, too
      int Face;
      gp_XYZ Corner;
      double Reach;
    };
    std::vector<Cut> Cuts;
  };
  struct BorderFoot {
    gp_XYZ Point;
    const ZorCell* Cell;  // the edge, or the vertex at its end; none where it is too far
  };
  static BorderFoot FindFoot(const Border& iBorder, const gp_XYZ& iPoint, double iReach, bool iIsRound);
  struct Wall {  // along a smooth edge that ends in a corner
    int Faces[2];
    gp_XYZ Into;  // the first one
  };
  struct Corner {
    gp_XYZ Point;
    ZorVertex* Cell = nullptr;
    std::vector<std::vector<int>> Groups;  // of faces that touch each other, in their order round it
    std::vector<char> AreRidges;           // between each group and the next one
    std::vector<Wall> Walls;
    struct Ray {
      gp_XYZ Along;  // an edge, away from the corner
      int Border;
    };
    std::vector<Ray> Rays;
    int Rounding = -1;  // the face round it
    double Reach = 0;
  };
  struct Cover {
    double Value;    // below 0 where it covers the point
    int Face;        // that decides
    int Other = -1;  // the second one over a ridge
  };
  void ReadFaces(const ZorBody& iSolid, const MovedSkin& iSkin);
  void JoinPlanes();
  double FindCornerOfRound(const MovedSkin& iSkin, int iBorder) const;
  void ReadStep(int iBorder, double iCosine);
  void ReadBorders(const MovedSkin& iSkin, const std::map<int, int>& iRoundings);
  void ReadCorners(const MovedSkin& iSkin, const SkinRoundings& iRoundings);
  void ReadRing(const MovedSkin& iSkin, int iVertex, Corner& oCorner) const;
  void GoOnOverRidges(const Corner& iCorner);
  void CutRidges(const Corner& iCorner, const gp_XYZ& iWay);
  double HeightOver(int iFace, const gp_XYZ& iPoint) const;
  std::optional<Cover> CoverOfRidge(const Border& iBorder, const gp_XYZ& iPoint) const;
  std::optional<Cover> CoverOfCorner(const Corner& iCorner, const gp_XYZ& iPoint) const;
  bool IsOverCorner(const Corner& iCorner, const gp_XYZ& iPoint) const;
  struct Nearest {
    int Face = -1;
    ZorBodyPlace Place;
  };
  Answer FindOwner(int iSheet, const gp_XYZ& iPoint, Nearest& oNearest) const;
  bool MeetsOpposite(int iFace, const gp_XYZ& iPoint, const gp_XYZ& iNormal) const;
  bool IsOnRightSide(const ZorMathPoint& iPoint) const;
  bool RunsOnTo(int iFace, const gp_XYZ& iPoint) const;
  int FindCover(const gp_XYZ& iPoint, const gp_XYZ& iNormal, const Nearest& iKnown) const;
  template <class Visit>
  void VisitCoversOfRidges(const gp_XYZ& iPoint, const Visit& iVisit) const;
  bool IsBelowStill(int iFace, const gp_XYZ& iPoint, double iLeast) const;
  std::optional<int> CoverOfFace(int iFace, const ZorBodyPlace& iNearest, const gp_XYZ& iPoint, const gp_XYZ& iNormal) const;

  const ZorBodyTable& _Table;
  const double _Slack;
  double _Side = 1, _Longest = 0;
  bool _HasStill = false;    // some faces stay: what moves may pass them
  std::vector<Face> _Faces;  // as in the skin
  std::map<int, std::vector<int>> _Sheets;
  std::vector<Border> _Borders;
  std::vector<Corner> _Corners;
  std::unordered_map<const ZorCell*, int> _Numbers;  // of faces, borders and corners
  std::vector<ZorMathBox> _FaceBoxes;
  ZorBoxTree _Boxes, _Ridges;
  std::vector<int> _RidgeNumbers;  // borders, then corners behind them
};
