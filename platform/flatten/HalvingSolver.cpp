/*
 * Solves large sparse symmetric systems over a mesh by nested dissection: the constructor settles
 * the order of elimination from points and triangles, Factor fills in the numbers, and Solve
 * applies them to a right side. Parts are stored with halves before the part that joins them and
 * the root last, and every phase relies on that order. While factoring, a part hands its Schur
 * complement, Rest, to the part above, which adds it to its own triangles and drops it. Factor can
 * be called again with new forms for the same mesh; Solve needs a Factor that has succeeded.
 */
#include "flatten/HalvingSolver.h"

#include <Eigen/Cholesky>
#include <algorithm>
#include <future>

#include "math/ZorMathBox.h"
#include "stream/ZorWatchedRun.h"

namespace {

constexpr std::size_t smallestPart = 40;  // vertices; dividing further costs more than it saves
constexpr int threadedDepth = 3;

// Two values for each vertex in the order of the list, so that the rows match those of Inner for
// Own and of Outer for Rim.
Eigen::VectorXd Gather(const std::vector<int>& iVertices, const std::vector<FlatPoint>& iFrom) {
  Eigen::VectorXd values(2 * static_cast<Eigen::Index>(iVertices.size()));
  Eigen::Index row = 0;
  for (const int vertex : iVertices) {
    values.segment<2>(row) = At(iFrom, vertex);
    row += 2;
  }
  return values;
}

void Scatter(const std::vector<int>& iVertices, const Eigen::VectorXd& iValues, std::vector<FlatPoint>& oTo) {
  Eigen::Index row = 0;
  for (const int vertex : iVertices) {
    At(oTo, vertex) = iValues.segment<2>(row);
    row += 2;
  }
}

double GetCoordinate(const ZorMathPoint& iPoint, int iAxis) { return iAxis == 0 ? iPoint.X : iAxis == 1 ? iPoint.Y : iPoint.Z; }

}  // namespace

HalvingSolver::HalvingSolver(const std::vector<ZorMathPoint>& iPoints, const std::vector<MeshTriangle>& iTriangles,
                             const std::vector<bool>& iHeld)
    : _Points(iPoints), _Triangles(iTriangles), _Neighbours(iPoints.size()), _Order(iPoints.size(), -1), _Marks(iPoints.size()) {
  const auto isFree = [&](int vertex) { return !iHeld[static_cast<std::size_t>(vertex)]; };
  // An edge between two triangles enters these lists twice, and Divide removes the doubles from
  // the rim. Held vertices are left out and so get no place in a part.
  for (const MeshTriangle& triangle : iTriangles)
    for (const int vertex : triangle)
      for (const int other : triangle)
        if (vertex != other && isFree(vertex) && isFree(other)) At(_Neighbours, vertex).push_back(other);
  std::vector<int> free;
  for (int vertex = 0; vertex < static_cast<int>(iPoints.size()); vertex++)
    if (isFree(vertex)) free.push_back(vertex);
  // With every vertex held there are no parts: Factor then succeeds at once and Solve changes
  // nothing.
  if (!free.empty()) Divide(free);
  FindPlaces(iHeld);
}

// Halves stand before the part that joins them. Answers the part's place.
int HalvingSolver::Divide(std::vector<int>& ioVertices) {
  // Stays a local until the halves are done, since the calls for them append to _Parts and can
  // move its elements.
  Part part;
  const int start = _Solved;
  if (ioVertices.size() > smallestPart) {
    ZorMathBox box;
    for (const int vertex : ioVertices) box.AddInside(At(_Points, vertex));
    const ZorMathVector size = box.GetHigh() - box.GetLow();
    const int axis = size.X >= size.Y && size.X >= size.Z ? 0 : size.Y >= size.Z ? 1 : 2;
    const auto middle = ioVertices.begin() + static_cast<std::ptrdiff_t>(ioVertices.size() / 2);
    // Splits by count and not by coordinate, so that equal coordinates still give two halves: 41
    // vertices become 20 and 21.
    std::nth_element(ioVertices.begin(), middle, ioVertices.end(), [&](int first, int second) {
      return GetCoordinate(At(_Points, first), axis) < GetCoordinate(At(_Points, second), axis);
    });
    // Marks are new for each call. A neighbour outside this part holds another one and can't be
    // taken for a member of the high half.
    const int low = ++_LastMark, high = ++_LastMark;
    for (auto vertex = ioVertices.begin(); vertex != ioVertices.end(); ++vertex)
      At(_Marks, *vertex) = vertex < middle ? low : high;
    std::vector<int> halves[2];
    for (const int vertex : ioVertices) {
      const bool isLow = At(_Marks, vertex) == low;
      // Low vertices that touch the high half become the cut. No edge joins what is left of the
      // halves, so they can be eliminated independently. If all low ones are on the cut, that half
      // stays -1.
      const bool isOnCut =
          isLow && std::ranges::any_of(At(_Neighbours, vertex), [&](int other) { return At(_Marks, other) == high; });
      (isOnCut ? part.Own : halves[isLow ? 0 : 1]).push_back(vertex);
    }
    for (int half = 0; half < 2; half++)
      if (!halves[half].empty()) part.Halves[half] = Divide(halves[half]);
  } else {
    part.Own = ioVertices;
  }
  for (const int vertex : part.Own) At(_Order, vertex) = _Solved++;
  for (const int half : part.Halves)
    if (half >= 0) part.Rim.insert(part.Rim.end(), At(_Parts, half).Rim.begin(), At(_Parts, half).Rim.end());
  for (const int vertex : part.Own)
    part.Rim.insert(part.Rim.end(), At(_Neighbours, vertex).begin(), At(_Neighbours, vertex).end());
  // Numbers from start on were given in this part and its halves. The others here are still -1, as
  // the cuts above keep this part apart from what was solved before it.
  std::erase_if(part.Rim, [&](int vertex) { return At(_Order, vertex) >= start; });
  std::ranges::sort(part.Rim);
  part.Rim.erase(std::ranges::unique(part.Rim).begin(), part.Rim.end());
  _Parts.push_back(std::move(part));
  return static_cast<int>(_Parts.size()) - 1;
}

// Each triangle is added where the first of its corners is solved.
void HalvingSolver::FindPlaces(const std::vector<bool>& iHeld) {
  const int none = static_cast<int>(_Parts.size());
  std::vector<int> owners(_Points.size(), none);
  for (int part = 0; part < none; part++)
    for (const int vertex : At(_Parts, part).Own) At(owners, vertex) = part;
  for (int triangle = 0; triangle < static_cast<int>(_Triangles.size()); triangle++) {
    int owner = none;
    // Parts are numbered in the order of solving, so the smallest is the first. The other free
    // corners are neighbours of that one and lie in the same part's Own or Rim. Triangles with
    // held corners alone go to no part.
    for (const int vertex : At(_Triangles, triangle)) owner = std::min(owner, At(owners, vertex));
    if (owner < none) At(_Parts, owner).Triangles.push_back(triangle);
  }
  for (Part& part : _Parts) {
    int place = 0;
    // From here on _Marks holds places, Own first and then Rim. They hold for this part alone, so
    // Corners and Above are filled before the next part writes over them.
    for (const std::vector<int>* const vertices : {&part.Own, &part.Rim})
      for (const int vertex : *vertices) At(_Marks, vertex) = place++;
    for (const int triangle : part.Triangles)
      for (const int vertex : At(_Triangles, triangle))
        part.Corners.push_back(iHeld[static_cast<std::size_t>(vertex)] ? -1 : At(_Marks, vertex));
    for (const int half : part.Halves)
      if (half >= 0)
        for (const int vertex : At(_Parts, half).Rim) At(_Parts, half).Above.push_back(At(_Marks, vertex));
  }
}

bool HalvingSolver::Factor(const std::vector<Form>& iForms) { return _Parts.empty() || Factor(_Parts.size() - 1, iForms, 0); }

bool HalvingSolver::Factor(std::size_t iPart, const std::vector<Form>& iForms, int iDepth) {
  ZorGoOn();
  Part& part = _Parts[iPart];
  const auto factorHalf = [&](int half) { return half < 0 || Factor(static_cast<std::size_t>(half), iForms, iDepth + 1); };
  std::future<bool> other;
  // Three levels that fork give at most eight branches at once. They share _Parts, but each writes
  // to parts below its own half.
  if (iDepth < threadedDepth && part.Halves[0] >= 0 && part.Halves[1] >= 0)
    other = std::async(std::launch::async, [&factorHalf, half = part.Halves[0], run = ZorWatchedRun::GetInnermost()] {
      const ZorWatchedRun::Help help(run);
      return factorHalf(half);
    });
  const bool isFirstGood = other.valid() || factorHalf(part.Halves[0]);
  const bool isSecondGood = isFirstGood && factorHalf(part.Halves[1]);
  // Waits for the thread even when the second half has failed, as it still uses local references.
  if (other.valid() && !other.get()) return false;
  if (!isSecondGood) return false;

  const auto own = 2 * static_cast<Eigen::Index>(part.Own.size()), rim = 2 * static_cast<Eigen::Index>(part.Rim.size());
  const Eigen::MatrixXd front = Assemble(part, iForms);
  part.Outer = front.bottomLeftCorner(rim, own);
  part.Rest = front.bottomRightCorner(rim, rim);
  part.Outer = front.bottomLeftCorner(rim, own);  // also where a skin falls apart by itself and nothing was cut
  if (own > 0) {
    // Block Cholesky: from the blocks A, B below it and S come Inner = L with L L' = A, Outer = B
    // L'^-1 and Rest = S - Outer Outer'. With the numbers 4, 2 and 5 these are 2, 1 and 4.
    const Eigen::LLT<Eigen::MatrixXd> inner(front.topLeftCorner(own, own).selfadjointView<Eigen::Lower>());
    if (inner.info() != Eigen::Success) return false;
    part.Inner = inner.matrixL();
    if (rim > 0) {
      part.Inner.triangularView<Eigen::Lower>().transpose().solveInPlace<Eigen::OnTheRight>(part.Outer);
      part.Rest.selfadjointView<Eigen::Lower>().rankUpdate(part.Outer, -1);
    }
  }
  for (Eigen::Index row = 0; row < rim; row += 2)
    part.Rest(row, row + 1) = part.Rest(row + 1, row);  // whole blocks are read above
  return true;
}

// The lower half of the part's own sum and what its halves leave to it.
Eigen::MatrixXd HalvingSolver::Assemble(const Part& iPart, const std::vector<Form>& iForms) {
  const auto size = 2 * static_cast<Eigen::Index>(iPart.Own.size() + iPart.Rim.size());
  Eigen::MatrixXd front = Eigen::MatrixXd::Zero(size, size);
  const int* corners = iPart.Corners.data();
  for (const int triangle : iPart.Triangles) {
    const Form& form = At(iForms, triangle);
    // Takes whichever blocks fall into the lower half of the front, so a form must be filled on
    // both sides of its diagonal. Held corners have the place -1 and drop out.
    for (int i = 0; i < 3; i++)
      for (int j = 0; j < 3; j++)
        if (corners[i] >= corners[j] && corners[j] >= 0)
          front.block<2, 2>(2 * corners[i], 2 * corners[j]) += form.block<2, 2>(2 * i, 2 * j);
    corners += 3;
  }
  for (const int half : iPart.Halves) {
    if (half < 0) continue;
    Part& below = At(_Parts, half);
    const int count = static_cast<int>(below.Above.size());
    for (int j = 0; j < count; j++)
      for (int i = j; i < count; i++) {
        // The rim below is sorted by vertex, but here own vertices come first, so two can change
        // their order. With a rim 3, 9 below, where 9 is solved here and 3 later, Above is 1, 0
        // and their block is transposed to stay in the lower half.
        const int row = At(below.Above, i), column = At(below.Above, j);
        const auto block = below.Rest.block<2, 2>(2 * i, 2 * j);
        if (row >= column)
          front.block<2, 2>(2 * row, 2 * column) += block;
        else
          front.block<2, 2>(2 * column, 2 * row) += block.transpose();
      }
    // Each Rest is used once; freeing it here keeps those of finished parts from piling up.
    below.Rest.resize(0, 0);
  }
  return front;
}

void HalvingSolver::Solve(std::vector<FlatPoint>& ioRight) const {
  // Upwards from the halves: a part solves for its own values and takes their effect off its rim,
  // where later parts find it.
  for (const Part& part : _Parts) {
    Eigen::VectorXd own = Gather(part.Own, ioRight);
    part.Inner.triangularView<Eigen::Lower>().solveInPlace(own);
    Scatter(part.Own, own, ioRight);
    if (!part.Rim.empty()) Scatter(part.Rim, Gather(part.Rim, ioRight) - part.Outer * own, ioRight);
  }
  // Downwards from the root: the values of the rim are final by now, since they belong to parts
  // above. Entries of held vertices stay as they came in.
  for (auto part = _Parts.rbegin(); part != _Parts.rend(); ++part) {
    Eigen::VectorXd own = Gather(part->Own, ioRight);
    if (!part->Rim.empty()) own -= part->Outer.transpose() * Gather(part->Rim, ioRight);
    part->Inner.triangularView<Eigen::Lower>().transpose().solveInPlace(own);
    Scatter(part->Own, own, ioRight);
  }
}
