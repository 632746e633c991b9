/*
 * Compares the last tangent of each directed edge with the first tangent of the next one, and
 * takes in the joint from last to first edge if the wire is closed.
 */
#include "curves/ZorWireAnalysis.h"

#include "topology/ZorDirectedEdge.h"

int ZorWireAnalysis::IsG1(double iAngle) const {
  const std::vector<ZorDirectedEdge> edges = ZorGetDirectedEdges(_Wire);
  for (std::size_t next = _Wire->IsClosed() ? 0 : 1; next < edges.size(); next++) {
    const ZorDirectedEdge &before = edges[next == 0 ? edges.size() - 1 : next - 1], &after = edges[next];
    if (before.GetTangent(before.GetLastParam()).GetAngleTo(after.GetTangent(after.GetFirstParam())) > iAngle) return 0;
  }
  return 1;
}
