#include "AutoFillet/ZorAutoFilletPolyhedron.h"

#include "AutoBase/ZorAutoBasePolyLineSupport.h"
#include "stream/ZorQelVersionLevel.h"

using Polyhedron = ZorAutoFilletPolyhedron;
using TriangleAttribute = ZorAutoFilletPolyhedronTriangleAttribute;
using VertexAttribute = ZorAutoFilletPolyhedronVertexAttribute;

VertexAttribute* VertexAttribute::AsFilletPolyhedronVertexAttribute() { return this; }
TriangleAttribute* TriangleAttribute::AsFilletPolyhedronTriangleAttribute() { return this; }
const char* Polyhedron::GetClassNameW() const { return "ZorAutoFilletPolyhedron"; }

std::unique_ptr<Polyhedron> Polyhedron::New(ZorTopOracle* iOracle, ZorAutoBasePolyLineSupport* iSupport, double iSag,
                                            double iStep, int iDomain, std::function<double(const ZorMathPoint&)> iStepAt) {
  ZorBody* const body = iSupport->GetBody(iOracle->RetrieveThreadContext());
  if (!body) return nullptr;
  const bool maySeveral = iOracle->IsSwitchActive(ZorQelVersionLevel_AutoFillet_NonConnexPolyLineSupports);
  const int count = body->GetNumberOfDomains(), number = maySeveral && iDomain > 0 ? iDomain : 1;
  if (!maySeveral && count != 1)
    ZorQelOutput::GetErr() << "ZorAutoFilletPolyhedron::New(): error: input body has " << count << " domains.\n";
  if (number > count || (!maySeveral && count != 1)) return nullptr;
  ZorDomain* const shell = body->GetDomain(number);
  if (!shell || !shell->IsATypeOf(ZorType::Shell)) return nullptr;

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
  ZorIPolyMesh& to = *GetMesh();
  std::vector<int> numbers(static_cast<std::size_t>(from.GetLargestVertex()) + 1);
  for (int triangle = 1; triangle <= from.GetLargestTriangle(); triangle++) {
    if (!from.IsTriangle(triangle)) continue;
    int corners[3];
    for (int i = 0; i < 3; i++) {
      // The tessellation runs against the shell's normals.
      const int vertex = from.GetTriangle(triangle).Vertex[(3 - i) % 3];
      int& number = numbers[static_cast<std::size_t>(vertex)];
      if (number == 0) {
        auto contexts = ZorAutoBaseUVWContextSet::NewFromTessVertex(Oracle(), iTessellation.GetVertexInfo(vertex), iShell);
        if (!contexts) return false;
        number = to.AddVertex(from.GetPoint(vertex));
        SetVertexAttribute(number, new VertexAttribute(VertexAttribute::NotVisited, std::move(contexts), false));
      }
      corners[i] = number;
    }
    if (const int made = to.AddTriangle(corners[0], corners[1], corners[2]))
      SetTriangleAttribute(made, new TriangleAttribute(TriangleAttribute::Mixed));
  }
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
  const bool isKnownColliding = iIsOnBorder && iFirst && iSecond && iFirst->GetState() == VertexAttribute::Colliding &&
                                iSecond->GetState() == VertexAttribute::Colliding;
  return new VertexAttribute(VertexAttribute::NotVisited, std::move(iContexts), isKnownColliding);
}

ZorAutoBasePolyhedronTriangleAttribute* Polyhedron::CreateTriangleAttribute(ZorAutoBasePolyhedronTriangleAttribute* iWhole) {
  return new TriangleAttribute(iWhole->GetState());
}
