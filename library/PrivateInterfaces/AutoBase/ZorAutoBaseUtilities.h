#pragma once

#include <memory>

#include "Registration/ZorBrindleTested.h"
#include "persistent/ZorTopOracle.h"

class ZorCloneManager;
class ZorTopPropagationEdge;

using ZorListPtrListPOfZorFace = ZorListVal<ZorListPtrZorFace>;

// Small services of long runs, made on the stack for one use. Bodies that they make are new ones in the context's factory and the
// caller's. What fails answers null or false, and leaves its outputs as they were. Missing inputs are reported.
class ZorBrindleTested ZorAutoBaseUtilities : public ZorOracleObject {
 public:
  ZorAutoBaseUtilities(ZorTopOracle* iOracle, ZorAutoBaseThreadContext* iContext)
      : ZorOracleObject(iOracle), _Context(iContext) {}
  const char* GetClassNameW() const override { return "ZorAutoBaseUtilities"; }

  // On these very cells.
  ZorBody* CreateBodyFromCellPack(const ZorListPtrZorCell& iCells, const ZorRawCollint* iOrientations = nullptr,
                                  ZorListPtr<ZorDomain>* oDomains = nullptr) const;
  // A wire of one edge.
  ZorBody* CreateBodyFromCurve(ZorCurve* iCurve, const ZorCrvLimits& iLimits, short iOrientation,
                               ZorQelJournalList* ioJournal = nullptr) const;
  ZorVertex* CreateVertexInBody(ZorBody* ioBody, const ZorMathPoint& iPoint) const;  // in a domain of its own
  // A copy whose edges lie on what the old ones lie on, in the other body or, without one, anywhere. An edge that lies on nothing
  // there, but bounds a cell of it, lies on that.
  ZorBody* CloneWithLyingOn(ZorBody* iBody, ZorQelJournalList* ioJournal = nullptr, ZorBody* iLyingOnBody = nullptr,
                            std::unique_ptr<ZorCloneManager>* oClones = nullptr) const;
  // Copies of both, where edges of the first lie on the second as the old ones do. Without a second body the journal stays as it
  // is.
  void DualCloneWithLyingOn(ZorBody* iFirst, ZorBody*& oFirstClone, ZorBody* iSecond, ZorBody*& oSecondClone,
                            ZorQelJournalList* ioJournal = nullptr) const;
  // A copy where each face has lost the first of its inner loops that one of the edges bounds.
  ZorBody* RemoveInternalLoops(ZorBody* iBody, ZorQelJournalList* ioJournal, const ZorListPtrZorEdge& iEdges) const;

  // At an end of an edge: its start below 1, else its end. Unit vectors.
  void EvalTangent(int iEnd, const ZorEdge* iEdge, ZorMathVector& oTangent) const;  // in the sense of the edge's curve
  void ComputeInsideDirection(int iEnd, const ZorEdge* iEdge, const ZorFace* iFace, ZorMathVector& oDirection) const;
  void GetVertexMathPoint(const ZorVertex* iVertex, ZorMathPoint& oPoint) const;
  // A vertex that doesn't bound the face is an internal error, unless it is asked whether it does.
  void GetVertexGeometryOnFace(const ZorVertex* iVertex, const ZorFace* iFace, ZorSurParam& oParam,
                               ZorSurface** oSurface = nullptr, bool* oIsFound = nullptr) const;
  bool GetVertexNormalOnBody(const ZorVertex* iVertex, const ZorBody* iBody, ZorMathVector& oNormal) const;  // the shell's
  bool IsBoundingBoxNotIntersectingFaceLoop(const ZorSurLimits& iBox, const ZorFace* iFace) const;  // nor that of any edge there
  // From one long border of a fillet's strip along the ball's section to the other one.
  bool ReportParamOnFilletSurfaceContact(const ZorSurface* iFillet, const ZorPCurve* iCurve, const ZorCrvParam& iParam,
                                         const ZorPCurve* iContact, ZorCrvParam& oParam) const;
  // The same for a vertex of the strip: the edge that it comes to, and the place on the surface beyond.
  bool ReportVertexOnFilletFace(const ZorFace* iFace, const ZorVertex* iVertex, ZorEdge*& oEdge, ZorSurParam& oParam,
                                ZorSurface*& oSurface) const;
  // Where the section of the ball that made the strip leads, from a place on its long border. False for faces of another kind.
  bool GetFilletSection(const ZorFace* iFace, const ZorEdge* iBorder, const ZorCrvParam& iParam, ZorMathVector& oWay) const;

  ZorEdge* FollowCurveWithJournal(ZorPCurve* iCurve, const ZorQelJournalList* iJournal) const;  // what became of it
  // Edges that came from the face, appended. With the flag only those that run straight in the parameters of its surface. True
  // when any cell came from it.
  bool GetEdgesFromFaceThroughCreateAndModify(const ZorFace* iFace, const ZorQelJournalList* iJournal, ZorListPtrZorEdge& ioEdges,
                                              bool iOnlyWithLineOnFace = false) const;
  // Takes the attribute off each cell that has it, with the reference to the cell that was taken when it was put there.
  void ReleaseAttribute(const ZorListPtrZorCell& iCells, const ZorQelAttrId& iId) const;

  // How many edges of the body's shells are sharp. Lists are filled anew, convexities appended.
  int CountSharpEdges(const ZorBody* iBody, ZorListPtrZorEdge* oEdges = nullptr, ZorListPtrZorFace* oFirstFaces = nullptr,
                      ZorListPtrZorFace* oSecondFaces = nullptr, ZorRawCollint* ioConvexities = nullptr) const;
  static double MeasureLength(const ZorListPtrZorEdge& iEdges);
  double ComputeEdgeSharpnessAngle(const ZorEdge* iEdge, const ZorFace* iFirst, const ZorFace* iSecond) const;  // the widest
  // Asks the sharp ones alone. False when more than two faces of the shell meet at an edge.
  bool HaveAllEdgesTheSameConvexity(const ZorBody* iBody, const ZorShell* iShell, const ZorListPtrZorEdge& iEdges,
                                    short iConvexity, bool& oIsAnySharp) const;
  // 1 when the first shell lies left of the edge, seen with the shell's normals, -1 right; 0 undetermined, 2 without a face.
  int ComputeFreeEdgeSide(const ZorEdge* iEdge, const ZorBody* iBody) const;
  int ComputeEdgeOrientation(const ZorEdge* iEdge, const ZorBody* iBody) const;  // with its shell on the right; 0 when not free

  // By the places of their ends. The orientation is 1 when both run the same way, -1 when one runs back, 0 when the answer is no.
  bool TestWetherTwoEdgesHaveSameVertices(const ZorEdge* iFirst, const ZorEdge* iSecond, int& oOrientation) const;
  bool TestWetherTwoEdgesHaveAtLeastOneSameVertex(const ZorEdge* iFirst, const ZorEdge* iSecond) const;
  bool TestWetherTwoEdgesHaveACommonVertexAndOneIsIncludedInTheOtherOne(const ZorEdge* iFirst, const ZorEdge* iSecond,
                                                                        int& oOrientation) const;
  // The only vertex that all edges have in common; else their only one nearer to the point than the root of the value.
  ZorVertex* FindVertex(const ZorListPtrZorEdge& iEdges, const ZorMathPoint& iPoint, double iSquareDistance) const;

  // Edges that hang together through vertices stand one after the other, with their number for each group.
  void GroupEdgesNonManifold(const ZorListPtrZorEdge& iEdges, ZorListPtrZorEdge& oEdges, ZorRawCollint& oSizes) const;
  // Chains from head to tail. Where several edges go on, one on the same face does. Sizes are appended.
  void OrderOrientedEdges(const ZorListPtrZorEdge& iEdges, const ZorRawCollint& iOrientations, const ZorListPtrZorFace* iFaces,
                          ZorRawCollint& ioSizes, ZorListPtrZorEdge& oEdges, ZorRawCollint& oOrientations) const;
  // The border in such chains, with the shell on the right, seen with its normals.
  void ComputeShellBorderEdges(const ZorBody* iBody, const ZorShell* iShell, ZorRawCollint& oSizes, ZorListPtrZorEdge& oEdges,
                               ZorRawCollint& oOrientations) const;

  // That bound a cell of each list.
  void GetCommonBoundingCells(const ZorListPtrZorCell& iFirst, const ZorListPtrZorCell& iSecond, ZorListPtrZorCell& oCells) const;
  void RetrieveInnerEdges(const ZorListPtrZorFace& iFaces, ZorListPtrZorEdge& oEdges) const;  // of two of the faces or more
  bool HasFreeBorders(const ZorBody* iBody, const ZorListPtrZorFace& iFaces) const;
  static bool IsFaceListInsideListOfFaceList(const ZorListPtrZorFace& iFaces, const ZorListPtrListPOfZorFace& iLists);

  // Along smooth edges, from the start on, which is among the answers.
  std::unique_ptr<ZorTopPropagationEdge> PropagateEdge(ZorEdge* iEdge, ZorBody* iBody) const;
  // With a mode also over sharp edges of that convexity; never to the faces of the border.
  void PropagateFace(ZorFace* iFace, ZorBody* iBody, ZorListPtrZorFace& oFaces, short iMode = 0,
                     const ZorListPtrZorFace* iBorder = nullptr) const;
  void PropagateFaceList(const ZorListPtrZorFace& iFaces, ZorBody* iBody, ZorListPtrZorFace& oFaces, short iMode = 0) const;
  // The next faces over smooth edges. E_FAIL when the body doesn't have all faces.
  HRESULT ExpandFaceList(const ZorListPtrZorFace& iFaces, ZorListPtrZorFace& oFaces, const ZorBody* iBody) const;
  // The same for two lists, without faces that come near the other one.
  void DualExpandFaceList(const ZorListPtrZorFace& iFirst, const ZorListPtrZorFace& iSecond, ZorListPtrZorFace& oFirst,
                          ZorListPtrZorFace& oSecond, const ZorBody* iBody) const;
  // Sets of faces that hang together over edges that are smooth or of that convexity, where some are sharp. Those that have other
  // sharp edges too are appended to the others. Known ones are left out.
  void DetectConvexOrConcaveComponentsOfBody(ZorBody* iBody, short iConvexity, ZorListPtrListPOfZorFace& oComponents,
                                             ZorListPtrListPOfZorFace& ioOthers, const ZorListPtrZorFace& iExcluded,
                                             const ZorListPtrListPOfZorFace& iKnown) const;

 private:
  ZorGeoFactory* Factory() const { return _Context ? _Context->GetFactory() : nullptr; }
  ZorSoftwareConfiguration* Configuration() const { return Oracle() ? Oracle()->GetSoftwareConfiguration() : nullptr; }
  bool IsSamePlace(const ZorVertex* iFirst, const ZorVertex* iSecond) const;
  bool IsOnEdge(const ZorVertex* iVertex, const ZorEdge* iEdge) const;

  ZorAutoBaseThreadContext* _Context;
};

// Whether sharp edges inside of smooth skins are treated.
ZorBrindleTested bool ZorAutoBaseIsSharpEdgeInSmoothSkinActive(const ZorTopOracle* iOracle);
