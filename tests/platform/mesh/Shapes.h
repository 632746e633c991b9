/*
 * Builds the meshes that tests share: a closed sphere with known counts, and a heap of separate
 * triangles for searches that must cope with bad shapes. Both are completed before they are
 * returned.
 */
#pragma once

#include <cmath>
#include <random>
#include <vector>

#include "mesh/ZorIPolyMesh.h"

// Meshes made by hand.
inline ZorHandle<ZorIPolyMesh> NewMesh() { return ZorHandle<ZorIPolyMesh>::Adopt(new ZorIPolyMesh); }

// A closed sphere of 2 x rings x slices - 2 x slices triangles, corners counter-clockwise from outside.
inline ZorHandle<ZorIPolyMesh> SphereMesh(int iRings, int iSlices, double iRadius = 1, const ZorMathPoint& iCentre = {}) {
  auto mesh = NewMesh();
  const auto add = [&](double theta, double phi) {
    const ZorMathVector out(std::sin(theta) * std::cos(phi), std::sin(theta) * std::sin(phi), std::cos(theta));
    return mesh->AddVertex(iCentre + iRadius * out);
  };
  // The poles become vertices 1 and 2, a single one each, so that the slices close there.
  const int top = add(0, 0), bottom = add(ZorPI, 0);
  // The top stands in for a whole ring. In the first and last rings one triangle of each pair then
  // has two equal corners, and AddTriangle refuses it, which accounts for the 2 x slices missing
  // from the count.
  std::vector<int> previous(static_cast<std::size_t>(iSlices), top);
  for (int ring = 1; ring <= iRings; ring++) {
    std::vector<int> current;
    for (int slice = 0; slice < iSlices; slice++)
      current.push_back(ring == iRings ? bottom : add(ZorPI * ring / iRings, Zor2PI * slice / iSlices));
    for (std::size_t slice = 0; slice < current.size(); slice++) {
      // The last slice returns to the first vertices instead of making its own, or the sphere
      // would have an open seam.
      const std::size_t next = (slice + 1) % current.size();
      mesh->AddTriangle(previous[slice], current[slice], current[next]);
      mesh->AddTriangle(previous[slice], current[next], previous[next]);
    }
    previous = current;
  }
  mesh->Complete();
  return mesh;
}

// Unrelated triangles of very different sizes, some of them needles.
inline ZorHandle<ZorIPolyMesh> TriangleSoup(int iCount, unsigned iSeed) {
  std::mt19937 random(iSeed);
  std::uniform_real_distribution<double> place(-10, 10), size(-1, 1), power(-4, 1);
  auto mesh = NewMesh();
  for (int triangle = 0; triangle < iCount; triangle++) {
    const ZorMathPoint corner(place(random), place(random), place(random));
    // The exponent is drawn evenly, so sizes from 0.0001 to 10 are equally common in each power of
    // ten.
    const double scale = std::pow(10, power(random));
    const ZorMathVector first = scale * ZorMathVector(size(random), size(random), size(random));
    // Triangles 0, 5, 10 and so on are needles: the third corner lies beside the middle of the
    // first side, at scale 1 by about 0.00001.
    const ZorMathVector second = triangle % 5 ? scale * ZorMathVector(size(random), size(random), size(random))
                                              : 0.5 * first + 1e-5 * scale * ZorMathVector(size(random), size(random), 0);
    mesh->AddTriangle(mesh->AddVertex(corner), mesh->AddVertex(corner + first), mesh->AddVertex(corner + second));
  }
  mesh->Complete();
  return mesh;
}
