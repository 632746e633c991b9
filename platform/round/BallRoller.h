#pragma once

#include <Bnd_Box.hxx>
#include <functional>
#include <span>
#include <vector>

#include "round/FaceNet.h"

enum class BallFit {
  Lost,   // no such place found
  Tight,  // the ball is rounder than a face lets it be
  Flat,   // the faces run into one
  Good
};

struct BallContact {
  int Face = -1;
  gp_Pnt2d Params;
};

// A radius with its first and second derivative by the length that the centre runs.
struct BallSize {
  double Radius = 0, Growth = 0, Swell = 0;
};

// One place of the ball: its contacts, centre and way on; everything with its derivative by the length that the centre runs.
// The third contact is on the face that the ball consumes, if any: then the radius follows from the three.
struct BallStation {
  BallContact On[3];
  gp_Vec2d Way[3];
  gp_Vec Point[3], Speed[3];
  gp_Vec Normal[3], Turn[3];  // from the contact to the centre
  gp_Vec Centre, Along;
  double Radius = 0, Growth = 0, Swell = 0;
  double Room = 1;  // 0 where the ball is as round as the face
  BallFit Fit = BallFit::Lost;

  bool IsGood() const { return Fit == BallFit::Good; }
  void Reverse();  // the way
  // Of the circle in which the ball touches its strip: as it grows, that lies behind its middle.
  gp_Vec SectionCentre() const { return Centre - Along * (Radius * Growth); }
  gp_Vec SectionNormal() const { return ((Point[0] - SectionCentre()) ^ (Point[1] - SectionCentre())).Normalized(); }
};

// The plane in which a flat face closes a strip: through both contacts of a ball there, square to its way or leaning.
struct StopSection {
  BallStation Ball;
  gp_Vec Normal;  // along the way
  bool IsLeaning() const { return (Normal ^ Ball.Along).Magnitude() > 1e-6; }
};

// Why a strip ends: back at its start, at a border that the ball can't roll over, where it is rounder than a face or meets
// another part of a support, where the faces run into one, at the greatest length; or the way is lost.
enum class BallEnd { Closed, Border, Limit, Tight, Flat, Lost, Full };

// A piece of the strip between the same faces.
struct BallPatch {
  std::vector<BallStation> Stations;
  std::vector<double> Length;  // from the patch's start to each station

  void Append(const BallStation& iStation, double iStep);
};

struct BallStrip {
  std::vector<BallPatch> Patches;
  BallEnd Ends[2] = {BallEnd::Lost, BallEnd::Lost};
  int EndBorder[2] = {-1, -1};  // where it stopped
  bool IsClosed = false;
  double StartLength = 0;  // from the first patch's start to where the ball set out
  int Contacts = 2;
  bool IsFlat = false;  // no ball's: straight from contact to contact
  struct Opening {      // of a support, that it passes
    int Face;
    Bnd_Box Place;
    int Beyond = -1;      // another face where the support goes on, or the same
    gp_Vec Rims[2] = {};  // where the ball leaves it and comes back
  };
  std::vector<Opening> Openings;
};

// The length between two stations, as along an arc.
double BallStep(const BallStation& iFrom, const BallStation& iTo);

// A value between two stations, from those there and their derivatives by the length.
template <class T>
T CubicBetween(const T& iFrom, const T& iFromSpeed, const T& iTo, const T& iToSpeed, double iLength, double iShare) {
  const double x = iShare, y = 1 - iShare;
  return iFrom * (y * y * (1 + 2 * x)) + iFromSpeed * (iLength * x * y * y) + iTo * (x * x * (3 - 2 * x)) -
         iToSpeed * (iLength * x * x * y);
}
inline gp_Vec CentreBetween(const BallStation& iFrom, const BallStation& iTo, double iLength, double iShare) {
  return CubicBetween(iFrom.Centre, iFrom.Along, iTo.Centre, iTo.Along, iLength, iShare);
}
inline gp_Pnt2d ParamsBetween(const BallStation& iFrom, const BallStation& iTo, int iContact, double iLength, double iShare) {
  return gp_Pnt2d(CubicBetween(gp_Vec2d(iFrom.On[iContact].Params.XY()), iFrom.Way[iContact],
                               gp_Vec2d(iTo.On[iContact].Params.XY()), iTo.Way[iContact], iLength, iShare)
                      .XY());
}

// A ball that rolls in touch with two sets of faces: over smooth edges from face to face, exactly on their surfaces, and without
// a guide curve. With a consumed face it touches three sets and changes its radius.
class ZorPlatformAPI BallRoller {
 public:
  // The ball lies on the outward side of the faces for the sign 1, inside for -1.
  BallRoller(const FaceNet& iNet, double iRadius, double iSign, int iContacts = 2)
      : _Net(iNet), _Radius(iRadius), _Sign(iSign), _Contacts(iContacts) {}

  static constexpr double UsualOpening = 3;  // in radii: strips along edges pass it

  double Overrun = 0;                          // how far to go on past the end of a support, for a later cut
  double LongestOpening = 0;                   // of a support, that it rolls past as if there were none
  bool IsPastAnyWall = false;                  // also where the walls there go on on their own surfaces alone, see GrownWalls.h
  bool IsPastGrooves = false;                  // sets out also where a groove or a hole parts the edge from a contact
  std::vector<int> CornerEdges;                // of the chain's corners, on which other strips begin: no openings
  double LongestWay = 1e300;                   // to each side of the start
  std::function<bool(const gp_Vec&)> IsClear;  // no part of the supports within the ball there; none: not asked
  std::vector<char> Allowed[3];                // by face, for each contact; empty: all that follow smoothly
  std::function<BallSize(double)> SizeAt;      // by the length from the start on, below 0 behind it; none: one radius

  bool StaysOpen = false;  // on a ring it rolls on past its start

  double GetRadius() const { return _Radius; }
  double GetSign() const { return _Sign; }

  // Both answer a station, or none that is good.
  // At a sharp edge the ball grows from nothing in the plane across it.
  BallStation StartAtEdge(int iBorder, double iRatio) const;
  BallStation StartBeyondGrooves(int iBorder, double iRatio) const;  // where it doesn't grow
  // Between any faces, one list for each contact: next to the point, if any.
  BallStation StartBetween(const std::vector<int> (&iFaces)[3], const gp_Vec* iHelp) const;

  // In both directions from there. Without patches where the ball doesn't get away from the start.
  BallStrip Roll(const BallStation& iStart) const;

  // Moves the contacts until the ball lies in the plane. What is guessed must be near.
  bool Touch(BallStation& ioStation, const gp_Vec& iAt, const gp_Vec& iNormal) const;
  // With one contact on a border instead.
  bool TouchOnBorder(BallStation& ioStation, int iContact, int iBorder, double& ioParam) const;
  // All that follows from the contacts.
  void Complete(BallStation& ioStation) const;
  // Where the faces run into one, the strip narrows to the place of their common edge that has no angle. Adds it at that end, if
  // it lies as near as the strip narrows.
  void AddTip(BallStrip& ioStrip, int iEnd) const;
  // The ball at a share of the way between neighbours.
  BallStation Between(const BallStation& iFrom, const BallStation& iTo, double iShare) const;

 private:
  friend class BallMarch;
  friend class BallGrowth;
  struct Exit;    // where a contact leaves its face
  struct OnEdge;  // the border that a contact is held on

  BallStrip RollFrom(const BallStation& iStart) const;
  void DropNarrowPatches(BallStrip& ioStrip) const;
  void Lengthen(BallPatch& ioPatch, bool iIsAtEnd, double iBy) const;
  template <int Contacts>
  bool Solve(BallStation& ioStation, const gp_Vec& iAt, const gp_Vec& iNormal, OnEdge* ioEdge) const;
  void Complete(BallStation& ioStation, const SurfacePoint (&iPoints)[3]) const;
  bool CompleteContacts(BallStation& ioStation, const SurfacePoint (&iPoints)[3]) const;
  BallStation FindTip(const BallStation& iLast) const;
  bool MayEnter(int iContact, int iBorder) const;
  bool GoesOnAs(int iFace, int iOther, const gp_Vec& iPoint) const;  // on the same surface, there
  bool IsOpening(int iBorder) const;                                 // the border of one may be
  bool HasStraightWall(int iBorder) const;                           // as LongerWalls.h has it
  void FindExit(int iContact, int iFace, std::span<const gp_Pnt2d> iWay, Exit& ioExit, double iSlack) const;
  double Slack() const { return 1e-4 * _Radius + 2 * _Net.GetDeflection(); }

  const FaceNet& _Net;
  double _Radius, _Sign;
  int _Contacts;
};
