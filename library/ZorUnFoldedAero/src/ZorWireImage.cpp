#include "ZorWireImage.h"

#include <algorithm>
#include <cmath>

#include "ZorReportWire.h"
#include "ZorUnFoldedAeroTools/ZorUnFoldedAeroQuinticPiece.h"
#include "ZorUnFoldedAeroTools/ZorUnFoldedAeroStatistics.h"
#include "build/ZorTopWire.h"
#include "curves/ZorQuinticInterpolation.h"
#include "project/ZorLayDownOperator.h"
#include "system/ZorError.h"

// Points of an edge to begin with, and how often all gaps are halved at most.
static constexpr int FirstPoints = 5, MostHalvings = 16;
// In resolutions: how well the curve keeps to the images, how near points come to each other, and how far ends may lie apart.
static constexpr double Precision = 0.1, NearestPoints = 25, WidestGap = 10;
// An image that is stretched more than that is torn.
static constexpr double MostStretched = 1000;

ZorWireImage::ZorWireImage(const ZorUnFoldedAeroWireMapping& iWire, const Map& iMap, bool iAddsPoints)
    : _Wire(iWire), _Resolution(iWire.GetWire()->GetFactory()->GetResolution()) {
  for (int i = 0; i < iWire.GetCurve().GetNumberOfCurves() && _IsWhole; i++)
    _IsWhole = MapEdge(i, iMap, iAddsPoints, _Edges.emplace_back());
  for (std::size_t i = 1; i < _Edges.size() && _IsWhole; i++)
    _IsWhole = _Edges[i].Samples.front().Image.DistanceTo(_Edges[i - 1].Samples.back().Image) <= WidestGap * _Resolution;
}

namespace {

struct Node {
  double At;  // from 0 to 1 along the edge
  ZorMathPoint Image;
  bool IsOpen = true;  // what comes after it is still to be tested
};

std::unique_ptr<ZorQuinticInterpolation> Interpolate(const std::vector<Node>& iNodes, double iLength) {
  ZorMathSetOfPointsND points(3, static_cast<int>(iNodes.size()));
  std::vector<double> params;
  for (const Node& node : iNodes) {
    points.AddPoint(node.Image);
    params.push_back(node.At * iLength);  // speeds near 1
  }
  return std::unique_ptr<ZorQuinticInterpolation>(
      ZorCreateCrvQuinticInterpolation(nullptr, &points, params.data(), nullptr, nullptr, nullptr, 0));
}

ZorMathPoint EvalMiddle(const ZorQuinticInterpolation& iCurve, std::size_t iNode) {
  const int node = static_cast<int>(iNode);
  return ZorUnFoldedAeroQuinticPiece(iCurve, node, node + 1).EvalPoint(0.5);
}

double GetLength(const std::vector<Node>& iNodes) {
  double length = 0;
  for (std::size_t i = 1; i < iNodes.size(); i++) length += iNodes[i].Image.DistanceTo(iNodes[i - 1].Image);
  return length;
}

bool IsStraight(const std::vector<Node>& iNodes, double iTolerance) {
  const ZorMathLine line(iNodes.front().Image, iNodes.back().Image - iNodes.front().Image);
  double last = -1;
  for (const Node& node : iNodes) {
    ZorMathPoint foot;
    const double at = line.Project(node.Image, foot);
    if (foot.DistanceTo(node.Image) > iTolerance || at <= last) return false;
    last = at;
  }
  return true;
}

bool TurnsBack(const std::vector<Node>& iNodes) {
  for (std::size_t i = 2; i < iNodes.size(); i++)
    if ((iNodes[i].Image - iNodes[i - 1].Image) * (iNodes[i - 1].Image - iNodes[i - 2].Image) < 0) return true;
  return false;
}

}  // namespace

bool ZorWireImage::MapEdge(int iCurve, const Map& iMap, bool iAddsPoints, Edge& oEdge) {
  const ZorLimitedCurve& piece = _Wire.GetCurve().GetPiece(iCurve);
  const double from = piece.GetFirstParam().GetValue(), to = piece.GetLastParam().GetValue();
  const auto paramAt = [&](double at) { return from + (to - from) * at; };
  const auto evalAt = [&](double at) { return piece.Curve->EvalPoint(paramAt(at)); };
  std::vector<Node> nodes;
  const auto add = [&](std::vector<Node>& ioNodes, double at) {
    const std::optional<ZorMathPoint> image = iMap(evalAt(at), {iCurve, piece.Curve->CreateParam(paramAt(at))});
    if (image) ioNodes.push_back({at, *image});
    return image.has_value();
  };
  const int first = iAddsPoints ? FirstPoints : 4 * FirstPoints;
  for (int i = 0; i < first; i++)
    if (!add(nodes, i / (first - 1.0))) return false;
  const double length = GetLength(nodes);
  const bool isShort = length <= NearestPoints * _Resolution;
  bool isOpen = iAddsPoints && !isShort;
  for (int halving = 0; isOpen && halving < MostHalvings; halving++) {
    const std::unique_ptr<ZorQuinticInterpolation> curve = Interpolate(nodes, length);
    std::vector<Node> finer;
    isOpen = false;
    for (std::size_t i = 0; i < nodes.size(); i++) {
      finer.push_back(nodes[i]);
      if (i + 1 == nodes.size() || !nodes[i].IsOpen) continue;
      finer.back().IsOpen = false;
      if (nodes[i].Image.DistanceTo(nodes[i + 1].Image) <= NearestPoints * _Resolution) continue;
      if (!add(finer, (nodes[i].At + nodes[i + 1].At) / 2)) return false;
      const bool isOff = EvalMiddle(*curve, i).DistanceTo(finer.back().Image) > Precision * _Resolution;
      finer.back().IsOpen = finer[finer.size() - 2].IsOpen = isOff;
      isOpen = isOpen || isOff;
    }
    nodes = std::move(finer);
  }

  for (std::size_t i = 1; i < nodes.size(); i++) {
    const double way = evalAt(nodes[i].At).DistanceTo(evalAt(nodes[i - 1].At));
    if (nodes[i].Image.DistanceTo(nodes[i - 1].Image) > MostStretched * way + NearestPoints * _Resolution) return false;
  }
  ZorUnFoldedAeroStatistics& statistics = ZorGetUnFoldedAeroStatistics();
  statistics.NbInitialPoints += first;
  statistics.NbQuinticPoints += static_cast<int>(nodes.size());
  for (const Node& node : nodes) oEdge.Samples.push_back({paramAt(node.At), node.Image});
  if (nodes.front().Image.DistanceTo(nodes.back().Image) <= _Resolution && isShort) return true;
  _IsTwisted = _IsTwisted || TurnsBack(nodes);
  ZorGeoFactory* const factory = _Wire.GetWire()->GetFactory();
  if (isShort || IsStraight(nodes, Precision * _Resolution)) {
    oEdge.Made.reset(factory->CreateLine(ZorTemporary(factory->CreatePoint(nodes.front().Image)).get(),
                                         ZorTemporary(factory->CreatePoint(nodes.back().Image)).get()));
  } else {
    const std::unique_ptr<ZorQuinticInterpolation> curve = Interpolate(nodes, length);
    oEdge.Made.reset(curve->CreateCurve(factory));
    for (std::size_t i = 1; i < nodes.size(); i++) {
      const ZorMathPoint middle = nodes[i - 1].Image + (nodes[i].Image - nodes[i - 1].Image) / 2;
      statistics.MaxGapPolyline = std::max(statistics.MaxGapPolyline, EvalMiddle(*curve, i - 1).DistanceTo(middle));
    }
  }
  oEdge.Curve = {oEdge.Made.get(), oEdge.Made->GetLimits(), 1};
  return true;
}

// An image that doesn't lie on the skin all along stays as it is.
ZorBody* ZorWireImage::CreateBody(ZorBody* iSkin, const ZorTopData& iTopData) const {
  ZorGeoFactory* const factory = _Wire.GetWire()->GetFactory();
  std::vector<ZorLimitedCurve> curves;
  std::vector<int> origins;
  for (std::size_t i = 0; i < _Edges.size(); i++) {
    if (!_Edges[i].Curve.Curve) continue;
    curves.push_back(_Edges[i].Curve);
    origins.push_back(static_cast<int>(i));
  }
  if (curves.empty()) return nullptr;
  ZorTopData silent = iTopData.GetSilentCopy();
  const std::unique_ptr<ZorTopWire> wire(ZorCreateTopWire(factory, &silent, curves));
  wire->SetTolerance(WidestGap * _Resolution);
  wire->SetFreezeMode(0);
  wire->Run();
  ZorTemporary<ZorBody> made(wire->GetResult());

  const auto journal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(iTopData.GetSoftwareConfiguration()));
  ZorReportWire(_Wire.GetWire(), static_cast<ZorWire*>(made->GetDomain(1)), origins, journal);
  const auto layingJournal = ZorHandle<ZorQelJournalList>::Adopt(new ZorQelJournalList(iTopData.GetSoftwareConfiguration()));
  ZorTopData layingData(iTopData.GetSoftwareConfiguration(), layingJournal);
  const std::unique_ptr<ZorLayDownOperator> laying(ZorCreateTopLayDown(factory, &layingData, made.get(), iSkin));
  laying->SetFreezeMode(0);
  try {
    laying->Run();
  } catch (const ZorXHContext&) {  // some of it has no curve on a face
  }
  if (made != laying->GetResult()) {
    ZorTemporary<ZorBody> laid(laying->GetResult());
    if (laying->GetDiagnostic() == ZorLayDownAll || laying->GetDiagnostic() == ZorLayDownMoved) {
      made = std::move(laid);
      layingJournal->Duplicate(journal, 0);
    }
  }
  journal->ForgetObjects(iSkin->GetCells());
  journal->Tass();
  if (iTopData.GetJournal()) journal->Duplicate(iTopData.GetJournal(), 0);
  return made.release();
}
