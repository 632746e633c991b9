#include "ZorhvoLinkCells.h"

#include "ZorhvoErrors.h"
#include "ZorhvoUtil.h"
#include "topology/ZorEdgeQueries.h"
#include "topology/ZorTopTools.h"

namespace {

constexpr double SmoothLinkAngle = 0.0087266463, SharpLinkAngle = 0.0261;

}  // namespace

ZorhvoLinkCell::ZorhvoLinkCell(ZorhvoConstraintsComputerContext& ioContext, ZorhvoChainMaster& ioFamily, ZorCell* iCell,
                               const ZorhvoConstraint& iConstraint)
    : ZorhvoConstraint(ioContext, ioFamily, iConstraint), _Cell(iCell) {
  ioContext.LinkCells.try_emplace(iCell, this);
}
ZorhvoLinkCell::~ZorhvoLinkCell() {
  if (const auto own = _Context.LinkCells.find(_Cell); own != _Context.LinkCells.end() && own->second == this)
    _Context.LinkCells.erase(own);
}

void ZorhvoLinkCell::Dump(ZorQelOutput& ioOutput) const {
  ZorhvoConstraint::Dump(ioOutput);
  ioOutput << "  _Status = " << (IsAlive ? "Alive" : "Dead") << "\n";
  ZorhvoUtil::DumpTag(ioOutput, "  _ResultCell", _Cell);
}

bool ZorhvoFinalConstraint::IsEqual(const ZorhvoFinalConstraint& iOther, const ZorhvoContext& iContext) const {
  if (Kind != iOther.Kind) return false;
  if (Kind == Variable) return Wires == iOther.Wires || (Wires[0] == iOther.Wires[1] && Wires[1] == iOther.Wires[0]);
  const double largest = std::max(std::abs(Value), std::abs(iOther.Value));
  return std::abs(Value - iOther.Value) <= largest * iContext.RelativeFactor + iContext.ValueTolerance;
}

void ZorhvoLinkEdge::AddBorderEdge(ZorhvoBorderEdge& ioEdge) {
  if (std::ranges::find(BorderEdges, &ioEdge) == BorderEdges.end()) BorderEdges.push_back(&ioEdge);
  ioEdge.LinkEdges.push_back(this);
}

void ZorhvoLinkEdge::AddVertex(ZorhvoLinkVertex& ioVertex) {
  if (std::ranges::find(Vertices, &ioVertex) == Vertices.end()) Vertices.push_back(&ioVertex);
  if (std::ranges::find(ioVertex.Edges, this) == ioVertex.Edges.end()) ioVertex.Edges.push_back(this);
}

ZorhvoLinkVertex* ZorhvoLinkEdge::GetOtherVertex(const ZorhvoLinkVertex* iVertex) const {
  return Vertices.front() == iVertex ? Vertices.back() : Vertices.front();
}

void ZorhvoLinkEdge::ComputeSharpness(const ZorBody* iBody, short iOrientation) {
  ZorListPtrZorFace faces;
  ZorTopTools::GetBnddFacesOnShell(GetEdge(), nullptr, iBody, faces);
  if (faces.Size() > 2) {
    ZorhvoTell("Non manifold configuration. The areas are overlapping.");
    ZorQelOutput::GetOut() << "HybridVariableOffset Error -- _ResultEdge = tag" << GetEdge()->GetPersistentTag()
                           << " iAssembleBody = tag" << iBody->GetPersistentTag() << "\n";
  }
  _Sharpness = Sharpness::Border;
  if (faces.Size() < 2) return;
  ZorTopData data = _Context.MakeData();
  ZorTopSharpness sharpness;
  GetEdge()->GetSharpness(&data, faces[1], faces[2], sharpness, nullptr, ZorTopTools::GetShell(iBody, faces[1]), SmoothLinkAngle);
  _Sharpness = Sharpness::Smooth;
  if (sharpness.Kind == 2) return;
  const auto angleAt = [&](double iRatio) {
    ZorCrvParam param;
    param.SetParam(iRatio, GetEdge()->GetLimits());
    return EvalLocalAngle(GetEdge(), faces[1], faces[2], param);
  };
  const auto isSharpAt = [&](double iRatio) { return std::min(angleAt(iRatio), ZorPI - angleAt(iRatio)) >= SharpLinkAngle; };
  _Sharpness = isSharpAt(0) == isSharpAt(1) ? Sharpness::Sharp : Sharpness::Fading;
  const double largest = std::max({angleAt(0), angleAt(0.25), angleAt(0.5), angleAt(0.75), angleAt(1)});
  _Angle = sharpness.Convexity * iOrientation == -1 ? largest : -largest;
}

void ZorhvoLinkEdge::ComputeFinalConstraint(ZorhvoLinkEdge* iSupport) {
  switch (GetType()) {
    case ConstantVariable:
      if (!IsSharp())
        _FinalConstraint = {ZorhvoFinalConstraint::Constant, GetValue()};
      else if (_Context.Options.DevR18TrimExtrapol)
        _FinalConstraint = {ZorhvoFinalConstraint::ConstantOnSharpEdge, GetValue()};
      else
        IsAlive = false;
      break;
    case MultiVariable:
      _FinalConstraint = {ZorhvoFinalConstraint::Variable, 0, {&BorderEdges.front()->Wire, &BorderEdges.back()->Wire}};
      break;
    case MultiConstantMultiValue:
    case MultiConstantMultiValueAndVariable:
      if (std::ranges::any_of(BorderEdges,
                              [](const ZorhvoBorderEdge* iEdge) { return iEdge->Wire.GetOwner().GetType() == Variable; })) {
        Report(ZorhvoAnomaly::Tearing, GetCell());
        IsAlive = false;
      }
      break;
    default:
      IsAlive = false;
  }
  if (!iSupport || !iSupport->IsAlive || !iSupport->_FinalConstraint || !_FinalConstraint || !IsAlive) return;
  const bool isVariable = _FinalConstraint->Kind == ZorhvoFinalConstraint::Variable,
             isOnVariable = iSupport->_FinalConstraint->Kind == ZorhvoFinalConstraint::Variable;
  if (isOnVariable && _FinalConstraint->Kind == ZorhvoFinalConstraint::Constant) {
    iSupport->IsAlive = false;
  } else if (isVariable && iSupport->_FinalConstraint->Kind == ZorhvoFinalConstraint::Constant) {
    IsAlive = false;
  } else if (!_FinalConstraint->IsEqual(*iSupport->_FinalConstraint, _Context)) {
    Report(ZorhvoAnomaly::Tearing, GetCell());
    IsAlive = false;
  }
}

void ZorhvoLinkEdge::FilterForSmoothContact() { IsAlive = IsAlive && GetType() == ConstantVariable && !IsSharp(); }

void ZorhvoLinkEdge::FilterForSharpContact() {
  IsAlive =
      IsAlive && IsSharp() && BorderEdges.size() == 2 && GetSmoothZones()[0] != 0 && GetSmoothZones()[0] != GetSmoothZones()[1];
}

std::array<int, 2> ZorhvoLinkEdge::GetSmoothZones() const {
  const int first = BorderEdges.front()->Wire.GetOwner().SmoothZoneNumber;
  const int second = BorderEdges.back()->Wire.GetOwner().SmoothZoneNumber;
  return {std::min(first, second), std::max(first, second)};
}

bool ZorhvoLinkEdge::IsInZone(int iZone) const {
  return std::ranges::any_of(BorderEdges,
                             [&](const ZorhvoBorderEdge* iEdge) { return iEdge->Wire.GetOwner().SmoothZoneNumber == iZone; });
}

// A variable skin has there what its border has on both sides of the edge: the way leads along it to the first place with a
// value.
std::vector<double> ZorhvoLinkEdge::FindOffsetsOfZone(int iZone) const {
  std::vector<double> offsets;
  for (const ZorhvoBorderEdge* border : BorderEdges) {
    const ZorhvoInitShellBody& owner = border->Wire.GetOwner();
    if (!owner.IsConstant()) continue;
    if (owner.SmoothZoneNumber == iZone) return {owner.GetValue()};
    offsets.push_back(owner.GetValue());  // a skin that varies takes the offset of its neighbour, unless it has its own
  }
  for (const ZorhvoLinkVertex* vertex : Vertices) {
    const std::size_t before = offsets.size();
    for (std::vector<const ZorhvoLinkEdge*> way{this}; offsets.size() == before && vertex;) {
      if (!vertex->InitVertices.empty()) offsets.push_back(vertex->InitVertices.front()->GetValue());
      const ZorhvoLinkEdge* next = nullptr;
      for (const ZorhvoLinkEdge* other : vertex->Edges) {
        if (std::ranges::find(way, other) != way.end() || !other->IsInZone(iZone)) continue;
        next = other;
        if (other->IsConstant() && !other->IsSharp() && offsets.size() == before) offsets.push_back(other->GetValue());
      }
      vertex = next ? next->GetOtherVertex(vertex) : nullptr;
      way.push_back(next);
    }
  }
  return offsets;
}

void ZorhvoLinkEdge::Dump(ZorQelOutput& ioOutput) const {
  static constexpr const char* names[] = {"NotComputedLinkEdge", "BorderLinkEdge", "SmoothLinkEdge", "FadingLinkEdge",
                                          "SharpLinkEdge"};
  ZorhvoLinkCell::Dump(ioOutput);
  ioOutput << "  _SharpnessType = " << names[static_cast<int>(_Sharpness)] << "\n  _MaxAngleBetweenNormals = " << _Angle
           << " radian = " << _Angle * 180 / ZorPI << " degree\n";
}

void ZorhvoLinkVertex::AddImplicitValue(double iValue, const ZorMathPoint& iFrom) {
  if (!_Context.Options.StabilzeImpliceVertexValue) return SetImplicit(iValue);
  const auto isThere = [&](const Source& iSource) { return iSource.Place.DistanceTo(iFrom) < _Context.LengthTolerance; };
  auto own = std::ranges::find_if(_Sources, isThere);
  if (own == _Sources.end()) own = _Sources.insert(own, {iFrom, iValue});
  own->Value = iValue;
  const ZorMathPoint& here = GetVertex()->GetMathPoint();
  const ZorMathVector way = iFrom - here;
  const bool isAtSource = way.Norm() < 10 * _Context.LengthTolerance;
  if (isAtSource) _LeastCosine = -1;
  if (_Sources.size() == 1 || isAtSource) {
    SetImplicit(iValue);
    _IsAtSource = _Sources.size() > 1;
  }
  for (const Source& other : _Sources) {  // the most opposite one counts
    if (&other == &*own) continue;
    const double cosine = std::cos(way.GetAngleTo(other.Place - here));
    if (cosine > _LeastCosine) continue;
    _LeastCosine = cosine;
    const ZorMathVector between = other.Place - iFrom;
    const double ratio = (here - iFrom) * between / between.SquareNorm();
    SetImplicit(ratio * other.Value + (1 - ratio) * iValue);
  }
}

void ZorhvoLinkVertex::CheckImplicitValue(bool iHasFreeBorders, const ZorBody* iJoinedBody) {
  if (_Sources.size() >= 2) {
    if (_LeastCosine > -std::cos(_Context.AngularTolerance))
      Report(ZorhvoAnomaly::NoValueOnVariableWire, GetCell());
    else if (!_IsAtSource)
      Report(ZorhvoAnomaly::ImplicitVertex, GetCell());
  } else if (!iHasFreeBorders && _Sources.empty() && InitVertices.empty() && GetType() == MultiVariable &&
             ZorhvoUtil::IsTangentContinuousVertex(GetVertex(), iJoinedBody)) {
    Report(ZorhvoAnomaly::ImplicitVertex, GetCell());
  }
}

void ZorhvoLinkVertex::Dump(ZorQelOutput& ioOutput) const {
  ZorhvoLinkCell::Dump(ioOutput);
  ioOutput << "  Nb NeighbourLinkEdge = " << Edges.size() << "\n";
  for (const ZorhvoLinkEdge* edge : Edges) ioOutput << "  _NeighbourLinkEdgeList = " << ZorhvoAlgoEltLabel{edge, 8} << "\n";
}
