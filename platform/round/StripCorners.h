#pragma once

#include "round/BallStrip.h"

// How strips of a rounded solid are closed at their ends.

// The ball of that radius in touch with three faces, from contacts near it. Above 0 it lies outside of the faces, below inside.
bool TouchThreeFaces(const FaceNet& iNet, double iSignedRadius, BallContact (&ioContacts)[3], gp_Vec& oCentre);

// Edges that share their vertices, in running order; empty where they form no ring.
std::vector<TopoDS_Edge> ArrangeRing(std::vector<TopoDS_Edge> iEdges);

// The great arc of a ball from one of its points to another, the shorter way.
TopoDS_Edge MakeBallArc(const gp_Vec& iCentre, const TopoDS_Vertex& iFrom, const TopoDS_Vertex& iTo);

// The ball's own surface between great arcs; null where they form no ring. The normal looks to the centre for the sign 1.
TopoDS_Face MakeBallFace(const gp_Vec& iCentre, double iRadius, double iSign, const std::vector<TopoDS_Edge>& iArcs);

// A flat face between edges in one plane, which looks that way.
TopoDS_Face MakeFlatFace(const gp_Vec& iAt, const gp_Vec& iNormal, const std::vector<TopoDS_Edge>& iEdges);

// The strip then ends, or begins, with that patch.
void DropPatchesBeyond(int iPatch, bool iIsLast, BallStrip& ioStrip, std::vector<StripSurface>& ioSurfaces);

// Where a strip ends on the surface of a face.
struct StripCap {
  int Face = -1;  // of the net; -1 none
  std::vector<StripEnd::Place> Places;
  bool IsBeyond = false;  // none because the strip ends before it
};
// Ends the strip on the first of the faces that it meets near that point, each given with a place on it. What lies beyond goes,
// also of the surfaces.
StripCap EndOnFace(const FaceNet& iNet, const std::vector<BallContact>& iFaces, const gp_Pnt& iNear, bool iIsLast,
                   BallStrip& ioStrip, std::vector<StripSurface>& ioSurfaces);
// The same end where a further face goes on smoothly: what lies on that side of a point of the line between both ends on that one
// instead. False, and nothing changed, where it can't.
bool EndOnNextFace(const FaceNet& iNet, const StripSurface& iPatch, double iSize, int iNext, const gp_Vec& iAt,
                   const gp_Vec& iBeyond, std::vector<StripEnd::Place>& ioPlaces);

// Two strips that end on each other, from a face that both touch to an edge that stays between their other walls. Both are told a
// patch, a length on it, and the wall on the common face. Empty where they meet otherwise.
struct MitreSide {
  const StripSurface* Patch;
  double Length;
  int CommonWall;
  std::vector<StripEnd::Place> Places = {};  // found
};
bool FindMitre(MitreSide& ioFirst, MitreSide& ioSecond, double iSize);
// Only where the tracks on the common face cross: both lengths follow.
bool CrossTracks(MitreSide& ioFirst, MitreSide& ioSecond, double iSize);

// The places at equal steps across where a plane cuts a patch, from the lengths at its tracks. Empty where it doesn't.
std::vector<StripEnd::Place> CutPatchByPlane(const StripSurface& iPatch, const gp_Vec& iAt, const gp_Vec& iNormal,
                                             const double (&iLengths)[2], double iSize, int iPieces = 32);
