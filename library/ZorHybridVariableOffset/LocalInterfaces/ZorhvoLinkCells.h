#pragma once

#include <array>
#include <optional>

#include "ZorhvoInitBodies.h"

// A cell of the joined body, or of a wire laid on it, where inputs meet.
class ZorhvoLinkCell : public ZorhvoConstraint {
 public:
  ~ZorhvoLinkCell() override;
  ZorCell* GetCell() const { return _Cell; }
  bool IsAlive = true;  // dead ones make no wire
  void Dump(ZorQelOutput& ioOutput) const override;

 protected:
  ZorhvoLinkCell(ZorhvoConstraintsComputerContext& ioContext, ZorhvoChainMaster& ioFamily, ZorCell* iCell,
                 const ZorhvoConstraint& iConstraint);

 private:
  ZorHandle<ZorCell> _Cell;
};
// The one at the cell, or null.
template <class T>
T* ZorhvoFindLinkCell(const ZorhvoConstraintsComputerContext& iContext, const ZorCell* iCell) {
  const auto found = iContext.LinkCells.find(iCell);
  return found == iContext.LinkCells.end() ? nullptr : dynamic_cast<T*>(found->second);
}

// What the wire along an edge will say of the offset.
struct ZorhvoFinalConstraint {
  enum Kind { Constant = 1, ConstantOnSharpEdge = 2, Variable = 3 };
  Kind Kind;
  double Value;                                    // of a constant one
  std::array<const ZorhvoBorderWire*, 2> Wires{};  // of a variable one
  bool IsEqual(const ZorhvoFinalConstraint& iOther, const ZorhvoContext& iContext) const;
};

class ZorhvoLinkEdge : public ZorhvoLinkCell {
 public:
  enum class Sharpness { NotComputed, Border, Smooth, Fading, Sharp };  // fading: sharp at one end alone
  ZorhvoLinkEdge(ZorhvoConstraintsComputerContext& ioContext, ZorEdge* iEdge, const ZorhvoConstraint& iConstraint)
      : ZorhvoLinkCell(ioContext, ioContext.LinkEdges, iEdge, iConstraint) {}
  ZorEdge* GetEdge() const { return static_cast<ZorEdge*>(GetCell()); }
  Sharpness GetSharpness() const { return _Sharpness; }
  bool IsSharp() const { return _Sharpness == Sharpness::Fading || _Sharpness == Sharpness::Sharp; }
  double GetAngle() const { return _Angle; }  // positive on a ridge seen from the base surface's normals
  const std::optional<ZorhvoFinalConstraint>& GetFinalConstraint() const { return _FinalConstraint; }

  void AddBorderEdge(ZorhvoBorderEdge& ioEdge);
  void AddVertex(ZorhvoLinkVertex& ioVertex);
  ZorhvoLinkVertex* GetOtherVertex(const ZorhvoLinkVertex* iVertex) const;
  void ComputeSharpness(const ZorBody* iBody, short iOrientation);
  // `iSupport` is the edge that this one lies on, or null.
  void ComputeFinalConstraint(ZorhvoLinkEdge* iSupport = nullptr);
  void FilterForSmoothContact();
  void FilterForSharpContact();
  std::array<int, 2> GetSmoothZones() const;  // on both sides, the lower number first
  bool IsInZone(int iZone) const;
  std::vector<double> FindOffsetsOfZone(int iZone) const;  // that the zone's skin has there
  void Dump(ZorQelOutput& ioOutput) const override;

  std::vector<ZorhvoBorderEdge*> BorderEdges;  // one or two
  std::vector<ZorhvoLinkVertex*> Vertices;

 private:
  Sharpness _Sharpness = Sharpness::NotComputed;
  double _Angle = 0;
  std::optional<ZorhvoFinalConstraint> _FinalConstraint;
};

class ZorhvoLinkVertex : public ZorhvoLinkCell {
 public:
  ZorhvoLinkVertex(ZorhvoConstraintsComputerContext& ioContext, ZorVertex* iVertex, const ZorhvoConstraint& iConstraint)
      : ZorhvoLinkCell(ioContext, ioContext.LinkVertices, iVertex, iConstraint) {}
  ZorVertex* GetVertex() const { return static_cast<ZorVertex*>(GetCell()); }
  // A wire that ends here without an offset of its own brings that of another place.
  void AddImplicitValue(double iValue, const ZorMathPoint& iFrom);
  void CheckImplicitValue(bool iHasFreeBorders, const ZorBody* iJoinedBody);
  void Dump(ZorQelOutput& ioOutput) const override;

  std::vector<ZorhvoLinkEdge*> Edges;
  std::vector<ZorhvoInitVertexBody*> InitVertices;

 private:
  struct Source {
    ZorMathPoint Place;
    double Value;
  };
  std::vector<Source> _Sources;
  double _LeastCosine = 1;  // between the ways to two sources
  bool _IsAtSource = false;
};

// A wire along link edges with equal final constraints, or between two smooth zones.
class ZorhvoFinalWire : public ZorhvoAlgoElt {
 public:
  ZorhvoFinalWire(ZorhvoConstraintsComputerContext& ioContext, ZorhvoLinkEdgeSubSet& iSubSet, ZorTemporary<ZorBody> iBody);
  ZorBody* GetBody() const { return _Body.get(); }
  void SetConstant(double iValue);
  void FindEnds(const std::vector<ZorhvoLinkEdge*>& iEdges);  // of a variable one
  void FindValues();                                          // there and on the way, once all wires have their ends
  void AddSharpContact(const ZorhvoLinkEdge& iEdge, const std::array<int, 2>& iZones);
  void CompleteExtrapolation();
  ZorhvoConstraintWire GetConstraintWire() const;
  double GetExtrapolation(int iSide) const { return _Extrapolations[static_cast<std::size_t>(iSide)]; }
  int GetConvexity() const { return _Convexity; }  // 1 a valley, -1 a ridge, 2 both
  void Dump(ZorQelOutput& ioOutput) const override;

  bool IsAlive = true;
  const ZorhvoLinkEdgeSubSet& SubSet;

 private:
  struct End {
    ZorhvoLinkVertex* Vertex = nullptr;
    std::optional<double> Value = {};  // else the vertex' one
    double Get() const { return Value ? *Value : Vertex->GetValue(); }
  };
  ZorhvoConstraintsComputerContext& _Context;
  ZorTemporary<ZorBody> _Body;
  bool _IsConstant = false;
  std::array<End, 2> _Ends;
  std::vector<ZorhvoConstraintWire::Line> _Lines;
  std::array<double, 2> _Extrapolations{};
  int _Convexity = 0;
};

class ZorhvoLinkEdgeSubSet : public ZorhvoAlgoElt {
 public:
  ZorhvoLinkEdgeSubSet(ZorhvoConstraintsComputerContext& ioContext, ZorhvoLinkEdge& iFirst);
  bool TryAdd(ZorhvoLinkEdge& iEdge);  // false when it belongs elsewhere
  void CreateFinalWires();
  const std::vector<ZorhvoFinalWire*>& GetFinalWires() const { return _FinalWires; }
  const ZorhvoFinalConstraint& GetFinalConstraint() const { return *_Edges.front()->GetFinalConstraint(); }
  const std::array<int, 2>& GetSmoothZones() const { return _SmoothZones; }
  void Dump(ZorQelOutput& ioOutput) const override;

 private:
  ZorhvoConstraintsComputerContext& _Context;
  std::vector<ZorhvoLinkEdge*> _Edges;
  std::vector<ZorhvoFinalWire*> _FinalWires;
  std::array<int, 2> _SmoothZones{};  // where zones are told apart
};
