/*
 * Builds skins, reference curves and flat forms from Open CASCADE shapes, and carries bodies from
 * one such state to another. Prepare hands two states to a new operator, Map runs it, and MapPoint
 * wraps a single point in a body around that. The operator gets the address of Data, so a test
 * that assigns another Data changes the software level for what it runs afterwards.
 */
#pragma once

#include <BRepBuilderAPI_MakeEdge.hxx>
#include <BRepBuilderAPI_MakeFace.hxx>
#include <BRepBuilderAPI_MakeWire.hxx>
#include <Geom_Surface.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Wire.hxx>
#include <gp_Circ.hxx>
#include <gp_Pln.hxx>

#include "ZorTopUnFoldedAeroOperator.h"
#include "stream/ZorQelVersionLevel.h"
#include "support/JournalCheck.h"
#include "support/Operators.h"

// Skins of simple surfaces with their flat forms in the plane of x and y.
class UnFoldedAero : public Operators {
 protected:
  struct State {
    ZorBody *Skin, *Reference;
    ZorBody* Spine = nullptr;
    std::optional<ZorMathDirection> Side = {};
  };

  ZorBody* BodyOf(const TopoDS_Shape& iShape) const { return ZorCreateBodyFromShape(Factory, iShape); }
  ZorBody* Patch(const Handle(Geom_Surface) & iSurface, double iLowU, double iHighU, double iLowV, double iHighV) const {
    return BodyOf(BRepBuilderAPI_MakeFace(iSurface, iLowU, iHighU, iLowV, iHighV, 1e-7).Face());
  }
  ZorBody* Rectangle(double iLowX, double iHighX, double iLowY, double iHighY) const {
    return BodyOf(BRepBuilderAPI_MakeFace(gp_Pln(gp::XOY()), iLowX, iHighX, iLowY, iHighY).Face());
  }
  ZorBody* Arc(const gp_Ax2& iAxes, double iRadius, double iFrom, double iTo) const {
    return BodyOf(BRepBuilderAPI_MakeWire(BRepBuilderAPI_MakeEdge(gp_Circ(iAxes, iRadius), iFrom, iTo).Edge()).Wire());
  }

  std::unique_ptr<ZorTopUnFoldedAeroOperator> Prepare(const State& iFrom, const State& iTo, ZorBody* iBody) {
    std::unique_ptr<ZorTopUnFoldedAeroOperator> unfolding(ZorCreateTopUnFoldedAeroOperator(Factory, &Data));
    unfolding->SetSurfSupports(iFrom.Skin, iTo.Skin);
    unfolding->SetRefCurves(iFrom.Reference, iTo.Reference);
    // The start state alone decides whether spines are used, so a target state needs one whenever
    // the start has one.
    if (iFrom.Spine) unfolding->SetSpnCurves(iFrom.Spine, iTo.Spine);
    // Here the target's vector goes first, while the other setters take the start first.
    if (iFrom.Side && iTo.Side) unfolding->SetMAPVectors(*iTo.Side, *iFrom.Side);
    unfolding->SetBodyToTransform(iBody);
    return unfolding;
  }
  // The roles are fixed, folded to FD and flat to FP, whichever way a test maps later.
  static void SetStates(auto& ioData, const State& iFolded, const State& iFlat) {
    ioData.SetSur_FD(iFolded.Skin);
    ioData.SetSur_FP(iFlat.Skin);
    ioData.SetBTL_FD(iFolded.Reference);
    ioData.SetBTL_FP(iFlat.Reference);
  }
  ZorBody* Map(const State& iFrom, const State& iTo, ZorBody* iBody) {
    const auto unfolding = Prepare(iFrom, iTo, iBody);
    unfolding->Run();
    return unfolding->GetResult();
  }
  ZorMathPoint MapPoint(const State& iFrom, const State& iTo, const ZorMathPoint& iPoint) {
    return CellOf<ZorVertex>(Map(iFrom, iTo, MakeVertex(iPoint)))->GetMathPoint();
  }
  static double LengthOf(const ZorBody* iWire) {
    double length = 0;
    for (const ZorEdge* edge : iWire->GetCells<ZorEdge>()) length += edge->GetLength();
    return length;
  }
  // Points along all edges.
  static std::vector<ZorMathPoint> PointsOf(const ZorBody* iWire, int iCount = 50) {
    // With 50 steps an edge gives 51 points, both ends included, so a vertex shared by two edges
    // comes twice.
    std::vector<ZorMathPoint> points;
    for (const ZorEdge* edge : iWire->GetCells<ZorEdge>())
      for (int i = 0; i <= iCount; i++) {
        ZorCrvParam param;
        param.SetParam(static_cast<double>(i) / iCount, edge->GetLimits());
        points.push_back(edge->GetEdgeCurve()->Eval(param).Point);
      }
    return points;
  }

  // Members are initialized in the order of declaration: Journal needs Newest, and Data needs
  // both.
  const ZorHandle<ZorSoftwareConfiguration> Newest = ZorHandle<ZorSoftwareConfiguration>::Adopt(new ZorSoftwareConfiguration);
  const ZorHandle<ZorQelJournalList> Journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(Newest));
  ZorTopData Data{Newest, Journal};
};
