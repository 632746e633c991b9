#pragma once

#include <map>
#include <optional>
#include <set>

#include "cut/TrimSew.h"
#include "round/BallStrip.h"
#include "round/SharpChain.h"
#include "round/StepFillet.h"

// What one round is going to do: chains with their strips, and how these end. Vertices, edges and faces are those of the solid
// as it stands then.

enum class StripFinish {
  Ball,    // the ball's own sphere, where three ribbons of one radius meet
  Cap,     // on the surface of the face that the edge runs into
  Mitre,   // on the ribbon of another edge, where a third edge stays sharp
  Point,   // at the edge's own end, where its faces run into one
  Step,    // where a step becomes too low for it and the one beside it: both end at one section there
  Strait,  // where the ball fills the way to the next strip: a full round goes on from there
  Border,  // where the skin does
  Joint,   // at the strip that was made up to there before
  Stop     // a flat face across, from which the edge goes on sharp
};

struct StripTip {
  int Vertex = 0, Edge = -1;
  StripFinish How = StripFinish::Stop;
  int Cap = -1;  // the face
  StripEnd End;
  std::optional<StopSection> Stop;  // of one that stops
  bool IsBad = false;               // can't be closed like this
  bool IsShort = false;             // the strip ends before what shall close it
  bool IsRisky = false;             // a stop where the edge has nearly faded out, or next to other strips
  bool IsHalfway = false;           // a stop from which another strip goes on later
  bool IsBeforeOther = false;       // a stop, as the place belongs to another strip from there on
  bool IsFlush = false;             // a stop that goes on with a flat face at the vertex, for others to turn round it
  bool IsCut = false;               // its strip reaches beyond several faces, which end it together
  bool IsAtGap = false;             // beyond which the strip may run on along another chain
};

struct StripChain {
  SharpChain Of;
  double Radius = 0;     // the largest, where it varies
  bool Varies = false;   // from one edge to the next, where they have several radii
  double LevelFrom = 0;  // how far from their ends it begins to be that of the edge
  int Start = -1;        // the edge from which the ball rolled
  bool IsClosed = false, IsWaiting = false, IsRefused = false;
  bool IsTaken = false;   // along with another one, whose strip runs on past the gap between them
  bool IsJoined = false;  // it is that one
  BallStrip Way;
  std::vector<StripSurface> Surfaces;
  StripTip Tips[2];
  StripFaces Cells;

  const BallStation& BallAt(int iEnd) const {
    return iEnd ? Way.Patches.back().Stations.back() : Way.Patches.front().Stations.front();
  }
};

struct ChainEnd {  // by its places in the plan
  int Chain, Tip, Edge;
};

// The same for those who make it.
struct TipRef {
  StripChain* Chain;
  int End;
  StripTip& Tip() const { return Chain->Tips[End]; }
  bool Refuse() const {  // false, for their answers
    Chain->IsRefused = Tip().IsBad = true;
    return false;
  }
};

struct ChainStep {  // too low for two strips: at a vertex where it fades out, or as a whole
  int Vertex = 0;   // 0: as a whole
  int Chains[2];    // the convex one first
  LowStep Shape;
  std::optional<StepBalls> End;  // where both strips go on
};

// A part of a rim where one wall turns as tightly as the ball, or tighter: that doesn't roll through. Where it fits exactly
// it turns on the spot and leaves a piece of itself.
struct TightTurn {
  std::vector<int> Edges, Faces;           // of the rim, and beside them
  int Ends[2] = {0, 0};                    // vertices of the rim
  BallContact On[3];                       // the floor, and the walls that meet here
  gp_Vec Centre, Deepest;                  // of the ball, and the middle of its arc along the turn
  double Radius = 0, Sign = 1, Share = 1;  // how much of the ball's radius the wall has
  bool IsExact = false;
  bool IsHalfRound = false;  // between parallel walls
};

struct Strait {  // between two chains of one kind, that narrows towards a face which both run into
  int Vertices[2], Chains[2], Cap;
  BallContact On[3];  // of the ball that fills it: both walls, and the floor between them
  gp_Vec Centre;
};

// A vertex, or a tight turn, where strips of one kind meet.
struct StripCorner {
  int Vertex;
  std::vector<TipRef> Strips;
  const TightTurn* Turn;  // null without one
};

struct RoundingPlan {
  std::vector<double> Signs;  // by edge, of its chain; 0 without one
  std::vector<int> Dead;      // sharp edges at each vertex that stay
  std::vector<StripChain> Chains;
  std::map<int, std::vector<ChainEnd>> Endings;  // by vertex
  std::map<int, ChainStep> Steps;                // by vertex
  std::vector<TightTurn> Turns;
  std::vector<Strait> Straits;
  std::set<std::pair<int, int>> CutOff;  // vertex and edge, where the ball has room no farther

  const TightTurn* FindTurn(int iVertex) const;             // that ends there, on the spot
  const Strait* FindStrait(int iChain, int iVertex) const;  // null: none, as above
  std::vector<ChainEnd> EndingsAt(int iVertex) const;       // also at the other end of a turn
  std::vector<TipRef> TipsOf(const std::vector<ChainEnd>& iEndings);
  std::vector<TipRef> TipsOf(const ChainStep& iStep);  // in its own order
  std::vector<TipRef> TipsOf(const Strait& iStrait);
};

// A new face, or border of one, with the faces that it comes from.
struct StripCell {
  TopoDS_Shape Cell;
  std::vector<TopoDS_Shape> Supports;
  int Wall = 0;  // of a track, 1 or 2
};

// A flat face that would close a skin at the end of a strip, as far as the strip changes it.
struct MissingFace {
  gp_Vec At, Area;
};

struct StripCluster {  // chains that share corners, and stand and fall together
  std::vector<int> Chains;
  std::vector<TopoDS_Face> Faces, Stops;
  std::vector<TopoDS_Face> Lids;  // that aren't there in the end
  std::vector<StripCell> New;
  std::vector<TrimSewOptions::BorderCurve> Curves;
  double Change = 0, Slack = 0;  // of the solid's volume
  std::vector<MissingFace> Missing;
  bool IsTrial = false;  // a low step as a whole: else its edges are rounded each for itself
};
