#pragma once

#include "AutoBase/ZorAutoBaseFrontiersExtractor.h"
#include "AutoDraft/ZorAutoDraftCollidablePolyhedron.h"
#include "AutoDraft/ZorAutoDraftPolyhedron.h"
#include "AutoDraft/ZorAutoDraftTool.h"

class ZorAutoDraftShell;

// A point of a draft's frontier.
class ZorBrindleTested ZorAutoDraftFrontierNode : public ZorAutoBaseFrontierNode {
 public:
  ZorAutoDraftFrontierNode(const ZorMathPoint& iPosition, const ZorMathVector& iNormal, ZorAutoDraftLimit iLimit)
      : ZorAutoBaseFrontierNode(iPosition, iNormal), Limit(std::move(iLimit)) {}
  ZorAutoDraftFrontierNode* AsDraftFrontierNode() override;
  std::unique_ptr<ZorAutoBasePolyPointContext> CreatePolyPointContext() const override;

  ZorAutoDraftLimit Limit;
  bool IsOnExistingDraft = false;
};

// Finds the lines on the moldable supports of a shell that part what leaves the mould from what doesn't.
class ZorBrindleTested ZorAutoDraftFrontiersExtractor : public ZorAutoBaseFrontiersExtractor {
 public:
  // Obstacles aren't moldable everywhere. Those with a face that the caller keeps come apart.
  struct Supports {
    ZorListPtrZorAutoBasePolyLineSupport Obstacles, Kept, Moldable;
  };
  ZorAutoDraftFrontiersExtractor(ZorTopOracle* iOracle, ZorAutoDraftShell* iShell, const ZorAutoDraftTool* iTool,
                                 const Supports& iSupports);
  ~ZorAutoDraftFrontiersExtractor() override;
  const char* GetClassNameW() const override;

  HRESULT Run(ZorAutoBaseProgressBar* ioBar, ZorAutoBaseFrontiers& ioFrontiers) override;
  HRESULT CreateStructuringElements(int iVertex, VertexAttribute* ioAttribute,
                                    ZorListPtrZorAutoBaseStructuringElement& ioElements, bool iAll) override;
  int CreateSplitVertex(ZorAutoBasePolyhedron& ioPolyhedron, int iFirst, int iSecond, bool iIsOnBorder,
                        bool iOnlyDiffering) override;
  bool IsCrossingEdge(VertexAttribute* iFirst, VertexAttribute* iSecond, int iTriangle, int iNeighbour) override;
  bool FindCrossing(VertexAttribute* iFirst, VertexAttribute* iSecond, int iTriangle, int iNeighbour,
                    ZorAutoBaseCollidablePolyhedron& iCollidable, std::unique_ptr<ZorAutoBaseUVWContextSet>& oContexts) override;
  ZorAutoBasePolyLineSupport* GetFrontierSupport(VertexAttribute* iFirst, VertexAttribute* iSecond,
                                                 VertexAttribute* iMiddle) override;
  std::unique_ptr<ZorAutoBaseFrontierNode> CreateFrontierNode(ZorAutoBasePolyLineSupport* iSupport, VertexAttribute* iFirst,
                                                              VertexAttribute* iSecond, VertexAttribute* iMiddle) override;

  // Where between a colliding vertex and a free one the draft is limited, and by what. False when nothing explains it.
  struct Weights {
    double Colliding = 0.5, Free = 0.5;
  };
  bool ComputeWeightsForLimitingBorderPoint(ZorAutoDraftPolyhedronVertexAttribute& iColliding,
                                            ZorAutoDraftPolyhedronVertexAttribute& iFree, Weights& oWeights,
                                            ZorAutoDraftLimit& oLimit);

 private:
  struct BorderPoint;
  bool CreateCollidablePolyhedra();
  void ExtractFrontiersOf(const ZorPersistentBody* iBody, ZorAutoBaseProgressBar* ioBar, ZorAutoBaseFrontiers& ioFrontiers);
  HRESULT PartitionVertices(ZorAutoBaseFrontiers& ioFrontiers);
  HRESULT CreateStructuringElementsAt(const ZorAutoDraftPolyhedronVertexAttribute& iVertex,
                                      ZorListPtrZorAutoBaseStructuringElement& ioElements) const;
  bool HasOnlyEdgeVertices(int iTriangle) const;
  ZorFace* GetCommonFace(int iTriangle, int iNeighbour) const;  // or null
  // Else what is in the way, if asked for.
  bool IsFreeAt(std::unique_ptr<ZorAutoBaseUVWContextSet>& ioContexts, const ZorAutoDraftPolyhedronVertexAttribute& iLike,
                ZorListPtrZorAutoBasePolyLineSupport* oHitSupports = nullptr);
  bool IsOnExistingDraft(const ZorAutoBaseUVWContextSet& iContexts) const;

  // The draft measure of a normal: what reaches the sine of the draft angle leaves the mould.
  double Measure(const ZorMathVector& iNormal) const { return (_PassSide == -1 ? 1 : -1) * (iNormal * _Direction); }
  bool IsTooSteep(double iMeasure) const { return iMeasure < _SinAngle - ZorAutoDraftAngleTolerance; }
  bool CollectPlaces(const ZorAutoDraftPolyhedronVertexAttribute& iColliding, const ZorAutoDraftPolyhedronVertexAttribute& iFree,
                     BorderPoint& ioPoint) const;
  void FindLimitByAngle(BorderPoint& ioPoint) const;
  void FindSharpEdges(const ZorAutoBaseUVWContextSet& iContexts, BorderPoint& ioPoint) const;

  ZorAutoDraftShell* _Shell;
  const ZorAutoDraftTool* _Tool;
  Supports _Supports;
  ZorMathDirection _Direction;
  double _CosAngle, _SinAngle;
  std::unique_ptr<ZorAutoDraftPolyhedron> _WorkingPolyhedron;
  std::unique_ptr<ZorAutoDraftSingleCollidablePolyhedron> _PositiveCollidable, _NegativeCollidable;
  std::unique_ptr<ZorAutoDraftBothSidesCollidablePolyhedron> _BothSidesCollidable;
  // Of the pass in hand: the obstacles, the body of the shell under treatment that it goes over, and the side of that.
  ZorAutoDraftCollidablePolyhedron* _Collidable = nullptr;
  int _Pass = 1, _PassSide = 1;
};
