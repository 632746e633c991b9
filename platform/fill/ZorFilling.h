#pragma once

#include "topology/ZorBody.h"
#include "topology/ZorTopOperator.h"

// A smooth face through edges and past points, larger than what it is made from and not trimmed by it. It is a height over a
// plane, or a change of another surface that is given.
class ZorPlatformAPI ZorFilling : public ZorTopOperator {
 public:
  using ZorTopOperator::ZorTopOperator;
  int RunOperator() override;

  // What the face holds to within the tolerance where it can. All is copied: the objects may go before the run. The answer is 0,
  // or 1 when the edge or point is refused.
  int Add(const ZorEdge* iEdge, int iFlag, double iTolerance, int iMode);
  // With continuity 1 it is also tangent to the face there.
  int Add(const ZorEdge* iEdge, const ZorFace* iFace, int iContinuity, double iTolerance, int iFlag, double iDegrees);
  int Add(const ZorPoint* iPoint, double iTolerance);

  // The surface that the face is a deformation of: the mean plane of all that was added so far, made in the factory; null when
  // the faces turn too far away from any plane. One that is given takes its place.
  ZorSurface* GetInitialSurface();
  int IsInitialSurfacePlane();
  void SetInitialSurface(ZorSurface* iSurface, int iFlag);

  // The face shall bend so little towards one side that it can be moved by that much along the oriented normals of the shell.
  // Comes before the edges, of which those with a face of the shell count.
  void SetRoom(double iOffset, const ZorShell* iShell);

  void SetLevel(int iLevel) { _Level = iLevel; }  // of the version; makes no difference here
  int GetLevel() const { return _Level; }
  void SetNoTrimmedResult() {}  // it never is
  void SetNoUseUVBox() {}

  ZorFace* Face() const;  // of the result; null before the run

 private:
  struct Place {
    ZorMathPoint Point;
    ZorMathVector Normal;  // null: only the place counts
    double Tolerance;
    bool IsOnEdge;  // a point may be missed, an edge may not
  };
  int AddEdge(const ZorEdge* iEdge, const ZorFace* iFace, double iTolerance);
  double FindSense(const ZorFace* iFace, const Place& iPlace) const;

  std::vector<Place> _Places;
  std::vector<ZorHandle<ZorGeometry>> _Origins;
  ZorHandle<ZorSurface> _InitialSurface;
  int _Level = 0;
  double _Room = 0;
  const ZorShell* _Shell = nullptr;
};
ZorPlatformAPI ZorFilling* ZorCreateFilling(ZorGeoFactory* iFactory, ZorTopData* iTopData);  // null without factory
