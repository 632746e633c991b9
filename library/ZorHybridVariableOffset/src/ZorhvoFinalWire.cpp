/*
 * Groups link edges that share a constraint, assembles each group into connected chains and
 * settles the offsets along each chain. In a classical run the ends of a final wire take their
 * values from the constraint, from link vertices or from points lying on the wire. Otherwise the
 * wire gets extrapolation lengths from the offsets of the two zones that meet along it. FindValues
 * relies on the ends that CreateFinalWires has already filled.
 */
#include "ZorhvoErrors.h"
#include "ZorhvoLinkCells.h"
#include "ZorhvoUtil.h"
#include "cut/ZorHybAssemble.h"
#include "search/ZorBodySearch.h"

ZorhvoLinkEdgeSubSet::ZorhvoLinkEdgeSubSet(ZorhvoConstraintsComputerContext& ioContext, ZorhvoLinkEdge& iFirst)
    : ZorhvoAlgoElt(ioContext, ioContext.SubSets), _Context(ioContext), _Edges{&iFirst} {
  if (!ioContext.IsClassical()) _SmoothZones = iFirst.GetSmoothZones();
}

// True means that the edge belongs here, even if it was already in the list; it is then not added
// twice. Without classical constraints the pair of zones decides.
bool ZorhvoLinkEdgeSubSet::TryAdd(ZorhvoLinkEdge& iEdge) {
  const bool isAlike = _Context.IsClassical() ? GetFinalConstraint().IsEqual(*iEdge.GetFinalConstraint(), _Context)
                                              : iEdge.GetSmoothZones() == _SmoothZones;
  if (isAlike && std::ranges::find(_Edges, &iEdge) == _Edges.end()) _Edges.push_back(&iEdge);
  return isAlike;
}

// One for each chain of edges.
void ZorhvoLinkEdgeSubSet::CreateFinalWires() {
  // Owns the bodies of one edge each, because the list given to the assembly holds bare pointers
  // that must stay valid until the results have been read.
  std::vector<ZorTemporary<ZorBody>> singles;
  ZorListPtrZorBody bodies;
  for (const ZorhvoLinkEdge* edge : _Edges) {
    singles.emplace_back(ZorhvoUtil::CreateBody(_Context, edge->GetEdge()));
    bodies.Append(singles.back().get());
  }
  ZorTopData data = _Context.MakeData();
  ZorHybAssemble assembly(_Context.GetFactory(), &data, bodies);
  assembly.SetTolerance(_Context.LengthTolerance);
  assembly.SetFreezeMode(0);
  try {
    assembly.Run();
  } catch (const ZorXHContext&) {
    ZorhvoTell("Edges Assemble Operator Error.");
    throw;
  }
  // Takes ownership of the assembled body when there were several inputs. With a single input the
  // result may be that input itself, which the vector above already owns, so taking it here could
  // free it twice.
  const ZorTemporary<ZorBody> all(bodies.Size() > 1 ? assembly.GetResult() : nullptr);
  for (int i = 1; i <= assembly.GetResult()->GetNumberOfDomains(); i++) {
    ZorTemporary<ZorBody> body(_Context.GetFactory()->CreateBody());
    body->AddDomain(assembly.GetResult()->GetDomain(i));
    std::vector<ZorhvoLinkEdge*> edges;
    // The first image is enough to place an edge in a chain. An edge without images joins none.
    for (ZorhvoLinkEdge* edge : _Edges)
      if (const ZorListPtrZorEdge images = assembly.GetImages(edge->GetEdge()); images.Size() > 0 && body->Contains(images[1]))
        edges.push_back(edge);
    // The constructor hands the wire to the family of final wires in the context, so it is not
    // deleted here. The body moves into it.
    auto* const wire = new ZorhvoFinalWire(_Context, *this, std::move(body));
    _FinalWires.push_back(wire);
    if (!_Context.IsClassical()) {
      for (const ZorhvoLinkEdge* edge : edges) wire->AddSharpContact(*edge, _SmoothZones);
      wire->CompleteExtrapolation();
    } else if (GetFinalConstraint().Kind == ZorhvoFinalConstraint::Variable) {
      wire->FindEnds(edges);
    } else {
      wire->SetConstant(GetFinalConstraint().Value);
    }
  }
}

void ZorhvoLinkEdgeSubSet::Dump(ZorQelOutput& ioOutput) const {
  ZorhvoAlgoElt::Dump(ioOutput);
  ioOutput << "  Nb LinkEdges    = " << _Edges.size() << "\n";
  for (const ZorhvoLinkEdge* edge : _Edges) ioOutput << "  _LinkEdgeList     = " << ZorhvoAlgoEltLabel{edge, 8} << "\n";
  for (const ZorhvoFinalWire* wire : _FinalWires) ioOutput << "  _FinalWiresList     = " << ZorhvoAlgoEltLabel{wire, 7} << "\n";
}

ZorhvoFinalWire::ZorhvoFinalWire(ZorhvoConstraintsComputerContext& ioContext, ZorhvoLinkEdgeSubSet& iSubSet,
                                 ZorTemporary<ZorBody> iBody)
    : ZorhvoAlgoElt(ioContext, ioContext.FinalWires), SubSet(iSubSet), _Context(ioContext), _Body(std::move(iBody)) {}

void ZorhvoFinalWire::SetConstant(double iValue) {
  _IsConstant = true;
  for (End& end : _Ends) end.Value = iValue;
}

// Matches both ends of the body with link vertices by distance and takes over the values these
// already have. An end whose vertex is neither constant nor multi-valued, or is only implicitly
// constant, stays empty until FindValues.
void ZorhvoFinalWire::FindEnds(const std::vector<ZorhvoLinkEdge*>& iEdges) {
  const std::array<ZorVertex*, 2> ends = ZorhvoUtil::GetEnds(_Body.get());
  for (const std::size_t i : {0, 1}) {
    for (const ZorhvoLinkEdge* edge : iEdges)
      for (ZorhvoLinkVertex* vertex : edge->Vertices)
        if (ZorhvoUtil::AreVerticesClose(vertex->GetVertex(), ends[i], _Context.LengthTolerance)) _Ends[i].Vertex = vertex;
    ZorhvoLinkVertex* const vertex = ZorhvoNeed(_Ends[i].Vertex);
    // Marks the points behind this vertex as used, so that FindValues does not search for them on
    // the wire and CheckUse does not report them as unused.
    for (ZorhvoInitVertexBody* init : vertex->InitVertices) init->UsedOn = ZorhvoInitVertexBody::Use::LinkVertex;
    // Several values at one vertex are reported as a tear, but the wire still goes on with the
    // last of them.
    if (vertex->GetType() == ZorhvoConstraint::MultiConstantMultiValue) {
      vertex->Report(ZorhvoAnomaly::Tearing, vertex->GetCell());
      _Ends[i].Value = vertex->GetLastValue();
    } else if (vertex->IsConstant() && vertex->GetType() != ZorhvoConstraint::ImplicitConstant) {
      _Ends[i].Value = vertex->GetValue();
    }
  }
}

// An end without an offset takes the nearest one on the wire, which then meets those of other wires at the same vertex.
void ZorhvoFinalWire::FindValues() {
  if (_IsConstant || !_Context.IsClassical()) return;
  struct Known {
    ZorMathPoint Place;
    double Value;
  };
  std::vector<Known> known;
  // Known ends go in before the points, and min_element returns the first of equal candidates, so
  // at equal distance an end wins over a point.
  for (const End& end : _Ends)
    if (end.Value) known.push_back({end.Vertex->GetVertex()->GetMathPoint(), *end.Value});
  for (ZorhvoInitVertexBody* init : _Context.InitVertexBodies.NewestFirst()) {
    if (init->UsedOn == ZorhvoInitVertexBody::Use::LinkVertex) continue;
    const ZorMathPoint& point = init->GetVertex()->GetMathPoint();
    const ZorBodyPlace place = ZorFindNearestOnBody(_Body.get(), point, _Context.LayDownTolerance);
    if (!place.Cell) continue;
    init->UsedOn = ZorhvoInitVertexBody::Use::FinalWire;
    known.push_back({point, init->GetValue()});
    const ZorListPtrZorEdge edges = _Body->GetCells<ZorEdge>();
    // The nearest place can be carried by something other than an edge, such as a vertex. The
    // first edge of the wire then gives the direction of the line.
    auto* const edge = dynamic_cast<ZorEdge*>(place.Carrier);
    _Lines.push_back(
        {init->MakeLine(edge ? edge : edges[1], SubSet.GetFinalConstraint().Wires[0]->GetOwner().GetBody()), init->GetValue()});
  }
  for (End& end : _Ends) {
    if (end.Value) continue;
    // With no value at either end and no point on the wire, there is nothing to spread, so the
    // wire is dropped. The loop goes on so that the other end is reported too.
    if (known.empty()) {
      IsAlive = false;
      if (_Context.RunType == ZorhvoRunType::Classical)
        end.Vertex->Report(ZorhvoAnomaly::NoValueOnVariableWire, end.Vertex->GetCell());
      continue;
    }
    const ZorMathPoint& here = end.Vertex->GetVertex()->GetMathPoint();
    // With 5 known at distance 2 and 8 at distance 7, the end gets 5. What one end receives is not
    // added to the known values, so it cannot influence the other end.
    const Known& nearest =
        *std::ranges::min_element(known, {}, [&](const Known& iKnown) { return iKnown.Place.DistanceTo(here); });
    end.Vertex->AddImplicitValue(nearest.Value, nearest.Place);
  }
}

// The wire keeps ownership of the body, so the returned description must not outlive it.
ZorhvoConstraintWire ZorhvoFinalWire::GetConstraintWire() const {
  return {_Body.get(), _Ends[0].Get(), _Ends[1].Get(), _IsConstant, _Lines};
}

// How far the offsets of both zones have to go on to reach each other, at the angle of the edge.
void ZorhvoFinalWire::AddSharpContact(const ZorhvoLinkEdge& iEdge, const std::array<int, 2>& iZones) {
  std::vector<double> first = iEdge.FindOffsetsOfZone(iZones[0]), second = iEdge.FindOffsetsOfZone(iZones[1]);
  // A zone without offsets borrows those of the other. If both have none, the loops below do
  // nothing.
  if (first.empty()) first = second;
  if (second.empty()) second = first;
  const double angle = iEdge.GetAngle(), sine = std::sin(angle), cosine = std::cos(angle);
  for (const double one : first)
    for (const double other : second) {
      // The largest need over all edges and pairs is kept. At a right angle, offsets 3 and 5 give
      // 5 and 3; at 60 degrees they give about 4.04 and 0.58.
      _Extrapolations[0] = std::max(_Extrapolations[0], (other - one * cosine) / sine);
      _Extrapolations[1] = std::max(_Extrapolations[1], (one - other * cosine) / sine);
    }
  const int convexity = angle < _Context.RelativeFactor ? 1 : -1;
  // Zero means not set yet, and 2 means that edges of both kinds occur. Once reached, 2 stays,
  // since it equals neither 1 nor -1.
  _Convexity = _Convexity == 0 || _Convexity == convexity ? convexity : 2;
}

// Adds half of the larger length to both sides: 4 and 2 become 6 and 4. It has to run once, after
// the last sharp contact, because a second call would add a margin again.
void ZorhvoFinalWire::CompleteExtrapolation() {
  const double margin = std::max(_Extrapolations[0], _Extrapolations[1]) / 2;
  for (double& extrapolation : _Extrapolations) {
    extrapolation += margin;
    if (_Context.Options.TestCompositeSharpEdge && _Context.HasLinearDeformation) extrapolation = std::max(extrapolation, 25.0);
  }
}

void ZorhvoFinalWire::Dump(ZorQelOutput& ioOutput) const {
  ZorhvoAlgoElt::Dump(ioOutput);
  ioOutput << "  _Status = " << (IsAlive ? "Alive" : "Dead") << "\n  _LinkEdgeSubSetFather = " << ZorhvoAlgoEltLabel{&SubSet, 8}
           << "\n";
  ZorhvoUtil::DumpTag(ioOutput, "  _FinalWireBody", _Body.get());
  if (!_Context.IsClassical())
    ioOutput << "  _ExtrapolValue[0] = " << _Extrapolations[0] << "\n  _ExtrapolValue[1] = " << _Extrapolations[1]
             << "\n  _ConvexityVsBaseSurface = " << _Convexity << "\n";
}
