#pragma once

#include "ZorhvoConstraint.h"
#include "math/ZorMathLine.h"

class ZorHybAssemble;
class ZorhvoBorderEdge;

// A wire that bounds a variable skin, with the offset at its ends. Where a line starts on it, the offset is that line's.
struct ZorhvoConstraintWire {
  ZorHandle<ZorBody> Body;
  double First = 0, Last = 0;
  bool IsConstant = true;
  struct Line {
    ZorMathLine Line;
    double Value;
  };
  std::vector<Line> Lines = {};
};

// An input of the constraints computer.
class ZorhvoInitBody : public ZorhvoConstraint {
 public:
  ZorBody* GetBody() const { return _Body; }
  void Dump(ZorQelOutput& ioOutput) const override;

 protected:
  ZorhvoInitBody(ZorhvoConstraintsComputerContext& ioContext, ZorhvoChainMaster& ioFamily, ZorBody* iBody, const double* iValue)
      : ZorhvoConstraint(ioContext, ioFamily, iValue), _Body(iBody) {}
  ZorHandle<ZorBody> _Body;
};

// A border wire of a skin with its edges, and what they have become in the body of all skins.
class ZorhvoBorderEdge {
 public:
  ZorhvoBorderEdge(ZorEdge* iEdge, ZorhvoBorderWire& iWire) : Edge(iEdge), Wire(iWire) {}
  ZorEdge* const Edge;
  ZorhvoBorderWire& Wire;
  std::vector<ZorhvoLinkEdge*> LinkEdges;
};

class ZorhvoBorderWire : public ZorhvoAlgoElt {
 public:
  ZorhvoBorderWire(ZorhvoConstraintsComputerContext& ioContext, ZorhvoInitShellBody& iOwner, const ZorDomain* iWire);
  ~ZorhvoBorderWire() override;
  ZorhvoInitShellBody& GetOwner() const { return _Owner; }
  ZorListPtrZorCell GetEdges() const;
  void CreateLinkCells(const ZorHybAssemble& iAssembly, const ZorBody* iAssembled, short iOrientation);
  bool IsIsolated() const;  // touches nothing
  void CollectFacesWithAliveLinkEdges(ZorListPtrZorFace& ioFaces) const;
  void CreateFinalWires();
  void CheckFinalWires();
  int TransferFinalWires();  // to the owner; how many
  void Dump(ZorQelOutput& ioOutput) const override;

 private:
  ZorhvoConstraintsComputerContext& _Context;
  ZorhvoInitShellBody& _Owner;
  std::vector<std::unique_ptr<ZorhvoBorderEdge>> _Edges;
  std::vector<ZorhvoLinkEdgeSubSet*> _SubSets;
};

class ZorhvoInitShellBody : public ZorhvoInitBody {
 public:
  ZorhvoInitShellBody(ZorhvoConstraintsComputerContext& ioContext, ZorBody* iSkin, const double* iValue, short iOrientation);
  void CreateBorderWires();
  void CreateFinalWires();
  void ComputeConstraintWires(bool iMustHaveSome);
  void CollectFacesWithAliveLinkEdges(ZorListPtrZorFace& oFaces) const;
  void AddNeighbour(const ZorhvoInitShellBody& iOther, bool iIsSmooth);
  bool IsNeighbour(const ZorhvoInitShellBody& iOther, bool iOnlySmooth) const;  // smooth all along
  bool HasVariableNeighbour() const;
  void Dump(ZorQelOutput& ioOutput) const override;

  const short Orientation;
  int SmoothZoneNumber = 0;
  std::vector<ZorhvoConstraintWire> ConstraintWires;

 private:
  struct Shell {
    ZorDomain* Domain;
    std::vector<ZorhvoBorderWire*> BorderWires;
  };
  struct Neighbour {
    const ZorhvoInitShellBody* Body;
    bool IsSmooth;
  };
  std::vector<Shell> _Shells;
  std::vector<Neighbour> _Neighbours;
};

// A constraint wire, laid on the borders of the skins.
class ZorhvoInitWireBody : public ZorhvoInitBody {
 public:
  ZorhvoInitWireBody(ZorhvoConstraintsComputerContext& ioContext, ZorBody* iWire, const double* iValue);
  void LayDownOnBase(ZorBody* iJoinedBody);

 private:
  bool LinkToBorder(ZorEdge* iLaid, ZorBody* iJoinedBody);
  ZorhvoLinkVertex* FindEnd(ZorVertex* iVertex, ZorBody* iJoinedBody, const ZorhvoLinkEdge& iSupport, bool& oIsEndOfSupport);
  ZorTemporary<ZorBody> _LayDownBody;
};

// A place with an offset of its own.
class ZorhvoInitVertexBody : public ZorhvoInitBody {
 public:
  enum class Use { None, LinkVertex, FinalWire };
  ZorhvoInitVertexBody(ZorhvoConstraintsComputerContext& ioContext, ZorBody* iVertex, double iValue, bool iIsWireEnd);
  ZorVertex* GetVertex() const { return _Vertex; }
  void LayDownOnBase(ZorBody* iJoinedBody);
  ZorMathLine MakeLine(const ZorEdge* iEdge, const ZorBody* iSkin) const;  // through the vertex, on the skin and across the edge
  void CheckUse(const ZorBody* iJoinedBody);

  Use UsedOn = Use::None;

 private:
  void Warn(ZorhvoAnomaly::Kind iKind);
  ZorVertex* _Vertex;
  ZorVertex* _SupportVertex = nullptr;
  bool _IsDiagnosed = false;
  const bool _IsWireEnd;
};
