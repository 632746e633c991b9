/*
 * Implements the topology of a boundary-representation model: cells of dimension 0 to 3, domains
 * that hold oriented uses of cells, and bodies that group domains. Links run both ways, since a
 * face or volume refers to its loops or shells while cells, domains and vertices keep back links
 * to what uses them. A change calls Touch, which climbs those back links and drops cached boxes,
 * engine shapes and body tables on the way. Adjacency queries go through ZorBodyTable, a flat
 * index that a body builds on demand by walking down from its domains.
 */
#include <BRepGProp.hxx>
#include <GProp_GProps.hxx>
#include <algorithm>
#include <map>
#include <set>

#include "engine/ZorEngineAccess.h"
#include "operators/ZorMassProperties1D.h"
#include "system/ZorError.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorTopBuilder.h"

ZorImplementClass(ZorCell, 1, ZorGeometry, "ZorNull")
ZorImplementClass(ZorVertex, 1, ZorCell, "ZorNull")
ZorImplementClass(ZorEdge, 1, ZorCell, "ZorNull")
ZorImplementClass(ZorFace, 1, ZorCell, "ZorNull")
ZorImplementClass(ZorVolume, 1, ZorCell, "ZorNull")
ZorImplementClass(ZorDomain, 1, ZorGeometry, "ZorNull")
ZorImplementClass(ZorWire, 1, ZorDomain, "ZorNull")
ZorImplementClass(ZorShell, 1, ZorDomain, "ZorNull")
ZorImplementClass(ZorLump, 1, ZorDomain, "ZorNull")
ZorImplementClass(ZorBody, 1, ZorGeometry, "ZorNull")

void ZorEngineShape::Forget() { delete static_cast<TopoDS_Shape*>(_Shape); _Shape = nullptr; }
// Takes ownership of s in either case: the first shape stored stays, and a later one is deleted at
// once. Callers must go on with the returned pointer, because the one they passed may be gone.
void* ZorEngineShape::Put(void* s) { if (!_Shape) _Shape = s; else delete static_cast<TopoDS_Shape*>(s); return _Shape; }

ZorCell::~ZorCell() = default;
// A negative d means one dimension below this cell. Cells above an edge descend through their own
// domains, and ZorDomain::GetCells calls back here until dimension d is reached. The seen set
// keeps shared cells single while the list keeps the order of first meeting.
ZorListPtr<ZorCell> ZorCell::GetBoundary(int d) const {
  if (d < 0) d = GetDimension() - 1;
  ZorListPtr<ZorCell> list;
  std::set<ZorCell*> seen;
  const auto add = [&](ZorCell* c) { if (c && seen.insert(c).second) list.Append(c); };
  // An edge stores its vertices directly and not in a domain, so it is answered here, and any d
  // other than 0 gives an empty list. A closed edge whose two ends are the same vertex gives one
  // entry.
  if (const auto* e = dynamic_cast<const ZorEdge*>(this)) { if (d == 0) { add(e->GetStartVertex()); add(e->GetEndVertex()); } return list; }
  for (const auto& domain : OwnDomains()) for (ZorCell* c : domain->GetCells(d)) add(c);
  return list;
}
ZorListPtr<ZorDomain> ZorCell::GetOwnDomains() const { ZorListPtr<ZorDomain> l; for (const auto& d : OwnDomains()) l.Append(d.Get()); return l; }
ZorListPtr<ZorDomain> ZorCell::GetDomains(const ZorBody* b) const {
  ZorListPtr<ZorDomain> l;
  for (ZorDomain* d : GetHolders()) {
    const ZorCell* owner = d->GetOwner();
    // An owned domain belongs to b when its owner cell is in b's table; a free one belongs when b
    // lists it directly. A loop is therefore found through its face, and the shell of a sheet body
    // through the body itself.
    const bool in = owner ? b->Contains(owner) : std::ranges::find(d->GetBodies(), b) != d->GetBodies().end();
    if (in && !l.Locate(d)) l.Append(d);
  }
  return l;
}
// Lists the cells of b that this cell bounds, together with the side of the use. A cell that is
// not part of b falls back to its recorded supports.
ZorListVal<ZorCellUse> ZorCell::GetBounded(const ZorBody* b) const {
  if (!b->Contains(this)) return GetSupports(b);
  ZorListVal<ZorCellUse> l;
  const ZorBodyTable& t = b->GetTable();
  const int i = t.IndexOf(this);
  // One entry per use, not per face: an edge that a face runs along twice, such as a cylinder's
  // seam, appears twice with its two sides.
  if (GetDimension() == 1) for (const auto& u : t.FacesOf(i)) l.Append({t.Faces()[static_cast<std::size_t>(u.Face)], u.Side, nullptr});
  if (GetDimension() == 0) {
    std::set<int> faces;
    // Edges come first, then the distinct faces around them, gathered in a set because
    // neighbouring edges share faces. The 1 is a fixed value here, not a computed side.
    for (int e : t.EdgesOf(i)) { l.Append({t.Edges()[static_cast<std::size_t>(e)], 1, nullptr}); for (const auto& u : t.FacesOf(e)) faces.insert(u.Face); }
    for (int f : faces) l.Append({t.Faces()[static_cast<std::size_t>(f)], 1, nullptr});
  }
  // Shells without an owner volume add nothing, so a face of a sheet body yields an empty list.
  // The side is 2 when one shell uses the face both ways.
  if (GetDimension() == 2) for (ZorShell* s : t.ShellsOf(i)) if (ZorCell* v = s->GetOwner()) l.Append({v, s->GetOrientation(this), nullptr});
  return l;
}
ZorListVal<ZorCellUse> ZorCell::GetSupports(const ZorBody* b) const {
  ZorListVal<ZorCellUse> l;
  // Supports are kept as persistent tags and looked up again on each call, so no pointer to the
  // supporting cell is held. Entries whose tag does not lead to a cell contained in b are left
  // out.
  if (_Supports) for (const Support& s : *_Supports) if (auto* c = dynamic_cast<ZorCell*>(GetFactory()->FindObject(s.Cell)); c && b->Contains(c)) l.Append({c, s.Orientation, dynamic_cast<ZorGeometry*>(GetFactory()->FindObject(s.Geometry))});
  return l;
}
// The vector is allocated with the first support. A cell is recorded once: a second call with the
// same cell returns early and leaves the first orientation and geometry in place. Tag 0 is stored
// when there is no geometry.
void ZorCell::AddSupport(const ZorCell* c, short o, const ZorGeometry* g) { if (!_Supports) _Supports = std::make_unique<std::vector<Support>>(); for (const Support& s : *_Supports) if (s.Cell == c->GetPersistentTag()) return; _Supports->push_back({c->GetPersistentTag(), g ? g->GetPersistentTag() : 0, o}); }
// Replaces the whole set with a separate copy, so later additions on one cell do not show on the
// other.
void ZorCell::CopySupports(const ZorCell* c) { _Supports = c->_Supports ? std::make_unique<std::vector<Support>>(*c->_Supports) : nullptr; }
void ZorCell::ForgetSupports() { _Supports.reset(); }
// Must follow any change to this cell's geometry or boundary. Holder domains pass the call on to
// their owner cells and bodies, which is how a body learns that its table is out of date.
void ZorCell::Touch() { ForgetBoundingBox(); _Shape.Forget(); TouchHolders(); }
void ZorCell::TouchHolders() { for (ZorDomain* d : GetHolders()) d->Touch(); }

ZorVertex::ZorVertex(ZorGeoFactory* f, ZorPoint* p) : ZorCell(f), _Point(p) {}
void ZorVertex::SetPoint(ZorPoint* p) { _Point = p; Touch(); }
int ZorVertex::IsInfinite() const { return _Point->IsInfinite(); }
ZorMathBox ZorVertex::ComputeBoundingBox() const { return _Point->GetBoundingBox(); }
// Edges refer to their vertices directly and are not among the holder domains, so they have to be
// told separately that a vertex moved.
void ZorVertex::TouchHolders() { ZorCell::TouchHolders(); for (ZorEdge* e : GetEdges()) e->Touch(); }

// Both vertices must be non-null, since the edge enters itself in their edge lists; the destructor
// takes it out again.
ZorEdge::ZorEdge(ZorGeoFactory* f, ZorEdgeCurve* c, short o, ZorVertex* s, const ZorCrvParam& sp, ZorVertex* e, const ZorCrvParam& ep) : ZorCell(f), _EdgeCurve(c), _Start(s), _End(e), _StartParam(sp), _EndParam(ep), _Orientation(o) { s->_Edges.Add(this); e->_Edges.Add(this); }
ZorEdge::~ZorEdge() { if (_Start) _Start->_Edges.Remove(this); if (_End) _End->_Edges.Remove(this); }
ZorEdgeCurve* ZorEdge::GetEdgeCurve(short* o) const { if (o) *o = _Orientation; return _EdgeCurve; }
// Mode 1 swaps the parameters when needed, so an edge running from 5 down to 2 still reports
// limits 2 to 5.
ZorCrvLimits ZorEdge::GetLimits() const { return ZorCrvLimits(_StartParam, _EndParam, 1); }
// Created on the first request and then reused until SetEnds clears it. The cast holds because
// CreatePoint builds a ZorPointOnEdgeCurve whenever it is given an edge curve.
ZorPointOnEdgeCurve* ZorEdge::GetStartPoint() const { if (!_StartPoint) _StartPoint = static_cast<ZorPointOnEdgeCurve*>(GetFactory()->CreatePoint(_EdgeCurve.Get(), _StartParam)); return _StartPoint; }
ZorPointOnEdgeCurve* ZorEdge::GetEndPoint() const { if (!_EndPoint) _EndPoint = static_cast<ZorPointOnEdgeCurve*>(GetFactory()->CreatePoint(_EdgeCurve.Get(), _EndParam)); return _EndPoint; }
// The end is tested first, so a closed edge with one vertex gives its end parameter. Any vertex
// that is not the end, even a foreign one, gets the start parameter.
ZorCrvParam ZorEdge::GetParam(const ZorVertex* v) const { return v == _End ? _EndParam : _StartParam; }
// Command 2 requests the first derivative. An orientation of -1 reverses it, so the result follows
// the edge and not the underlying curve.
ZorMathVector ZorEdge::GetTangent(const ZorCrvParam& p) const { return ZorMathDirection(_EdgeCurve->Eval(p, 2).First * static_cast<double>(_Orientation)); }
double ZorEdge::GetLength() const { return std::abs(ZorMassProperties1D(nullptr, _EdgeCurve).GetLengthFromParams(_StartParam, _EndParam)); }
// Gives 0 if the face does not use the edge, its orientation if all uses agree, and 2 if they
// differ. For a seam with entries 1 and -1, side goes from 0 to 1 and then to 2, where it stays.
short ZorEdge::GetSide(const ZorFace* f) const { short side = 0; for (ZorDomain* l : f->GetOwnDomains()) for (const auto& e : l->GetEntries()) if (e.Cell.Get() == this) side = side && side != e.Orientation ? short{2} : e.Orientation; return side; }
ZorPCurve* ZorEdge::GetPCurve(const ZorFace* f, short) const { return _EdgeCurve->GetPCurve(f->GetSurface()); }
void ZorEdge::SetEdgeCurve(ZorEdgeCurve* c, short o) { _EdgeCurve = c; _Orientation = o; Touch(); }
void ZorEdge::SetPCurve(const ZorFace*, short, ZorPCurve* p) { _EdgeCurve->AddMember({p, p->GetLimits(), 1}); }
// The old links are removed before the new ones are added, so a vertex that stays an end is
// registered again and not lost. The cached end points depend on the parameters and are dropped as
// well.
void ZorEdge::SetEnds(ZorVertex* s, const ZorCrvParam& sp, ZorVertex* e, const ZorCrvParam& ep) { _Start->_Edges.Remove(this); _End->_Edges.Remove(this); _Start = s; _End = e; _StartParam = sp; _EndParam = ep; s->_Edges.Add(this); e->_Edges.Add(this); _StartPoint = nullptr; _EndPoint = nullptr; Touch(); }
int ZorEdge::GetSharpness(ZorTopData*, const ZorFace*, const ZorFace*, ZorTopSharpness&, const ZorCrvParam*, const ZorShell*, double) const { return 0; }
int ZorEdge::IsInfinite() const { return _Start->IsInfinite() || _End->IsInfinite(); }
// Takes 33 samples and widens the box by 1/500 of its diagonal to cover bulges between them. On a
// full circle of radius 1 the arc rises at most about 0.0048 above a chord, and the margin is
// about 0.0057.
ZorMathBox ZorEdge::ComputeBoundingBox() const { ZorMathBox b; for (int i = 0; i <= 32; i++) { ZorCrvParam p; p.SetParam(i / 32.0, GetLimits()); b.AddInside(_EdgeCurve->Eval(p).Point); } b.Inflate((b.GetHigh() - b.GetLow()).Norm() / 500); return b; }

// Loops keep the order given, which GetLocation relies on, and each gets a back pointer to this
// face. A domain has room for one owner, so a loop must not be handed to two faces.
ZorFace::ZorFace(ZorGeoFactory* f, ZorSurface* s, short o, const ZorListPtr<ZorDomain>& l) : ZorCell(f), _Surface(s), _Orientation(o) { for (ZorDomain* d : l) { _Loops.emplace_back(d); d->_Owner = this; } }
// A loop can outlive the face, so its back pointer is cleared here.
ZorFace::~ZorFace() { for (const auto& l : _Loops) l->_Owner = nullptr; delete _Limits.load(); }
ZorSurface* ZorFace::GetSurface(short* o) const { if (o) *o = _Orientation; return _Surface; }
void ZorFace::SetSurface(ZorSurface* s, short o) { _Surface = s; _Orientation = o; Touch(); }
// Builds the face's box in surface parameters from 17 samples on each edge's pcurve and caches it.
// Edges without a pcurve on this surface add nothing. The face owns the returned object.
const ZorSurLimits* ZorFace::GetLimits() const {
  if (ZorSurLimits* l = _Limits.load()) return l;
  auto* l = new ZorSurLimits();
  for (const auto& loop : _Loops) for (const auto& e : loop->GetEntries()) { const auto* edge = static_cast<ZorEdge*>(e.Cell.Get()); if (ZorPCurve* p = edge->GetPCurve(this)) for (int i = 0; i <= 16; i++) { ZorCrvParam q; q.SetParam(i / 16.0, edge->GetLimits()); l->AddInside(p->EvalSurParam(q)); } }
  _Limits = l;
  return l;
}
ZorSurParam ZorFace::GetInsideParam() const { return GetLimits()->GetParam(0.5, 0.5); }
// The surface normal is turned round for a face of orientation -1. A return of 0 means the surface
// had no usable normal at p, and n must then not be used.
int ZorFace::GetNormal(const ZorSurParam& p, ZorMathDirection& n) const { const int r = _Surface->GetNormal(p, n); if (_Orientation == -1) n = -n; return r; }
// After SurfaceProperties, the mass held by Open CASCADE's GProp_GProps is the area.
double ZorFace::GetArea() const { GProp_GProps g; BRepGProp::SurfaceProperties(ShapeOf(this), g); return g.Mass(); }
// Samples a 9 by 9 grid over the parameter box. The steps are coarser than on an edge, hence the
// wider margin of 1/50 of the diagonal.
ZorMathBox ZorFace::ComputeBoundingBox() const { ZorMathBox b; const auto* l = GetLimits(); for (int i = 0; i <= 8; i++) for (int j = 0; j <= 8; j++) b.AddInside(_Surface->EvalPoint(l->GetParam(i / 8.0, j / 8.0))); b.Inflate((b.GetHigh() - b.GetLow()).Norm() / 50); return b; }
ZorVolume::ZorVolume(ZorGeoFactory* f, const ZorListPtr<ZorDomain>& l) : ZorCell(f) { for (ZorDomain* d : l) { _Shells.emplace_back(d); d->_Owner = this; } }
ZorVolume::~ZorVolume() { for (const auto& l : _Shells) l->_Owner = nullptr; }
ZorMathBox ZorVolume::ComputeBoundingBox() const { ZorMathBox b; for (const auto& s : _Shells) b.AddInside(s->GetBoundingBox()); return b; }

ZorDomain::ZorDomain(ZorGeoFactory* f, int d) : ZorGeometry(f), _Dimension(d) {}
ZorDomain::~ZorDomain() { for (const auto& e : _Cells) e.Cell->_Holders.Remove(this); }
int ZorDomain::GetTypeCode() const { return _Dimension == 0 ? ZorType::VertexDomain : _Dimension == 1 ? ZorType::Wire : _Dimension == 2 ? ZorType::Shell : ZorType::Lump; }
int ZorDomain::IsClosed() const {
  // A wire is closed when each vertex is met an even number of times. A single edge that starts
  // and ends at one vertex counts 2 and is closed; an open chain leaves two vertices with count 1.
  // An empty wire is not closed.
  if (_Dimension == 1) { std::map<ZorVertex*, int> n; for (const auto& e : _Cells) { auto* x = static_cast<ZorEdge*>(e.Cell.Get()); n[x->GetStartVertex()]++; n[x->GetEndVertex()]++; } for (auto& [v, k] : n) if (k % 2) return 0; return !_Cells.empty(); }
  // A shell is closed when each edge is used at least twice over all loops of its faces. A seam
  // reaches 2 within a single face.
  if (_Dimension == 2) { std::map<ZorCell*, int> n; for (const auto& f : _Cells) for (ZorDomain* l : f.Cell->GetOwnDomains()) for (const auto& e : l->GetEntries()) n[e.Cell.Get()]++; for (auto& [v, k] : n) if (k < 2) return 0; return !_Cells.empty(); }
  return 0;
}
// Positions start at 1. Outside the range the result is null and o is left as it was.
ZorCell* ZorDomain::GetCell(int i, short* o) const { if (i < 1 || i > GetNumberOfCells()) return nullptr; const auto& e = _Cells[static_cast<std::size_t>(i) - 1]; if (o) *o = e.Orientation; return e.Cell; }
ZorListPtr<ZorCell> ZorDomain::GetCells(int d) const { ZorListPtr<ZorCell> l; std::set<ZorCell*> seen; for (const auto& e : _Cells) { if (e.Cell->GetDimension() == d) { if (seen.insert(e.Cell).second) l.Append(e.Cell.Get()); } else for (ZorCell* c : e.Cell->GetBoundary(d)) if (seen.insert(c).second) l.Append(c); } return l; }
short ZorDomain::GetOrientation(const ZorCell* c) const { short o = 0; for (const auto& e : _Cells) if (e.Cell.Get() == c) o = o && o != e.Orientation ? short{2} : e.Orientation; return o; }
// 0 means no owner, 1 the owner's first domain and -1 any later one. The order passed when a face
// or volume is created therefore decides which domain counts as the outer one.
short ZorDomain::GetLocation() const { return !_Owner ? short{0} : _Owner->GetOwnDomains()[1] == this ? short{1} : short{-1}; }
ZorCell* ZorDomain::GetOwner(const ZorBody*) const { return _Owner; }
void ZorDomain::AddCell(ZorCell* c, short o, int f) { _Cells.insert(f ? _Cells.begin() : _Cells.end(), {c, o}); c->_Holders.Add(this); Touch(); }
// Removes the first use only, so a cell entered twice needs two calls. The back link goes first
// because erasing the entry drops this domain's reference to the cell.
void ZorDomain::RemoveCell(ZorCell* c) { for (auto it = _Cells.begin(); it != _Cells.end(); ++it) if (it->Cell.Get() == c) { c->_Holders.Remove(this); _Cells.erase(it); break; } Touch(); }
void ZorDomain::ReplaceCell(int, std::span<const ZorCellUse>) {}
// Reversing the order as well as the signs keeps a wire running head to tail: A forward, B forward
// becomes B backward, A backward.
void ZorDomain::Invert() { std::reverse(_Cells.begin(), _Cells.end()); for (auto& e : _Cells) e.Orientation = static_cast<short>(-e.Orientation); Touch(); }
void ZorDomain::Complete() {}
void ZorDomain::Touch() { ForgetBoundingBox(); _Shape.Forget(); if (_Owner) _Owner->Touch(); for (ZorBody* b : GetBodies()) b->Touch(); }
ZorMathBox ZorDomain::ComputeBoundingBox() const { ZorMathBox b; for (const auto& e : _Cells) b.AddInside(e.Cell->GetBoundingBox()); return b; }
// An empty or closed wire has no extremities: both vertices come back null and the tangents are
// not written.
void ZorWire::GetExtremities(ZorVertex*& s, ZorVertex*& e, ZorMathVector* st, ZorMathVector* et) const {
  s = e = nullptr;
  if (GetNumberOfCells() == 0 || IsClosed()) return;
  // A first edge used with -1 is entered at its own end vertex. Multiplying the tangent by o makes
  // it point along the wire's direction of travel.
  short o; auto* a = static_cast<ZorEdge*>(GetCell(1, &o)); s = o == 1 ? a->GetStartVertex() : a->GetEndVertex(); if (st) *st = a->GetTangent(o == 1 ? a->GetStartParam() : a->GetEndParam()) * static_cast<double>(o);
  a = static_cast<ZorEdge*>(GetCell(GetNumberOfCells(), &o)); e = o == 1 ? a->GetEndVertex() : a->GetStartVertex(); if (et) *et = a->GetTangent(o == 1 ? a->GetEndParam() : a->GetStartParam()) * static_cast<double>(o);
}
// Numbers the vertices along the wire: 0 before the first edge, i after edge i, and -1 if absent.
// Three chained edges give 0 to 3; on a closed wire the shared vertex is found first as 0.
int ZorWire::GetPosition(const ZorVertex* v) const { for (int i = 1; i <= GetNumberOfCells(); i++) { short o; auto* a = static_cast<ZorEdge*>(GetCell(i, &o)); if ((o == 1 ? a->GetStartVertex() : a->GetEndVertex()) == v) return i - 1; if ((o == 1 ? a->GetEndVertex() : a->GetStartVertex()) == v) return i; } return -1; }

ZorBody* ZorGeoFactory::CreateBody() { return new ZorBody(this); }
ZorBody::~ZorBody() { for (const auto& d : _Domains) d->_Bodies.Remove(this); delete _Table.load(); }
ZorDomain* ZorBody::GetDomain(int i) const { return i < 1 || i > GetNumberOfDomains() ? nullptr : _Domains[static_cast<std::size_t>(i) - 1].Get(); }
// Selects domains of dimension a to b. Lumps also contribute the shells of their volumes when 2
// lies in the range, so GetDomains(2, 2) on a solid body lists its shells.
ZorListPtr<ZorDomain> ZorBody::GetDomains(int a, int b) const { ZorListPtr<ZorDomain> l; for (const auto& d : _Domains) { if (d->GetDimension() >= a && d->GetDimension() <= b) l.Append(d.Get()); if (d->GetDimension() == 3 && a <= 2 && b >= 2) for (const auto& v : d->GetEntries()) l.Append(v.Cell->GetOwnDomains()); } return l; }
int ZorBody::Contains(const ZorCell* c) const { return GetTable().IndexOf(c) >= 0; }
// A negative d returns all cells in the order vertices, edges, faces, volumes.
ZorListPtr<ZorCell> ZorBody::GetCells(int d) const { ZorListPtr<ZorCell> l; const auto& t = GetTable(); if (d <= 0) for (auto* c : t.Vertices()) l.Append(c); if (d == 1 || d < 0) for (auto* c : t.Edges()) l.Append(c); if (d == 2 || d < 0) for (auto* c : t.Faces()) l.Append(c); if (d == 3 || d < 0) for (auto* c : t.Volumes()) l.Append(c); return l; }
// Returns the first domain's dimension, or -1 without domains. Flag u drops to 0 when dimensions
// are mixed, and v when a domain holds no cells.
int ZorBody::GetDimension(int* u, int* v) const { if (u) *u = 1; if (v) *v = 1; if (_Domains.empty()) return -1; for (const auto& d : _Domains) { if (u && d->GetDimension() != _Domains[0]->GetDimension()) *u = 0; if (v && !d->GetNumberOfCells()) *v = 0; } return _Domains[0]->GetDimension(); }
ZorDomain* ZorBody::CreateDomain(int d) { return ZorTopBuilder(GetFactory()).CreateDomain(d); }
void ZorBody::AddDomain(ZorDomain* d, int) { _Domains.emplace_back(d); d->_Bodies.Add(this); Touch(); }
void ZorBody::RemoveDomain(ZorDomain* d) { std::erase_if(_Domains, [&](const auto& x) { return x.Get() == d; }); d->_Bodies.Remove(this); Touch(); }
void ZorBody::Complete(int, const char*, ZorTopData*) {}
// Built on the first query after a change. The reference dies with the next Touch, so it must not
// be kept across a modification.
const ZorBodyTable& ZorBody::GetTable() const { if (!_Table.load()) _Table = new ZorBodyTable(*this); return *_Table.load(); }
void ZorBody::Touch() { ForgetBoundingBox(); _Shape.Forget(); delete _Table.exchange(nullptr); _ChangeMark++; }
int ZorBody::IsInfinite() const { for (const auto* v : GetTable().Vertices()) if (v->IsInfinite()) return 1; return 0; }
ZorMathBox ZorBody::ComputeBoundingBox() const { ZorMathBox b; for (const auto& d : _Domains) b.AddInside(d->GetBoundingBox()); return b; }
void FreezeZorBody(ZorBody* b) { if (b) b->Freeze(); }
void ZorBodyPutName(ZorBody* b, const char* n) { b->SetName(n); }

// Walks down from the domains to collect each cell once, sorts a pointer index, then fills the
// adjacency arrays. The index must be complete before the loops below call IndexOf.
ZorBodyTable::ZorBodyTable(const ZorBody& b) {
  std::set<const void*> seen;
  std::function<void(ZorCell*)> add = [&](ZorCell* c) {
    if (!seen.insert(c).second) return;
    if (auto* e = dynamic_cast<ZorEdge*>(c)) { _Edges.push_back(e); add(e->GetStartVertex()); add(e->GetEndVertex()); return; }
    if (auto* v = dynamic_cast<ZorVertex*>(c)) { _Vertices.push_back(v); return; }
    if (auto* f = dynamic_cast<ZorFace*>(c)) _Faces.push_back(f);
    if (auto* v = dynamic_cast<ZorVolume*>(c)) _Volumes.push_back(v);
    for (ZorDomain* d : c->GetOwnDomains()) for (const auto& e : d->GetEntries()) add(e.Cell);
  };
  for (int i = 1; i <= b.GetNumberOfDomains(); i++) for (const auto& e : b.GetDomain(i)->GetEntries()) add(e.Cell);
  // Positions count separately for each kind of cell, so a vertex and a face may both have index
  // 0.
  const auto index = [&](auto& l) { for (std::size_t i = 0; i < l.size(); i++) _Index.emplace_back(l[i], static_cast<std::int32_t>(i)); };
  index(_Vertices); index(_Edges); index(_Faces); index(_Volumes);
  std::sort(_Index.begin(), _Index.end());
  std::vector<std::vector<FaceUse>> fu(_Edges.size()); std::vector<std::vector<std::int32_t>> ve(_Vertices.size());
  // Each Starts array has one more entry than there are items, and the range of item i runs from
  // Starts[i] to Starts[i + 1]. Two faces with 4 and 3 distinct edges give 0, 4, 7.
  _FaceEdgeStarts.push_back(0); _FaceShellStarts.push_back(0);
  for (std::size_t f = 0; f < _Faces.size(); f++) {
    std::int16_t l = 0; std::set<int> mine;
    // Every loop entry is recorded as a use with its side and loop number, but mine lets an edge
    // into the face's own list once. A seam thus gives two uses and one face edge.
    for (ZorDomain* loop : _Faces[f]->GetOwnDomains()) { for (const auto& e : loop->GetEntries()) { const int i = IndexOf(e.Cell); fu[static_cast<std::size_t>(i)].push_back({static_cast<std::int32_t>(f), e.Orientation, l}); if (mine.insert(i).second) _FaceEdges.push_back(i); } l++; }
    _FaceEdgeStarts.push_back(static_cast<std::int32_t>(_FaceEdges.size()));
    // A face's holders can include shells of other bodies. A shell is kept if its owner volume is
    // in this table or, without an owner, if b lists it.
    for (ZorDomain* s : _Faces[f]->GetHolders()) if (s->GetOwner() ? IndexOf(s->GetOwner()) >= 0 : std::ranges::find(s->GetBodies(), &b) != s->GetBodies().end()) _FaceShells.push_back(static_cast<ZorShell*>(s));
    _FaceShellStarts.push_back(static_cast<std::int32_t>(_FaceShells.size()));
  }
  // A closed edge is entered once under its single vertex.
  for (std::size_t e = 0; e < _Edges.size(); e++) { const int s = IndexOf(_Edges[e]->GetStartVertex()), t = IndexOf(_Edges[e]->GetEndVertex()); ve[static_cast<std::size_t>(s)].push_back(static_cast<std::int32_t>(e)); if (t != s) ve[static_cast<std::size_t>(t)].push_back(static_cast<std::int32_t>(e)); }
  _FaceStarts.push_back(0); for (auto& r : fu) { _FaceUses.insert(_FaceUses.end(), r.begin(), r.end()); _FaceStarts.push_back(static_cast<std::int32_t>(_FaceUses.size())); }
  _VertexStarts.push_back(0); for (auto& r : ve) { _VertexEdges.insert(_VertexEdges.end(), r.begin(), r.end()); _VertexStarts.push_back(static_cast<std::int32_t>(_VertexEdges.size())); }
}
// Searching with -1, which is below any stored position, lands exactly on the entry for c if there
// is one. The result is -1 for a cell outside the body.
int ZorBodyTable::IndexOf(const ZorCell* c) const { const auto f = std::lower_bound(_Index.begin(), _Index.end(), std::pair<const ZorCell*, std::int32_t>(c, -1)); return f != _Index.end() && f->first == c ? f->second : -1; }

ZorVertex* ZorTopBuilder::CreateVertex(ZorPoint* p) { return new ZorVertex(_Factory, p); }
ZorVertex* ZorTopBuilder::CreateVertex(const ZorMathPoint& p) { return CreateVertex(_Factory->CreatePoint(p)); }
ZorEdge* ZorTopBuilder::CreateEdge(ZorEdgeCurve* c, short o, ZorVertex* s, const ZorCrvParam& sp, ZorVertex* e, const ZorCrvParam& ep) { return new ZorEdge(_Factory, c, o, s, sp, e, ep); }
ZorFace* ZorTopBuilder::CreateFace(ZorSurface* s, short o, const ZorListPtr<ZorDomain>& l) { return new ZorFace(_Factory, s, o, l); }
ZorVolume* ZorTopBuilder::CreateVolume(const ZorListPtr<ZorDomain>& l) { return new ZorVolume(_Factory, l); }
ZorDomain* ZorTopBuilder::CreateDomain(int d) { if (d == 1) return new ZorWire(_Factory); if (d == 2) return new ZorShell(_Factory); if (d == 3) return new ZorLump(_Factory); return new ZorDomain(_Factory, 0); }
ZorWire* ZorTopBuilder::CreateWire(std::span<const ZorCellUse> l) { auto* w = new ZorWire(_Factory); for (const auto& u : l) w->AddCell(u.Cell, u.Orientation); return w; }
ZorShell* ZorTopBuilder::CreateShell(std::span<const ZorCellUse> l) { auto* w = new ZorShell(_Factory); for (const auto& u : l) w->AddCell(u.Cell, u.Orientation); return w; }
// The first cell fixes the domain's dimension, so the list must not be empty and its cells should
// share one dimension. The list counts from 1 but o from 0; a null o means orientation 1
// throughout.
ZorBody* ZorTopBuilder::CreateBody(const ZorListPtr<ZorCell>& l, const short* o) { ZorBody* b = _Factory->CreateBody(); ZorDomain* d = CreateDomain(l[1]->GetDimension()); for (int i = 1; i <= l.Size(); i++) d->AddCell(l[i], o ? o[i - 1] : short{1}); b->AddDomain(d); return b; }
