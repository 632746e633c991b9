#pragma once

#include <TopTools_DataMapOfShapeListOfShape.hxx>
#include <TopTools_DataMapOfShapeReal.hxx>
#include <TopTools_MapOfShape.hxx>

#include "round/BallRoller.h"
#include "round/SolidRounder.h"

// Where a strip stopped, for another one to go on from there.
struct OpenEnd {
  gp_Vec Corner;  // on the sharp edge
  StopSection Stop;
  bool IsHalfway;  // the rest has to come
};

enum class RoundingPhase { Rounds, Ridges, StretchesToCorners, Stretches };

// All that rounds leave to the next ones. A copy is a way back.
struct RoundingProgress {
  TopoDS_Shape Shape;
  TopTools_DataMapOfShapeReal Radii;  // of the edges still to round
  TopTools_MapOfShape Refused;
  TopTools_MapOfShape Shut;        // edges whose strips end at openings: past them they couldn't be sewn
  TopTools_MapOfShape Failed;      // edges whose strips couldn't be sewn: with these others would fail
  TopTools_MapOfShape TriedSteps;  // by the first edge of the convex chain
  // Marks on chains, by their edges: whose strips go on farther beyond their ends, which keep to the faces beside them, and which
  // run past openings of any kind.
  TopTools_MapOfShape Long, Narrow, Past;
  TopTools_MapOfShape Parted;                                       // chains that have no strip from one radius to another
  TopTools_MapOfShape Safe, Upright, Apart;                         // vertices whose stops aren't risky, lean or flush
  std::vector<std::pair<TopoDS_Shape, TopoDS_Shape>> NarrowFor;     // last edge and vertex of chains that keep to these faces
  TopTools_MapOfShape Unmitred;                                     // vertices where two strips can't end on each other
  TopTools_MapOfShape Cut;                                          // vertices where no face ends a strip alone
  TopTools_DataMapOfShapeListOfShape Stops;                         // edges, with the vertices before which their strips stop
  std::vector<std::pair<TopoDS_Shape, TopoDS_Shape>> GuessedStops;  // of these, where the trouble may lie elsewhere
  std::vector<RoundedSolid::Link> Links;
  std::vector<RoundedSolid::Strip> Strips;
  std::vector<OpenEnd> OpenEnds;
  TopTools_MapOfShape EdgesOfSteps, FacesAtSteps;  // that were tried, as they were then
  bool AreStepsRevived = false;
  std::vector<gp_Pnt> DividedAt;  // places on edges
  RoundingPhase Phase = RoundingPhase::Rounds;
  int Cycle = 0;  // all wait for each other: 1 balls at corners wait too, 2 none does

  double RadiusOf(const TopoDS_Shape& iEdge) const;                      // that it was asked for with, else 0
  std::vector<TopoDS_Shape> OriginsOf(const TopoDS_Shape& iCell) const;  // in the solid given; itself where it is as it was
  bool StopsBefore(const TopoDS_Shape& iVertex, const TopoDS_Shape& iEdge) const;
  void StopBefore(const TopoDS_Shape& iVertex, const TopoDS_Shape& iEdge);
  void ForgetGuessedStops();
  void ForgetStopsAtOpenEnds();                            // another strip couldn't go on from there, but a longer one may
  const OpenEnd* FindOpenEnd(const gp_Vec& iPoint) const;  // at the end of an edge; null where none is
};
