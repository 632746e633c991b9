#pragma once

#include <Geom_Surface.hxx>
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <set>
#include <vector>

#include "engine/PlainFaces.h"
#include "lean/MouldDraft.h"

// A solid whose spline faces lie on the planes, cylinders and cones that these stand for. Its edges are the same ones: they have
// curves on both surfaces as long as they need them.
class ElementaryFaces {
 public:
  explicit ElementaryFaces(const TopoDS_Shape& iSolid);
  ElementaryFaces(const ElementaryFaces&) = delete;
  ElementaryFaces& operator=(const ElementaryFaces&) = delete;
  ~ElementaryFaces();

  const TopoDS_Shape& GetSolid() const { return _Solid; }
  TopoDS_Face InPlaceOf(const TopoDS_Face& iFace) const;
  // Of a draft of the solid one of the solid as it came: faces that haven't changed are its own again.
  void BringBack(MouldDraft& ioDraft);

 private:
  struct Exchanged {
    TopoDS_Face Old, New;  // both forward
    bool IsReversed;
  };

  TopoDS_Shape _Solid;
  std::vector<Exchanged> _Faces;
  std::vector<PlainFace::Trace> _Traces;
  std::set<const Geom_Surface*> _Used;  // by the draft
};
