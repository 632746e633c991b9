/*
 * Turns one shell of a support's body into a triangle mesh whose vertices and triangles carry the
 * fillet's attributes. New picks the shell, tessellates it on its own and has Fill copy the
 * result, so that the temporary tessellation can go. Vertices start as not visited and triangles
 * as mixed. The two Create methods supply attributes for elements added later, derived from those
 * of the elements they come from.
 */
#include "AutoFillet/ZorAutoFilletPolyhedron.h"

#include "AutoBase/ZorAutoBasePolyLineSupport.h"
#include "stream/ZorQelVersionLevel.h"

using Polyhedron = ZorAutoFilletPolyhedron;
using TriangleAttribute = ZorAutoFilletPolyhedronTriangleAttribute;
using PolyhedronVertexAttribute = ZorAutoFilletPolyhedronVertexAttribute;

PolyhedronVertexAttribute* PolyhedronVertexAttribute::AsFilletPolyhedronVertexAttribute() { return this; }
TriangleAttribute* TriangleAttribute::AsFilletPolyhedronTriangleAttribute() { return this; }
const char* Polyhedron::GetClassNameW() const { return "ZorAutoFilletPolyhedron"; }

// Answers null if there is no body, if the domain is out of range or not a shell, or if the
// tessellation or the filling fails.
std::unique_ptr<Polyhedron> Polyhedron::New(ZorTopOracle* iOracle, ZorAutoBasePolyLineSupport* iSupport, double iSag,
                                            double iStep, int iDomain, ZorTessSettings::StepAt iStepAt) {
  ZorBody* const body = iSupport->GetBody(iOracle->RetrieveThreadContext());
  if (!body) return nullptr;
  const bool maySeveral = iOracle->IsSwitchActive(ZorQelVersionLevel_AutoFillet_NonConnexPolyLineSupports);
  // With the switch active a positive iDomain picks the shell and 0 means the first: of 3 domains,
  // 2 is taken and 4 gives null. Without the switch iDomain is ignored and the body must have
  // exactly one domain.
  const int count = body->GetNumberOfDomains(), number = maySeveral && iDomain > 0 ? iDomain : 1;
  if (!maySeveral && count != 1)
    ZorQelOutput::GetErr() << "ZorAutoFilletPolyhedron::New(): error: input body has " << count << " domains.\n";
  if (number > count || (!maySeveral && count != 1)) return nullptr;
  ZorDomain* const shell = body->GetDomain(number);
  if (!shell || !shell->IsATypeOf(ZorType::Shell)) return nullptr;

  // The shell goes into a temporary body of its own, so that the other domains are not tessellated
  // with it.
  const ZorTemporary<ZorBody> alone(body->GetFactory()->CreateBody());
  alone->AddDomain(shell);
  const ZorTemporary<ZorCldPolygon> tessellation(body->GetFactory()->CreateCldPolygon(nullptr));
  ZorTessSettings settings(static_cast<float>(iSag), static_cast<float>(iStep), static_cast<float>(ZorPI / 4), 0, 2, 3);
  settings.SetStepAt(std::move(iStepAt));
  if (TesselateInCl(alone.get(), settings, tessellation.get(), 0, 1, 0, iOracle->GetSoftwareConfiguration()) != 0) return nullptr;
  const auto mesh = ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh);
  std::unique_ptr<Polyhedron> polyhedron(new Polyhedron(iOracle, true, mesh, iSag));
  if (polyhedron->Fill(*tessellation, shell)) return polyhedron;
  ZorQelnull();
  return nullptr;
}

bool Polyhedron::Fill(const ZorCldPolygon& iTessellation, const ZorDomain* iShell) {
  const ZorIPolyMesh& from = *iTessellation.GetMesh();
  // The triangles are copied because the corners are exchanged: 1-2-3 becomes 1-3-2, which turns
  // the triangle over while its number and its vertices stay the same.
  std::vector<ZorPolyTriangle> triangles(from.GetTriangles().begin(), from.GetTriangles().end());
  for (ZorPolyTriangle& triangle : triangles) std::swap(triangle.Vertex[1], triangle.Vertex[2]);  // it runs against the normals
  GetMesh()->Assign({from.GetPoints().begin(), from.GetPoints().end()}, std::move(triangles));
  GetMesh()->Complete();  // what the tessellation has out of use stays so
  // The numbers of the tessellation hold for the new mesh too, so its vertex information can be
  // assigned number by number. They may have gaps, hence the tests for use.
  for (int vertex = 1; vertex <= from.GetLargestVertex(); vertex++) {
    if (!from.IsVertex(vertex)) continue;
    auto contexts = ZorAutoBaseUVWContextSet::NewFromTessVertex(Oracle(), iTessellation.GetVertexInfo(vertex), iShell);
    // One vertex without contexts fails the whole filling, and New then drops the half-filled
    // polyhedron.
    if (!contexts) return false;
    SetVertexAttribute(vertex, new PolyhedronVertexAttribute(PolyhedronVertexAttribute::NotVisited, std::move(contexts), false));
  }
  for (int triangle = 1; triangle <= from.GetLargestTriangle(); triangle++)
    if (from.IsTriangle(triangle)) SetTriangleAttribute(triangle, new TriangleAttribute(TriangleAttribute::Mixed));
  return true;
}

ZorAutoBasePolyhedronVertexAttribute* Polyhedron::CreateVertexAttribute(ZorAutoBasePolyhedronVertexAttribute* iFirst,
                                                                        ZorAutoBasePolyhedronVertexAttribute* iSecond,
                                                                        bool iIsOnBorder,
                                                                        std::unique_ptr<ZorAutoBaseUVWContextSet> iContexts) {
  if (!iContexts) {
    ZorQelnull();
    return nullptr;
  }
  // A new vertex counts as colliding beforehand only on the border and between two colliding
  // vertices; if one of them is absent or in another state, it has to be tested. Its state is
  // NotVisited in either case.
  const bool isKnownColliding = iIsOnBorder && iFirst && iSecond && iFirst->GetState() == PolyhedronVertexAttribute::Colliding &&
                                iSecond->GetState() == PolyhedronVertexAttribute::Colliding;
  return new PolyhedronVertexAttribute(PolyhedronVertexAttribute::NotVisited, std::move(iContexts), isKnownColliding);
}

// The new triangle takes over the state of the one it comes from, so iWhole must not be null.
ZorAutoBasePolyhedronTriangleAttribute* Polyhedron::CreateTriangleAttribute(ZorAutoBasePolyhedronTriangleAttribute* iWhole) {
  return new TriangleAttribute(iWhole->GetState());
}
