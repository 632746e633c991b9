#pragma once

#include <gtest/gtest.h>

#include "AutoBase/ZorAutoBaseAtomicOperation.h"
#include "AutoBase/ZorAutoBaseFrontier.h"
#include "AutoBase/ZorAutoBasePolyLine.h"
#include "AutoBase/ZorFaceAutoBaseAttr.h"
#include "engine/ZorEngineBridge.h"
#include "support/Solids.h"
#include "topology/ZorTopTools.h"

// Poly-points that know what a test tells them.
class PlainContext : public ZorAutoBaseFilletPointContext {
 public:
  bool ComputeTangentDirection(ZorAutoBasePolyPoint*, ZorMathVector& oDirection, int, bool) override {
    // The chord stands in for the tangent, so the direction follows from the positions of the
    // points alone, and the call always succeeds.
    ComputeChordDirection(oDirection);
    return true;
  }
  int GetSegmentationKey() override { return Key; }
  ZorAutoBasePolyLineSupport* GetCollidingSupport() const override { return Collided; }
  short GetSide() const override { return Side; }
  bool GetCollisionFlag() const override { return false; }
  bool IsMarked() const override { return Marked; }
  void Mark() override { Marked = true; }
  void ComputeSideDirection(ZorAutoBasePolyPoint*, ZorMathVector&) override {}
  bool IsCouplingCompatible(ZorAutoBasePolyPoint*, short&, bool) override { return false; }
  int GetConfrontationIndex(ZorAutoBasePolyPoint*) override { return Key; }

  int Key = 4;
  bool Marked = false;
  ZorAutoBasePolyLineSupport* Collided = nullptr;
  short Side = 0;
};
class PlainNode : public ZorAutoBaseFrontierNode {
 public:
  PlainNode(const ZorMathPoint& iPosition, const ZorMathVector& iNormal) : ZorAutoBaseFrontierNode(iPosition, iNormal) {}
  // Each call makes a fresh context, so points do not share keys or marks. MakePolyLine relies on
  // the type made here when it casts.
  std::unique_ptr<ZorAutoBasePolyPointContext> CreatePolyPointContext() const override {
    return std::make_unique<PlainContext>();
  }
};

// Shells under treatment, with all that a run gives them.
class Recognition : public testing::Test {
 protected:
  // The first shell of the body, without supports.
  std::unique_ptr<ZorAutoBaseAtomicOperation> MakeOperation(ZorBody* iBody) {
    // Lists count from 1: the shell is the one that holds the body's first face.
    ZorShell* const shell = ZorTopTools::GetShell(iBody, iBody->GetCells(2)[1]);
    ZorPersistentSkin* const skin = Cells.CreatePersistentSkinFromZorShell(shell, &Context);
    skin->CreateCellsFromZorBody(&Context);
    auto operation = std::make_unique<ZorAutoBaseAtomicOperation>(&Oracle);
    operation->SetBody(skin);
    return operation;
  }
  void AddSupport(ZorAutoBaseAtomicOperation& ioOperation, const ZorListPtrZorPersistentFace& iFaces) {
    ZorPersistentSkin* const skin = ioOperation.GetPersistentSkin();
    auto* const support = new ZorAutoBasePolyLineSupport(&Oracle, skin, skin->GetShell(&Context));
    // The operation receives the support as a bare pointer; nothing in this fixture deletes it.
    ioOperation.AddPolyLineSupport(support);
    support->SetFaces(iFaces);
    auto* const mark = new ZorFaceAutoBaseAttr(support);
    for (const ZorPersistentFace* const face : iFaces)
      ioOperation.GetAttributeManager().PutAttribute(face->GetFaceRepresentation(&Context, skin), mark);
    // One mark serves all the faces, so the reference held since its creation is given up only
    // after the last face has it.
    mark->Release();
  }
  // With a support for all faces that smooth edges join.
  std::unique_ptr<ZorAutoBaseAtomicOperation> Treat(ZorBody* iBody) {
    auto operation = MakeOperation(iBody);
    ZorListPtrZorPersistentShell regions;
    operation->GetPersistentSkin()->CreateSmoothSkins(&Context, regions);
    for (const ZorPersistentShell* const region : regions) AddSupport(*operation, region->GetPersistentFaces());
    return operation;
  }
  std::unique_ptr<ZorAutoBaseAtomicOperation> Treat(const TopoDS_Shape& iShape) {
    return Treat(ZorCreateBodyFromShape(Factory.get(), iShape));
  }

  // Nodes at these places, with normals along z.
  static ZorAutoBaseFrontier MakeFrontier(const std::vector<ZorMathPoint>& iPlaces, bool iIsClosed) {
    ZorAutoBaseFrontier frontier;
    frontier.IsClosed = iIsClosed;
    for (const ZorMathPoint& place : iPlaces)
      frontier.Nodes.push_back(std::make_unique<PlainNode>(place, ZorMathVector(0, 0, 2)));
    return frontier;
  }
  // With points at (1, 0, 0), (2, 0, 0) ... that have these keys.
  std::unique_ptr<ZorAutoBasePolyLine> MakePolyLine(const std::vector<int>& iKeys, bool iIsClosed,
                                                    ZorAutoBasePolyLineSupport* iSupport = nullptr) {
    std::vector<ZorMathPoint> places;
    for (std::size_t i = 1; i <= iKeys.size(); i++) places.emplace_back(static_cast<double>(i), 0, 0);
    ZorAutoBaseFrontier frontier = MakeFrontier(places, iIsClosed);
    frontier.Support = iSupport;
    auto polyLine = std::make_unique<ZorAutoBasePolyLine>(&Oracle, nullptr);
    polyLine->InitFromFrontier(&frontier, nullptr, false, nullptr);
    // Keys can be set only now, since the contexts do not exist before InitFromFrontier. The
    // poly-line may not have more points than there are keys, or the index would run past iKeys.
    for (int i = 1; i <= polyLine->GetNbPolyPoints(); i++)
      static_cast<PlainContext*>(polyLine->GetPolyPoint(i)->GetContext())->Key = iKeys[static_cast<std::size_t>(i) - 1];
    return polyLine;
  }

  // The order matters: members are constructed from top to bottom, and the oracle at the end takes
  // pointers to the context and the cell factory, which therefore also outlive it.
  TestFactory Factory = MakeFactory();
  ZorAutoBaseThreadContext Context{Factory.get()};
  ZorHandle<ZorSoftwareConfiguration> Configuration = ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration);
  ZorPersistentCellFactory Cells{Configuration};
  ZorTopOracle Oracle{Configuration, ZorGetTolerance(Factory.get()), &Context, &Cells};
};
