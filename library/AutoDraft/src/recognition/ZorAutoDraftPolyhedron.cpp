/*
 * Turns the tessellation of a support's body into a polyhedron whose vertices and triangles lead
 * back to the topology: a vertex carries UVW contexts, a triangle its face. New checks the
 * support, tessellates its body and hands the result to Fill, which copies it into the
 * polyhedron's own mesh and hangs an attribute on each vertex and triangle it adds. The two Create
 * methods derive an attribute from an existing one, so that transformation, support and face carry
 * over.
 */
#include "AutoDraft/ZorAutoDraftPolyhedron.h"

#include "math/ZorMathConstants.h"

using Polyhedron = ZorAutoDraftPolyhedron;
using TriangleAttribute = ZorAutoDraftPolyhedronTriangleAttribute;
using PolyhedronVertexAttribute = ZorAutoDraftPolyhedronVertexAttribute;

PolyhedronVertexAttribute* PolyhedronVertexAttribute::AsDraftPolyhedronVertexAttribute() { return this; }
TriangleAttribute* TriangleAttribute::AsDraftPolyhedronTriangleAttribute() { return this; }
const char* Polyhedron::GetClassNameW() const { return "ZorAutoDraftPolyhedron"; }

// The place is evaluated from the first UV context, not read from the mesh, and then transformed
// if there is a transformation. Without any context ioPoint stays as it was.
void PolyhedronVertexAttribute::GetPosition(ZorMathPoint& ioPoint) const {
  if (!GetUVWContexts() || GetUVWContexts()->GetUVContexts().empty()) return ZorQelnull();
  GetUVWContexts()->GetUVContexts()[0].EvalPoint(ioPoint);
  if (_Transformation) ioPoint = *_Transformation * ioPoint;
}

std::unique_ptr<Polyhedron> Polyhedron::New(ZorTopOracle* iOracle, ZorAutoDraftPolyLineSupport* iSupport, double iSag,
                                            double iStep, const ZorMathTransformation* iTransformation) {
  const ZorBody* body = nullptr;
  ZorShell* const shell = iSupport ? iSupport->GetExtractShell(&body) : nullptr;
  if (!shell) {
    ZorQelnull();
    return nullptr;
  }
  // The tessellation lives only as long as this call, so Fill has to copy points and triangles out
  // of it.
  const ZorTemporary<ZorCldPolygon> tessellation(body->GetFactory()->CreateCldPolygon(nullptr));
  const ZorTessSettings settings(static_cast<float>(iSag), static_cast<float>(iStep), static_cast<float>(ZorPIBY4), 0, 2, 3);
  if (TesselateInCl(body, settings, tessellation.get(), 1, 5, 0, iOracle->GetSoftwareConfiguration()) == 1) return nullptr;
  std::unique_ptr<Polyhedron> polyhedron(new Polyhedron(iOracle, true, ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh), iSag));
  if (polyhedron->Fill(*tessellation, shell, iSupport, iTransformation)) return polyhedron;
  ZorQelnull();
  return nullptr;
}

bool Polyhedron::Fill(const ZorCldPolygon& iTessellation, const ZorDomain* iShell, ZorAutoDraftPolyLineSupport* iSupport,
                      const ZorMathTransformation* iTransformation) {
  const ZorIPolyMesh& from = *iTessellation.GetMesh();
  ZorIPolyMesh& to = *GetMesh();
  // Maps vertex numbers of the tessellation to those of the new mesh. Numbers start at 1, hence
  // the extra place, and 0 means not copied yet, so a vertex shared by several triangles is added
  // once and gets one attribute.
  std::vector<int> numbers(static_cast<std::size_t>(from.GetLargestVertex()) + 1);
  for (int triangle = 1; triangle <= from.GetLargestTriangle(); triangle++) {
    const ZorTessCldTessTriangleInfo* const info = iTessellation.GetTriangleInfo(triangle);
    if (!from.IsTriangle(triangle)) continue;
    if (!info || !info->GetFace()) return false;
    int corners[3];
    // For i = 0, 1, 2 the index (3 - i) % 3 gives 0, 2, 1: the first corner stays and the winding
    // turns round.
    for (int i = 0; i < 3; i++) {
      // The tessellation runs against the shell's normals.
      const int vertex = from.GetTriangle(triangle).Vertex[(3 - i) % 3];
      int& number = numbers[static_cast<std::size_t>(vertex)];
      if (number == 0) {
        auto contexts = ZorAutoBaseUVWContextSet::NewFromTessVertex(Oracle(), iTessellation.GetVertexInfo(vertex), iShell);
        if (!contexts) return false;
        number = to.AddVertex(from.GetPoint(vertex));
        SetVertexAttribute(number, new PolyhedronVertexAttribute(std::move(contexts), iTransformation, iSupport));
      }
      corners[i] = number;
    }
    // AddTriangle may answer 0, and then there is no triangle to hang an attribute on.
    if (const int made = to.AddTriangle(corners[0], corners[1], corners[2]))
      SetTriangleAttribute(made, new TriangleAttribute(TriangleAttribute::Mixed, info->GetFace()));
  }
  return true;
}

// Transformation and support come from the first parent alone; the second parent and the flag have
// no influence.
ZorAutoBasePolyhedronVertexAttribute* Polyhedron::CreateVertexAttribute(ZorAutoBasePolyhedronVertexAttribute* iFirst,
                                                                        ZorAutoBasePolyhedronVertexAttribute*, bool,
                                                                        std::unique_ptr<ZorAutoBaseUVWContextSet> iContexts) {
  const PolyhedronVertexAttribute* const first = iFirst ? iFirst->AsDraftPolyhedronVertexAttribute() : nullptr;
  if (!iContexts || !first) {
    ZorQelnull();
    return nullptr;
  }
  return new PolyhedronVertexAttribute(std::move(iContexts), first->GetTransformation(), first->GetSupport());
}

// iWhole must not be null. If it is an attribute of another kind, the state still carries over but
// the face is null.
ZorAutoBasePolyhedronTriangleAttribute* Polyhedron::CreateTriangleAttribute(ZorAutoBasePolyhedronTriangleAttribute* iWhole) {
  const TriangleAttribute* const whole = iWhole->AsDraftPolyhedronTriangleAttribute();
  return new TriangleAttribute(iWhole->GetState(), whole ? whole->GetFace() : nullptr);
}
