#pragma once

#include <optional>

#include "ZorBrindleExport.h"
#include "ZorhvoInitBodies.h"
#include "topology/ZorTopOperator.h"

// Skins on one base surface, with what is known of their offsets.
struct ZorhvoComputerInput {
  struct Shell {
    ZorHandle<ZorBody> Body;
    short Orientation;            // against the base surface
    std::optional<double> Value;  // of a constant one
    int SmoothZone = 0;
  };
  struct Wire {
    ZorHandle<ZorBody> Body;
    std::optional<double> Value;
  };
  struct Vertex {
    ZorHandle<ZorBody> Body;
    double Value;
    bool IsWireEnd = false;  // nobody has given it as such: no warnings
  };
  ZorHandle<ZorBody> BaseSurface;
  std::vector<Shell> Shells;
  std::vector<Wire> Wires;
  std::vector<Vertex> Vertices;
  ZorhvoRunType RunType = ZorhvoRunType::Classical;
  bool HasLinearDeformation = false, HasNoFreeBorder = false;
  double LayDownTolerance = 0;
};

// A wire along which a smooth zone meets another one, and how far the zone has to go on beyond it.
struct ZorhvoZoneWire {
  ZorHandle<ZorBody> Body;
  double Extrapolation;
  int Convexity;  // 1 a valley seen from the base surface's normals, -1 a ridge, 2 both
  int Neighbour;  // number of the other zone
};

// Finds what bounds the skins of an offset: joins them, lays wires and vertices on their borders, and follows the constraints
// from one to the next. The run type tells how far it goes, and so what may be asked afterwards.
class ZorhvoConstraintsComputerOpe : public ZorTopOperator {
 public:
  ZorhvoConstraintsComputerOpe(ZorGeoFactory* iFactory, ZorTopData* iTopData, ZorhvoComputerInput iInput);
  ~ZorhvoConstraintsComputerOpe() override;

  const ZorString& GetOperatorId() const override;
  ZorExtQelReplay* IsRecordable(short& oFirst, short& oSecond) override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void WriteInput(ZorQelStream& ioStream) override;
  void Dump(ZorQelOutput& ioOutput) override;
  int RunOperator() override;  // 1

  ZorTemporary<ZorBody> TakeJoinedBody() { return std::move(_JoinedBody); }
  ZorListPtrZorFace GetSmoothContactFaces() const;                            // faces of constant skins, as in the joined body
  ZorListPtrZorFace GetShellSmoothContactFaces(const ZorBody* iShell) const;  // of the skin itself
  bool AreShellsInContact(const ZorBody* iFirst, const ZorBody* iSecond, bool iOnlySmooth) const;
  bool HasVariableNeighbour(const ZorBody* iShell) const;
  bool HasMixedContact(const ZorBody* iShell) const;  // with a variable skin: smooth here, sharp there
  ZorListPtrZorCell GetSteps() const;                 // edges where constant skins with different values go on smoothly
  const std::vector<ZorhvoConstraintWire>& GetConstraintWires(const ZorBody* iShell) const;
  std::vector<ZorhvoZoneWire> GetSmoothZoneWires(int iZone) const;

 private:
  void CreateInitBodies();
  void AssembleShells();
  void ComputeLinkEdges();
  void FindZoneWires();
  void Compute();
  const ZorhvoInitShellBody& FindShell(const ZorBody* iShell) const;

  ZorhvoComputerInput _Input;
  std::unique_ptr<ZorhvoConstraintsComputerContext> _Context;
  ZorTemporary<ZorBody> _JoinedBody;
  ZorHandle<ZorQelJournalList> _Journal;  // of the assembly
};

extern "C" ZorBrindleAPI ZorTopOperator* ZorLoadHVOConstraintsComputer(ZorQelStream& ioStream);
