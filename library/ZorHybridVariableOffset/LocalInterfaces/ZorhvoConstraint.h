#pragma once

#include <unordered_map>

#include "ZorhvoAnomaly.h"

class ZorhvoBorderWire;
class ZorhvoFinalWire;
class ZorhvoInitShellBody;
class ZorhvoInitVertexBody;
class ZorhvoInitWireBody;
class ZorhvoLinkCell;
class ZorhvoLinkEdge;
class ZorhvoLinkEdgeSubSet;
class ZorhvoLinkVertex;

// How far the constraints computer goes. Records hold these numbers.
enum class ZorhvoRunType : short {
  Classical = 0,          // the wires that bound variable skins
  FindSmoothContact = 1,  // where constant and variable skins go on smoothly
  AllContact = 2,         // which skins touch
  FindSharpContact = 3,   // where smooth zones meet
  ClassicalOneSmoothZone = 4
};

class ZorhvoConstraintsComputerContext : public ZorhvoContext {
 public:
  ZorhvoConstraintsComputerContext(ZorBody* iBaseSurface, ZorTopOperator* iOperator);
  ~ZorhvoConstraintsComputerContext() override;
  bool IsClassical() const { return RunType == ZorhvoRunType::Classical || RunType == ZorhvoRunType::ClassicalOneSmoothZone; }

  ZorhvoRunType RunType = ZorhvoRunType::Classical;
  bool HasLinearDeformation = false;
  std::unordered_map<const ZorCell*, ZorhvoLinkCell*> LinkCells;  // by the cell where inputs meet; asked, never walked

  ZorhvoFamily<ZorhvoLinkVertex> LinkVertices;
  ZorhvoFamily<ZorhvoLinkEdge> LinkEdges;
  ZorhvoFamily<ZorhvoLinkEdgeSubSet> SubSets;
  ZorhvoFamily<ZorhvoBorderWire> BorderWires;
  ZorhvoFamily<ZorhvoInitWireBody> InitWireBodies;
  ZorhvoFamily<ZorhvoInitShellBody> InitShellBodies;
  ZorhvoFamily<ZorhvoInitVertexBody> InitVertexBodies;
  ZorhvoFamily<ZorhvoFinalWire> FinalWires;
};

// What is known of the offset along an input, or where inputs meet.
class ZorhvoConstraint : public ZorhvoAlgoElt {
 public:
  enum Type {
    Unknown = 0,
    Variable = 1,
    Constant = 2,
    ConstantVariable = 3,
    MultiConstantMultiValue = 4,
    MultiConstantMultiValueAndVariable = 5,
    MultiConstantSameValue = 6,
    MultiVariable = 7,
    Over = 8,
    ImplicitConstant = 9  // from neighbours along the wires that end there
  };
  Type GetType() const { return _Type; }
  bool IsConstant() const;
  double GetValue() const;  // raises when there is no single one
  double GetLastValue() const { return _Value; }
  // Another input is met there. True when two constant values differ.
  bool Combine(const ZorhvoConstraint& iOther);
  void SetVariable() { _Type = MultiVariable; }
  void SetImplicit(double iValue) { _Type = ImplicitConstant, _Value = iValue; }
  void Report(ZorhvoAnomaly::Kind iKind, const ZorListPtrZorCell& iCells);  // once for each element
  void Dump(ZorQelOutput& ioOutput) const override;

 protected:
  // Constant with a value, variable without.
  ZorhvoConstraint(ZorhvoConstraintsComputerContext& ioContext, ZorhvoChainMaster& ioFamily, const double* iValue);
  ZorhvoConstraint(ZorhvoConstraintsComputerContext& ioContext, ZorhvoChainMaster& ioFamily, const ZorhvoConstraint& iSource);
  ZorhvoConstraintsComputerContext& _Context;

 private:
  Type _Type;
  double _Value;
  bool _IsReported = false;
};
