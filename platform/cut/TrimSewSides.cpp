#include <BRepTools_WireExplorer.hxx>
#include <Geom2d_Line.hxx>
#include <TopExp.hxx>
#include <TopoDS_Iterator.hxx>
#include <deque>
#include <map>
#include <set>

#include "cut/TrimSewRun.h"

// The loops of a face as pieces in their order, poles left out.
std::vector<std::vector<TrimSewRun::Use>> TrimSewRun::ReadLoops(const TargetFace& iFace) const {
  std::vector<std::vector<Use>> loops;
  for (TopoDS_Iterator wire(iFace.Shape); wire.More(); wire.Next()) {
    if (wire.Value().ShapeType() != TopAbs_WIRE) continue;
    std::vector<Use>& loop = loops.emplace_back();
    for (BRepTools_WireExplorer use(TopoDS::Wire(wire.Value()), iFace.Shape); use.More(); use.Next()) {
      const TargetEdge& edge = _Edges[_EdgeMap.FindIndex(use.Current()) - 1];
      const int sign = SignOf(use.Current());
      if (edge.Curve.IsNull()) continue;
      for (int i = 0; i < edge.PieceCount; i++)
        loop.push_back({edge.FirstPiece + (sign > 0 ? i : edge.PieceCount - 1 - i), sign});
    }
    if (loop.empty()) loops.pop_back();
  }
  return loops;
}

// What enters a vertex must leave it: along the border of every new face, edges and border of the tool follow each other. So the
// border itself tells at its ends which piece of an edge stays, and every other corner passes the answer on. No geometry is
// asked.
void TrimSewRun::ChoosePieces() {
  std::vector<std::vector<int>> equals(_Pieces.size());  // within the touched faces; in all others every piece is like the next
  std::deque<int> settled;                               // the next ones first, so that answers meet halfway
  std::vector<bool> isPassed(_Faces.size(), false);
  bool isFine = true;
  // Each answer is known by the vertex that it comes from. Of those that disagree the wrong one does so with most, and hardly any
  // agrees with it.
  TopTools_IndexedMapOfShape sources;
  std::vector<int> sourceOf(_Pieces.size(), 0);
  std::map<int, std::set<int>> agreeing, disagreeing;  // by source
  const auto settle = [&](int iPiece, Fate iFate, int iSource) {
    if (_Pieces[iPiece].Lot == Fate::Open) {
      _Pieces[iPiece].Lot = iFate;
      sourceOf[iPiece] = iSource;
      settled.push_back(iPiece);
    } else if (const bool isAgreeing = _Pieces[iPiece].Lot == iFate; !isAgreeing || sourceOf[iPiece] != iSource) {
      isFine = isFine && isAgreeing;
      std::map<int, std::set<int>>& others = isAgreeing ? agreeing : disagreeing;
      others[iSource].insert(sourceOf[iPiece]);
      others[sourceOf[iPiece]].insert(iSource);
    }
  };
  const auto spread = [&] {
    while (!settled.empty()) {
      const int next = settled.front();
      settled.pop_front();
      const Fate fate = _Pieces[next].Lot;
      for (const int other : equals[next]) settle(other, fate, sourceOf[next]);
      for (const int face : _Edges[_Pieces[next].Origin].Faces) {
        if (!_Faces[face].Borders.empty() || isPassed[face]) continue;
        isPassed[face] = true;
        VisitPieces(_Faces[face], [&](const Use& iUse) {
          if (!_Pieces[iUse.Place].IsPole) settle(iUse.Place, fate, sourceOf[next]);
        });
      }
    }
  };

  for (std::size_t p = 0; p < _Pieces.size(); p++)
    if (_Pieces[p].Lot != Fate::Open) {
      sourceOf[p] = sources.Add(_Pieces[p].Start);
      settled.push_back(static_cast<int>(p));
    }
  std::deque<std::pair<int, Use>> loops;  // one piece for each loop of the touched faces, those that the border meets first
  for (std::size_t f = 0; f < _Faces.size(); f++) {
    if (_Faces[f].Borders.empty()) continue;
    struct Corner {
      int In, Out;
    };
    TopTools_IndexedMapOfShape vertices;
    std::vector<std::vector<Corner>> corners;
    const std::vector<std::vector<Use>> own = ReadLoops(_Faces[f]);
    for (const std::vector<Use>& loop : own) {
      for (std::size_t i = 0; i < loop.size(); i++) {
        const Piece& piece = _Pieces[loop[i].Place];
        const auto at = static_cast<std::size_t>(vertices.Add(loop[i].Sign > 0 ? piece.Start : piece.End));
        if (corners.size() < at) corners.resize(at);
        corners[at - 1].push_back({loop[(i + loop.size() - 1) % loop.size()].Place, loop[i].Place});
      }
    }
    std::vector<int> surplus(corners.size(), 0);  // of border edges that leave
    std::vector<bool> isTouched(corners.size(), false);
    for (const int b : _Faces[f].Borders) {
      const auto count = [&](const TopoDS_Vertex& iVertex, int iLeaving) {
        const int at = vertices.FindIndex(iVertex);
        if (at == 0) return;
        surplus[at - 1] += iLeaving;
        isTouched[at - 1] = true;
      };
      count(TopExp::FirstVertex(_Borders[b].Shape), -_Borders[b].Sign);
      count(TopExp::LastVertex(_Borders[b].Shape), _Borders[b].Sign);
    }
    for (const std::vector<Use>& loop : own) {
      const bool isBeside = std::ranges::any_of(loop, [&](const Use& iUse) {
        return isTouched[static_cast<std::size_t>(vertices.FindIndex(_Pieces[iUse.Place].Start)) - 1];
      });
      if (isBeside) _Faces[f].Beside.insert(_Faces[f].Beside.end(), loop.begin(), loop.end());
      if (isBeside)
        loops.emplace_front(static_cast<int>(f), loop[0]);
      else
        loops.emplace_back(static_cast<int>(f), loop[0]);
    }
    for (std::size_t i = 0; i < corners.size(); i++) {
      if (corners[i].size() > 1 && isTouched[i]) continue;
      for (const Corner& corner : corners[i]) {
        if (surplus[i] == 0) {
          equals[corner.In].push_back(corner.Out);
          equals[corner.Out].push_back(corner.In);
        } else if (std::abs(surplus[i]) == 1) {
          const int source = sources.Add(vertices(static_cast<int>(i) + 1));
          settle(corner.In, surplus[i] > 0 ? Fate::Kept : Fate::Gone, source);
          settle(corner.Out, surplus[i] < 0 ? Fate::Kept : Fate::Gone, source);
        } else {
          isFine = false;
          _Result.Places.push_back(PointOf(vertices(static_cast<int>(i) + 1)));
        }
      }
    }
  }
  spread();
  // Loops that no border of the tool touches: the place in their face tells.
  for (const auto& [face, use] : loops) {
    if (_Pieces[use.Place].Lot != Fate::Open) continue;
    settle(use.Place, IsInside(_Faces[face], use) ? Fate::Kept : Fate::Gone, sources.Add(_Pieces[use.Place].Start));
    spread();
  }
  for (Piece& piece : _Pieces)
    if (piece.Lot == Fate::Open) piece.Lot = Fate::Kept;  // on shells that the border never meets
  if (isFine) return;
  Refuse("sides disagree", TopoDS_Shape());
  for (const Border& border : _Borders) _Result.Refused.push_back(border.Shape);
  if (disagreeing.empty() || !_Result.Places.empty()) return;
  const auto doubtOf = [&](const auto& iOf) { return int(iOf.second.size()) - int(agreeing[iOf.first].size()); };
  const int most = doubtOf(*std::ranges::max_element(disagreeing, {}, doubtOf));
  for (const auto& of : disagreeing)
    if (doubtOf(of) == most) _Result.Places.push_back(PointOf(sources(of.first)));
}

void TrimSewRun::ReadOutline(TargetFace& ioFace) {
  const TopoDS_Face plain = TopoDS::Face(ioFace.Shape.Oriented(TopAbs_FORWARD));
  const auto add = [&](const TopoDS_Edge& iEdge, int iSign) {
    double low = 0, high = 0;
    const Handle(Geom2d_Curve) curve = CurveOn(plain, iEdge, iSign, low, high);
    const int count = Handle(Geom2d_Line)::DownCast(curve).IsNull() ? 40 : 1;
    for (int i = 0; i < count; i++) {
      const gp_Pnt2d from = curve->Value(low + i * (high - low) / count), to = curve->Value(low + (i + 1) * (high - low) / count);
      ioFace.Outline.emplace_back(iSign > 0 ? from : to, iSign > 0 ? to : from);
    }
  };
  const int side = SignOf(ioFace.Shape);
  for (const int b : ioFace.Borders) PutOn(plain, _Borders[b].Shape);
  AlignBorders(ioFace, plain);
  for (const int b : ioFace.Borders) add(_Borders[b].Shape, -_Borders[b].Sign * side);
  for (const Use& use : ioFace.Beside)
    if (_Pieces[use.Place].Lot == Fate::Kept) add(_Pieces[use.Place].Shape, use.Sign * side);
}

// Whether the edge lies in the part of its face that its settled borders enclose. Angles of all borders, seen from the edge.
bool TrimSewRun::IsInside(TargetFace& ioFace, const Use& iUse) {
  if (ioFace.Outline.empty()) ReadOutline(ioFace);
  double from = 0, to = 0;
  const TopoDS_Face plain = TopoDS::Face(ioFace.Shape.Oriented(TopAbs_FORWARD));
  const Handle(Geom2d_Curve) own = CurveOn(plain, _Pieces[iUse.Place].Shape, iUse.Sign * SignOf(ioFace.Shape), from, to);
  const gp_Pnt2d point = own->Value((from + to) / 2);
  double turns = 0, area = 0;
  for (const auto& [start, end] : ioFace.Outline) {
    const gp_Vec2d first(point, start), last(point, end);
    turns += first.Angle(last);
    area += first.Crossed(last);
  }
  return turns > (area > 0 ? M_PI : -M_PI);
}
