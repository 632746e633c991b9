/*
 * Provides the fixture that the operator tests build on: a fresh factory for each test, short ways
 * to make input bodies in it, and means to look at results, errors and the journal. The bodies are
 * bare pointers owned by the factory, which is closed when the fixture is destroyed, so no test
 * deletes them. Operators run with Data report nothing, while those run with Reported write to the
 * journal that Items() reads back.
 */
#pragma once

#include <gtest/gtest.h>

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <gp_Elips.hxx>

#include <memory>
#include <string>
#include <vector>

#include "TopologyTools/ZorTopBasicTools.h"
#include "ZorTopLineOperator.h"
#include "ZorTopPointOperator.h"
#include "engine/ZorEngineBridge.h"
#include "topology/ZorQelJournal.h"
#include "topology/ZorTopBuilder.h"

// A NaN distance fails too, as it compares false with any tolerance.
inline void ExpectNear(const ZorMathPoint& iActual, const ZorMathPoint& iExpected, double iTolerance = 1e-9) {
  EXPECT_LE(iActual.DistanceTo(iExpected), iTolerance) << "(" << iActual.X << ", " << iActual.Y << ", " << iActual.Z << ") not ("
                                                       << iExpected.X << ", " << iExpected.Y << ", " << iExpected.Z << ")";
}
inline void ExpectNear(const ZorMathVector& iActual, const ZorMathVector& iExpected, double iTolerance = 1e-9) {
  // Both vectors are attached to the same point, so the distance between their ends is the length
  // of their difference.
  ExpectNear(ZorMathPoint() + iActual, ZorMathPoint() + iExpected, iTolerance);
}

// A factory of its own for each test, and a journal.
class BasicTopology : public testing::Test {
 protected:
  // Runs after the locals of the test are gone, so operators held there are deleted while the
  // factory is still open.
  ~BasicTopology() override { ZorCloseQelContainer(Factory); }

  ZorTopData DataOfLevel(int iLevel) const {
    return ZorTopData(ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration(iLevel)));
  }

  // The key of the error that it raises, with the parameter when there is one, or nothing.
  template <class Action>
  static std::string ErrorOf(const Action& iAction) {
    // Other exception types pass through to the test framework, and an empty string means that
    // nothing was raised. A key with its parameter reads like "TopOpInInvalidDimension 1".
    try {
      iAction();
    } catch (ZorXHContext& caught) {
      const std::string& parameter = caught.Get()->GetParameter(1);
      return caught.Get()->GetMsgId() + (parameter.empty() ? "" : " " + parameter);
    }
    return "";
  }

  ZorBody* Point(double iX, double iY, double iZ) { return ZorCreateTopPointXYZ(Factory, &Data, iX, iY, iZ); }
  ZorBody* Point(const ZorMathPoint& iPoint) { return Point(iPoint.X, iPoint.Y, iPoint.Z); }
  // A new body around these cells.
  ZorBody* BodyOf(const ZorListPtrZorCell& iCells, const std::vector<short>& iOrientations = {}) {
    // The orientations go over as a bare pointer without their count, so a caller who gives them
    // must give one for each cell.
    return ZorTopBuilder(Factory).CreateBody(iCells, iOrientations.empty() ? nullptr : iOrientations.data());
  }
  ZorBody* Polyline(const std::vector<ZorMathPoint>& iPoints) {
    ZorListPtrZorCell edges;
    ZorTopBuilder builder(Factory);
    // Needs at least one point. Each further point adds one edge, and neighbouring points must
    // differ, or the line between them has no direction.
    ZorVertex* from = builder.CreateVertex(iPoints[0]);
    for (std::size_t i = 1; i < iPoints.size(); i++) {
      ZorLine* const line = Factory->CreateLine(ZorMathLine(iPoints[i - 1], iPoints[i] - iPoints[i - 1]));
      ZorEdgeCurve* const curve = ZorGeoFactoryProtected::GetFactoryProtectedInterface(Factory)->CreateSimCurve(line);
      ZorVertex* const to = builder.CreateVertex(iPoints[i]);
      // The line starts at the previous point and its parameter is a length: from (0, 0, 0) to (0,
      // 0, 9) the edge runs from 0 to 9.
      edges.Append(builder.CreateEdge(curve, 1, from, curve->CreateParam(0), to,
                                      curve->CreateParam(iPoints[i - 1].DistanceTo(iPoints[i]))));
      // Passing the vertex on makes neighbouring edges share it, which joins them into one wire.
      from = to;
    }
    return BodyOf(edges);
  }
  // Around the origin, its long axis along x: one closed edge.
  ZorBody* Ellipse(double iLong, double iShort) {
    // The long radius must not be less than the short one. Equal radii are allowed and give a
    // circle.
    const gp_Elips ellipse(gp_Ax2(gp::Origin(), gp::DZ(), gp::DX()), iLong, iShort);
    return ZorCreateBodyFromShape(Factory, BRepBuilderAPI_MakeEdge(ellipse).Shape());
  }
  // The outer shell of a solid, with its normals into the matter.
  ZorBody* SkinOf(const TopoDS_Shape& iSolid) {
    const ZorBody* const solid = ZorCreateBodyFromShape(Factory, iSolid);
    ZorBody* const skin = Factory->CreateBody();
    // These lists count from 1, so this is the first domain of the first volume.
    skin->AddDomain(solid->GetCells<ZorVolume>()[1]->GetOwnDomains()[1]);
    return skin;
  }

  // The edges or faces whose vertices all lie at that height.
  template <class T>
  static ZorListPtr<T> CellsAtHeight(const ZorBody* iBody, double iHeight) {
    ZorListPtr<T> found;
    for (T* cell : iBody->GetCells<T>()) {
      // Starts as true, so a cell without vertices would count as level at any height.
      bool isLevel = true;
      for (const ZorCell* vertex : cell->GetBoundary(0))
        isLevel = isLevel && std::abs(static_cast<const ZorVertex*>(vertex)->GetMathPoint().Z - iHeight) < 1e-6;
      if (isLevel) found.Append(cell);
    }
    return found;
  }

  // The items of the journal, each with its first object on either side.
  struct Item {
    ZorQelJournal::Type Type;
    // Null when the item has no object on that side.
    const ZorGeometry *First, *Last;
    int Info = 0;
    friend bool operator==(const Item&, const Item&) = default;
  };
  std::vector<Item> Items() const {
    std::vector<Item> items;
    // Next(nullptr) gives the first entry, and a null entry ends the journal.
    for (ZorQelJournal* entry = Journal->Next(nullptr); entry; entry = Journal->Next(entry)) {
      const ZorQelJournalItem& item = *entry->CastToReportItem();
      items.push_back({item.GetType(), item.GetFirstObjs().GetOrNull(1), item.GetLastObjs().GetOrNull(1),
                       item.GetAssociatedInfo() ? item.GetAssociatedInfo()->GetNumber() : 0});
    }
    return items;
  }

  ZorGeoFactory* const Factory = ZorCreateQelContainer();
  // The order of these members matters: Journal is built from Newest, and Reported from both.
  const ZorHandle<ZorSoftwareConfiguration> Newest = ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration);
  const ZorHandle<ZorQelJournalList> Journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Newest));
  ZorTopData Data{Newest};
  ZorTopData Reported{Newest, Journal};
};
