#pragma once

#include "AutoDraft/ZorAutoDraftPolyhedronInRegularGrid.h"

class ZorAutoDraftSingleCollidablePolyhedron;
class ZorAutoDraftStructuringElement;
struct ZorAutoDraftSlidingContact;
struct ZorAutoDraftTriangle;

// What draft cones are tested against. The virtual operations keep this order.
class ZorBrindleTested ZorAutoDraftCollidablePolyhedron : public ZorAutoBaseCollidablePolyhedron {
 public:
  using ZorAutoBaseCollidablePolyhedron::ZorAutoBaseCollidablePolyhedron;
  // Where between a colliding point and a free one the last obstacle ends: the weights of both, sum 1. Whether there is such a
  // place. Triangles near the points on the given faces are no obstacles. What it met is kept for the queries below.
  virtual bool ComputeLimitingPointWeights(const ZorMathPoint& iFirst, const ZorMathPoint& iSecond, double& oFirstWeight,
                                           double& oSecondWeight, const ZorListPtrZorFace* iFaces) = 0;
  virtual void GetCollidingSupports(ZorListPtrZorAutoBasePolyLineSupport& oSupports) const = 0;
  virtual void GetCollidingSupportEdges(ZorListPtrZorAutoDraftPolyLineSupportEdge& oEdges) const = 0;
  virtual short GetContactKind() const = 0;  // see ZorAutoDraftLimit
  virtual ZorAutoDraftSingleCollidablePolyhedron* AsSingleCollidablePolyhedron();
};

// The obstacles of one side. Supports that the caller keeps as they are hide those behind them.
class ZorBrindleTested ZorAutoDraftSingleCollidablePolyhedron : public ZorAutoDraftCollidablePolyhedron {
 public:
  struct Cone {
    double Cosine, Sine;  // of the draft angle
    double Tolerance;     // obstacles nearer to the apex don't count
    int Side;             // +1 or -1
    int Mode;             // of ZorAutoDraftTool
    const ZorMathTransformation *ToDraftFrame, *FromDraftFrame;
  };
  // Images are kept on their supports. One that can't be made is left out; null when there are obstacles but no image at all.
  static std::unique_ptr<ZorAutoDraftSingleCollidablePolyhedron> New(ZorTopOracle* iOracle, const Cone& iCone,
                                                                     const ZorListPtrZorAutoBasePolyLineSupport& iObstacles,
                                                                     const ZorListPtrZorAutoBasePolyLineSupport& iKept);
  const char* GetClassNameW() const override;
  bool Collide(ZorAutoBaseStructuringElement* iElement, ZorListPtrZorAutoBaseCollision& ioCollisions, short iAll) override;
  bool ComputeLimitingPointWeights(const ZorMathPoint& iFirst, const ZorMathPoint& iSecond, double& oFirstWeight,
                                   double& oSecondWeight, const ZorListPtrZorFace* iFaces) override;
  void GetCollidingSupports(ZorListPtrZorAutoBasePolyLineSupport& oSupports) const override { oSupports = _CollidingSupports; }
  void GetCollidingSupportEdges(ZorListPtrZorAutoDraftPolyLineSupportEdge& oEdges) const override {
    oEdges = _CollidingSupportEdges;
  }
  short GetContactKind() const override { return _ContactKind; }
  ZorAutoDraftSingleCollidablePolyhedron* AsSingleCollidablePolyhedron() override;
  // How high above the element the cone meets kept faces: -1 not at all, infinite when one stands over the point.
  virtual double ComputeKeptSupportsHeight(const ZorAutoDraftStructuringElement& iElement) const;

  void SetCollidingSupports(const ZorListPtrZorAutoBasePolyLineSupport& iSupports) { _CollidingSupports = iSupports; }
  void AddCollidingSupports(const ZorListPtrZorAutoBasePolyLineSupport& iSupports);

 private:
  struct Search;
  // A tree of boxes, so that a cone asks only what may be in its way: one image at a leaf, two more nodes elsewhere.
  struct Node {
    ZorMathBox Box;
    const ZorAutoDraftPolyhedronInRegularGrid* Image = nullptr;
    int Left = 0, Right = 0;
  };
  struct Images {
    ZorListPtrZorAutoBasePolyLineSupport Supports;
    std::vector<Node> Tree;  // the root comes last
  };
  ZorAutoDraftSingleCollidablePolyhedron(ZorTopOracle* iOracle, const Cone& iCone)
      : ZorAutoDraftCollidablePolyhedron(iOracle), _Cone(iCone) {}
  bool CollectImages(const ZorListPtrZorAutoBasePolyLineSupport& iSupports, Images& oImages) const;

  int GetOrientation() const { return _Cone.Side * _Cone.Mode; }  // 1 when cones open along the pulling direction
  ZorMathDirection GetAxis() const { return {0, 0, static_cast<double>(GetOrientation())}; }
  double GetTangent() const { return _Cone.Sine / _Cone.Cosine; }
  ZorMathVector GetPull() const;  // of the side, in the model frame
  bool MayMeetCone(const ZorMathBox& iBox, const ZorMathPoint& iApex) const;
  // Calls iVisit(image, triangle) for all that the cone may meet. It answers 0 to go on, 1 to leave the image, 2 to end.
  template <class Visit>
  void VisitTriangles(const Images& iImages, const ZorMathPoint& iApex, const Visit& iVisit) const;

  bool CollideOwnAndAdjacentSupports(const ZorAutoDraftStructuringElement& iElement, ZorListPtrZorAutoBasePolyLineSupport& ioHit,
                                     bool iAll) const;
  bool IsNear(const ZorMathPoint& iPoint, const ZorAutoDraftTriangle& iTriangle, double iDistance) const;
  bool IsHidden(const ZorMathPoint& iApex, const ZorAutoDraftTriangle& iTriangle, double iKeptHeight) const;
  bool IsSegmentBlockedByKeptSupports(const ZorMathPoint& iFrom, const ZorMathPoint& iTo) const;

  void SearchOnce(Search& ioSearch);
  void NoteContact(Search& ioSearch, const ZorAutoDraftPolyhedronInRegularGrid& iImage, int iTriangle);
  int ClassifyContact(Search& ioSearch, const ZorAutoDraftPolyhedronInRegularGrid& iImage, int iTriangle,
                      const ZorAutoDraftSlidingContact& iContact);

  Cone _Cone;
  Images _Obstacles, _Kept;
  // Of the last search for a limiting point.
  ZorListPtrZorAutoBasePolyLineSupport _CollidingSupports;
  ZorListPtrZorAutoDraftPolyLineSupportEdge _CollidingSupportEdges;
  short _ContactKind = 0;
};

template <class Visit>
void ZorAutoDraftSingleCollidablePolyhedron::VisitTriangles(const Images& iImages, const ZorMathPoint& iApex,
                                                            const Visit& iVisit) const {
  std::vector<int> waiting;
  if (!iImages.Tree.empty()) waiting.push_back(static_cast<int>(iImages.Tree.size()) - 1);
  while (!waiting.empty()) {
    const Node& node = iImages.Tree[static_cast<std::size_t>(waiting.back())];
    waiting.pop_back();
    if (!MayMeetCone(node.Box, iApex)) continue;
    if (!node.Image) {
      waiting.push_back(node.Left);
      waiting.push_back(node.Right);
      continue;
    }
    int answer = 0;
    node.Image->VisitTriangles(iApex, GetOrientation(), GetTangent(), [&](int triangle) {
      answer = iVisit(*node.Image, triangle);
      return answer == 0;
    });
    if (answer == 2) return;
  }
}

// Those of both sides of a parting.
class ZorBrindleTested ZorAutoDraftBothSidesCollidablePolyhedron : public ZorAutoDraftCollidablePolyhedron {
 public:
  ZorAutoDraftBothSidesCollidablePolyhedron(ZorTopOracle* iOracle, ZorAutoDraftSingleCollidablePolyhedron* iPositive,
                                            ZorAutoDraftSingleCollidablePolyhedron* iNegative)
      : ZorAutoDraftCollidablePolyhedron(iOracle), _PositiveSide(iPositive), _NegativeSide(iNegative) {}
  const char* GetClassNameW() const override;
  bool Collide(ZorAutoBaseStructuringElement* iElement, ZorListPtrZorAutoBaseCollision& ioCollisions, short iAll) override;
  bool ComputeLimitingPointWeights(const ZorMathPoint& iFirst, const ZorMathPoint& iSecond, double& oFirstWeight,
                                   double& oSecondWeight, const ZorListPtrZorFace* iFaces) override;
  void GetCollidingSupports(ZorListPtrZorAutoBasePolyLineSupport& oSupports) const override;
  void GetCollidingSupportEdges(ZorListPtrZorAutoDraftPolyLineSupportEdge& oEdges) const override;
  short GetContactKind() const override { return 0; }

 private:
  ZorAutoDraftSingleCollidablePolyhedron *_PositiveSide, *_NegativeSide;
};
