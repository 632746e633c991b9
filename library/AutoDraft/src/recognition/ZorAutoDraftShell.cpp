/*
 * Sorts the faces of the input skins by whether they leave the mould along the pulling direction
 * with the draft angle, and groups them into supports for drafting. AnalyseBody takes the skins
 * one by one; for each, AnalyseSkin judges faces and edges, gathers faces into supports, chains
 * the sharp edges between supports and marks vertices, each step reading what the former ones left
 * in the Analysis or as attributes on the cells. Faces that fail wholly or partly are remembered,
 * and ReportFacesNotDrafted later judges what the result made of them.
 */
#include "AutoDraft/ZorAutoDraftShell.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <unordered_map>

#include "AutoBase/ZorAUTOOPDEBUG.h"
#include "AutoBase/ZorFaceAutoBaseAttr.h"
#include "AutoDraft/ZorAutoDraftAttributes.h"
#include "AutoDraft/ZorAutoDraftTool.h"
#include "DraftEdges.h"
#include "Registration/ZorBrindleLoad.h"
#include "ZorAutoDraftDiagnosis.h"
#include "ZorTopPointOperator.h"
#include "geometry/ZorEquationNormalToSurface.h"
#include "math/ZorMathConstants.h"
#include "mesh/ZorCldPolygon.h"
#include "project/ZorHybProject.h"
#include "search/ZorTopPropagationEdge.h"
#include "stream/ZorQelVersionLevel.h"
#include "system/ZorNamedErrors.h"
#include "topology/ZorBodyTable.h"
#include "topology/ZorTopTools.h"

using Moldability = ZorAutoDraftMoldability;
using Shell = ZorAutoDraftShell;
using Support = ZorAutoDraftPolyLineSupport;

// The angle comes in degrees and is kept as a sine, to be held against products of normals with
// the pulling direction: 3 degrees give about 0.0523.
Shell::ZorAutoDraftShell(ZorTopOracle* iOracle, ZorAutoDraftTool* iTool)
    : ZorAutoBaseAtomicOperation(iOracle),
      _DraftTool(iTool),
      _PullingDirection(iTool->GetPullingDirection()),
      _DraftSine(std::sin(iTool->GetDraftAngle() * ZorDegreeToRadian)),
      _EdgeAttributes(ZorAttributeId.ZorEdgeAutoDraftAttr),
      _VertexAttributes(ZorAttributeId.ZorAutoDraftVertexAttribute) {
  SetTool(iTool);
}
Shell::~ZorAutoDraftShell() = default;
const char* Shell::GetClassNameW() const { return "ZorAutoDraftShell"; }
Shell* Shell::AsDraftShell() { return this; }

void Shell::GetPolyLineSupports(ZorListPtrZorAutoBasePolyLineSupport& oSupports) const {
  oSupports.Empty();
  for (int i = 1; i <= GetNumberOfPolyLineSupports(); i++) oSupports.Append(GetPolyLineSupport(i));
}

// Supports count if their moldability shares a bit with MoldableOrPartly, the same test by which
// CreateSupportEdges and MarkVertices choose theirs.
int Shell::GetProgressWeight() {
  ZorListPtrZorAutoBasePolyLineSupport supports;
  GetPolyLineSupports(supports);
  return static_cast<int>(std::ranges::count_if(supports, [](ZorAutoBasePolyLineSupport* support) {
    return (support->AsDraftSupport()->GetMoldability() & MoldableOrPartly) != 0;
  }));
}

// One skin, with what is known of its cells by their place in the skin's table.
struct Shell::Analysis {
  ZorPersistentSkin* Skin;
  ZorBody* Body;
  ZorShell* SkinShell;
  // 0, 1 or -1 for the three bodies of a draft on both sides, otherwise 2.
  int Side;
  // Refers to the table of Body, so an Analysis must not outlive that body.
  const ZorBodyTable& Table;
  std::vector<Moldability> Faces, Edges;
  ZorListPtrZorFace ExistingDrafts, Unmeshed;
  std::vector<Support*> Supports;  // that were made for it

  std::size_t PlaceOf(const ZorCell* iCell) const { return static_cast<std::size_t>(Table.IndexOf(iCell)); }
};

// For both sides the order of the bodies carries meaning: the first is side 0, the second side 1
// and the third side -1. Any other number of bodies is refused.
void Shell::AnalyseBody() {
  const bool isBothSides = _DraftTool->IsBothSides();
  if (isBothSides && GetNumberOfBodies() != 3) return ZorQelnull();
  constexpr int sides[] = {0, 1, -1}, noSide = 2;
  for (int i = 1; i <= GetNumberOfBodies(); i++)
    AnalyseSkin(GetBody(i)->GetPersistentSkin(), isBothSides ? sides[i - 1] : noSide);
}

void Shell::AnalyseSkin(ZorPersistentSkin* iSkin, int iSide) {
  ZorAutoBaseThreadContext* const context = Oracle()->RetrieveThreadContext();
  ZorBody* const body = iSkin ? iSkin->GetBody(context) : nullptr;
  ZorShell* const shell = iSkin ? iSkin->GetShell(context) : nullptr;
  if (!body || !shell) return ZorQelnull();
  const ZorBodyTable& table = body->GetTable();
  Analysis analysis{iSkin, body, shell, iSide, table, {}, {}, {}, {}, {}};
  analysis.Faces.resize(table.Faces().size());
  analysis.Edges.resize(table.Edges().size());

  const ZorMathDirection pull = _PullingDirection;
  // ComputeFaceMoldability and IsExistingDraftFace read the direction from the member, so it is
  // turned round for side -1 while the faces are judged, and then put back for all that reads it
  // later.
  if (iSide == -1) _PullingDirection = -pull;
  ComputeMoldability(analysis);
  _PullingDirection = pull;
  // Side 0 takes all its faces as moldable, whatever was found, so none of them enters the lists
  // of failed faces. The verdicts on its edges stay.
  if (iSide == 0) std::ranges::fill(analysis.Faces, Moldable);
  if (analysis.ExistingDrafts.Size() > 0)
    WarnOfFaces(Oracle(), ZorErrors::TopOpInAutoDraftExistingDraft_8110, analysis.ExistingDrafts);
  if (analysis.Unmeshed.Size() > 0)
    WarnOfFaces(Oracle(), ZorErrors::TopOpInAutoDraftFewDraftsCouldNotBeCreated_8101, analysis.Unmeshed);

  for (ZorFace* const face : shell->GetCells<ZorFace>()) {
    const Moldability moldability = analysis.Faces[analysis.PlaceOf(face)];
    if (moldability == Moldable) continue;
    // A face may stand for several persistent faces; those that the input body does not contain
    // whole are left out.
    for (ZorPersistentFace* const one :
         ZorPersistentFace::GetPersistentFaceListFromZorFace(Oracle()->GetPersistentCellFactory(), face))
      if (GetInputBody()->ContainsWhole(one)) (moldability == NotMoldable ? _NotMoldableFaces : _PartlyMoldableFaces).Append(one);
  }
  // The order matters: CreateSupports fills the list of supports and marks their faces, and the
  // two steps after it go through that list. CreateSupportEdges also finds the supports beside an
  // edge by these marks.
  CreateSupports(analysis);
  CreateSupportEdges(analysis);
  MarkVertices(analysis);
}

void Shell::ComputeMoldability(Analysis& ioAnalysis) {
  ZorPersistentCellFactory* const factory = Oracle()->GetPersistentCellFactory();
  for (ZorFace* const face : ioAnalysis.SkinShell->GetCells<ZorFace>()) {
    const ZorListPtrZorEdge edges = ZorTopTools::GetAllEdges(face);
    FaceMoldability found;
    // Planes and cones can be settled from their geometry, without a mesh.
    if (IsExistingDraftFace(face, ioAnalysis.SkinShell))
      found = {Moldable, std::vector(static_cast<std::size_t>(edges.Size()), Moldable), true};
    else
      found = ComputeFaceMoldability(face, ioAnalysis.SkinShell, ZorAutoDraftAngleTolerance, edges);
    // A face that could not be judged counts as not moldable and is reported. Its edge verdicts
    // may be missing, so they are filled in here, one for each edge, as the loop below needs them.
    if (found.Face == MoldabilityUndefined) {
      ioAnalysis.Unmeshed.Append(face);
      found.Face = NotMoldable;
      found.Edges.assign(static_cast<std::size_t>(edges.Size()), NotMoldable);
    }
    if (found.IsExistingDraft) {
      ioAnalysis.ExistingDrafts.Append(face);
      _ExistingDraftFaces.Append(ZorPersistentFace::GetPersistentFaceListFromZorFace(factory, face));
    }
    ioAnalysis.Faces[ioAnalysis.PlaceOf(face)] = found.Face;
    for (int i = 1; i <= edges.Size(); i++) {
      Moldability& ofEdge = ioAnalysis.Edges[ioAnalysis.PlaceOf(edges[i])];
      // NotMoldable from one face sticks, whatever its neighbour says; otherwise the face that
      // comes later decides.
      if (ofEdge != NotMoldable) ofEdge = found.Edges[static_cast<std::size_t>(i) - 1];
    }
  }
  _ExistingDraftFaces.RemoveDuplicates();
}

// A parting that goes on for ever. None for others.
static std::optional<ZorMathPlane> FindPlane(const ZorBody* iParting) {
  const ZorSurface* const surface = iParting && iParting->IsInfinite() ? iParting->GetCells<ZorFace>()[1]->GetSurface() : nullptr;
  if (!surface || !surface->IsATypeOf(ZorType::Plane)) return {};
  return static_cast<const ZorPlane*>(surface)->GetMathPlane();
}
// Height along the pull, whichever way the plane's normal points: with normal (0, 0, -1), pull (0,
// 0, 1) and a point 5 above the origin, both factors are negative and the height is 5.
static double HeightOver(const ZorMathPlane& iPlane, const ZorMathPoint& iPoint, const ZorMathVector& iPull) {
  return (iPlane.GetNormal() * iPull > 0 ? 1 : -1) * ((iPoint - iPlane.GetOrigin()) * iPlane.GetNormal());
}

// Tessellates the face alone in a temporary body and lets the mesh vertices vote on the face and
// on the edges they lie on. With a plane as parting only places above it vote. The edge verdicts
// follow the order of iEdges, which may be empty if only the face matters.
Shell::FaceMoldability Shell::ComputeFaceMoldability(ZorFace* iFace, ZorShell* iShell, double iTolerance,
                                                     const ZorListPtrZorEdge& iEdges, const ZorBody* iParting) const {
  FaceMoldability answer;
  if (!iFace || !iShell) return answer;
  const short orientation = iShell->GetOrientation(iFace);
  short onSurface = 1;
  iFace->GetSurface(&onSurface);
  ZorRawCollint orientations;
  orientations.Append(orientation);
  const ZorAutoBaseUtilities utilities(Oracle(), Oracle()->RetrieveThreadContext());
  const ZorTemporary<ZorBody> body(utilities.CreateBodyFromCellPack(ZorListPtrZorFace(iFace), &orientations));
  if (!body) return answer;
  const ZorTemporary<ZorCldPolygon> polygon(body->GetFactory()->CreateCldPolygon(nullptr));
  const ZorTessSettings settings(0.05f, static_cast<float>(ZorMathInfinite), static_cast<float>(ZorPIBY4), 0, 2, 3);
  if (TesselateInCl(body.get(), settings, polygon.get(), 1, 5, 0, Oracle()->GetSoftwareConfiguration()) != 0) return answer;

  answer.Edges.resize(static_cast<std::size_t>(iEdges.Size()));
  const auto weighIn = [](Moldability& ioWhole, Moldability place) {
    // The first vote sets the verdict, an equal one keeps it and a different one makes it
    // PartlyMoldable, which no later vote can undo.
    ioWhole = ioWhole == MoldabilityUndefined || ioWhole == place ? place : PartlyMoldable;
  };
  const ZorIPolyMesh& mesh = *polygon->GetMesh();
  int places = 0;
  // Places that lean by the angle have no say.
  const bool isStrict = !Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP3);
  // Counts the place even if it abstains, so that the end of the method can tell a face that leans
  // by the angle everywhere from one without places. When strict, nobody abstains: a lean within
  // the tolerance is Moldable.
  const auto judge = [&](double lean) {
    places++;
    return std::abs(lean) <= iTolerance && !isStrict ? MoldabilityUndefined : lean >= -iTolerance ? Moldable : NotMoldable;
  };
  struct Place {
    double Lean = 0, Height = 0;
    // Points into the tessellation, so a Place is good only while polygon lives.
    const ZorSurParam* Param = nullptr;
  };
  const std::optional<ZorMathPlane> plane = FindPlane(iParting);
  const ZorEquationNormalToSurface slope(iFace->GetSurface(), _PullingDirection);
  // With orientation and onSurface both 1 the sense is -1: a product of -0.1 with the pull gives a
  // lean of 0.1 - 0.0523 = 0.0477 at 3 degrees, enough to be moldable, while an upright wall gets
  // -0.0523.
  const double sense = -orientation * onSurface, onParting = 10 * Oracle()->Tolerance().Length();
  std::vector<std::optional<Place>> vertices(mesh.GetPoints().size());
  for (int vertex = 1; vertex <= mesh.GetLargestVertex(); vertex++) {
    if (!mesh.IsVertex(vertex)) continue;
    const ZorTessCldTessVertexInfo* const first = polygon->GetVertexInfo(vertex);
    if (!first || !first->GetNormal()) continue;
    // Height is lowered by ten tolerances, so that vertices nearly on the parting do not count as
    // above it. Without a plane it is 1, and every vertex has its say.
    const Place place{sense * (*first->GetNormal() * _PullingDirection) - _DraftSine,
                      plane ? HeightOver(*plane, mesh.GetPoint(vertex), _PullingDirection) - onParting : 1,
                      &first->GetSurParam()};
    // Stored before the test of the height, since the crossings further down need the vertices
    // below the parting as well.
    vertices[static_cast<std::size_t>(vertex)] = place;
    if (place.Height <= 0) continue;
    const Moldability moldability = judge(place.Lean);
    if (moldability == MoldabilityUndefined) continue;
    weighIn(answer.Face, moldability);
    // The chain names the edges that meet in this vertex, so a corner votes on each of them. The
    // lean is that of the first info.
    for (const ZorTessCldTessVertexInfo* info = first; info; info = info->Next())
      if (const int position = info->GetEdge() ? iEdges.Locate(info->GetEdge()) : 0)
        weighIn(answer.Edges[static_cast<std::size_t>(position) - 1], moldability);
  }
  // Just above the parting the face may lean less.
  for (const ZorPolyTriangle& triangle : mesh.GetTriangles())
    for (int corner = 0; corner < 3 && plane; corner++) {
      const auto &one = vertices[static_cast<std::size_t>(triangle.Vertex[corner])],
                 &next = vertices[static_cast<std::size_t>(triangle.Vertex[(corner + 1) % 3])];
      // Only a side with one end above the parting and one not above crosses it. This also keeps
      // the divisor below from being zero.
      if (!one || !next || (one->Height > 0) == (next->Height > 0)) continue;
      // Heights of 3 and -1 give 3 / 4 = 0.75, three quarters of the way from one to next.
      const double share = one->Height / (one->Height - next->Height);
      // Large triangles of round faces hide how these lean between the corners; beside a border the surface itself may go astray.
      const ZorSurParam param(one->Param->U + share * (next->Param->U - one->Param->U),
                              one->Param->V + share * (next->Param->V - one->Param->V));
      const double between = one->Lean + share * (next->Lean - one->Lean), there = sense * slope.Eval(param) - _DraftSine;
      // The larger lean is judged, so a crossing speaks against the face only if both the surface
      // and the interpolation fall short. Crossings vote on the face, not on its edges.
      if (const Moldability here = judge(there > between ? there : between); here != MoldabilityUndefined)
        weighIn(answer.Face, here);
    }
  // Every place abstained, so the whole face leans by the draft angle within the tolerance: it is
  // a draft already. This cannot happen when strict.
  if (answer.Face == MoldabilityUndefined && places > 0) {
    answer.Face = Moldable;
    answer.IsExistingDraft = true;
    std::ranges::fill(answer.Edges, Moldable);
  }
  return answer;
}

// Planes, and cones round the pulling direction, lean everywhere alike.
bool Shell::IsExistingDraftFace(const ZorFace* iFace, ZorShell* iShell) const {
  // Offset surfaces may be nested; the surface at the bottom decides the type.
  const ZorSurface* surface = iFace->GetSurface();
  while (surface->IsATypeOf(ZorType::OffsetSurface)) surface = surface->GetBaseSurface();
  const bool isCone = surface->IsATypeOf(ZorType::Cone);
  if (!isCone && !surface->IsATypeOf(ZorType::Plane)) return false;
  if (isCone && !static_cast<const ZorQuadric*>(surface)->GetAxis().Third.IsParallel(_PullingDirection)) return false;
  ZorMathDirection normal;
  // As the lean is the same everywhere, one normal inside the face is enough.
  if (!iFace->GetNormal(iFace->GetInsideParam(), normal)) return false;
  // The same lean as in ComputeFaceMoldability, but without the surface's sense, as the normal is
  // asked of the face itself. A face at exactly the draft angle gives 0.
  return std::abs(-iShell->GetOrientation(iFace) * (normal * _PullingDirection) - _DraftSine) < ZorAutoDraftAngleTolerance;
}

void Shell::CreateSupports(Analysis& ioAnalysis) {
  const ZorListPtrZorFace faces = ioAnalysis.SkinShell->GetCells<ZorFace>();
  std::vector<bool> isTaken(ioAnalysis.Faces.size());
  for (ZorFace* const first : faces) {
    // Each face goes into one group only; the first face not yet taken starts the next one.
    if (isTaken[ioAnalysis.PlaceOf(first)]) continue;
    Moldability moldability = MoldabilityUndefined;
    const ZorListPtrZorFace group = CollectFaceGroup(ioAnalysis, first, moldability);
    for (const ZorFace* const face : group) isTaken[ioAnalysis.PlaceOf(face)] = true;

    ZorListPtrZorPersistentFace persistent;
    for (ZorFace* const face : group)
      for (ZorPersistentFace* const one :
           ZorPersistentFace::GetPersistentFaceListFromZorFace(Oracle()->GetPersistentCellFactory(), face))
        if (one->GetChildren().Size() == 0) persistent.Append(one);
    auto* const support = new Support(Oracle(), ioAnalysis.Skin, ioAnalysis.SkinShell);
    AddPolyLineSupport(support);
    support->SetFaces(persistent);
    support->SetMoldability(moldability);
    support->SetSide(ioAnalysis.Side);
    // From here on the list holds only the group's existing drafts, so SetFaces has to come
    // before.
    persistent.Intersect(_ExistingDraftFaces);
    if (Oracle()->IsSwitchActive(ZorQelVersionLevel_AutoDraft_R19SP4)) support->SetExistingDraftFaces(persistent);
    ioAnalysis.Supports.push_back(support);
    // All faces of the group share one attribute, by which the support can be found again from any
    // of them.
    const auto mark = ZorHandle<ZorFaceAutoBaseAttr>::Adopt(new ZorFaceAutoBaseAttr(support));
    for (ZorFace* const face : group) GetAttributeManager().PutAttribute(face, mark);
  }
}

// Walls as far as they go on smoothly; what leaves the mould as far as it does so across the edges.
ZorListPtrZorFace Shell::CollectFaceGroup(const Analysis& iAnalysis, ZorFace* iFace, Moldability& oMoldability) const {
  oMoldability = iAnalysis.Faces[iAnalysis.PlaceOf(iFace)];
  const bool areWalls = oMoldability == NotMoldable;
  ZorListPtrZorFace group(iFace);
  std::vector<bool> isIn(iAnalysis.Faces.size());
  isIn[iAnalysis.PlaceOf(iFace)] = true;
  // The group grows while it is walked, and its size is read anew each time, so neighbours of
  // added faces are visited too.
  for (int i = 1; i <= group.Size(); i++) {
    for (const std::int32_t edge : iAnalysis.Table.EdgesOfFace(iAnalysis.Table.IndexOf(group[i]))) {
      const auto around = iAnalysis.Table.FacesOf(edge);
      // Borders of an open skin and edges with more than two faces end the group.
      if (around.size() != 2) continue;
      const auto place = static_cast<std::size_t>(edge);
      // One of the two uses is the face itself, which isIn turns away.
      for (const auto& use : around) {
        const auto next = static_cast<std::size_t>(use.Face);
        // Walls join only walls, while moldable and partly moldable faces may mix.
        if (isIn[next] || (iAnalysis.Faces[next] == NotMoldable) != areWalls) continue;
        // Walls stop at sharp edges. The others stop at an edge that a face beside it found
        // NotMoldable.
        if (areWalls ? IsSharp(iAnalysis.Table.Edges()[place], iAnalysis) : iAnalysis.Edges[place] == NotMoldable) continue;
        isIn[next] = true;
        group.Append(iAnalysis.Table.Faces()[next]);
        // Happens only among faces that are not walls: one Moldable and one PartlyMoldable face
        // make the whole group partly moldable.
        if (iAnalysis.Faces[next] != oMoldability) oMoldability = PartlyMoldable;
      }
    }
  }
  return group;
}

// An edge whose sharpness cannot be found counts as not sharp: walls go on across it and it starts
// no support edge.
bool Shell::IsSharp(const ZorEdge* iEdge, const Analysis& iAnalysis) const {
  const auto sharpness = FindEdgeSharpness(Oracle(), iEdge, iAnalysis.SkinShell, iAnalysis.Body);
  return sharpness && sharpness->IsSharp;
}

void Shell::CreateSupportEdges(const Analysis& iAnalysis) {
  for (Support* const support : iAnalysis.Supports) {
    if (!(support->GetMoldability() & MoldableOrPartly)) continue;
    // An edge may border two supports, or lie in a chain made from another edge; the first chain
    // to take it keeps it.
    for (ZorEdge* const edge : support->GetBorderEdges())
      if (!ZorAutoDraftPolyLineSupportEdge::GetFromEdge(edge) && IsSharp(edge, iAnalysis))
        CreateSupportEdge(iAnalysis, edge, support);
  }
}

// Follows the propagation of iEdge both ways while the same two supports lie beside it, and makes
// one support edge of that stretch.
void Shell::CreateSupportEdge(const Analysis& iAnalysis, ZorEdge* iEdge, Support* iSupport) {
  const ZorAutoBaseUtilities utilities(Oracle(), Oracle()->RetrieveThreadContext());
  const std::unique_ptr<ZorTopPropagationEdge> chain = utilities.PropagateEdge(iEdge, iAnalysis.Body);
  const int seed = chain ? chain->GetEdges().Locate(iEdge) : 0;
  if (!seed) return Trace("#t : Error in edge propagation");
  ZorRawCollint orientations;
  const ZorListPtrZorEdge edges = chain->GetEdges(&orientations);
  const auto supportOf = [](const ZorFace* face) -> Support* {
    ZorAutoBasePolyLineSupport* const support = face ? ZorAutoBasePolyLineSupport::GetFromFace(face) : nullptr;
    return support ? support->AsDraftSupport() : nullptr;
  };
  // The chain may run either way, so the seed tells which of its two lists of faces is on the side
  // of iSupport.
  const bool isFirstOwn = supportOf(chain->GetFirstFaces()[seed]) == iSupport;
  const ZorListPtrZorFace &own = isFirstOwn ? chain->GetFirstFaces() : chain->GetSecondFaces(),
                          &across = isFirstOwn ? chain->GetSecondFaces() : chain->GetFirstFaces();
  Support* const opposite = supportOf(across[seed]);
  if (supportOf(own[seed]) != iSupport) return Trace("#t : Error in edge propagation");
  // Without a draft support beyond the edge there is no border to make.
  if (!opposite) return;

  // Both ways from the seed, and round when the chain is closed, as long as the same two regions are beside it.
  const int count = edges.Size();
  const bool isClosed = chain->GetStartVertex() == chain->GetEndVertex();
  const auto qualifies = [&](int position) {
    Support* const beyond = supportOf(across[position]);
    // The far side may also be iSupport itself, where the chain runs on inside the region; such
    // edges become inner edges below.
    return supportOf(own[position]) == iSupport && (beyond == opposite || beyond == iSupport);
  };
  const auto step = [&](int position, int direction) {
    const int next = position + direction;
    // 0 stands for the end of an open chain. In a closed chain of 5 the step on from 5 leads to 1
    // and the step back from 1 to 5.
    return next >= 1 && next <= count ? next : !isClosed ? 0 : next < 1 ? count : 1;
  };
  std::vector<int> positions{seed};
  // Collected backwards and then reversed, so that positions follow the chain. In a closed chain
  // of 4 that qualifies throughout, seed 2 gives 2, 1, 4, 3, reversed 3, 4, 1, 2, and the walk
  // forward ends at once on meeting 3 again.
  for (int next = step(seed, -1); next && next != seed && qualifies(next); next = step(next, -1)) positions.push_back(next);
  std::ranges::reverse(positions);
  const int first = positions.front();
  for (int next = step(seed, 1); next && next != seed && next != first && qualifies(next); next = step(next, 1)) {
    if (std::ranges::find(positions, next) != positions.end()) break;
    positions.push_back(next);
  }

  // The shell owns the support edge, while the attribute below holds a plain pointer to it. The
  // pointer stays good when the vector grows, as only the unique_ptr moves.
  _SupportEdges.push_back(std::make_unique<ZorAutoDraftPolyLineSupportEdge>(Oracle(), iAnalysis.Skin));
  ZorAutoDraftPolyLineSupportEdge& border = *_SupportEdges.back();
  const auto mark = ZorHandle<ZorEdgeAutoDraftAttr>::Adopt(new ZorEdgeAutoDraftAttr(&border));
  ZorListPtr<ZorPersistentEdge> all, inner;
  for (const int position : positions) {
    all.Append(iAnalysis.Skin->AddZorEdge(Oracle()->RetrieveThreadContext(), edges[position], orientations[position]));
    if (supportOf(across[position]) == iSupport) inner.Append(all[all.Size()]);
    // Marks every edge of the stretch, so that it is known as taken when CreateSupportEdges comes
    // to it.
    _EdgeAttributes.PutAttribute(edges[position], mark);
  }
  border.SetEdges(all);
  border.SetInnerEdges(inner);
  border.SetSupports(iSupport, opposite);
}

void Shell::MarkVertices(const Analysis& iAnalysis) {
  ZorCellIndex seen;
  for (Support* const support : iAnalysis.Supports) {
    if (!(support->GetMoldability() & MoldableOrPartly)) continue;
    const ZorShell* const shell = support->GetExtractShell();
    if (!shell) return ZorQelnull();
    for (ZorVertex* const vertex : shell->GetCells<ZorVertex>()) {
      // Supports share the vertices on their borders; each is looked at once.
      if (!seen.Add(vertex)) continue;
      int sharpEdges = 0;
      short sign = 1;
      bool isSurrounded = true;
      ZorListPtrZorCell edges;
      // The edges are taken from the whole body, not just from the support's own shell, so sharp
      // edges outside the region count too.
      TopologicalBasic::GetBnddCells(vertex, iAnalysis.Body, edges);
      for (ZorCell* const cell : edges) {
        const auto* const edge = static_cast<const ZorEdge*>(cell);
        // Sharpness may change along an edge, so it is asked for at the end that lies in this
        // vertex.
        const ZorCrvParam param = edge->GetStartVertex() == vertex ? edge->GetStartParam() : edge->GetEndParam();
        const auto sharpness = FindEdgeSharpness(Oracle(), edge, iAnalysis.SkinShell, iAnalysis.Body, &param);
        // One edge of unknown sharpness is enough to leave the vertex without a mark.
        if (!sharpness) isSurrounded = false;
        if (!sharpness || !sharpness->IsSharp) continue;
        sharpEdges++;
        // A single sharp edge of convexity -1 settles the sign for the vertex.
        if (sharpness->Convexity == -1) sign = -1;
      }
      if (!isSurrounded) continue;
      using Mark = ZorAutoDraftVertexAttribute;
      // Three sharp edges or more, as at the corner of a box, make a Corner; fewer, even none,
      // give OnEdge.
      const auto mark = ZorHandle<Mark>::Adopt(new Mark(sharpEdges >= 3 ? Mark::Corner : Mark::OnEdge, sign));
      _VertexAttributes.PutAttribute(vertex, mark);
    }
  }
}

// Works in two passes: first the remains of the faces that failed in the analysis, then all other
// faces of the result that are new or not fully known. ioTold holds the faces already reported and
// gains the new ones.
void Shell::ReportFacesNotDrafted(ZorAutoBaseThreadContext* iContext, ZorPersistentBody* iResult,
                                  ZorListPtrZorFace& ioTold) const {
  const ZorBody* const result = iResult ? iResult->GetBody(iContext) : nullptr;
  if (!result) return ZorQelnull();
  ZorListPtrZorPersistentFace faces = _PartlyMoldableFaces;
  faces.Append(_NotMoldableFaces);
  faces.RemoveNulls();
  faces.RemoveDuplicates();
  const ZorBody* const before = GetInputBody()->GetBody(iContext);
  ZorBody* const parting = _DraftTool->GetPartingBody();
  const auto isMoldable = [&](ZorFace* face) {
    constexpr double tolerance = 5 * ZorAutoDraftAngleTolerance;  // faces end about where they lean enough
    return ComputeFaceMoldability(face, ZorTopTools::GetShell(result, face), tolerance, {}, parting).Face == Moldable;
  };
  ZorListPtrZorFace undrafted, judged;
  for (ZorPersistentFace* const face : faces) {
    if (_DraftTool->GetFacesToKeep().Locate(face) || !IsPersistentInside(face)) continue;
    // A face that is in the list of partly moldable ones is not taken as a wall, even if it is in
    // the other list too.
    const bool isWall = !_PartlyMoldableFaces.Locate(face);
    ZorListPtrZorFace left;
    face->GetFaceRepresentationInContainer(iContext, iResult, left);
    judged.Append(left);
    for (ZorFace* const one : left) {  // some lean now, and some lie below the parting
      // A wall that is still the very face of the input has not been drafted, so it needs no new
      // judgement.
      const bool isSame = isWall && before->Contains(one);
      if (!isSame && isMoldable(one)) continue;
      if (RisesAboveParting(one)) undrafted.Append(one);
    }
  }
  // Those that stay may have grown beside others that turned. Pockets that open below the parting have no place in the skin
  // above, and those that go on there are known in part alone.
  const auto isKnown = [&](ZorFace* face) {
    // A face that the input did not have is never known. One that it had is known without a
    // parting; with one, all its persistent faces must lie inside.
    if (!before->Contains(face)) return false;
    const auto ofFace = ZorPersistentFace::GetPersistentFaceListFromZorFace(Oracle()->GetPersistentCellFactory(), face);
    return !parting ||
           (ofFace.Size() > 0 && std::ranges::all_of(ofFace, [this](ZorPersistentFace* one) { return IsPersistentInside(one); }));
  };
  for (ZorFace* const face : result->GetCells<ZorFace>()) {
    if (judged.Locate(face) || isKnown(face) || ZorTopTools::GetShell(result, face)->GetLocation() == -1) continue;
    if (RisesAboveParting(face) && !isMoldable(face)) undrafted.Append(face);
  }
  undrafted.RemoveDuplicates();  // of a face that the parting cuts each part is known
  undrafted.Remove(ZorPersistentFace::GetListPOfPersistentFacesRepresentation(iContext, iResult, _DraftTool->GetFacesToKeep()));
  // Repeated calls with the same list warn of a face once. The list grows even when warnings are
  // off.
  undrafted.Remove(ioTold);
  ioTold.Append(undrafted);
  if (undrafted.Size() > 0 && Oracle()->AreWarningsActive())
    WarnOfFaces(Oracle(), ZorErrors::TopOpInAutoDraftFewDraftsCouldNotBeCreated_8101, undrafted);
}

// A face whose vertices all lie on the parting may still rise above it, round a hole too.
bool Shell::RisesAboveParting(const ZorFace* iFace) const {
  ZorBody* const parting = _DraftTool->GetPartingBody();
  // Without a parting every face counts as above.
  if (!parting) return true;
  ZorTopData topData(Oracle()->GetSoftwareConfiguration());
  // Samples a point inside the face and, for each edge, both ends and the middle. A full circle
  // may start and end in one vertex on the parting and still have its middle above it.
  std::vector<ZorMathPoint> places{iFace->GetSurface()->EvalPoint(iFace->GetInsideParam())};
  for (const ZorEdge* const edge : ZorTopTools::GetAllEdges(iFace)) {
    ZorCrvParam middle;
    middle.SetParam(0.5, edge->GetLimits());
    places.push_back(edge->GetStartVertex()->GetMathPoint());
    places.push_back(edge->GetEndVertex()->GetMathPoint());
    places.push_back(edge->GetEdgeCurve()->Eval(middle).Point);
  }
  // Over an endless plane the height can be computed directly; any other parting needs the
  // projections below.
  if (const std::optional<ZorMathPlane> plane = FindPlane(parting)) {
    const double least = 10 * Oracle()->Tolerance().Length();  // faces that were cut there follow the parting nearly
    return std::ranges::any_of(places,
                               [&](const ZorMathPoint& place) { return HeightOver(*plane, place, _PullingDirection) > least; });
  }
  for (const ZorMathPoint& place : places) {
    const ZorTemporary<ZorBody> point(ZorCreateTopPointXYZ(parting->GetFactory(), &topData, place.X, place.Y, place.Z));
    try {
      const std::unique_ptr<ZorHybProject> projection(
          ZorCreateTopProject(parting->GetFactory(), &topData, point.get(), parting, &_PullingDirection));
      projection->Run();
      const ZorTemporary<ZorBody> shadow(projection->GetResult());
      const ZorListPtrZorVertex found = shadow ? shadow->GetCells<ZorVertex>() : ZorListPtrZorVertex();
      // Only a single shadow tells clearly where the parting lies under the place; with none or
      // several the next place is tried.
      if (found.Size() != 1) continue;
      const ZorMathVector up = place - found[1]->GetMathPoint();
      // The vector leads from the shadow to the place, so it must point along the pull and be
      // longer than the tolerance. One such place is enough.
      if (up * _PullingDirection > 0 && up.SquareNorm() > Oracle()->Tolerance().SquareLength()) return true;
    } catch (ZorXHContext&) {
      // No shadow on the parting.
    }
  }
  // Also reached when no place has a usable shadow, so a face that lies wholly beside the parting
  // does not count as above it.
  return false;
}
