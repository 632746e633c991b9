/*
 * Turns the skins, wires and points that carry offsets into constraints on the link edges and link
 * vertices of the joined body. Skins are divided into shells, whose border wires produce the final
 * wires and then the constraint wires. Wires and points are laid down on the joined body and
 * combined with the link cells found there, or make new ones where an edge is only partly covered.
 * Points remember how they were used, so their check makes sense only after the final wires have
 * looked for values.
 */
#include "ZorhvoInitBodies.h"

#include "ZorhvoErrors.h"
#include "ZorhvoLinkCells.h"
#include "ZorhvoUtil.h"
#include "build/ZorTopBoundary.h"
#include "cut/ZorHybAssemble.h"
#include "project/ZorLayDownOperator.h"
#include "topology/ZorTopTools.h"

void ZorhvoInitBody::Dump(ZorQelOutput& ioOutput) const {
  ZorhvoConstraint::Dump(ioOutput);
  ZorhvoUtil::DumpTag(ioOutput, " _InitBody", _Body);
}

ZorhvoInitShellBody::ZorhvoInitShellBody(ZorhvoConstraintsComputerContext& ioContext, ZorBody* iSkin, const double* iValue,
                                         short iOrientation)
    : ZorhvoInitBody(ioContext, ioContext.InitShellBodies, iSkin, iValue), Orientation(iOrientation) {
  // Domains of other dimensions bound no surface, so they get no shell and no border wires.
  for (int i = 1; i <= iSkin->GetNumberOfDomains(); i++)
    if (iSkin->GetDomain(i)->GetDimension() == 2) _Shells.push_back({iSkin->GetDomain(i), {}});
}

void ZorhvoInitShellBody::CreateBorderWires() {
  ZorTopData data = _Context.MakeData();
  for (Shell& shell : _Shells) {
    // The search for bounding wires takes a body, so each domain is wrapped alone; the wires found
    // then belong to that shell only.
    const ZorTemporary<ZorBody> holder(_Context.GetFactory()->CreateBody());
    holder->AddDomain(shell.Domain);
    const ZorTemporary<ZorBody> wires(ZorGetBoundingWires(_Context.GetFactory(), &data, holder.get()));
    // The result may be null, and the shell then simply has no border wires.
    for (int i = 1; wires && i <= wires->GetNumberOfDomains(); i++)
      shell.BorderWires.push_back(new ZorhvoBorderWire(_Context, *this, wires->GetDomain(i)));
  }
}

void ZorhvoInitShellBody::CreateFinalWires() {
  for (const Shell& shell : _Shells)
    for (ZorhvoBorderWire* wire : shell.BorderWires) wire->CreateFinalWires();
}

// Each wire is checked before it is transferred. The count starts again for each shell, so a shell
// without constraint wires is reported even when another shell of the same skin has some.
void ZorhvoInitShellBody::ComputeConstraintWires(bool iMustHaveSome) {
  for (const Shell& shell : _Shells) {
    int wires = 0;
    for (ZorhvoBorderWire* wire : shell.BorderWires) {
      wire->CheckFinalWires();
      wires += wire->TransferFinalWires();
    }
    if (wires == 0 && iMustHaveSome)
      new ZorhvoAnomaly(_Context, ZorhvoAnomaly::NoConstraintOnVariableShell, shell.Domain->GetCells(2));
  }
}

void ZorhvoInitShellBody::CollectFacesWithAliveLinkEdges(ZorListPtrZorFace& oFaces) const {
  for (const Shell& shell : _Shells)
    for (const ZorhvoBorderWire* wire : shell.BorderWires) wire->CollectFacesWithAliveLinkEdges(oFaces);
}

// Two skins can meet along several edges. The contact counts as smooth only while each one added
// is smooth: after a sharp one, further smooth ones do not change it back.
void ZorhvoInitShellBody::AddNeighbour(const ZorhvoInitShellBody& iOther, bool iIsSmooth) {
  const auto known = std::ranges::find(_Neighbours, &iOther, &Neighbour::Body);
  if (known == _Neighbours.end())
    _Neighbours.push_back({&iOther, iIsSmooth});
  else
    known->IsSmooth = known->IsSmooth && iIsSmooth;
}
// With iOnlySmooth a sharp contact does not count, though the skins do touch.
bool ZorhvoInitShellBody::IsNeighbour(const ZorhvoInitShellBody& iOther, bool iOnlySmooth) const {
  const auto known = std::ranges::find(_Neighbours, &iOther, &Neighbour::Body);
  return known != _Neighbours.end() && (known->IsSmooth || !iOnlySmooth);
}
bool ZorhvoInitShellBody::HasVariableNeighbour() const {
  return std::ranges::any_of(_Neighbours, [](const Neighbour& iOther) { return iOther.Body->GetType() == Variable; });
}

void ZorhvoInitShellBody::Dump(ZorQelOutput& ioOutput) const {
  ZorhvoInitBody::Dump(ioOutput);
  ioOutput << "  _Orientation = " << Orientation << "\n";
  for (std::size_t i = 0; i < _Neighbours.size(); i++)
    ioOutput << "  _NeighbourInitBodyList[" << i + 1 << "] = " << ZorhvoAlgoEltLabel{_Neighbours[i].Body, 8} << "\n";
  for (const ZorhvoConstraintWire& wire : ConstraintWires) {
    ZorhvoUtil::DumpTag(ioOutput, wire.IsConstant ? "  CstWire" : "  VarWire", wire.Body);
    ioOutput << "  OffsetLawStart = " << wire.First << "  OffsetLawEnd = " << wire.Last << "\n";
  }
}

ZorhvoInitWireBody::ZorhvoInitWireBody(ZorhvoConstraintsComputerContext& ioContext, ZorBody* iWire, const double* iValue)
    : ZorhvoInitBody(ioContext, ioContext.InitWireBodies, iWire, iValue) {
  // One connected piece of edges is required; several pieces, or a piece of another dimension, are
  // refused at construction.
  if (iWire->GetNumberOfDomains() != 1 || iWire->GetDomain(1)->GetDimension() != 1)
    ZorhvoRaiseInvalidInput("a wire must be one piece");
}

void ZorhvoInitWireBody::LayDownOnBase(ZorBody* iJoinedBody) {
  ZorTopData data = _Context.MakeData();
  ZorLayDownOperator laying(_Context.GetFactory(), &data, _Body, iJoinedBody);
  laying.SetTolerance(_Context.LayDownTolerance);
  laying.SetFreezeMode(0);
  laying.Run();
  ZorBody* const laid = laying.GetResult();
  // The operator may return the input itself, which stays with its owner. Only a new body is taken
  // over.
  if (laid && laid != _Body) _LayDownBody.reset(laid);
  ZorhvoUtil::NameBody(_Context, _LayDownBody.get(), "LayDown", GetNumber());
  bool isOnBorder = laying.GetDiagnostic() != ZorLayDownNothing && laying.GetDiagnostic() != ZorLayDownPart;
  // Each laid edge has to find a border. After the first failure the remaining edges are not
  // linked any more, but links already made stay.
  if (isOnBorder)
    for (ZorEdge* edge : laid->GetCells<ZorEdge>()) isOnBorder = isOnBorder && LinkToBorder(edge, iJoinedBody);
  if (!isOnBorder) Report(ZorhvoAnomaly::NotLieOnBoundary, _Body->GetCells(1));
}

// False when it lies on no border of a skin.
bool ZorhvoInitWireBody::LinkToBorder(ZorEdge* iLaid, ZorBody* iJoinedBody) {
  bool isLinked = false;
  for (ZorCell* cell : ZorhvoUtil::GetSupports(iLaid, iJoinedBody)) {
    // Supports without a link edge are passed over; if none has one, the wire is reported as not
    // lying on a boundary.
    auto* const support = ZorhvoFindLinkCell<ZorhvoLinkEdge>(_Context, cell);
    if (!support) continue;
    isLinked = true;
    bool areEnds[2] = {false, false};
    // Both ends are looked up before it is known whether the edge is fully covered, so the
    // constraint of this wire reaches the end vertices in either case.
    ZorhvoLinkVertex* const ends[] = {FindEnd(iLaid->GetStartVertex(), iJoinedBody, *support, areEnds[0]),
                                      FindEnd(iLaid->GetEndVertex(), iJoinedBody, *support, areEnds[1])};
    if (areEnds[0] && areEnds[1]) {  // it covers the border edge
      support->IsAlive = true;
      support->Combine(*this);
      support->ComputeFinalConstraint();
      continue;
    }
    // The wire covers only a piece: on a border from 0 to 10, a laid edge from 3 to 7 gets its own
    // link edge. It inherits the border edges of the support and combines both constraints.
    auto* const part = new ZorhvoLinkEdge(_Context, iLaid, *this);
    for (ZorhvoBorderEdge* border : support->BorderEdges) part->AddBorderEdge(*border);
    part->Combine(*support);
    part->ComputeFinalConstraint(support);
    for (ZorhvoLinkVertex* end : ends) {
      part->AddVertex(*end);
      end->IsAlive = true;
    }
  }
  return isLinked;
}

// Looks first for a link vertex among the supports, then for a close one by distance, and makes a
// new one only when both fail. The flag is written only in the first search, so the caller must
// preset it to false; a vertex found by distance never counts as an end of the support.
ZorhvoLinkVertex* ZorhvoInitWireBody::FindEnd(ZorVertex* iVertex, ZorBody* iJoinedBody, const ZorhvoLinkEdge& iSupport,
                                              bool& oIsEndOfSupport) {
  ZorhvoLinkVertex* end = nullptr;
  for (ZorCell* cell : ZorhvoUtil::GetSupports(iVertex, iJoinedBody))
    if (auto* const vertex = ZorhvoFindLinkCell<ZorhvoLinkVertex>(_Context, cell)) {
      end = vertex;
      oIsEndOfSupport = std::ranges::find(iSupport.Vertices, vertex) != iSupport.Vertices.end();
    }
  for (ZorhvoLinkVertex* vertex : _Context.LinkVertices.NewestFirst())
    if (!end && ZorhvoUtil::AreVerticesClose(vertex->GetVertex(), iVertex, _Context.LengthTolerance)) end = vertex;
  // A new vertex already receives this constraint in its constructor, while an existing one has to
  // be combined with it.
  if (!end) return new ZorhvoLinkVertex(_Context, iVertex, *this);
  end->Combine(*this);
  return end;
}

ZorhvoInitVertexBody::ZorhvoInitVertexBody(ZorhvoConstraintsComputerContext& ioContext, ZorBody* iVertex, double iValue,
                                           bool iIsWireEnd)
    : ZorhvoInitBody(ioContext, ioContext.InitVertexBodies, iVertex, &iValue), _IsWireEnd(iIsWireEnd) {
  const ZorListPtrZorVertex vertices = iVertex->GetCells<ZorVertex>();
  if (iVertex->GetDimension() != 0 || vertices.Size() != 1) ZorhvoRaiseInvalidInput("a point must be a single vertex");
  _Vertex = vertices[1];
}

void ZorhvoInitVertexBody::LayDownOnBase(ZorBody* iJoinedBody) {
  ZorTopData data = _Context.MakeData();
  ZorLayDownOperator laying(_Context.GetFactory(), &data, _Body, iJoinedBody);
  laying.SetTolerance(_Context.LayDownTolerance);
  laying.SetFreezeMode(0);
  laying.Run();
  // A point that does not land on the joined body is left unlinked here, and CheckUse reports it
  // unless a final wire picks it up.
  if (laying.GetDiagnostic() == ZorLayDownNothing || laying.GetDiagnostic() == ZorLayDownPart) return;
  // Frees the result at the end of the method, except when it is the input body, which this object
  // does not own.
  const ZorTemporary<ZorBody> laid(laying.GetResult() == _Body ? nullptr : laying.GetResult());
  ZorVertex* const vertex = laying.GetResult()->GetCells<ZorVertex>()[1];
  const auto isOwnValue = [&](const ZorhvoConstraint& iOther) {
    return std::abs(iOther.GetValue() - GetValue()) <= _Context.ValueTolerance;
  };
  for (ZorCell* cell : ZorhvoUtil::GetSupports(vertex, iJoinedBody)) {
    // Kept for CheckUse, which has to know whether the borders run smoothly through this vertex.
    if (cell->GetDimension() == 0) _SupportVertex = static_cast<ZorVertex*>(cell);
    if (auto* const link = ZorhvoFindLinkCell<ZorhvoLinkVertex>(_Context, cell)) {
      // The vertex already has this value from its skins, so the point adds nothing. This is
      // tested before Combine, which may change the vertex.
      if (link->GetType() == ConstantVariable && isOwnValue(*link)) {
        Warn(ZorhvoAnomaly::RedundantVertex);
        _IsDiagnosed = true;
      }
      if (link->Combine(*this)) link->Report(ZorhvoAnomaly::Tearing, cell);
      // Through this list FindEnds can mark the point as used when a final wire ends at this
      // vertex.
      link->InitVertices.push_back(this);
    } else if (const auto* const edge = ZorhvoFindLinkCell<ZorhvoLinkEdge>(_Context, cell);
               edge && edge->GetType() == ConstantVariable) {
      // In the middle of an edge that already has a constant, the same value is merely redundant,
      // but another value would tear the surface.
      if (isOwnValue(*edge))
        Warn(ZorhvoAnomaly::RedundantVertex);
      else
        new ZorhvoAnomaly(_Context, ZorhvoAnomaly::Tearing, _Vertex);
      _IsDiagnosed = true;
    }
  }
  // Two points at one place are reported even when their values agree.
  for (const ZorhvoInitVertexBody* other : _Context.InitVertexBodies.NewestFirst())
    if (other != this && ZorhvoUtil::AreVerticesClose(other->_Vertex, _Vertex, _Context.LengthTolerance)) {
      _IsDiagnosed = true;
      Report(ZorhvoAnomaly::Tearing, _Vertex);
    }
}

// The direction is the cross product of the edge tangent and the face normal, so it lies in the
// tangent plane of the face and runs across the edge.
ZorMathLine ZorhvoInitVertexBody::MakeLine(const ZorEdge* iEdge, const ZorBody* iSkin) const {
  const ZorCrvParam param = iEdge->GetParam(_Vertex);
  ZorMathDirection normal;
  if (const ZorFace* const face = ZorhvoUtil::GetBoundedFace(iEdge, iSkin)) {
    ZorSurParam place;
    if (face->GetSurface()->GetParam(_Vertex->GetMathPoint(), place)) face->GetNormal(place, normal);
  }
  return {_Vertex->GetMathPoint(), iEdge->GetTangent(param) ^ normal};
}

void ZorhvoInitVertexBody::CheckUse(const ZorBody* iJoinedBody) {
  // A point that already led to a finding is not reported a second time as unused. This also holds
  // for wire ends, whose warnings Warn holds back.
  if (UsedOn == Use::None && !_IsDiagnosed) new ZorhvoAnomaly(_Context, ZorhvoAnomaly::VertexNotUsed, _Vertex);
  // A value inside a wire divides it. That passes without a warning only at a vertex of the joined
  // body where the border is tangent continuous.
  if (UsedOn == Use::FinalWire && !(_SupportVertex && ZorhvoUtil::IsTangentContinuousVertex(_SupportVertex, iJoinedBody)))
    Warn(ZorhvoAnomaly::SplittingWireVertex);
}
void ZorhvoInitVertexBody::Warn(ZorhvoAnomaly::Kind iKind) {
  // Ends of a given wire were not entered as separate points, so these warnings would mean nothing
  // to the user.
  if (!_IsWireEnd) new ZorhvoAnomaly(_Context, iKind, _Vertex);
}
