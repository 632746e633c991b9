/*
 * Checks three helpers on ZorPersistentUtilities: ordering loose edges into a chain, finding the
 * free ends of edges with given orientations, and taking faces out of a body. Edge cases are
 * written as letter pairs; the fixture turns each letter into one shared vertex, and NameOf turns
 * the resulting vertices back into letters to compare with the expected string.
 */
#include "PersistentFixture.h"
#include "persistent/ZorPersistentUtilities.h"
#include "support/Bodies.h"
#include "topology/ZorTopTools.h"

class Utilities : public PersistentBodies {
 protected:
  // Edges between vertices with one letter each, "ab" from a to b.
  ZorListPtr<ZorEdge> Edges(const std::vector<std::string>& iEdges) {
    ZorListPtr<ZorEdge> edges;
    for (const std::string& ends : iEdges) edges.Append(MakeEdge(Factory, At(ends[0]), At(ends[1])));
    return edges;
  }
  // Creates the vertex on first use and returns the same pointer afterwards, so "ab" and "bc"
  // really share b. The letter's code serves as an angle in radians, which puts different letters
  // at different points of the circle.
  ZorVertex* At(char iName) {
    ZorVertex*& vertex = Vertices[iName];
    const double angle = iName;
    if (!vertex) vertex = ZorTopBuilder(Factory).CreateVertex(ZorMathPoint(10 * std::cos(angle), 10 * std::sin(angle), 0));
    return vertex;
  }
  // A null vertex matches no entry and gives "-", so two missing ends read "--".
  std::string NameOf(const ZorVertex* iVertex) {
    for (const auto& [name, vertex] : Vertices)
      if (vertex == iVertex) return {name};
    return "-";
  }
  std::map<char, ZorVertex*> Vertices;
};

TEST_F(Utilities, OrdersEdges) {
  struct Case {
    std::vector<std::string> Edges;
    const char* Way;  // through which vertices; nothing when they aren't one chain
    const char* Ends;
  };
  const Case cases[] = {
      {{"bc"}, "bc", "bc"},        {{"bc", "dc", "ab"}, "abcd", "ad"},
      {{"bc", "ac"}, "bca", "ba"}, {{"ab", "cb", "ca"}, "abca", "--"},
      {{"ab", "cd"}, "", "ab"},    {{"ab", "bc", "ca", "de"}, "", "aa"},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.Way);
    ZorListPtr<ZorEdge> ordered;
    ZorRawCollint orientations;
    ZorVertex *start = nullptr, *end = nullptr;
    const int isChain = ZorPersistentUtilities::OrientListOfEdges(Edges(test.Edges), ordered, orientations, start, end);
    EXPECT_EQ(isChain, *test.Way ? 1 : 0);
    EXPECT_EQ(NameOf(start) + NameOf(end), test.Ends);
    // Without a chain only the ends are compared: "ab", "cd" still reports a and b.
    if (!isChain) continue;
    // Walks the chain by its orientations: "bc", "dc", "ab" becomes ab, bc, and dc reversed, which
    // reads "abcd".
    std::string way = NameOf(orientations[1] == 1 ? ordered[1]->GetStartVertex() : ordered[1]->GetEndVertex());
    for (int i = 1; i <= ordered.Size(); i++)
      way += NameOf(orientations[i] == 1 ? ordered[i]->GetEndVertex() : ordered[i]->GetStartVertex());
    EXPECT_EQ(way, test.Way);
  }
}

TEST_F(Utilities, FindsTheEndsOfOrientedEdges) {
  struct Case {
    std::vector<std::string> Edges;
    std::vector<int> Orientations;
    const char* Ends;
  };
  const Case cases[] = {
      {{"bc", "dc", "ab"}, {1, -1, 1}, "ad"}, {{"bc", "dc", "ab"}, {-1, 1, -1}, "da"}, {{"ab"}, {-1}, "ba"},
      {{"bc", "dc", "ab"}, {1, 1, 1}, "--"},  {{"ab", "bc", "ca"}, {1, 1, 1}, "--"},   {{"ab", "cd"}, {1, 1}, "--"},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.Ends);
    ZorRawCollint orientations;
    for (const int orientation : test.Orientations) orientations.Append(orientation);
    ZorVertex *start = nullptr, *end = nullptr;
    ZorEdge* first = nullptr;
    const ZorListPtr<ZorEdge> edges = Edges(test.Edges);
    const bool isFound = ZorPersistentUtilities::FindPseudoWireExtremities(edges, orientations, start, end, &first);
    EXPECT_EQ(isFound, start != nullptr);
    EXPECT_EQ(NameOf(start) + NameOf(end), test.Ends);
    // The first test also keeps a null first edge from being dereferenced.
    EXPECT_TRUE(!isFound || first->GetStartVertex() == start || first->GetEndVertex() == start);
  }
}

TEST_F(Utilities, RemovesFaces) {
  ZorBody* const box = MakeBody(::MakeBox(gp_Pnt(0, 0, 0), gp_Pnt(30, 20, 10)));
  ZorListPtr<ZorFace> level;
  // Only the four walls are taller than 1; the flat top and bottom stay and, touching nowhere,
  // form two domains.
  for (ZorFace* face : box->GetCells<ZorFace>())
    if (face->GetBoundingBox().GetHigh().Z - face->GetBoundingBox().GetLow().Z > 1) level.Append(face);
  const ZorBody* const rest = ZorPersistentUtilities::RemoveFaces(box, level);
  ASSERT_EQ(rest->GetNumberOfDomains(), 2);
  for (const ZorCell* face : rest->GetCells(2)) {
    // The remaining faces must be the box's own objects, not copies, and keep their orientation in
    // the shell.
    EXPECT_TRUE(box->Contains(face));
    EXPECT_EQ(ZorTopTools::GetShell(rest, face)->GetOrientation(face), ZorTopTools::GetShell(box, face)->GetOrientation(face));
  }
  EXPECT_EQ(ZorPersistentUtilities::RemoveFaces(box, box->GetCells<ZorFace>()), nullptr);
}
