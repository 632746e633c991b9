/*
 * Copies a polygon's mesh into compact arrays of positions and triangles, numbered from 1 without
 * gaps. New walks through the triangles, copies each vertex at its first use, and gathers the box
 * on the way. Vertex data and triangle attributes are optional arrays that run parallel to the
 * positions and triangles, so one number serves for both. The getters raise a fatal error for a
 * number out of range.
 */
#include "AutoBase/ZorAutoBaseStaticPolyhedron.h"

std::unique_ptr<ZorAutoBaseStaticPolyhedron> ZorAutoBaseStaticPolyhedron::New(ZorTopOracle* iOracle, ZorCldPolygon* ioPolygon,
                                                                              double iInflation, bool iKeepVertexData,
                                                                              bool iTakeTriangleAttributes,
                                                                              const ZorMathTransformation* iTransformation) {
  // No polygon, or a mesh without vertices, gives null, while vertices without triangles give a
  // message and an empty polyhedron.
  if (!ioPolygon || ioPolygon->GetMesh()->GetNumberOfVertices() < 1) return nullptr;
  const ZorIPolyMesh& mesh = *ioPolygon->GetMesh();
  if (!mesh.GetNumberOfTriangles())
    ZorQelOutput::GetErr() << "ZorAutoBaseStaticPolyhedron::New(): No triangles in input for " << mesh.GetNumberOfVertices()
                           << " points\n";

  std::unique_ptr<ZorAutoBaseStaticPolyhedron> polyhedron(new ZorAutoBaseStaticPolyhedron(iOracle));
  polyhedron->_Triangles.reserve(static_cast<std::size_t>(mesh.GetNumberOfTriangles()));
  polyhedron->_Positions.reserve(static_cast<std::size_t>(mesh.GetNumberOfVertices()));

  // Vertices get their numbers in the order in which triangles use them; others are left out.
  std::vector<int> numbers(mesh.GetPoints().size(), 0);
  const auto copyVertex = [&](int vertex) {
    // 0 means not copied yet. If the first triangle uses mesh vertices 7, 3 and 9, they become 1,
    // 2 and 3, and a later triangle with vertex 3 gets 2 again.
    int& number = numbers[static_cast<std::size_t>(vertex)];
    if (!number) {
      const ZorMathPoint& point = mesh.GetPoint(vertex);
      polyhedron->_Positions.push_back(iTransformation ? *iTransformation * point : point);
      polyhedron->_Box.AddInside(polyhedron->_Positions.back());
      if (iKeepVertexData) polyhedron->_VertexData.push_back(ioPolygon->TakeVertexAttribute(vertex));
      // Read after the push, so the count is the number of the new vertex.
      number = polyhedron->GetNumberOfVertices();
    }
    return number;
  };
  // Triangle numbers in the mesh may have gaps, so the loop runs to the largest one, and the
  // copies close up.
  for (int triangle = 1; triangle <= mesh.GetLargestTriangle(); ++triangle) {
    if (!mesh.IsTriangle(triangle)) continue;
    const int(&corners)[3] = mesh.GetTriangle(triangle).Vertex;
    Triangle copy;
    for (int corner = 0; corner < 3; ++corner) copy.Vertex[corner] = copyVertex(corners[corner]);
    polyhedron->_Triangles.push_back(copy);
    if (iTakeTriangleAttributes) polyhedron->_TriangleAttributes.push_back(ioPolygon->TakeTriangleAttribute(triangle));
  }
  if (polyhedron->_Triangles.empty())
    ZorQelOutput::GetErr() << "ZorAutoBaseStaticPolyhedron::New(): No triangles in output\n";
  else
    polyhedron->_Box.Inflate(iInflation / 2);
  return polyhedron;
}

const ZorMathPoint& ZorAutoBaseStaticPolyhedron::GetVertexPosition(int iVertex) const {
  if (iVertex < 1 || iVertex > GetNumberOfVertices())
    ZorFatalError("AssertionFailed:_VerticesPosition && 0 < v && v <= _NbVertices");
  return _Positions[static_cast<std::size_t>(iVertex) - 1];
}

int ZorAutoBaseStaticPolyhedron::GetTriangle(int iTriangle, int (&oVertices)[3]) const {
  if (iTriangle < 1 || iTriangle > GetNumberOfTriangles())
    ZorFatalError("AssertionFailed:_NoVertices && 0 < t && t <= _NbTriangles");
  std::copy_n(_Triangles[static_cast<std::size_t>(iTriangle) - 1].Vertex, 3, oVertices);
  return 0;
}

ZorCldAttribute* ZorAutoBaseStaticPolyhedron::GetVertex(int iVertex) const {
  if (iVertex < 1 || iVertex > GetNumberOfVertices()) ZorFatalError("AssertionFailed:0 < v && v <= _NbVertices");
  // Without iKeepVertexData the array is empty, and each valid vertex number gives null.
  return _VertexData.empty() ? nullptr : _VertexData[static_cast<std::size_t>(iVertex) - 1];
}

ZorCldAttribute* ZorAutoBaseStaticPolyhedron::GetTriangleInfo(int iTriangle) const {
  if (iTriangle < 1 || iTriangle > GetNumberOfTriangles()) ZorFatalError("AssertionFailed:0 < t && t <= _NbTriangles");
  // Null as well when New was not told to take triangle attributes.
  return _TriangleAttributes.empty() ? nullptr : _TriangleAttributes[static_cast<std::size_t>(iTriangle) - 1];
}
