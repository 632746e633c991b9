#pragma once

#include "AutoBase/ZorAutoBaseFrontiersExtractor.h"
#include "AutoFillet/ZorAutoFilletCollidablePolyhedron.h"

class ZorAutoFilletPolyhedronVertexAttribute;

// Lays balls on every support of a shell and finds the lines where they begin to touch its neighbours. There the fillets will
// begin.
class ZorBrindleTested ZorAutoFilletFrontiersExtractor : public ZorAutoBaseFrontiersExtractor {
 public:
  // The recognition tolerance is the radius of one more ball, centred on each point; 0 for none. The proximity radius is that of
  // ZorAutoBaseFrontiersExtractor.
  ZorAutoFilletFrontiersExtractor(ZorTopOracle* iOracle, const ZorAutoBasePolyLineSupportSet* iSupports,
                                  ZorAutoBasePolyLineSupportConnexion* iConnexion, double iSag, double iStep,
                                  double iRecognitionTolerance, double iProximityRadius);
  const char* GetClassNameW() const override;
  void SetRecordSupportGroups(bool iRecords) { _RecordsSupportGroups = iRecords; }  // that balls touch together

  // A support that fails is left out, with a warning. Fails, or raises the error on, when none is left.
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
  void OnCollisions(const ZorListPtrZorAutoBaseCollision& iCollisions) override;

  // Where between two vertices the deepest contact of the colliding one ends: the weights of both, sum 1. Measures the other one
  // against what the colliding one touches and keeps that there. False when something is missing.
  struct Weights {
    double Colliding = 0.5, Other = 0.5;
  };
  bool ComputeMovableUnmovableWeights(VertexAttribute& ioColliding, VertexAttribute& ioOther, Weights& oWeights) const;

 private:
  HRESULT ExtractFrontiersOf(ZorAutoBasePolyLineSupport& ioSupport, ZorAutoBaseFrontiers& ioFrontiers);
  HRESULT ExtractFrontiersOf(ZorAutoBasePolyhedron& ioPolyhedron, ZorAutoBaseFrontiers& ioFrontiers);
  std::optional<ZorMathVector> FindWayOut(const ZorAutoBaseUVContext& iPlace) const;
  void FreeAVertex(ZorAutoBasePolyhedron& ioPolyhedron) const;
  HRESULT BuildStructuringElements(const ZorAutoBaseUVWContextSet& iContexts, bool iIsKnownColliding,
                                   ZorListPtrZorAutoBaseStructuringElement& ioElements) const;
  bool IsDeep(const ZorAutoFilletCollision& iCollision) const;
  ZorAutoFilletCollision* MeasureAgainst(const ZorAutoFilletCollision& iCollision, const ZorAutoBaseUVContext& iPlace) const;

  const ZorAutoBasePolyLineSupportSet* _Supports;
  ZorAutoBasePolyLineSupportConnexion* _Connexion;
  double _RecognitionTolerance, _FinestStep;
  bool _FixMix01;
  bool _RecordsSupportGroups = false;
  std::unique_ptr<ZorAutoFilletObstacles> _Obstacles;              // while it runs
  std::unique_ptr<ZorAutoFilletCollidablePolyhedron> _Collidable;  // of the support in hand
};
