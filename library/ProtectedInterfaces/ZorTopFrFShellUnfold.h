#pragma once

#include "ZorBrindleExport.h"
#include "flatten/ZorTopShellUnfoldCommon.h"

class ZorLaw;

// Lays a skin of any shape flat. The flat shell has the faces, edges and vertices of the skin, and each face the parameters of
// its old one. `Run` flattens a mesh of the skin, whose distortion may be asked then; the first `GetResult` makes the shell, or
// the run itself when it has a progress bar.
//
// A skin can't be flat that is closed, or has a sharp corner inside: it must be torn there.
//
// The flat shell lies in the plane z = 0, where the mesh happened to come to lie, unless `SetInitialLocation` or
// `SetTargetLocation` tells what stays in its place.
class ZorBrindleAPI ZorTopFrFShellUnfold : public ZorTopShellUnfoldCommon {
 public:
  // Of the flat mesh. Unless told otherwise, answers are 0, or 1 when it is not the time: the mesh is there after the run, and
  // distortions of places after `ComputeDistortion`. Distortions are relative changes of length: 0 is none.
  virtual int GetMeshSize(int& oNbTriangles, int& oNbVertices) = 0;
  // Arrays by the size of the mesh, or null. It may be another mesh once there is a result: then its size must be asked again.
  // (u, v) run from 0 to 1 along the longer side of the flat mesh.
  virtual int GetMeshResult(double* oUV, double* oFlatPoints, double* oMeshPoints, double* oPlaneNormal, double* oVertexNormals,
                            int* oTriangles) = 0;
  virtual int ComputeDistortion(const int& iVertex, double& oFirst, double& oSecond, double& oThird) = 0;
  virtual int GetDistortionForVertex(const int& iVertex, double& oDistortion) = 0;
  virtual int DistributeDistortion(const double& iRatio, double& oFirst, double& oSecond, double& oThird) = 0;
  virtual int GetDistortionForUV(const double& iU, const double& iV, double& oDistortion) = 0;  // (u, v) as above

  // Vertices that keep the skin from lying flat, until an edge there is torn.
  virtual void GetClosedSharpCorners(ZorListPtrZorCell& oVertices) = 0;
  // Edges of the skin, all in one plane, that stay where they are.
  virtual void SetCellsToFix(const ZorListPtrZorCell& iEdges) = 0;
  // Wires on edges of the skin that lie exactly on their images in the result, edge for edge by length, or along the whole wire
  // by a law from 0 to 1 for each. All images lie in one plane. The first call counts. Two angles for each wire are kept for who
  // asks.
  virtual void SetWireImages(const ZorListPtrZorBody& iWiresToConstrain, const ZorListPtrZorBody& iWireImages,
                             const ZorRawColldouble& iEndAngles, ZorLaw** iLaws) = 0;
  virtual void SetFittingWithAddedPoints() = 0;  // faces meet more closely along their edges where they can
  using ZorTopShellUnfoldCommon::GetTransformation2D;
  virtual bool GetTransformation2D(const int& iFace, ZorMathTransformation2D& oTransformation) = 0;
  // Which common edges of two faces may be torn one by one. With the reset also those that must be torn are found anew.
  virtual ZorListPtrZorEdge ComputeEdgesToTear(int iReset) = 0;
  virtual void GetEdgesAtClosedSharpCorners(const ZorListPtrZorEdge& iEdges, ZorListPtrZorEdge& oAtCorners,
                                            ZorListPtrZorEdge& oOthers) = 0;
  virtual ZorCell* GetTornImage(ZorCell* iCell) = 0;  // in the torn skin

 protected:
  using ZorTopShellUnfoldCommon::ZorTopShellUnfoldCommon;
};

// Raises an input error unless the body is one shell.
extern "C" ZorBrindleAPI ZorTopFrFShellUnfold* ZorCreateTopFrFShellUnfold(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                          ZorBody* iSkin);
// For transfers alone, between a skin and its flat shell: face i of the first list lies flat as face i of the second one. Empty
// lists stand for all faces.
extern "C" ZorBrindleAPI ZorTopFrFShellUnfold* ZorCreateTopFrFShellUnfoldTransfer(ZorGeoFactory* iFactory, ZorTopData* iTopData,
                                                                                  ZorBody* iFirstBody, ZorBody* iSecondBody,
                                                                                  ZorListPtrZorFace& iFirstFaces,
                                                                                  ZorListPtrZorFace& iSecondFaces);
extern "C" ZorBrindleAPI ZorTopFrFShellUnfold* ZorLoadZorTopFrFShellUnfold(ZorQelStream& ioStream, int, short iVersion);
